// A solution with containers, also in the rows of a portal, and a folder for the files that go into them.
#pragma once

#include "runtime/shell/program_test.h"

#include <QFile>

namespace shell {

class ContainersTest : public testing::Test {
protected:
    static constexpr const char *Solution = R"(
field Nome text
field Anni number
field Foto container
field Altra container
relationship Righe
  file Righe.TB3
  match Nome = Chi
  create related
layout Scheda
  body 400
    field Nome 10 10 200 18
    field Anni 220 10 300 18
    field Foto 10 40 300 200
    field Altra 320 40 200 200
    portal Righe 10 260 500 120 rows 3
      field Righe::Pianta 10 2 100 34
      field Righe::Nota 120 2 100 20
record
  Nome: Uno
  Anni: 12
record
  Nome: Due

file Righe.TB3
field Chi text
field Pianta container
field Nota text
record
  Chi: Uno
  Nota: a
record
  Chi: Uno
  Nota: b

file Prova.TB3
)";

    void SetUp() override { use(Solution); }
    void use(const std::string &solution) {
        program = nullptr;
        program = std::make_unique<Program>(solution.c_str());
        program->choose(4, 1);
    }
    // Opens it with a password that makes records, but changes none.
    void useWithoutRights() {
        program = nullptr;
        documentSettings().passwordRounds = 1;
        use(std::string(Solution) + "\npassword capo full access\npassword ospite create default\n");
    }

    QString path(const char *name) const { return folder.filePath(name); }
    QString write(const char *name, const QByteArray &bytes) {
        writeTo(path(name), bytes);
        return path(name);
    }
    static void writeTo(const QString &path, const QByteArray &bytes) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }

    Contents contents(const char *field) {
        RecordCursor cursor = program->window().cursor();
        const Answer<FieldValue> value = getValue(cursor, program->field(field));
        return value && !value->isEmpty() ? contentsOf(*value).valueOr({}) : Contents();
    }
    std::string part(const char *field, const char *type) {
        const Contents all = contents(field);
        return all.part(type) ? *all.part(type) : std::string();
    }

    QTemporaryDir folder;
    std::unique_ptr<Program> program;
};

} // namespace shell
