#include "catalogue/main/program_test.h"

#include "catalogue/core/ini.h"
#include "catalogue/core/tables.h"

#include <QListWidget>

using namespace catalogue;

namespace {

class Search : public ProgramTest {
protected:
    void SetUp() override {
        ProgramTest::SetUp();
        auto &db = *session().dbArchivio;
        genre = db.value("SELECT ID FROM TAB WHERE TipoTab = 'GENERE' AND TipoRac = 0").toInt();
        db.execute("DELETE FROM MAIN");
        book(1, "La rosa", "fiore", "10", genre, 36526); // 1 January 2000
        book(2, "ÈLITE d'oggi", QVariant(), "1.5", 0, 36527);
        book(3, "100% rosa", "", "20", genre, QVariant());
        book(4, "Rosario", "fiore", "30", 0, 40000);
        window->DBRefresh();
    }
    void book(int id, const QString &title, const QVariant &subtitle, const QString &value, int voice,
              const QVariant &bought) {
        auto &db = *session().dbArchivio;
        const int number = 9000 + id;
        db.execute("INSERT INTO LIB (ID, SottoTitolo) VALUES (?, ?)", {number, subtitle});
        db.execute("INSERT INTO MAIN (TipoRac, RacID, Cod, Titolo, Valore, TABGenereID, DtaAcq) "
                   "VALUES (0, ?, ?, ?, ?, ?, ?)",
                   {number, QString::number(id), title, value.toDouble(), voice, bought});
    }
    QString listed() const { // the codes of the list's rows
        QString codes;
        for (int row = 0; row < window->list()->count(); ++row)
            codes += window->list()->fieldAt(row, "Cod").toString();
        return codes;
    }
    QString current() const { return window->list()->field("Cod").toString(); }
    QString filter() const { return session().clauses[0].filter; }

    // A value goes into the control that shows.
    static void enter(QWidget *dialog, const QString &suffix, const QString &value) {
        if (auto *date = control<QLineEdit>(dialog, "txtDtaValore" + suffix); date->isVisible()) {
            date->setFocus();
            QTest::keyClicks(date, value);
        }
        if (auto *text = control<QLineEdit>(dialog, "txtValore" + suffix); text->isVisible()) {
            text->selectAll();
            text->insert(value);
        }
        if (auto *list = control<QComboBox>(dialog, "cboValore" + suffix); list->isVisible())
            choose(dialog, "cboValore" + suffix, value);
    }

    int genre = 0;
};

struct Case {
    const char *field, *condition, *value, *clause, *found;
};

} // namespace

TEST_F(Search, OneConditionBecomesItsClause) {
    const Case cases[] = {
        {"Titolo", "Contiene", "rosa", " WHERE (MAIN.Titolo Like '*rosa*')", "134"},
        {"Titolo", "Contiene", "èlite D'", " WHERE (MAIN.Titolo Like '*èlite D''*')", "2"},
        {"Titolo", "Contiene", "%", " WHERE (MAIN.Titolo Like '*%*')", "3"},
        {"Titolo", "Contiene", "r?s*o", " WHERE (MAIN.Titolo Like '*r?s*o*')", "4"},
        {"Titolo", "Uguale", "la ROSA", " WHERE (MAIN.Titolo = 'la ROSA')", "1"},
        {"Sottotitolo", "Uguale", "", " WHERE ((LIB.SottoTitolo = '' or LIB.SottoTitolo Is Null) )", "23"},
        {"Sottotitolo", "Diverso", "", " WHERE ((LIB.SottoTitolo <> '' and LIB.SottoTitolo Is Not Null) )",
         "14"},
        {"Sottotitolo", "Diverso", "fiore",
         " WHERE ((LIB.SottoTitolo <> 'fiore' or LIB.SottoTitolo Is Null) )", "23"},
        {"Data di acquisto", "Diverso", "01012000", " WHERE ((MAIN.DtaAcq <> 36526 or MAIN.DtaAcq Is Null) )",
         "234"},
        {"Valore", "Maggiore o uguale", "10", " WHERE (MAIN.Valore >= 10)", "134"},
        {"Valore", "Uguale", "1,5", " WHERE (MAIN.Valore = 1.5)", "2"},
        {"Data di acquisto", "Minore", "02012000", " WHERE (MAIN.DtaAcq < 36527)", "1"},
        {"Genere", "Diverso", "", " WHERE (MAIN.TABGenereID <> 0)", "13"},
    };
    for (const Case &c : cases) {
        inDialog([&](QWidget *dialog) {
            choose(dialog, "cbpCampo(0)", c.field);
            choose(dialog, "cboCondizione(0)", c.condition);
            enter(dialog, "(0)", c.value);
            press(dialog, "cmdFiltro");
            EXPECT_FALSE(dialog->isVisible());
        });
        menu("mnuFiltro");
        EXPECT_EQ(filter(), c.clause);
        EXPECT_EQ(listed(), c.found) << c.clause;
    }
    window->list()->moveLast();
    const QVariant found = window->list()->bookmark();
    menu("mnuEliminaFiltro");
    EXPECT_EQ(window->list()->bookmark(), found) << "whoever has found it goes on in it";
    EXPECT_EQ(listed(), "1234");
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('\n').toStdString();
}

