// Windows beside each other and what they remember; keys and dialogs of texts and menus.
#include "runtime/documents/scripts.h"
#include "runtime/scripts/scripts.h"
#include "runtime/shell/program_test.h"

#include <QLineEdit>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QSlider>
#include <QTabBar>
#include <QToolButton>

using namespace shell;
using dialogs::User;

namespace {

constexpr const char *Rentals = R"(
value list Bici
  Rossa
  Verde
  Verdone
  Blu
field Codice number
field Nome text
  required
field Bici text
relationship Noleggi
  file Noleggi.TB3
  match Codice = Cliente
layout Scheda
  body 200
    field Codice 10 10 100 18
    field Nome 10 40 300 18
    field Bici 10 70 100 18 menu Bici
    portal Noleggi 10 100 300 60 rows 3
      field Noleggi::Bici 1 1 100 18
table Codice | Nome
  1 | Anna
file Noleggi.TB3
field Cliente number
field Bici text
table Cliente | Bici
  1 | Rossa
file Prova.TB3
)";

QMdiSubWindow *frameOf(DocumentWindow &window) {
    for (QWidget *at = window.widget(); at; at = at->parentWidget())
        if (auto *sub = qobject_cast<QMdiSubWindow *>(at)) return sub;
    return nullptr;
}

} // namespace

TEST(Windows, StandBesideEachOtherAndComeBackThere) {
    Program program(Rentals);
    const Answer<Document *> other =
        relatedDocument(program.document(), relationships(program.document())[0].key);
    ASSERT_TRUE(other);
    showDocument(**other, false);
    program.choose(Do::ShowTextRuler.menu, Do::ShowTextRuler.item);
    const QSize before = program.shell().frame().size();
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    EXPECT_EQ(program.shell().frame().size(), before);
    const QRect first = frameOf(program.window())->geometry(),
                second = frameOf(*windowOf(**other))->geometry();
    EXPECT_FALSE(first.intersects(second));
    auto *face = frameOf(program.window())->findChild<QWidget *>("ruler8");
    EXPECT_EQ(face->width(), face->minimumWidth()) << "the window cuts the ruler off";
    program.restart();
    EXPECT_EQ(frameOf(program.window())->geometry(), first);
    program.choose(Do::OneWindowAtATime.menu, Do::OneWindowAtATime.item);
    program.restart();
    EXPECT_TRUE(frameOf(program.window())->isMaximized());
}

// As on another day with a larger screen, or a further one.
TEST(Windows, OpenInSightWhereTheirPlaceIsOnNoScreen) {
    Program program(Rentals);
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    WindowStateRecord state = windowState(program.document());
    state.window = state.window2 = {100, 5000, 900, 6000};
    state.flags &= ~(1u << 21); // not maximised
    frameOf(program.window())->setGeometry(toQRect(state.window));
    program.restart();
    const auto isSeen = [&] {
        const QMdiSubWindow *frame = frameOf(program.window());
        return frame->parentWidget()->rect().contains(frame->geometry());
    };
    EXPECT_TRUE(isSeen());
    program.restart();
    EXPECT_EQ(windowState(program.document()).window, state.window) << "the screen may come back";
    const QRect chosen(30, 20, 500, 300);
    frameOf(program.window())->setGeometry(chosen);
    program.restart();
    EXPECT_EQ(frameOf(program.window())->geometry(), chosen);
}

TEST(Windows, GiveTheKeysBackToTheOneThatWasInFrontBefore) {
    for (const bool behindTabs : {true, false}) {
        Program program("field Nome text\nfile Clienti.TB3\nfield Nome text\nfile Articoli.TB3\n"
                        "field Nome text\nfile Listino.TB3\nfield Nome text\n");
        std::map<Text, DocumentWindow *> windows;
        for (const char *name : {"Clienti", "Articoli", "Listino"}) {
            program.shell().open({QString::fromStdString(program.path()).replace("Prova", name)});
            windows[name] = &program.window();
        }
        if (!behindTabs) program.choose(Do::TileWindows.menu, Do::TileWindows.item);
        for (const char *name : {"Listino", "Clienti", "Articoli"})
            showDocument(windows[name]->document());
        if (!behindTabs) frameOf(*windows["Listino"])->showMinimized();
        program.key(Qt::Key_W, Qt::ControlModifier);
        EXPECT_EQ(&program.window(), windows["Clienti"]);
        EXPECT_TRUE(windows["Clienti"]->window().widget()->hasFocus());
        program.key(Qt::Key_W, Qt::ControlModifier);
        EXPECT_EQ(program.document().title(), behindTabs ? "Listino" : "Prova") << "not what is minimised";
        if (behindTabs) continue;
        program.choose(Do::OneWindowAtATime.menu, Do::OneWindowAtATime.item);
        program.key(Qt::Key_W, Qt::ControlModifier);
        EXPECT_EQ(program.document().title(), "Listino") << "it is behind a tab now";
    }
}

