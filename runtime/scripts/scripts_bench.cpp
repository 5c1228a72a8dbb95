// A script that adds up a field over 100,000 records, against the same formula worked out for each of them.
#include "runtime/scripts/test_solution.h"

#include <QApplication>
#include <QElapsedTimer>

using namespace scripts;

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    Solution solution(R"(
field Importo number
field Somma global number
layout Elenco list
  body 20
    field Importo 10 1 200 18
records 100000
  Importo: {n}
script Somma
  go to record first
  set Somma = 0
  loop
    set Somma = Somma + Importo
    go to record next or exit loop
)");
    Document &document = solution.document();
    formulas::Formula formula;
    compile(document, "Somma + Importo", formula);
    for (int times = 0; times < 3; ++times) {
        QElapsedTimer timer;
        timer.start();
        RecordCursor cursor(document, AllRecords);
        double sum = 0;
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            sum += double(workOut(cursor, formula.code, NumberType)->text.text.size());
        const qint64 plain = timer.restart();
        solution.run("Somma");
        const qint64 script = timer.elapsed();
        std::printf("formula %lld ms, script %lld ms: %.1f times; %s\n", plain, script,
                    double(script) / double(plain), solution.value("Somma").c_str());
    }
}