TEST_F(Search, ConditionsJoinFromTopToBottomAndStayInTheDialog) {
    inDialog([&](QWidget *dialog) {
        EXPECT_FALSE(control<QWidget>(dialog, "cbpCampo(1)")->isVisible());
        EXPECT_FALSE(control<QWidget>(dialog, "cboAltro(2)")->isVisible());
        choose(dialog, "cbpCampo(0)", "Titolo");
        enter(dialog, "(0)", "rosa");
        choose(dialog, "cboAltro(1)", "e..");
        choose(dialog, "cbpCampo(1)", "Valore");
        choose(dialog, "cboCondizione(1)", "Maggiore");
        enter(dialog, "(1)", "10");
        choose(dialog, "cboAltro(2)", "o..");
        choose(dialog, "cbpCampo(2)", "Titolo");
        enter(dialog, "(2)", "d'oggi");
        picture(dialog, "filtro");
        press(dialog, "cmdFiltro");
    });
    menu("mnuFiltro");
    EXPECT_EQ(filter(),
              " WHERE (((MAIN.Titolo Like '*rosa*') AND MAIN.Valore > 10) OR MAIN.Titolo Like '*d''oggi*')");
    EXPECT_EQ(listed(), "234");

    inDialog([&](QWidget *dialog) { // as it was left; a join taken away takes the rows below with it
        EXPECT_EQ(control<QLineEdit>(dialog, "txtValore(2)")->text(), "d'oggi");
        choose(dialog, "cboAltro(1)", "");
        EXPECT_FALSE(control<QWidget>(dialog, "cbpCampo(2)")->isVisible());
        press(dialog, "cmdFiltro");
    });
    menu("mnuFiltro");
    EXPECT_EQ(filter(), " WHERE (MAIN.Titolo Like '*rosa*')");
}