TEST(Windows, FillTheFrameAgainWhenAnotherOneCloses) {
    Program program(Rentals);
    DocumentWindow &first = program.window();
    const QRect alone = frameOf(first)->geometry();
    const Answer<Document *> other =
        relatedDocument(program.document(), relationships(program.document())[0].key);
    ASSERT_TRUE(other);
    showDocument(**other);
    const QTemporaryDir folder;
    const Answer<Document *> third = createDocument(folder.filePath("Terza.TB3").toStdString());
    ASSERT_TRUE(third);
    showDocument(**third);
    program.key(Qt::Key_W, Qt::ControlModifier);
    const QMdiSubWindow *next = frameOf(program.window());
    EXPECT_EQ(next->geometry(), next->parentWidget()->rect()) << "below the tabs of the two";
    if (&program.window() == &first) showDocument(**other);
    program.key(Qt::Key_W, Qt::ControlModifier);
    EXPECT_EQ(&program.window(), &first);
    EXPECT_EQ(frameOf(first)->geometry(), alone);
}

TEST(Windows, TakeAlongTheFilesThatNobodySeesWhenTheyClose) {
    Program program(Rentals);
    DocumentWindow &people = program.window();
    program.settle();
    const auto open = [] {
        std::set<Text> titles;
        for (const Document *each : openDocuments())
            titles.insert(each->title());
        return titles;
    };
    ASSERT_EQ(open(), (std::set<Text>{"Noleggi", "Prova"}));
    const std::string path = people.document().path();
    program.key(Qt::Key_W, Qt::ControlModifier);
    EXPECT_EQ(open(), std::set<Text>());

    // One that has a window of its own stays, and so does what it shows.
    Document &again = **openDocument(path);
    showDocument(again);
    program.settle();
    showDocument(**relatedDocument(again, relationships(again)[0].key));
    windowOf(again)->window().select();
    program.key(Qt::Key_W, Qt::ControlModifier);
    EXPECT_EQ(open(), std::set<Text>{"Noleggi"});
}

// The customer shows the orders, and these their rows.
TEST(Windows, TakeAlongWhatTheyHaveShownThroughAClosedOne) {
    Program program(R"(
field Codice number
relationship Ordini
  file Ordini.TB3
  match Codice = Cliente
layout Scheda
  body 200
    portal Ordini 10 10 300 60 rows 3
      field Ordini::Numero 1 1 100 18
table Codice
  1
file Ordini.TB3
field Numero number
field Cliente number
relationship Righe
  file Righe.TB3
  match Numero = Ordine
layout Scheda
  body 200
    portal Righe 10 10 300 60 rows 3
      field Righe::Ordine 1 1 100 18
table Numero | Cliente
  7 | 1
file Righe.TB3
password capo full access
field Ordine number
table Ordine
  7
file Altra.TB3
field Nome text
)");
    const auto pathOf = [&](const char *name) {
        return QString::fromStdString(program.path()).replace("Prova", name);
    };
    {
        User user({[] {
            QTest::keyClicks(QApplication::focusWidget(), "capo");
            QTest::keyClick(dialogs::front(), Qt::Key_Return);
        }});
        program.shell().open({pathOf("Altra")});
        showDocument(*documentAt(program.path()));
        program.shell().open({pathOf("Ordini")});
        program.idle(2);
    }
    const auto isOpen = [&](const char *name) { return documentAt(pathOf(name).toStdString()) != nullptr; };
    ASSERT_TRUE(isOpen("Righe"));
    program.key(Qt::Key_W, Qt::ControlModifier);
    program.idle(2);
    ASSERT_EQ(program.document().title(), "Prova");
    showDocument(*documentAt(pathOf("Altra").toStdString()));
    program.key(Qt::Key_W, Qt::ControlModifier);
    program.idle(2);
    EXPECT_TRUE(isOpen("Righe")) << "else its password would be asked for again";
    program.shell().open({pathOf("Altra")});
    showDocument(*documentAt(program.path()));
    program.key(Qt::Key_W, Qt::ControlModifier);
    EXPECT_EQ(program.document().title(), "Altra");
    EXPECT_EQ(openDocuments().size(), 1u);
}

