#include "runtime/formulas/test_record.h"

#include "platform/resources/resources.h"
#include "runtime/formulas/code.h"
#include "runtime/formulas/files.h"
#include "runtime/formulas/vocabulary.h"

#include <gtest/gtest.h>
#include <set>

namespace formulas {
namespace {

struct Formulas : testing::Test {
    TestFile file;
    TestRecord record{file};
    const std::vector<Template> &functions = vocabulary(Names::Today).functions;
};

struct Case {
    const char *formula, *result;
    DataType type = TextType;
};

const Case Cases[] = {
    // Signs and what binds tighter
    {"2 + 3 * 4", "14"},
    {"(2 + 3) * 4", "20"},
    {"-2^2", "-4"},
    {"2^3^2", "64"},
    {"2^-1", ",5"},
    {"2 * -3 - 1", "-7"},
    {"10 - 4 - 3", "3"},
    {"8 / 4 / 2", "1"},
    {"1 + 2 & 3", "33"},
    {"\"a\" & 1 + 1", "2"}, // from left to right: 1 is all the number there is in "a1"
    {"1 / 0", "?"},
    {"1 OR 0 AND 0", "1"},
    {"NOT 0 AND 0", "0"},
    {"not(1 > 2)", "1"},
    {"1 XOR 1", "0"},
    {"0,1 + 0,2 - 0,3 OR 0", "0"},
    {"1 < 2 = 1", "1"},

    // Comparisons
    {"10 > 9", "1"},
    {"10 > \"9\"", "0"},
    {"0,1 + 0,2 = 0,3", "1"},
    {"(74797,2 >= 24 * 3116,55) & (74797,2 = 24 * 3116,55) & (74797,2 < 24 * 3116,55)", "110"},
    {"2 <> 2", "0"},
    {"2 <= 2 AND 2 >= 2", "1"},
    {"3 < 2", "0"},
    {"\"perché\" = \"PERCHÉ\"", "1"},
    {"\"perche\" = \"perché\"", "0"},
    {"\"abaco\" < \"Zebra\"", "1"},
    {"Appunti = \"\"", "1"},
    {"Foto = Foto", "1"},

    // Numbers as texts
    {"1/3", ",33333333333333"},
    {"2/3", ",66666666666666"},
    {"10^16", "10000000000000000"},
    {"0,1 + 0,2", ",3"},

    // Fields
    {"Prezzo * Quantità", "50"},
    {"PREZZO*quantità", "50"},
    {"Nome & \", \" & Prezzo", "Maria Rossi, 12,5"},
    {"Data di nascita", "31/01/2000"},
    {"Data di nascita + 1", "01/02/2000", DateType},
    {"\"\" & Data di nascita - Data di nascita", "0"},
    {"Arrivo + 60", "08:31:15", TimeType},
    {"Foto", ""},
    {"Nome", "", ContainerType},
    {"\"dice \"\"ciao\"\"\"", "dice \"ciao\""},
    {"\"05/03/2024\"", "05/03/2024", DateType},
    {"\"molto\"", "", DateType},

    // Numbers
    {"ValoreAssoluto(-3)", "3"},
    {"Arrotonda(Arcotangente(1) * 4; 5)", "3,14159"},
    {"Arrotonda(Coseno(PiGreco); 5)", "-1"},
    {"Arrotonda(Seno(PiGreco / 6); 5)", ",5"},
    {"Arrotonda(Tangente(PiGreco / 4); 5)", "1"},
    {"Arrotonda(Gradi(PiGreco); 5)", "180"},
    {"Radianti(180) = PiGreco", "1"},
    {"Arrotonda(Esponenziale(1); 5)", "2,71828"},
    {"LogNaturale(Esponenziale(2))", "2"},
    {"LogNaturale(0)", "?"},
    {"LogDecimale(1000)", "3"},
    {"LogDecimale(-1)", "?"},
    {"RadiceQuadrata(16)", "4"},
    {"Segno(-0,5) & Segno(0) & Segno(7)", "-101"},
    {"Resto(7; 3) & Resto(-7; 3)", "1-1"},
    {"Resto(7; 0)", "?"},
    {"(97 - 102,99 = -5,99) & (97 - 102,99)", "1-5,99"},
    {"0,1 + 0,2 - 0,3", "0"},
    {"1234567890123456 + 1", "1234567890123460"},
    {"Intero(-2,7)", "-2"},
    {"Arrotonda(2,345; 2)", "2,35"},
    {"Arrotonda(1234; -2)", "1200"},
    {"Tronca(-2,79; 1)", "-2,7"},
    {"NumeroCasuale >= 0 AND NumeroCasuale < 1", "1"},

    // Loans
    {"ValoreFuturo(100; 0,1; 2)", "210"},
    {"ValoreFuturo(100; 0; 2)", "200"},
    {"Arrotonda(ValoreAttuale(100; 0,1; 2); 4)", "173,5537"},
    {"Arrotonda(Rata(1000; 0,01; 12); 4)", "88,8488"},
    {"Arrotonda(ValoreAttualeNetto(Misure; 0,1); 4)", "9,8648"},

    // Choices
    {"Se(Prezzo > 10; \"caro\"; \"economico\")", "caro"},
    {"Se(Prezzo > 20; \"caro\"; Data di nascita)", "31/01/2000"},
    {"Caso(Prezzo < 10; \"a\"; Prezzo < 20; \"b\"; \"c\")", "b"},
    {"Caso(Prezzo < 1; \"a\"; Prezzo < 2; \"b\"; \"c\")", "c"},
    {"Caso(Prezzo < 1; \"a\"; Prezzo < 2; \"b\")", ""},
    {"Caso(1; Se(0; 1; 2); 3)", "2"},
    {"Scegli(1,9; \"zero\"; \"uno\"; \"due\")", "uno"},
    {"Scegli(0,29 * 100 / 29; \"zero\"; \"uno\")", "uno"},
    {"Scegli(5; \"zero\"; \"uno\")", ""},
    {"Scegli(-1; \"zero\"; \"uno\")", ""},
    {"Vuoto(Sconto) & Vuoto(Prezzo) & Vuoto(Appunti)", "101"},
    {"Valido(Prezzo)", "1"},

    // Texts
    {"Sinistra(Nome; 5) & Destra(Nome; 2)", "Mariasi"},
    {"\"[\" & Sinistra(Nome; -1) & \"]\"", "[]"},
    {"Estrai(Nome; 0; 3) & Estrai(Nome; 7; 99)", "MarRossi"},
    {"Lunghezza(Nome)", "11"},
    {"Maiuscole(\"perché no\")", "PERCHÉ NO"},
    {"Minuscole(\"PERCHÉ No\")", "perché no"},
    {"InizialiMaiuscole(\"maria DE rossi\")", "Maria De Rossi"},
    {"TogliSpazi(\"  a b  \")", "a b"},
    {"TogliSpazi(\"   \")", ""},
    {"Rimpiazza(\"abcdef\"; 2; 3; \"X\")", "aXef"},
    {"Rimpiazza(\"abc\"; 9; 1; \"X\")", "abcX"},
    {"Sostituisci(\"a-b-c\"; \"-\"; \"+\")", "a+b+c"},
    {"ContaOccorrenze(\"Ananas\"; \"an\")", "2"},
    {"Posizione(\"ABAB\"; \"ab\"; 1; 2) & Posizione(\"ABAB\"; \"AB\"; 1; 3)", "30"},
    {"Posizione(\"ABAB\"; \"AB\"; 1; -1) & Posizione(\"ABAB\"; \"AB\"; 4; -1)", "13"},
    {"Identico(\"a\"; \"A\") & Identico(\"è\"; \"è\")", "01"},
    {"ParoleSinistra(\"uno, due tre\"; 2)", "uno, due"},
    {"ParoleDestra(\"uno, due tre.\"; 2)", "due tre"},
    {"EstraiParole(\"uno due tre quattro\"; 2; 2)", "due tre"},
    {"ContaParole(\"l'arte della fuga\")", "4"},
    {"NumeroInTesto(3,50)", "3,5"},
    {"TestoInNumero(\"1.234,5 euro\") + 1", "1235,5"},

    // Dates and times
    {"Data(3; 15; 2024)", "15/03/2024", DateType},
    {"Data(14; 0; 2023)", "31/01/2024", DateType},
    {"Data(0; 1; 2024)", "01/12/2023", DateType},
    {"DataInTesto(Data di nascita) & \"!\"", "31/01/2000!"},
    {"TestoInData(\"15/3/2024\") - Data(3; 1; 2024)", "14"},
    {"TestoInData(\"domani\")", ""},
    {"Giorno(Data di nascita) & Mese(Data di nascita) & Anno(Data di nascita)", "3112000"},
    {"GiornoSettimana(Data(3; 15; 2024))", "6"},
    {"Maiuscole(NomeGiorno(Data(3; 15; 2024)))", "VENERDÌ"},
    {"Maiuscole(NomeMese(Data(3; 15; 2024)))", "MARZO"},
    {"GiornoAnno(Data(3; 15; 2024))", "75"},
    {"SettimanaAnno(Data(3; 15; 2024))", "11"},
    {"SettimanaFiscale(Data(12; 30; 2024); 2)", "1"},
    {"Ore(Arrivo) & Minuti(Arrivo) & Secondi(Arrivo)", "83015"},
    {"Ora(1; 90; 5)", "02:30:05", TimeType},
    {"\"\" & Ora(40000; 0; 0)", "-117961200"},
    {"Ora(2,05; 0; 0)", "02:03:00", TimeType},
    {"2,05 * 3600", "02:03:00", TimeType},
    {"OraInTesto(Arrivo) & \"!\"", "08:30:15!"},
    {"TestoInOra(\"1:30\") + 0", "5400"},
    {"DataOdierna > Data(1; 1; 2020)", "1"},

    // Many values
    {"Somma(Misure)", "12"},
    {"Somma(1; \"2\"; Prezzo)", "15,5"},
    {"Media(Misure) & Media(1; 2)", "41,5"},
    {"Conteggio(Misure) & Conteggio(1; Sconto; Nome)", "32"},
    {"Massimo(Misure) & Minimo(Misure) & Massimo(2; 9; 4)", "539"},
    {"DeviazioneStandard(Misure)", "1"},
    {"DeviazioneStandard(5; Sconto)", "?"},
    {"DeviazioneStandard(0,1; 0,1; 0,1) & DeviazionePopolazione(1000000,1; 1000000,1; 1000000,1)", "00"},
    {"Arrotonda(DeviazionePopolazione(Misure); 3)", ",816"},
    {"PrimoValore(Misure) & UltimoValore(Misure)", "34"},
    {"PrimoValore(Nome)", "Maria Rossi"},
    {"Ripetizione(Misure; 3) & Ripetizione(Misure; 0)", "5"},
    {"Somma(Sconto)", ""},
    {"Riepilogo(Totale; Totale) / Riepilogo(Totale; Nome)", "4"},
};

TEST_F(Formulas, GiveTheirValues) {
    std::set<uint8_t> used;
    for (const auto &[formula, result, type] : Cases) {
        const Text typed = toText(QString::fromUtf8(formula));
        EXPECT_EQ(record.result(typed, {type}), toText(QString::fromUtf8(result))) << formula;
        const Bytes code = file.code(typed);
        std::string_view rest = code;
        for (Instruction next; takeInstruction(rest, next);)
            used.insert(next.opcode);
    }
    for (const Template &function : functions)
        EXPECT_TRUE(used.count(function.opcode) || function.opcode > Year || function.opcode == Status)
            << function.name << " has no case";
}

TEST_F(Formulas, CompareWhatContainersHold) {
    file.add("Copia", ContainerType);
    EXPECT_EQ(record.result("Foto", {ContainerType}), record.stored({{}, record.key("Foto")}, 1).text.text);
    file.add("Vuota", ContainerType);
    // Nothing equals nothing only.
    EXPECT_EQ(record.result("(Foto = Copia) & (Copia = Foto) & (Copia = Vuota) & (Foto <> Copia)"), "0011");
    EXPECT_EQ(record.result("Se(Identico(Foto; Copia); \"si\"; \"no\") & Se(Identico(Vuota; Copia); 1; 0)",
                            {TextType, true}),
              "no1");
    record.set("Copia", file.addPicture("montagna"));
    EXPECT_EQ(record.result("Identico(Foto; Foto) & (Foto = Copia) & (Copia > Foto) & (Foto > Copia)"),
              "1010");
}

TEST_F(Formulas, TellOfOpenFiles) {
    const Text title = file.document.title();
    const auto described = [&](const Text &field) {
        return record.result("InfoCampo(Stato(NomeFile); \"" + field + "\")");
    };
    EXPECT_EQ(record.result("NomiFile"), title);
    EXPECT_EQ(record.result("NomiCampi(\"" + title + "\"; \"\")").substr(0, 16), "Prezzo\rQuantit\x88\r");
    EXPECT_EQ(record.result("NomiCampi(\"altro\"; \"\")"), "");
    EXPECT_EQ(described("Misure"), "Standard Number Unindexed 5");
    EXPECT_EQ(described("Valuta"), "Global Text Unindexed 1");
    EXPECT_EQ(described("Totale"), "Summary Number Unindexed 1");

    Action action;
    const Relationship family{{}, "Parenti", record.key("Nome"), record.key("Appunti"), {}, 5, {}};
    ASSERT_TRUE(addRelationship(file.document, family));
    ASSERT_TRUE(addValueList(file.document, {{}, "Colori", "rosso\rverde", {}, {}, {}}));
    ASSERT_FALSE(action.commit());
    EXPECT_EQ(record.result("NomiRelazioni(\"" + title + "\")"), "Parenti");
    EXPECT_EQ(record.result("InfoRelazione(\"" + title + "\"; \"Parenti\")"),
              title + "\rNome\rAppunti\rDelete Sorted");
    EXPECT_EQ(record.result("NomiListeValori(\"" + title + "\")"), "Colori");
    EXPECT_EQ(record.result("VociListaValori(\"" + title + "\"; \"colori\")"), "rosso\rverde");

    EXPECT_EQ(record.result("Stato(DataCorrente) = DataOdierna"), "1");
    EXPECT_EQ(record.result("Stato(Lingua)"), "Italiano");
    EXPECT_EQ(record.result("Stato(DimensioneFile) > 1000"), "1");
    EXPECT_EQ(record.result("Parenti::Nome"), "Maria Rossi");
}

TEST_F(Formulas, NameTheNearestFileOfATitle) {
    TestFile far;
    const auto addColours = [](Document &document, const char *colours) {
        Action action;
        ASSERT_TRUE(addValueList(document, {{}, "Colori", colours, {}, {}, {}}));
        ASSERT_FALSE(action.commit());
    };
    addColours(file.document, "rosso");
    addColours(far.document, "blu");
    TestRecord there(far);
    const Text formula = "VociListaValori(\"Prova\"; \"Colori\")";
    EXPECT_EQ(record.result(formula) + there.result(formula), "rossoblu");
    const TestDocument neighbour("Vicina.TB3");
    const Answer<Document *> beside = createDocument(neighbour.path("Prova.TB3"));
    ASSERT_TRUE(beside);
    const std::vector<FieldValue> arguments{valueOf(far.document, TextType, "prova")};
    EXPECT_EQ(fileOf({*neighbour, record, arguments}), *beside);
    closeDocument(**beside);
}

TEST_F(Formulas, RefuseToReadThemselves) {
    const Bytes price = record.key("Prezzo");
    Formula formula;
    EXPECT_FALSE(compile(file.document, "Misure + 1", formula, price));
    const SyntaxError error = compile(file.document, "Misure + Prezzo", formula, price);
    EXPECT_EQ(error.code, 3111);
    EXPECT_EQ(error.start, 9);
}

// Which values make a result, and which leave the field empty.
TEST_F(Formulas, HaveAResultWhenSomeValueComesFromData) {
    const struct {
        const char *formula, *result, *withEmptyOnes;
    } cases[] = {
        {"Prezzo + Sconto", "12,5", "12,5"},
        {"Sconto + 1", "", "1"},
        {"Sconto * Sconto", "", "0"},
        {"1 + 1", "2", "2"},
        {"Sconto", "", ""},
        {"Se(Sconto; 1; 2)", "", "2"},
        {"Se(Prezzo; Sconto; 2)", "", ""},
        {"Se(1; 2; Sconto)", "", ""},
        {"Se(1; 2; Prezzo)", "2", "2"},
        {"Lunghezza(Appunti)", "", "0"},
        {"Somma(Sconto)", "", "0"},
        {"Massimo(Sconto)", "", ""},
        {"Appunti & \"\"", "", ""},
    };
    for (const auto &[formula, result, withEmptyOnes] : cases) {
        EXPECT_EQ(record.result(formula), Text(result)) << formula;
        EXPECT_EQ(record.result(formula, {TextType, true}), Text(withEmptyOnes)) << formula;
    }
}

TEST_F(Formulas, TellAbsentFieldsFromFailures) {
    const Bytes price = record.key("Prezzo");
    record.failures[price] = {};
    EXPECT_EQ(record.result("Prezzo + 1"), "");
    EXPECT_EQ(record.result("Valido(Prezzo)"), "0");
    record.failures[price] = {202, {}, {}}; // may not be read
    EXPECT_EQ(record.result("Vuoto(Prezzo) & Nome"), "1Maria Rossi");
    record.failures[price] = {2, {}, {}};
    EXPECT_EQ(record.result("Nome & Prezzo"), "failed 2");
}

TEST_F(Formulas, ReadEachRepetitionForItself) {
    record.at = 3;
    EXPECT_EQ(record.result("Misure * 2"), "10");
    EXPECT_EQ(record.result("PrimoValore(Misure) * 2"), "6");
    EXPECT_EQ(record.result("Somma(Misure)"), "") << "once is enough";
    EXPECT_EQ(record.result("Somma(Misure; 1)"), "6");
}

TEST_F(Formulas, MarkTheirMistakes) {
    const struct {
        const char *formula;
        int code;
        const char *marked;
    } cases[] = {
        {"Prezo * 2", 102, "Prezo"},
        {"Riepilogo(3; Nome)", 102, "3"},
        {"Riepilogo(Totale + 1; Nome)", 3101, "Totale "},
        {"Somma(3)", 3101, "3"},
        {"Somma(Misure + 1)", 3101, "+"},
        {"Arrotonda(1)", 3102, ")"},
        {"Arrotonda(1", 3102, "1"},
        {"Arrotonda(1; 2; 3)", 3103, ";"},
        {"1; 2", 3103, ";"},
        {"1 + 2)", 3104, ")"},
        {"(1 + 2", 3105, "2"},
        {" \r ", 3106, " \r "},
        {"1 +", 3106, "+"},
        {"* 2", 3106, "*"},
        {"(1 + )", 3106, ")"},
        {"1 2", 3107, "2"},
        {"2 \"a\"", 3107, "\"a\""},
        {"Quadrato(2)", 3108, "Quadrato"},
        {"PiGreco(2)", 3108, "PiGreco"},
        {"1,2,3 + 1", 3109, "1,2,3"},
        {"2 * ,", 3109, ","},
        {"Nome & \"aperto", 3112, "\"aperto"},
        {"Riepilogo(Prezzo; Nome)", 3114, "Prezzo"},
        {"Riepilogo(Totale; Media mobile)", 3115, "Media mobile"},
        {"Stato(Umore)", 3116, "Umore"},
    };
    for (const auto &[typed, code, marked] : cases) {
        Formula formula;
        const SyntaxError error = compile(file.document, typed, formula);
        EXPECT_EQ(error.code, code) << typed;
        EXPECT_EQ(Text(typed).substr(size_t(error.start), size_t(error.end - error.start)), marked) << typed;
        EXPECT_TRUE(formula.text.empty() && formula.code.empty());
    }
    Formula formula;
    EXPECT_FALSE(compile(file.document, '"' + Text(253, 'x') + '"', formula));
    EXPECT_EQ(compile(file.document, '"' + Text(254, 'x') + '"', formula).code, 3112);
    EXPECT_FALSE(compile(file.document, Text(250, '(') + '1' + Text(250, ')'), formula));
    EXPECT_EQ(compile(file.document, Text(300, '(') + '1' + Text(300, ')'), formula).code, 3100);
}

TEST_F(Formulas, CompileToOperandsBeforeOperators) {
    const auto number = [](const char *bytes) { return "\6" + Bytes(bytes, 2) + Bytes(6, '\0'); };
    EXPECT_EQ(file.code("2 + 3 * 4"),
              number("\x40\0") + number("\x40\x08") + number("\x40\x10") + Bytes("\2\0", 2));
    EXPECT_EQ(file.code("Somma(1; Prezzo)"),
              "\12" + number("\x3F\xF0") + "\7" + MakeCatalogKey({{}, record.key("Prezzo")}) + "\x5B");
    EXPECT_EQ(file.code("Somma(Prezzo)"), "\10" + MakeCatalogKey({{}, record.key("Prezzo")}) + "\x5B");
}

TEST_F(Formulas, ShowTodaysNamesAndSeparators) {
    const Text typed = " somma( Misure ;1,5 )  >=2 and Data di nascita<>PiGreco & \"; ,\" & stato(nomefile)";
    Formula formula;
    ASSERT_FALSE(compile(file.document, typed, formula));
    EXPECT_EQ(formula.text.find("Misure"), Text::npos);
    EXPECT_EQ(formulaText(file.document, formula.text),
              " Somma( Misure ;1,5 )  >=2 AND Data di nascita<>PiGreco & \"; ,\" & Stato(NomeFile)");

    const Bytes measures = record.key("Misure");
    FieldEntry entry = *readField(file.document, measures);
    entry.name = "Pesate";
    Action action;
    ASSERT_FALSE(writeField(file.document, measures, entry));
    ASSERT_FALSE(action.commit());
    EXPECT_EQ(formulaText(file.document, formula.text).substr(0, 14), " Somma( Pesate");

    // Damaged texts end early, or lack a name.
    for (size_t i = 0; i < formula.text.size(); ++i)
        formulaText(file.document, std::string_view(formula.text).substr(0, i));
    EXPECT_EQ(formulaText(file.document, Text("\0\4\x90(1)", 6)), "<Campo sconosciuto>(1)");

    EXPECT_EQ(withPlainSigns("a\xB2\xB3\r\"\xAD\"\xAD", true, true), "a<=>=\"\xAD\"<>");
}

TEST_F(Formulas, TellWhatTheyDependOn) {
    const auto fields = [&](const char *name) { return std::vector<CatalogKey>{{{}, record.key(name)}}; };
    const Reads reads = readsOf(file.code("Somma(Misure) + Prezzo + Vuoto(Nome) + DataOdierna"));
    EXPECT_EQ(reads.aggregates, fields("Misure"));
    EXPECT_EQ(reads.values, (std::vector<CatalogKey>{{{}, record.key("Prezzo")}, {{}, record.key("Nome")}}));
    EXPECT_TRUE(reads.newDay && reads.emptyTest && !reads.isVolatile);
    EXPECT_TRUE(readsOf(file.code("Riepilogo(Totale; Nome)")).isVolatile);

    const CatalogKey price{{}, record.key("Prezzo")};
    EXPECT_EQ(readsOf(file.code("1 + Prezzo")).values, fields("Prezzo"));
    EXPECT_TRUE(readsOf(file.code("\"\7" + MakeCatalogKey(price) + '"')).values.empty()) << "inside a text";
}

TEST_F(Formulas, KnowWhichNamesTheyCanRead) {
    for (const char *name : {"Prezzo", "Data e ora", "Numero 2", "Android"})
        EXPECT_TRUE(isUsableName(file.document, name)) << name;
    for (const char *name : {"", "2 numeri", "Costo+IVA", "PiGreco", "pi greco", "Dare and avere",
                             "not pagato", "Somma(a)", "\"a\"", "a;b"})
        EXPECT_FALSE(isUsableName(file.document, name)) << name;
}

TEST_F(Formulas, CallFunctionsOfHigherFolders) {
    EXPECT_EQ(record.result("Stato(Modo)"), "0") << "nobody has added it yet";
    setFunction(Tells::Mode, [](const Call &call) { return valueOf(call.document, NumberType, "2"); });
    EXPECT_EQ(record.result("Stato(Modo) + 1"), "3");
    setFunction(Tells::Mode, nullptr);

    EXPECT_EQ(record.result("Valido(FunzioneEsterna(\"x\"; 1))"), "0");
    setFunction(Asks::Plugin, [](const Call &call) {
        return valueOf(call.document, TextType, call.arguments[0].text.text + call.arguments[1].text.text);
    });
    EXPECT_EQ(record.result("FunzioneEsterna(\"x\"; 1,5)"), "x1,5");
    setFunction(Asks::Plugin, nullptr);
}

TEST_F(Formulas, HaveFunctionsSortedAndComplete) {
    std::set<uint8_t> opcodes;
    for (size_t i = 0; i < functions.size(); ++i) {
        const Template &function = functions[i];
        EXPECT_TRUE(opcodes.insert(function.opcode).second) << function.name;
        if (i > 0) {
            EXPECT_LT(IUMagString(functions[i - 1].name, function.name), 0) << function.name;
        }
    }
    EXPECT_EQ(int(opcodes.size()), resources::CountIndStrings(7) - 1) << "each has a code";

    // The groups name functions by their places in the list.
    const auto grouped = [this](int item) {
        return functions[size_t(resources::GetIndString(22, item)[0]) - 1].opcode;
    };
    EXPECT_EQ(grouped(16), External);
    EXPECT_EQ(grouped(17), Status);
    EXPECT_EQ(grouped(9), SummaryValue);
}

} // namespace
} // namespace formulas