TEST_F(Search, ABackupKeepsTheFilterAndTheRecordAndAnotherArchiveDoesNot) {
    const auto title = [&](const char *typed) {
        QString before;
        inDialog([&](QWidget *dialog) {
            before = control<QLineEdit>(dialog, "txtValore(0)")->text();
            choose(dialog, "cbpCampo(0)", "Titolo");
            enter(dialog, "(0)", typed);
            press(dialog, "cmdFiltro");
        });
        menu("mnuFiltro");
        return before;
    };
    title("rosa");
    bScriviStr(scfIni("ManArc"), "db_DirCopie", folder.filePath("copie"));
    for (int copy = 0; copy < 2; ++copy) {
        window->list()->moveTo(1);
        inDialog([](QWidget *dialog) { press(dialog, "cmdCopieSicurezzaHD"); });
        menu("mnuCopie");
        EXPECT_EQ(window->list()->row(), 1) << "what is typed next would go into another record";
        EXPECT_EQ(listed(), "134");
        EXPECT_EQ(title("rosa"), "rosa");
    }
    EXPECT_EQ(user.messages, QStringList(2, "Copia di sicurezza eseguita!"));

    const auto pageAfterALookAtAnotherCollection = [&] {
        control<QTabWidget>(window.get(), "panRecord")->setCurrentIndex(2);
        window->SelezionaRaccolta(2);
        window->SelezionaRaccolta(0);
        return control<QTabWidget>(window.get(), "panRecord")->currentIndex();
    };
    window->list()->moveTo(1);
    EXPECT_EQ(pageAfterALookAtAnotherCollection(), 2);
    EXPECT_EQ(window->list()->row(), 1);
    window->list()->edit();
    window->list()->setField("Titolo", "Viola");
    window->list()->update();
    EXPECT_EQ(pageAfterALookAtAnotherCollection(), 0)
        << "without its title, another record passes for this one";
    ASSERT_TRUE(QFile::copy(folder.filePath("copie/prova.mdb"), folder.filePath("altro.mdb")));
    inDialog([](QWidget *manager) {
        control<QListWidget>(manager, "lstFile")->setCurrentRow(0);
        press(manager, "cmdAprire");
    });
    menu("mnuGestArc");
    EXPECT_EQ(listed(), "1234");
    EXPECT_EQ(window->list()->row(), 0);
    EXPECT_EQ(title("rosa"), "") << "conditions name voices of their archive";
}

TEST_F(Search, AFilterByADeletedVoiceAsksForTheEmptyOneThatItShows) {
    const auto apply = [&] {
        inDialog([&](QWidget *dialog) { press(dialog, "cmdFiltro"); });
        menu("mnuFiltro");
        return listed();
    };
    const QString voice = sql(QStringLiteral("SELECT [Desc] FROM TAB WHERE ID = %1").arg(genre));
    inDialog([&](QWidget *dialog) {
        choose(dialog, "cbpCampo(0)", "Genere");
        enter(dialog, "(0)", voice);
        press(dialog, "cmdFiltro");
    });
    menu("mnuFiltro");
    EXPECT_EQ(listed(), "13");
    session().dbArchivio->execute("DELETE FROM TAB WHERE ID = ?", {genre});
    EXPECT_EQ(apply(), "24");
}

TEST_F(Search, AnArrowOpensTheListOfVoicesInsteadOfChangingTheFilterUnseen) {
    inDialog([&](QWidget *dialog) {
        choose(dialog, "cbpCampo(0)", "Genere");
        auto *voices = control<forms::DataCombo>(dialog, "cboValore(0)");
        QTest::keyClick(voices, Qt::Key_Down);
        EXPECT_TRUE(voices->droppedDown());
        EXPECT_EQ(voices->value(), 0);
        voices->hidePopup();
        press(dialog, "cmdEsci");
    });
    menu("mnuFiltro");
}

TEST_F(Search, TheFilterOpensAgainAtItsConditionsAfterAClickOnAButton) {
    for (const char *button : {"cmdAnnulla", "cmdEsci", "cmdEsci"}) {
        inDialog([&](QWidget *dialog) {
            EXPECT_EQ(dialog->focusWidget()->objectName(), "cbpCampo(0)");
            control<QWidget>(dialog, button)->setFocus();
            press(dialog, button);
        });
        menu("mnuFiltro");
    }
}

TEST_F(Search, WrongValuesChangeNothing) {
    inDialog([&](QWidget *dialog) {
        choose(dialog, "cbpCampo(0)", "Titolo");
        press(dialog, "cmdFiltro");
        choose(dialog, "cbpCampo(0)", "Valore");
        for (const char *none : {"1,5,3", "24,000"}) {
            enter(dialog, "(0)", none);
            press(dialog, "cmdFiltro");
        }
        choose(dialog, "cbpCampo(0)", "Data di acquisto");
        enter(dialog, "(0)", "31022000");
        press(dialog, "cmdFiltro");
        EXPECT_TRUE(dialog->isVisible());
        press(dialog, "cmdEsci");
    });
    menu("mnuFiltro");
    EXPECT_EQ(user.messages,
              (QStringList{"Non e' possibile usare un valore vuoto per la condizione 'Contiene'!",
                           "Specificare un valore numerico per il campo Valore",
                           "Specificare un valore numerico per il campo Valore",
                           "Specificare una data valida per il campo Data di acquisto"}));
    EXPECT_EQ(filter(), "");
}