TEST(Windows, FetchAgainWhatTheyShowOfAClosedFile) {
    const struct {
        std::string password;
        bool byScript; // it had no window then
    } cases[] = {{"", false}, {"", true}, {"password capo full access\n", false}};
    for (const auto &[password, byScript] : cases) {
        std::string source = Rentals;
        source.insert(source.find("field Cliente"), password);
        const auto type = [] {
            QTest::keyClicks(QApplication::focusWidget(), "capo");
            QTest::keyClick(dialogs::front(), Qt::Key_Return);
        };
        std::optional<User> user(std::in_place, password.empty() ? std::vector<std::function<void()>>()
                                                                 : std::vector<std::function<void()>>{type});
        Program program(source.c_str());
        const Answer<Document *> rentals =
            relatedDocument(program.document(), relationships(program.document())[0].key);
        ASSERT_TRUE(rentals);
        user.reset();
        const std::string path = (*rentals)->path();
        DocumentWindow &people = program.window();
        const auto look = [&] { return people.window().widget()->grab().toImage(); };
        const auto fetch = [&] { program.idle(2); };
        program.settle();
        const QImage before = look();
        if (byScript) {
            closeDocument(**rentals);
        } else {
            showDocument(**rentals);
            program.key(Qt::Key_W, Qt::ControlModifier);
        }
        ASSERT_EQ(&program.window(), &people);
        fetch();
        EXPECT_EQ(documentAt(path) != nullptr, password.empty()) << "nobody is asked for a password";
        EXPECT_EQ(look() == before, password.empty());

        // Until somebody works in it again, it gives way as a closed one does.
        constexpr int All = 10, Export = 1;
        const std::vector<std::function<void()>> exports = {[] { dialogs::click(All); },
                                                            [] { dialogs::click(Export); }};
        for (const Command replace : {Do::Recover, Do::ExportRecords, Do::SaveCopy}) {
            CommandCall call = frontCall();
            call.ask = false;
            call.file = path;
            if (replace == Do::ExportRecords) user.emplace(exports);
            EXPECT_EQ(perform(replace, call).code, 0);
            user.reset();
            fetch();
        }
        if (!password.empty()) continue;

        constexpr int Look = 1100; // files are looked after every second
        QTest::qWait(Look);
        fetch();
        QTimer unasked; // a question must not stop the test
        QObject::connect(&unasked, &QTimer::timeout, [] {
            if (dialogs::front()) QTest::keyClick(dialogs::front(), Qt::Key_Escape);
        });
        unasked.start(3000);
        if (byScript) {
            ASSERT_EQ(std::remove(path.c_str()), 0);
            QTest::qWait(Look);
            fetch();
            EXPECT_FALSE(documentAt(path)) << "another program has taken it away";
            continue;
        }
        const QString copy = QString::fromStdString(path) + ".copia";
        ASSERT_TRUE(QFile::copy(QString::fromStdString(path), copy));
        ASSERT_EQ(std::rename(copy.toStdString().c_str(), path.c_str()), 0);
        ASSERT_TRUE(documentAt(path));
        const int replaced = documentAt(path)->id();
        QTest::qWait(Look);
        fetch();
        ASSERT_TRUE(documentAt(path));
        EXPECT_NE(documentAt(path)->id(), replaced) << "another program has put a copy there";

        ASSERT_FALSE(
            setValue(program.window().cursor(), program.field("Noleggi::Bici"), {TextType, {"Blu", {}, {}}}));
        CommandCall call = frontCall();
        call.file = path;
        EXPECT_EQ(perform(Do::SaveCopy, call).code, Fail::CannotCreateFile);
    }
}

// It takes long, so that painting leaves it out; the other file opens in the midst of it.
TEST(Windows, ShowTheTotalOfManyRecords) {
    Program program(R"(
field Numero number
field Giacenza number = Somma (Movimenti::Pezzi)
field Magazzino summary total Giacenza
relationship Movimenti
  file Movimenti.TB3
  match Numero = Articolo
layout Scheda
  body 100
    field Magazzino 10 10 90 18
records 2500
  Numero: {n}
file Movimenti.TB3
field Articolo number
field Pezzi number
layout Scheda
  body 100
    field Articolo 10 10 90 18
    field Pezzi 10 40 90 18
table Articolo | Pezzi
   | 4
  2 | 3
)");
    DocumentWindow &stock = program.window();
    const auto look = [&] {
        program.idle(3);
        return stock.window().widget()->grab().toImage();
    };
    const auto shownAnew = [&] {
        stock.goToRecord(stock.cursor().number() % 2 + 1);
        return look();
    };
    const QImage first = look();
    EXPECT_EQ(first, shownAnew());
    const QTemporaryDir folder;
    ASSERT_TRUE(createDocument(folder.filePath("Altra.TB3").toStdString()));
    stock.refresh();
    EXPECT_EQ(look(), first) << "another file was opened";

    showDocument(**relatedDocument(stock.document(), relationships(stock.document())[0].key));
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    program.click("Articolo");
    program.type("1\t");
    const QImage before = look();
    program.key(Qt::Key_Enter);
    const QImage changed = look();
    EXPECT_EQ(changed, shownAnew()) << "a movement was entered beside it";
    EXPECT_NE(changed, before);
}

