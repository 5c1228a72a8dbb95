// The example's invoice, drawn anew by mouse and keyboard: the program then shows it as the one that tbmake
// made.
#include "platform/toolbox/colours.h"
#include "runtime/design/designer_test.h"

#include <QAbstractButton>
#include <QColorDialog>
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QRegularExpression>

namespace design {
namespace {

using dialogs::click;
using dialogs::item;
using Doings = std::vector<std::function<void()>>;

// Dozens of dialogs: quicker than others.
struct User : dialogs::User {
    explicit User(Doings doings) : dialogs::User(std::move(doings)) { timer.setInterval(5); }
};

void typeKeys(QWidget *widget, const QString &text) {
    for (const QChar key : text)
        QTest::sendKeyEvent(QTest::Click, widget,
                            key < QChar(128) ? QTest::asciiToKey(key.toLatin1()) : Qt::Key_unknown,
                            QString(key), Qt::NoModifier);
}
void type(QWidget *box, const QString &text) {
    box->setFocus();
    QTest::keyClick(box, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(box, Qt::Key_Delete);
    typeKeys(box, text);
}
void type(int number, const Text &text) {
    type(item(number), toQString(text));
}
void tick(int number, bool on) {
    if (auto *box = static_cast<QAbstractButton *>(item(number)); box->isChecked() != on)
        QTest::keyClick(box, Qt::Key_Space);
}
void pick(int popup, const Text &text) {
    auto *box = static_cast<QComboBox *>(item(popup));
    QTest::keyClick(box, Qt::Key_Home);
    for (int i = box->findText(toQString(text)); i > 0; --i)
        QTest::keyClick(box, Qt::Key_Down);
}

// Whenever a palette is open it asks for another colour, and types that.
class Painter {
public:
    Painter() {
        QObject::connect(&m_timer, &QTimer::timeout, [this] {
            if (auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget())) {
                menu->setActiveAction(menu->actions().last());
                QTest::keyClick(menu, Qt::Key_Return);
            } else if (auto *dialog = qobject_cast<QColorDialog *>(QApplication::activeModalWidget())) {
                for (QLineEdit *line : dialog->findChildren<QLineEdit *>())
                    if (line->text().startsWith('#')) type(line, name());
                QTest::keyClick(dialog, Qt::Key_Return);
            }
        });
        m_timer.start(10);
    }
    void take(Colour colour) { m_colour = colour; }

private:
    QString name() const {
        return QColor(int(m_colour & 255), int(m_colour >> 8 & 255), int(m_colour >> 16 & 255)).name();
    }
    QTimer m_timer;
    Colour m_colour = Black;
};

class Drafter {
public:
    Drafter(Designer &designer, Layout wanted) : m_designer(designer), m_wanted(std::move(wanted)) {}

    void draw() {
        {
            User user({[] { type(4, "Copia"), click(11); }, [] { click(1); }});
            m_designer.choose(Do::LayoutsMenu, 1);
        }
        m_designer.choose(Do::DrawMode.menu, Do::DrawMode.item);
        m_designer.choose(23, 11);                             // the grid is off
        ask({23, 16}, {[] { pick(3, GetIndString(19, 5)); }}); // places in pixels
        parts();
        for (size_t i = 0; i < m_wanted.objects.size() && !testing::Test::HasFailure(); ++i)
            if (m_wanted.objects[i].kind != LayoutObject::GroupEnd &&
                m_wanted.objects[i].kind != LayoutObject::GroupBegin)
                object(i);
    }
    const Layout &drawn() { return editor().layout(); }

private:
    Editor &editor() { return editorOf(m_designer.document()); }
    QWidget *canvas() { return m_designer.window().window().widget(); }
    QWidget *control(const char *name) {
        QWidget *found = m_designer.shell().frame().findChild<QWidget *>(name);
        EXPECT_TRUE(found) << name;
        return found;
    }
    void use(Tool tool) {
        QTest::mouseClick(control(qPrintable(QString("tool%1").arg(int(tool)))), Qt::LeftButton);
    }
    void drag(const Rect16 &rect) {
        const Rect16 at = toUnits(rect, m_designer.window().drawing());
        m_designer.drag({at.left, at.top}, {at.right, at.bottom});
    }
    void place(int side, int value) {                // in its box
        m_designer.shell().frame().activateWindow(); // dialogs leave nobody in front here
        m_designer.settle();
        QWidget *box = control(qPrintable(QString("place%1").arg(side)));
        type(box, QString::number(value));
        QTest::keyClick(box, Qt::Key_Enter);
        m_designer.settle();
    }
    void fill(Colour colour) {
        m_painter.take(colour);
        m_designer.choose(Do::FillColourMenu, 199);
    }
    void ask(Command command, Doings doings) {
        doings.push_back([] { click(1); });
        User user(std::move(doings));
        m_designer.choose(command.menu, command.item);
    }