TEST_F(Search, SortsByUpToThreeColumns) {
    const auto sort = [&](const QStringList &columns, bool down) {
        inDialog([=](QWidget *dialog) {
            for (int i = 0; i < 3; ++i)
                choose(dialog, QStringLiteral("cboCampo(%1)").arg(i), columns[i]);
            if (down) control<QAbstractButton>(dialog, "optDecr")->click();
            picture(dialog, "ordina");
            press(dialog, "cmdElabora");
        });
        menu("mnuOrdina");
        return session().clauses[0].order;
    };
    EXPECT_EQ(sort({"", "Genere", "Valore"}, true), " ORDER BY [Genere] DESC , [Valore] DESC ");
    EXPECT_EQ(listed(), "3142");
    EXPECT_EQ(sort({"Valore", "", ""}, false), " ORDER BY [Valore]");
    EXPECT_EQ(listed(), "2134");
    EXPECT_EQ(sort({"", "", ""}, false), "");
    EXPECT_EQ(listed(), "1234");
}

TEST_F(Search, EnterConfirmsAVoiceBeforeItSorts) {
    inDialog([](QWidget *dialog) {
        auto *column = control<forms::DataCombo>(dialog, "cboCampo(0)");
        column->setFocus();
        QTest::keyClicks(column, "tit");
        ASSERT_TRUE(column->droppedDown());
        QTest::keyClick(column->view(), Qt::Key_Return);
        EXPECT_FALSE(column->droppedDown());
        EXPECT_TRUE(dialog->isVisible());
        EXPECT_EQ(column->text(), "Titolo");
        QTest::keyClick(column, Qt::Key_Return);
        EXPECT_FALSE(dialog->isVisible());
    });
    menu("mnuOrdina");
    EXPECT_EQ(session().clauses[0].order, " ORDER BY [Titolo]");
}

TEST_F(Search, DialogsForgetTheFieldsOfAnotherCollection) {
    menu("mnuTrova");
    auto *find = control<QWidget>(window.get(), "frmTrova");
    const auto last = [](QWidget *dialog, const char *name) {
        auto *fields = control<QComboBox>(dialog, name);
        fields->setCurrentIndex(fields->count() - 1);
    };
    for (int from = 0; from < 8; ++from)
        for (int to = 0; to < 8; ++to) {
            if (from == to) continue;
            window->SelezionaRaccolta(from);
            last(find, "cboCampo");
            inDialog([&](QWidget *dialog) {
                last(dialog, "cbpCampo(0)");
                press(dialog, "cmdEsci");
            });
            menu("mnuFiltro");
            window->SelezionaRaccolta(to);
            EXPECT_EQ(control<QComboBox>(find, "cboCampo")->currentIndex(), 0);
            inDialog([&](QWidget *dialog) {
                EXPECT_EQ(control<QComboBox>(dialog, "cbpCampo(0)")->currentIndex(), 0);
                press(dialog, "cmdEsci");
            });
            menu("mnuFiltro");
        }
}