// What a customer owes is in the invoices, and what these come to in the visits.
TEST(Windows, FetchWhatEachRowNeedsThatIsSeen) {
    const struct {
        const char *what;
        int customer;
        bool asForm, scrolls;
    } cases[] = {{"another row", 5, false, false},
                 {"after scrolling", 190, false, true},
                 {"a portal's third row", 1, true, false},
                 {"a portal's last row", 1, true, true}};
    for (const auto &[what, customer, asForm, scrolls] : cases) {
        SCOPED_TRACE(what);
        const std::string layouts[] = {R"(
layout Elenco list
  body 20
    field Nome 10 1 200 18
    field "Da pagare" 220 1 100 18
)",
                                       R"(
layout Scheda
  body 200
    portal Fatture 10 10 300 60 rows 3 scrolling
      field Fatture::Totale 1 1 100 18
)"};
        const std::string invoices = std::string("  1 | 1\n  2 | 1\n") +
                                     (scrolls ? "  3 | 1\n  4 | 1\n" : "") + "  9 | " +
                                     std::to_string(customer) + "\n";
        Program program((R"(
field Codice number
  enter serial 1 by 1
field Nome text
field "Da pagare" number = Somma (Fatture::Totale)
  unstored
relationship Fatture
  file Fatture.TB3
  match Codice = Cliente
)" + layouts[asForm] + R"(
records 200
  Codice: {n}
  Nome: Cliente {n}
file Fatture.TB3
field Numero number
field Cliente number
field Totale number = Somma (Visite::Importo)
  unstored
relationship Visite
  file Visite.TB3
  match Numero = Fattura
table Numero | Cliente
)" + invoices + R"(
file Visite.TB3
field Fattura number
field Importo number = Somma (Materiali::Prezzo)
  unstored
relationship Materiali
  file Materiali.TB3
  match Fattura = Fattura
table Fattura
  9
file Materiali.TB3
field Fattura number
field Prezzo number
table Fattura | Prezzo
  9 | 70
file Prova.TB3
)")
                            .c_str());
        const auto fetch = [&] {
            program.idle();
            return openDocuments().size();
        };
        if (scrolls) {
            EXPECT_EQ(fetch(), 3u) << "no row that is seen needs the material";
            asForm ? program.window().showRow(0, 5) : program.window().scrollToEnd(true);
            program.settle();
        }
        EXPECT_EQ(fetch(), 4u);
    }
}

TEST(Windows, OfOneTitleShowTheirFolders) {
    Program program(Rentals);
    const QString alone = frameOf(program.window())->windowTitle();
    const QTemporaryDir folder;
    DocumentWindow &first = program.window();
    const Answer<Document *> second = createDocument(folder.filePath("Prova.TB3").toStdString());
    ASSERT_TRUE(second);
    program.settle();
    EXPECT_NE(frameOf(first)->windowTitle(), alone) << "the other one has no window yet";
    const QString title = frameOf(showDocument(**second))->windowTitle();
    EXPECT_EQ(title, alone + " (" + QFileInfo(folder.path()).fileName() + ")");
    EXPECT_TRUE(program.shell().frame().windowTitle().startsWith(title));
    ASSERT_FALSE(closeDocument(**second));
    program.settle();
    EXPECT_EQ(frameOf(first)->windowTitle(), alone);
}

TEST(Windows, TabsShowAnAmpersand) {
    Program program(Rentals);
    const QTemporaryDir folder;
    const Answer<Document *> second = createDocument(folder.filePath("Rossi & Figli.TB3").toStdString());
    ASSERT_TRUE(second);
    showDocument(**second);
    for (int i = 0; i < 3; ++i) { // behind tabs, beside each other and back
        const auto *tabs = program.shell().frame().findChild<QMdiArea *>()->findChild<QTabBar *>();
        EXPECT_EQ(tabs ? tabs->tabText(1) : "", i == 1 ? "" : "Rossi && Figli");
        program.choose(Do::OneWindowAtATime.menu, Do::OneWindowAtATime.item);
    }
}