    void parts() {
        for (int i = int(drawn().parts.size()) - 1; i >= 0; --i) {
            const auto wanted =
                std::ranges::find(m_wanted.parts, drawn().parts[size_t(i)].kind, &LayoutPart::kind);
            editor().selectPart(i);
            if (wanted == m_wanted.parts.end()) {
                m_designer.key(Qt::Key_Delete);
                continue;
            }
            place(5, wanted->height);
            if (wanted->fillPattern > 1) fill(wanted->fillColour);
        }
        ASSERT_EQ(drawn().parts.size(), m_wanted.parts.size());
        for (size_t i = 0; i < drawn().parts.size(); ++i)
            EXPECT_EQ(toStored(drawn().parts[i]), toStored(m_wanted.parts[i]));
    }

    // The object just made; within a button's group its text.
    const LaidObject &made() {
        const int index = indexOf(drawn(), *editor().selection().begin());
        const LaidObject &object = drawn().objects.at(size_t(index));
        return object.kind == LayoutObject::GroupEnd ? drawn().objects.at(size_t(index - 1)) : object;
    }

    void object(size_t index) {
        const LaidObject &wanted = m_wanted.objects[index];
        switch (wanted.kind) {
        case LayoutObject::TextObject:
            index > 0 && m_wanted.objects[index - 1].kind == LayoutObject::GroupBegin
                ? button(m_wanted.objects[index - 1], wanted)
                : text(wanted);
            break;
        case LayoutObject::Field:
            field(wanted);
            break;
        case LayoutObject::Portal:
            portal(wanted);
            break;
        case LayoutObject::Graphic:
            picture(wanted);
            break;
        default:
            use(wanted.kind == LayoutObject::FallingLine ? Tool::Line : Tool::Rectangle);
            // A line has both its ends.
            drag(wanted.kind == LayoutObject::FallingLine
                     ? Rect16{wanted.rect.left, wanted.rect.top, int16_t(wanted.rect.right - 1),
                              wanted.rect.bottom}
                     : wanted.rect);
        }
        ASSERT_EQ(editor().selection().size(), 1u) << "object " << index;
        format(wanted);
        if (wanted.kind == LayoutObject::FallingLine) return; // its rectangle has the pen around it
        moveTo(wanted.rect);
        Rect16 rect = wanted.rect;
        if (wanted.kind == LayoutObject::TextObject)
            rect.bottom = std::max(rect.bottom, made().rect.bottom); // never lower than its text
        EXPECT_EQ(made().rect, rect) << "object " << index;
    }