TEST_F(Search, FindMovesTheListAndAMissKeepsItsPlace) {
    menu("mnuTrova");
    auto *find = control<QWidget>(window.get(), "frmTrova");
    EXPECT_FALSE(control<QWidget>(find, "optSubRac")->isEnabled());
    choose(find, "cboCampo", "Titolo");
    enter(find, "", "rosa");
    picture(find, "trova");
    const auto press = [&](const char *button) {
        ProgramTest::press(find, button);
        return current();
    };
    EXPECT_EQ(press("CSCmdBtn2"), "4");
    EXPECT_EQ(press("cmdSuccessivo"), "4");
    EXPECT_EQ(press("cmdPrecedente"), "3");
    EXPECT_EQ(press("CSCmdBtn1"), "1");
    choose(find, "cboCondizione", "inizia per");
    EXPECT_EQ(press("cmdSuccessivo"), "4");

    // The record found is the one that is edited, and a miss leaves it so.
    enter(find, "", "nulla");
    EXPECT_EQ(press("CSCmdBtn1"), "4");
    auto *title = control<QLineEdit>(window.get(), "txtTitolo");
    title->setText("Rosario nuovo");
    enter(find, "", "La");
    EXPECT_EQ(press("CSCmdBtn1"), "1");
    EXPECT_EQ(sql("SELECT Titolo FROM MAIN WHERE Cod = '4'"), "Rosario nuovo");

    menu("mnuTrova"); // a new search begins with its field
    EXPECT_EQ(find->focusWidget(), control<QWidget>(find, "cboCampo"));

    window->SelezionaRaccolta(2); // an open window follows
    EXPECT_TRUE(control<QWidget>(find, "optSubRac")->isEnabled());
    EXPECT_EQ(control<QAbstractButton>(find, "optRac")->text(), "Nella raccolta principale Audio");
}

// Who looks for a book to see whether it is there would enter it again.
TEST_F(Search, EnterLooksForWhatIsNewInTheWholeList) {
    menu("mnuTrova");
    auto *find = control<QWidget>(window.get(), "frmTrova");
    choose(find, "cboCampo", "Titolo");
    auto *text = control<QLineEdit>(find, "txtValore");
    const auto enter = [&](const QString &typed) {
        text->setFocus();
        if (!typed.isEmpty()) text->selectAll();
        QTest::keyClicks(text, typed);
        QTest::keyClick(text, Qt::Key_Return);
        return current();
    };
    window->list()->moveLast();
    EXPECT_EQ(enter("rosa"), "1");
    for (const char *next : {"3", "4", "4"})
        EXPECT_EQ(enter(""), next);
    EXPECT_EQ(enter("la"), "1");
    window->list()->moveLast();
    EXPECT_EQ(enter("la"), "1") << "typed anew";
    EXPECT_EQ(enter("nuovo"), "1");
    window->list()->moveLast();
    session().dbArchivio->execute("UPDATE MAIN SET Titolo = 'Nuovo' WHERE Cod = '2'");
    EXPECT_EQ(enter(""), "2") << "not found before";
    choose(find, "cboCondizione", "inizia per");
    text->setText("r");
    press(find, "cmdSuccessivo");
    EXPECT_EQ(current(), "4") << "a button goes on from the current record";
    for (const char *found : {"1", "1"}) {
        choose(find, "cboCondizione", "contiene");
        text->setText("la");
        press(find, "cmdSuccessivo");
        EXPECT_EQ(current(), found) << "what stands above it is found, too";
    }
}

TEST_F(Search, FindKnowsVoicesThatWereAddedMeanwhileAndGoesOnWithItsOwn) {
    menu("mnuTrova");
    auto *find = control<QWidget>(window.get(), "frmTrova");
    choose(find, "cboCampo", "Genere");
    auto *voices = control<QComboBox>(find, "cboValore");
    voices->setCurrentIndex(
        voices->findText(sql("SELECT Desc FROM TAB WHERE ID = " + QString::number(genre))));
    QTest::keyClick(find, Qt::Key_Return);
    EXPECT_EQ(current(), "1");
    QApplication::setActiveWindow(window.get());
    session().dbArchivio->execute("INSERT INTO TAB (TipoTab, TipoRac, [Desc]) VALUES ('GENERE', 0, 'Aaa')");
    QApplication::setActiveWindow(find);
    EXPECT_GE(voices->findText("Aaa"), 0);
    QTest::keyClick(find, Qt::Key_Return);
    EXPECT_EQ(current(), "3");
}