TEST(Windows, LayoutsLearnOfRelatedFieldsWhenTheirFileOpens) {
    Program program(Rentals);
    const size_t rental = size_t(program.object("Noleggi::Bici"));
    {
        Action action;
        Layout former = program.window().layout();
        former.objects[rental].dataType = NumberType;
        ASSERT_FALSE(saveLayout(program.document(), former));
        ASSERT_FALSE(action.commit());
    }
    program.restart();
    program.shell().frame().idleNow();
    program.shell().frame().idleNow();
    EXPECT_EQ(program.window().layout().objects[rental].dataType, TextType);
}

TEST(Windows, ARefusedValueIsAskedAboutInItsOwnWindow) {
    Program program(Rentals);
    DocumentWindow &rentals =
        showDocument(**relatedDocument(program.document(), relationships(program.document())[0].key), false);
    DocumentWindow &people = program.window();
    auto *area = program.shell().frame().findChild<QMdiArea *>();
    const auto chooseRentals = [&] {
        area->setActiveSubWindow(frameOf(rentals));
        program.settle();
        return frontWindow() == &rentals;
    };
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    {
        User user({[&] {
            EXPECT_EQ(frontWindow(), &people);
            QTest::keyClick(dialogs::front(), Qt::Key_Escape);
        }});
        EXPECT_FALSE(chooseRentals());
    }
    EXPECT_EQ(program.inField(), "Nome");
    program.type("Bea");
    EXPECT_TRUE(chooseRentals());
    EXPECT_FALSE(ActiveEdit::isActive());
}

// The question takes the button's release away from the slider.
TEST(Windows, ASliderHeldDownAsksOnceAboutARefusedValue) {
    Program program("field Nome text\n  required\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\n"
                    "record\n  Nome: Uno\nrecord\n  Nome: Due\nrecord\n  Nome: Tre\n");
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    auto *slider = program.shell().frame().findChild<QSlider *>("item15");
    int asked = 0;
    QTimer person;
    QObject::connect(&person, &QTimer::timeout, [&] {
        if (!dialogs::front()) return;
        ++asked;
        QTest::mouseRelease(dialogs::front(), Qt::LeftButton);
        QTest::keyClick(dialogs::front(), Qt::Key_Escape);
    });
    person.start(100);
    QTest::mousePress(slider, Qt::LeftButton, {}, {slider->width() - 3, slider->height() / 2});
    EXPECT_TRUE(QTest::qWaitFor([&] { return asked > 0; }));
    QTest::qWait(1000); // it goes on sooner
    EXPECT_EQ(asked, 1);
    EXPECT_EQ(program.window().cursor().number(), 1);
}

TEST(Windows, APressIntoAnotherOneOnlyBringsItToTheFront) {
    Program program(Rentals);
    DocumentWindow &rentals =
        showDocument(**relatedDocument(program.document(), relationships(program.document())[0].key), false);
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    DocumentWindow &people = *frontWindow();
    ASSERT_NE(&people, &rentals);
    const QRect place = frameOf(rentals)->geometry();
    QMainWindow &frame = program.shell().frame();
    const auto press = [&](QWidget *at, QPoint point) {
        QTest::mouseClick(frame.windowHandle(), Qt::LeftButton, {}, at->mapTo(&frame, point));
        program.settle();
    };
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    for (const auto &[at, point] : {std::pair(rentals.window().widget(), QPoint(60, 20)),
                                    {static_cast<QWidget *>(frameOf(rentals)), QPoint(40, 6)}}) {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); }});
        press(at, point);
        EXPECT_EQ(frontWindow(), &people);
        EXPECT_EQ(program.inField(), "Nome");
        EXPECT_EQ(frameOf(rentals)->geometry(), place);
    }
    program.type("Bea");
    press(rentals.window().widget(), {60, 20});
    EXPECT_EQ(frontWindow(), &rentals);
    EXPECT_FALSE(ActiveEdit::isActive());
}