    void text(const LaidObject &wanted) {
        use(Tool::Text);
        // A click into a text would go on with that one.
        const bool taken = std::ranges::any_of(drawn().objects, [&](const LaidObject &other) {
            return other.kind == LayoutObject::TextObject &&
                   insetRect(other.rect, -3, -3).contains(wanted.rect.topLeft());
        });
        drag(taken ? Rect16{710, 150, 800, 170} : wanted.rect);
        typeKeys(canvas(), toQString(withMergedNames(m_designer.document(), wanted.data.text).text));
        QTest::keyClick(canvas(), Qt::Key_Enter);
        m_designer.settle();
    }
    void button(const LaidObject &group, const LaidObject &face) {
        use(Tool::Button);
        User user({[&] {
                       const Text name = group.stepCode == Step::PerformScript ? GetIndString(8302, 1)
                                         : group.stepCode == Step::GoToLayout  ? GetIndString(8302, 2)
                                                                               : GetIndString(8302, 3);
                       Text target =
                           group.stepCode == Step::GoToRelated
                               ? itemName(m_designer.document(), ItemStore::Relationships, group.dataKey)
                               : Text();
                       for (const ScriptName &script : scriptNames(m_designer.document()))
                           if (group.stepCode == Step::PerformScript && script.key == group.dataKey)
                               target = script.name;
                       for (const LayoutName &layout : layoutNames(m_designer.document()))
                           if (group.stepCode == Step::GoToLayout && layout.key == group.dataKey)
                               target = layout.name;
                       typeKeys(item(3), toQString(name + target));
                   },
                   [&] { type(4, face.data.text.text), click(1); }});
        drag(face.rect);
    }
    void field(const LaidObject &wanted) {
        use(Tool::Field);
        Document &document = m_designer.document();
        User user({[&] {
                       if (!wanted.relationship.empty())
                           pick(5, itemName(document, ItemStore::Relationships, wanted.relationship));
                   },
                   [&] {
                       const Text name = fieldName(document, {wanted.relationship, wanted.field});
                       const size_t colons = name.find("::");
                       typeKeys(item(3), toQString(colons == Text::npos ? name : name.substr(colons + 2)));
                       tick(4, false);
                   },
                   [] { click(1); }});
        drag(wanted.rect);
    }
    void portal(const LaidObject &wanted) {
        use(Tool::Portal);
        const PortalFormat &look = wanted.data.portal;
        m_painter.take(look.alternateColour);
        User user({[&] {
                       pick(4,
                            itemName(m_designer.document(), ItemStore::Relationships, wanted.relationship));
                       type(13, std::to_string(wanted.portalRows));
                       tick(5, wanted.portalFlags & Scrolls), tick(6, wanted.portalFlags & Alternates),
                           tick(17, wanted.portalFlags & MayDelete);
                   },
                   [&] {
                       if (wanted.portalFlags & Alternates) click(8);
                   },
                   [] { click(1); }});
        drag(wanted.rect);
    }
    void picture(const LaidObject &wanted) {
        const QString path = m_folder.filePath("marchio.png");
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        Contents contents(*readItem(m_designer.document(), ItemStore::LayoutGraphics, wanted.dataKey));
        file.write(QByteArray::fromStdString(*contents.part("PICT")));
        file.close();
        QMimeData data;
        data.setUrls({QUrl::fromLocalFile(path)});
        const Rect16 at = toUnits(wanted.rect, m_designer.window().drawing());
        EXPECT_TRUE(m_designer.drop(data, {at.left, at.top}));
    }

    void moveTo(const Rect16 &rect) {
        const int wanted[] = {rect.width(), rect.height(), rect.left, rect.top}, sides[] = {4, 5, 0, 1};
        for (int i = 0; i < 4; ++i) {
            const Rect16 now = made().rect;
            const int values[] = {now.width(), now.height(), now.left, now.top};
            if (values[i] != wanted[i]) place(sides[i], wanted[i]);
        }
    }

    void format(const LaidObject &wanted) {
        if (wanted.kind == LayoutObject::Field || wanted.kind == LayoutObject::TextObject)
            textFormat(wanted.data.field.text);
        if (wanted.kind != LayoutObject::Field) box(wanted);
        if ((made().options ^ wanted.options) & NotPrinted) ask(Do::ObjectPrinting, {[] { tick(5, true); }});
        if (wanted.kind != LayoutObject::Field) return;
        const FieldFormat &format = wanted.data.field;
        if (wanted.displayStyle != made().displayStyle ||
            (made().fieldOptions ^ wanted.fieldOptions) & NoEntry)
            ask(Do::FieldDisplay,
                {[&] {
                     pick(5, GetIndString(8306, wanted.displayStyle + 1));
                     tick(8, !(wanted.fieldOptions & NoEntry));
                 },
                 [&] {
                     if (!format.valueList.empty())
                         pick(7, itemName(m_designer.document(), ItemStore::ValueLists, format.valueList));
                 }});
        box(wanted);
        if (toStored(format).substr(18, 36) != toStored(made().data.field).substr(18, 36) &&
            wanted.dataType == NumberType)
            number(format.number);
        if (format.date.form != made().data.field.date.form && wanted.dataType == DateType)
            ask({Do::ValuesMenu, 2}, {[] { click(5); }});
    }
    void textFormat(const documents::TextFormat &wanted) {
        const auto now = [&]() -> const documents::TextFormat & { return made().data.field.text; };
        if (now().size != wanted.size) ask(Do::OtherSize, {[&] { type(3, std::to_string(wanted.size)); }});
        if (now().face != wanted.face) m_designer.choose(Do::StyleMenu, wanted.face == Face::Plain ? 1 : 2);
        if (now().colour != wanted.colour) {
            m_painter.take(wanted.colour);
            m_designer.choose(Do::ColourMenu, 199);
        }
        if (alignmentOf(now()) != alignmentOf(wanted)) {
            const int alignment = alignmentOf(wanted);
            m_designer.choose(Do::AlignmentMenu, alignment == JustRight    ? 3
                                                 : alignment == JustCentre ? 2
                                                                           : 1);
        }
        if ((now().flags ^ wanted.flags) & 0x180)
            m_designer.choose(Do::AlignmentMenu, 6 + (wanted.flags >> 7 & 3));
    }
    static const GraphicAttributes &boxOf(const LaidObject &object) {
        if (object.kind == LayoutObject::Field) return object.data.field.box;
        return object.kind == LayoutObject::Portal ? object.data.portal.rows : object.attributes;
    }
    void box(const LaidObject &wanted) {
        const GraphicAttributes &look = boxOf(wanted);
        if (wanted.kind == LayoutObject::Field && made().data.field.borders != wanted.data.field.borders)
            ask(Do::ObjectBox, {[&] {
                    constexpr uint8_t sides[] = {TopLine, LeftLine, BottomLine, RightLine};
                    for (int i = 0; i < 4; ++i)
                        tick(10 + i, wanted.data.field.borders & sides[i]);
                }});
        const bool showsLine = wanted.kind != LayoutObject::Field || wanted.data.field.borders ||
                               wanted.displayStyle == RadioButtons;
        if (showsLine && look.penPattern > 1 && boxOf(made()).penColour != look.penColour) {
            m_painter.take(look.penColour);
            m_designer.choose(Do::LineColourMenu, 199);
        }
        if (look.fillPattern > 1 &&
            (boxOf(made()).fillPattern <= 1 || boxOf(made()).fillColour != look.fillColour))
            fill(look.fillColour);
        if (look.fillPattern <= 1 && boxOf(made()).fillPattern > 1) m_designer.choose(17, 1);
    }
    void number(const NumberFormat &wanted) {
        const unsigned flags = wanted.flags;
        m_painter.take(wanted.negativeColour);
        ask({Do::ValuesMenu, 1}, {[=] { click(flags & 1 ? 4 : 6); },
                                  [=] {
                                      tick(11, flags & 8), tick(13, flags & 4), tick(16, flags & 0x2000),
                                          tick(19, flags & 2), tick(23, flags & 0x1000);
                                  },
                                  [&] {
                                      if (flags & 8) type(12, std::to_string(wanted.decimals));
                                      if (!(flags & 4)) return;
                                      pick(14, GetIndString(8303, flags & 0x0800 ? 1 : 2));
                                      type(15, wanted.currency);
                                  }});
    }