TEST_F(Search, PastingInFindShowsNoOtherCollection) {
    menu("mnuTrova");
    auto *field = control<forms::DataCombo>(control<QWidget>(window.get(), "frmTrova"), "cboCampo");
    for (const Qt::Key letter : {Qt::Key_V, Qt::Key_A}) {
        QTest::keyClick(field, letter, Qt::ControlModifier);
        field->showPopup();
        QTest::keyClick(field->view(), letter, Qt::ControlModifier);
        EXPECT_EQ(session().iRacCorrente, 0) << letter;
    }
    QTest::keyClick(field, Qt::Key_M, Qt::ControlModifier);
    EXPECT_EQ(session().iRacCorrente, 5) << "the others do";
}

TEST_F(Search, EnterInTheFilterGoesOnToTheValue) {
    inDialog([](QWidget *dialog) {
        auto *value = control<QLineEdit>(dialog, "txtValore(0)");
        for (const char *name : {"cbpCampo(0)", "cboCondizione(0)"}) {
            auto *list = control<forms::DataCombo>(dialog, name);
            list->setFocus();
            QTest::keyClick(list, Qt::Key_Return);
            EXPECT_EQ(dialog->focusWidget(), value) << name;
        }
        QTest::keyClicks(value, "3");
        QTest::keyClick(value, Qt::Key_Return);
        EXPECT_FALSE(dialog->isVisible());
    });
    menu("mnuFiltro");
    EXPECT_EQ(listed(), "3");
}

TEST_F(Search, FindVisitsEveryMatchingTrackInListOrder) {
    auto &db = *session().dbArchivio;
    db.execute("DELETE FROM AUD");
    db.execute("DELETE FROM AUDSUB");
    for (int item : {1, 2, 3, 4}) {
        db.execute("INSERT INTO AUD (ID) VALUES (?)", {item});
        db.execute("INSERT INTO MAIN (TipoRac, RacID, Cod) VALUES (2, ?, ?)", {item, QString::number(item)});
    }
    const auto track = [&](int item, const char *title) {
        db.execute("INSERT INTO AUDSUB (AudID, Titolo) VALUES (?, ?)", {item, title});
    };
    track(3, "Valzer 5");
    track(1, "valzer 1");
    track(1, "Marcia");
    track(1, "Valzer 2");
    track(2, "Marcia");
    track(3, "Valzer 6");
    window->SelezionaRaccolta(2);
    menu("mnuTrova");
    auto *find = control<QWidget>(window.get(), "frmTrova");
    const auto ask = [&] {
        control<QAbstractButton>(find, "optSubRac")->click();
        choose(find, "cboCampo", "Titolo");
        enter(find, "", "valzer");
    };
    ask();
    const auto visit = [&](const char *first, const char *further) {
        QStringList seen;
        for (const char *button : {first, further, further, further, further}) {
            inDialog([&](QWidget *sub) {
                EXPECT_EQ(sub->focusWidget()->objectName(), "grdSub") << "what is typed on changes no track";
                seen += current() + ":" + control<QLineEdit>(sub, "txtSubAudTitolo")->text();
                sub->close();
            });
            press(find, button);
        }
        return seen.join(", ");
    };
    EXPECT_EQ(visit("CSCmdBtn1", "cmdSuccessivo"), "1:valzer 1, 1:Valzer 2, 3:Valzer 5, 3:Valzer 6");
    EXPECT_EQ(session().iRacCorrente, 2);
    EXPECT_EQ(current(), "3");
    EXPECT_TRUE(QTest::qWaitFor([&] { return QApplication::activeWindow() == find; }))
        << "the next text typed would go into the record";
    EXPECT_EQ(visit("CSCmdBtn2", "cmdPrecedente"), "3:Valzer 6, 3:Valzer 5, 1:Valzer 2, 1:valzer 1");

    // Nothing is left of the search when the archive has been closed.
    inDialog([](QWidget *sub) { sub->close(); });
    press(find, "CSCmdBtn1");
    window->ConArchivioChiuso({}, false);
    ask();
    EXPECT_EQ(visit("cmdSuccessivo", "cmdSuccessivo"), "3:Valzer 5, 3:Valzer 6");

    window->CancellaMultiplo(); // without items there are no tracks either
    user.messages.clear();
    press(find, "CSCmdBtn1");
    EXPECT_TRUE(user.messages.isEmpty()) << user.messages.join('\n').toStdString();
}