TEST(Windows, APressIntoAnotherOneChoosesTheRecordThatWasSeenThere) {
    std::string source = Rentals;
    source.insert(source.find("1 | Rossa"), "1 | Gialla\n  1 | Verde\n  ");
    Program program(source.c_str());
    DocumentWindow &people = program.window();
    const int bike = program.object("Noleggi::Bici");
    DocumentWindow &rentals =
        showDocument(**relatedDocument(program.document(), relationships(program.document())[0].key));
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    QMainWindow &frame = program.shell().frame();
    const auto press = [&](DocumentWindow &window, const Rect16 &box, bool twice = false) {
        const QPoint at = window.widget()->mapTo(&frame, QPoint(box.left + 5, box.top + 5));
        if (twice)
            QTest::mouseDClick(frame.windowHandle(), Qt::LeftButton, {}, at);
        else
            QTest::mouseClick(frame.windowHandle(), Qt::LeftButton, {}, at);
        program.settle();
        EXPECT_EQ(frontWindow(), &window);
        EXPECT_EQ(program.edited(), "no text");
    };
    const struct {
        const char *field, *typed;
        int row, chosen;
        bool twice;
    } cases[] = {{"Bici", "Blu", 2, 2, false}, {"Cliente", "2", 2, 1, false}, {"Cliente", "1", 1, 2, true}};
    for (const auto &[field, typed, row, chosen, twice] : cases) {
        SCOPED_TRACE(std::string(field) + ' ' + typed);
        showDocument(rentals.document());
        program.click(field);
        program.key(Qt::Key_A, Qt::ControlModifier);
        program.type(typed);
        press(people, people.placeOf({bike, row, 1}), twice);
        const InUse used = inUse(people);
        EXPECT_TRUE(used.isWhole);
        EXPECT_EQ(used.number, chosen) << "where its record is now";
        EXPECT_EQ(program.value("Noleggi::Bici", used.number), "Verde");
    }
    {
        User told({[] { dialogs::click(1); }});
        program.type("x"); // into the field that was clicked, as people may think
    }

    showDocument(rentals.document());
    rentals.showAsList(true);
    const FieldPlace field{program.object("Bici"), 1, 1};
    rentals.goToRecord(2);
    const Rect16 second = rentals.placeOf(field);
    rentals.goToRecord(1);
    showDocument(people.document());
    press(rentals, second);
    EXPECT_EQ(rentals.cursor().number(), 2);
    EXPECT_FALSE(ActiveEdit::isActive());
}

TEST(Windows, MinimisedOnesHaveNoEditAndGetNoCommands) {
    Program program(Rentals);
    DocumentWindow &rentals =
        showDocument(**relatedDocument(program.document(), relationships(program.document())[0].key), false);
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    DocumentWindow &people = *frontWindow();
    program.click("Nome");
    program.key(Qt::Key_A, Qt::ControlModifier);
    program.key(Qt::Key_Delete);
    {
        User user({[] { QTest::keyClick(dialogs::front(), Qt::Key_Escape); }});
        frameOf(people)->showMinimized();
    }
    EXPECT_FALSE(frameOf(people)->isMinimized());
    EXPECT_EQ(program.inField(), "Nome");
    program.type("Bea");
    frameOf(people)->showMinimized();
    program.settle();
    EXPECT_TRUE(frameOf(people)->isMinimized());
    EXPECT_FALSE(ActiveEdit::isActive());
    EXPECT_EQ(frontWindow(), &rentals);
    frameOf(rentals)->showMinimized();
    program.settle();
    EXPECT_EQ(frontWindow(), nullptr);
    EXPECT_FALSE(isEnabled(Do::DeleteRecord, frontCall()));
    program.choose(Do::WindowMenu, 5); // the first file
    ASSERT_NE(frontWindow(), nullptr);
    EXPECT_FALSE(frameOf(*frontWindow())->isMinimized());
}