    Designer &m_designer;
    const Layout m_wanted;
    Painter m_painter;
    QTemporaryDir m_folder;
};

// With few records: how many there are makes no difference to what is drawn.
std::string example(const char *records) {
    QFile file(SOURCE_DIR "/../examples/Bottega.txt");
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    QString source = QString::fromUtf8(file.readAll());
    source.replace("Fatture.TB3", "Prova.TB3"); // as the program's tests name their file
    source.replace(QRegularExpression("^records \\d+", QRegularExpression::MultilineOption), records);
    return source.toStdString();
}

QImage shown(Designer &designer, const Text &layout, WindowMode mode) {
    DocumentWindow &window = designer.window();
    window.setMode(Browse);
    for (const LayoutName &each : layoutNames(designer.document()))
        if (each.name == layout) window.goToLayout(each.key);
    window.setMode(mode);
    QTest::qWait(mode == Preview ? 200 : 20);
    window.updateNow();
    return window.window().widget()->grab().toImage();
}

TEST(Redraw, TheExamplesInvoiceLooksAsItsSourceMadeIt) {
    const std::string source = example("records 4");
    Designer designer(source.c_str(), SOURCE_DIR "/../examples");
    Text invoice = "Fattura";
    Bytes key;
    for (const LayoutName &layout : layoutNames(designer.document()))
        if (layout.name == invoice) key = layout.key;
    Drafter drafter(designer, *loadLayout(designer.document(), key));
    drafter.draw();
    const auto compare = [&](const char *when) {
        for (const WindowMode mode : {Browse, Find, Preview}) {
            const QImage wanted = shown(designer, invoice, mode), drawn = shown(designer, "Copia", mode);
            EXPECT_TRUE(wanted == drawn) << when << ", in mode " << int(mode);
            if (wanted == drawn || !qEnvironmentVariableIsSet("KEEP_PICTURES"))
                continue; // a folder, to look at them
            const QString path = qEnvironmentVariable("KEEP_PICTURES") + '/' + when + QString::number(mode);
            wanted.save(path + " wanted.png");
            drawn.save(path + " drawn.png");
        }
    };
    compare("with records");
    designer.window().setMode(Browse);
    designer.choose(Do::FindOmitted.menu, Do::FindOmitted.item);
    EXPECT_EQ(designer.window().cursor().count(), 0);
    compare("without records");
}

} // namespace
} // namespace design
