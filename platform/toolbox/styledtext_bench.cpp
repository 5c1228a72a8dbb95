// What one key press costs, drawing included: in a short text and in a text of 64,000 characters with 2,000
// style runs. The long one may take three times as long.
#include "platform/toolbox/styledtext.h"

#include <QApplication>
#include <benchmark/benchmark.h>

using namespace toolbox;

namespace {

constexpr int Short = 2000; // fills the view, so that both draw and scroll alike
constexpr int Long = EndOfText - 100;

StyledText words(int length, int runs) {
    StyledText text;
    constexpr std::string_view line(
        "Il catalogo mostra ogni libro con autore, titolo ed editore, e cos\x93 via. ");
    while (int(text.text.size()) < length)
        text.text += line.substr(0, size_t(length) - text.text.size());
    for (int i = 300; i < length; i += 300)
        text.text[size_t(i)] = '\r';
    for (int i = 0; i < runs; ++i) {
        CharStyle style;
        style.text.face = i % 2 ? Face::Bold : Face::Plain;
        text.styles.push_back({int(int64_t(i) * length / runs), style});
    }
    return text;
}

struct Field {
    Field(int length, int runs, Expand expand = Expand::None) : canvas(QSize(400, 300)) {
        EditSetup setup;
        setup.view = {0, 0, 400, 300};
        setup.text = words(length, runs);
        setup.active = true;
        setup.expand = expand;
        edit.setPort(&canvas);
        edit.QTESetRecord(setup);
    }
    Canvas canvas;
    EditRecord edit{{0, 0, 400, 300}};
};

// Each round types a key and takes it back, at one of three places of the text.
void keys(benchmark::State &state, uint8_t key) {
    const bool isLong = state.range(0);
    Field field(isLong ? Long : Short, isLong ? 2000 : Short / 32);
    const int at = int(field.edit.QTEGetTextLen() * state.range(1) / 2);
    field.edit.QTESetSelect(at, at);
    for (auto _ : state) {
        field.edit.QTEKey(key);
        field.edit.QTEKey(8);
    }
}

void typing(benchmark::State &state) {
    keys(state, 'a');
}
void returns(benchmark::State &state) {
    keys(state, '\r');
}

// A word is selected, made red, and black again.
void formatting(benchmark::State &state) {
    const bool isLong = state.range(0);
    Field field(isLong ? Long : Short, isLong ? 2000 : Short / 32);
    field.edit.QTESetSelect(40, 50);
    CharStyle red, black;
    red.colour = {0xFFFF, 0, 0};
    for (auto _ : state) {
        field.edit.QTESetStyle(StyleColour, red);
        field.edit.QTESetStyle(StyleColour, black);
    }
}

} // namespace

BENCHMARK(typing)->ArgNames({"long", "place"})->ArgsProduct({{0, 1}, {0, 1, 2}});
BENCHMARK(returns)->ArgNames({"long", "place"})->ArgsProduct({{0, 1}, {0, 1, 2}});
BENCHMARK(formatting)->ArgName("long")->Arg(0)->Arg(1);

int main(int argc, char **argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication app(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