TEST(Windows, ShowWhatStandsInThemAlsoOneAboveTheOther) {
    Program program("field Nome text\nrecord\nfile Altra.TB3\nfield Nome text\nlayout Scheda\n  body 400\n"
                    "    field Nome 10 10 200 18\n    field Nome 10 40 200 18\nrecord\n");
    const auto isRight = [&] {
        program.settle();
        QWidget &frame = program.shell().frame();
        return frame.screen()->grabWindow(frame.winId()).toImage().convertToFormat(QImage::Format_RGB32) ==
               frame.grab().toImage().convertToFormat(QImage::Format_RGB32);
    };
    program.shell().open({QString::fromStdString(program.path()).replace("Prova.TB3", "Altra.TB3")});
    DocumentWindow &front = program.window();
    program.choose(Do::CascadeWindows.menu, Do::CascadeWindows.item);
    program.click("Nome");
    program.type("Anna\t");
    EXPECT_TRUE(isRight());

    program.type("Bea");
    front.refresh();
    program.settle();
    program.key(Qt::Key_Z, Qt::ControlModifier);
    const QImage undone = front.window().port().image().copy();
    front.refresh();
    program.settle();
    EXPECT_TRUE(front.window().port().image() == undone) << "the other place of the field";

    frameOf(front)->showMinimized();
    program.settle();
    frameOf(program.window())->showMaximized();
    program.key(Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(frontWindow(), &front);
    EXPECT_TRUE(isRight());
}

TEST(Windows, ShowNoValueThatWasUndoneInAnotherOne) {
    Program program(R"(
field Codice number
field Nome text
record
  Codice: 1
  Nome: Anna
file Altra.TB3
field Codice number
relationship Persone
  file Prova.TB3
  match Codice = Codice
layout Scheda
  body 60
    field Persone::Nome 10 10 200 18
record
  Codice: 1
file Prova.TB3
)");
    program.shell().open({QString::fromStdString(program.path()).replace("Prova.TB3", "Altra.TB3")});
    DocumentWindow &other = program.window();
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    program.idle();
    const auto seen = [&] { return other.widget()->grab().toImage(); };
    const QImage before = seen();
    showDocument(*documentAt(program.path()));
    program.click("Nome");
    program.type("Bea");
    other.refresh();
    program.settle();
    EXPECT_NE(seen(), before);
    program.choose(Do::Undo.menu, Do::Undo.item);
    EXPECT_EQ(seen(), before);
}

TEST(Windows, StayMinimizedBehindTheLastStep) {
    Program program("field Nome text\nrecord\nscript Riduci\n  set Nome = \"Ada\"\n  window minimise\n"
                    "script Mostra\n  window restore\n");
    program.choose(Do::TileWindows.menu, Do::TileWindows.item);
    DocumentWindow &window = program.window();
    const auto run = [&](const char *script) {
        ASSERT_FALSE(scripts::startScript(window.document(), scriptByName(window.document(), script)));
        scripts::runToEnd();
        program.settle();
    };
    run("Riduci");
    EXPECT_TRUE(frameOf(window)->isMinimized());
    run("Mostra");
    EXPECT_EQ(frontWindow(), &window);
    EXPECT_EQ(program.value("Nome"), "Ada");
}

// Behind tabs there is nothing to minimise: the person is to be where they were before.
TEST(Windows, GoBehindTheFormerOneWhereTheyLieBehindTabs) {
    Program program(R"(
layout Scheda
  body 100
script Chiama
  open Nascosto.TB3 hidden
  perform Aiuta in Aiuto.TB3
script Aspetta
  open Nascosto.TB3 hidden
  perform Domanda in Aiuto.TB3
file Aiuto.TB3
layout Scheda
  body 100
script Aiuta
  beep
  window minimise
script Domanda
  pause
  open Nascosto.TB3 hidden
  window minimise
file Nascosto.TB3
layout Scheda
  body 100
)");
    Document &document = program.document();
    const auto run = [&](const char *script) {
        ASSERT_FALSE(scripts::startScript(document, scriptByName(document, script)));
        scripts::runToEnd();
        program.settle();
    };
    const auto front = [] { return frontWindow()->document().title(); };
    run("Chiama");
    EXPECT_EQ(front(), "Prova");
    run("Aspetta");
    EXPECT_EQ(front(), "Aiuto") << "the person goes on there";
    scripts::resume();
    scripts::runToEnd();
    program.settle();
    EXPECT_EQ(front(), "Prova");
    EXPECT_EQ(openDocuments().size(), 3u);
}

TEST(Windows, ClosingTheOneThatAScriptWaitsInGivesTheNextItsPlace) {
    Program program("field Nome text\nfile Altra.TB3\nfield Nota text\nscript Aspetta\n  pause\n");
    DocumentWindow &first = program.window();
    program.shell().open({QString::fromStdString(program.path()).replace("Prova.TB3", "Altra.TB3")});
    program.settle();
    ASSERT_FALSE(scripts::startScript(program.document(), scriptByName(program.document(), "Aspetta")));
    scripts::runToEnd();
    program.settle();
    ASSERT_EQ(scripts::state(), scripts::State::Paused);
    program.key(Qt::Key_W, Qt::ControlModifier);
    EXPECT_EQ(frontWindow(), &first);
    EXPECT_TRUE(frameOf(first)->isMaximized());
    EXPECT_TRUE(first.window().widget()->hasFocus());
}

// Without the right to change layouts it is nobody else's.
TEST(Windows, ShowLayoutsAsThePersonHasChosen) {
    for (const auto &[rights, isStored] : {std::pair("edit", false), {"edit design", true}}) {
        SCOPED_TRACE(rights);
        Program program((std::string("field Nome text\nlayout Uno\n  body 50\n    field Nome 10 10 200 18\n"
                                     "layout Due\n  body 50\n    field Nome 10 10 200 18\nrecord\n"
                                     "password capo full access\npassword banco ") +
                         rights + " default\n")
                            .c_str());
        const std::vector<LayoutName> layouts = layoutNames(program.document());
        program.choose(Do::ViewAsList.menu, Do::ViewAsList.item);
        for (const size_t layout : {1, 0}) {
            program.window().goToLayout(layouts[layout].key);
            EXPECT_EQ(program.window().isList(), layout == 0);
        }
        program.restart();
        EXPECT_EQ(program.window().isList(), isStored);
    }
}

TEST(Windows, ListsAreDrawnWhereTheyAreOutdatedOnly) {
    Program program(Rentals);
    program.choose(Do::ViewAsList.menu, Do::ViewAsList.item);
    Window &canvas = program.window().window();
    const QImage whole = canvas.port().image().copy();
    canvas.port().invalRect({0, 0, 20, 5});
    program.settle();
    EXPECT_EQ(canvas.port().image(), whole) << "texts drawn over themselves look bold";
}

TEST(Windows, AtAnotherSizeNothingOfTheFormerOneStays) {
    Program program(R"(
field Nome text
layout Elenco list
  body 20
    field Nome 10 1 200 18
  footer 30 fill #2F6F73
records 80
  Nome: {n}
)");
    for (const Command mode : {Do::BrowseMode, Do::PreviewMode}) {
        program.choose(mode.menu, mode.item);
        for (const QSize size : {QSize(1300, 900), QSize(800, 500), QSize(1000, 700)}) {
            program.shell().frame().resize(size);
            program.settle();
            const QImage seen = program.window().window().port().image().copy();
            program.window().refresh();
            program.settle();
            EXPECT_TRUE(seen == program.window().window().port().image())
                << mode.item << ": " << size.width();
        }
    }
}

TEST(Windows, APreviewThatChangedBehindADialogComesBack) {
    Program program(Rentals);
    program.choose(Do::PreviewMode.menu, Do::PreviewMode.item);
    const QImage page = program.window().window().port().image().copy();
    {
        User user({[&] { tellChanged({{Change::Field, program.document().id(), {}, {}}}); },
                   [] { dialogs::click(1); }});
        dialogs::Dialog(dialogs::makeTemplate("button 1 \"OK\"\n")).next();
    }
    program.idle();
    EXPECT_TRUE(page == program.window().window().port().image());
}

TEST(Windows, TextsTakeTabsAndTheirStops) {
    Program program(Rentals);
    program.choose(Do::ShowTextRuler.menu, Do::ShowTextRuler.item);
    program.click("Nome");
    program.key(Qt::Key_End);
    program.key(Qt::Key_Tab, Qt::ControlModifier);
    program.type("Neri");
    EXPECT_EQ(program.edited(), "Anna\tNeri");
    auto *scale = program.shell().frame().findChild<QWidget *>("scale");
    for (const int at : {80, 160})
        QTest::mouseClick(scale, Qt::LeftButton, {}, QPoint(at, 15));
    program.settle();
    User user({[] {
        EXPECT_GT(qobject_cast<QLineEdit *>(dialogs::item(14))->text().replace(',', '.').toDouble(), 4)
            << "the second one";
        QTest::keyClick(dialogs::front(), Qt::Key_Escape);
    }});
    QTest::mouseDClick(scale, Qt::LeftButton, {}, QPoint(160, 15));
}

TEST(Windows, LettersFindTheValuesOfAMenu) {
    Program program(Rentals);
    const struct {
        const char *typed, *chosen;
    } cases[] = {{"b", "Blu"}, {"verdo", "Verdone"}};
    for (const auto &[typed, chosen] : cases) {
        program.click("Nome");
        QTimer::singleShot(200, [typed = typed] {
            QWidget *menu = QApplication::activePopupWidget();
            ASSERT_NE(menu, nullptr);
            QTest::keyClicks(menu, typed);
            QTest::keyClick(menu, Qt::Key_Return);
        });
        program.key(Qt::Key_Tab);
        QTest::qWait(300);
        EXPECT_EQ(program.value("Bici"), chosen);
    }
}

// With its own opening script, which comes after the last step of the one that opened it.
TEST(Windows, AFileOpenedBehindTheOthersStaysThere) {
    for (const uint32_t option : {0u, uint32_t(Step::OpensHidden)}) {
        Program program(R"(
field Nome text
script Apre
  open Altro.TB3
record
file Altro.TB3
field Nome text
open with script Inizio
script Inizio
  set Nome = "aperto"
record
file Prova.TB3
)");
        Document &main = program.document();
        Script script = *loadScript(main, scriptByName(main, "Apre"));
        script.steps[0].options |= option;
        {
            Action action;
            ASSERT_FALSE(saveScript(main, script));
            ASSERT_FALSE(action.commit());
        }
        program.choose(Do::ScriptsMenu, 1);
        scripts::runToEnd();
        program.settle();
        ASSERT_EQ(openDocuments().size(), 2u);
        EXPECT_EQ(&program.document() == &main, option != 0);
        Document &other = *openDocuments().back();
        showDocument(other);
        EXPECT_EQ(program.value("Nome"), "aperto");
    }
}
