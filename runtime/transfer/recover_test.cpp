#include "runtime/scripts/test_solution.h"
#include "runtime/transfer/transfer.h"

#include <QFile>
#include <gtest/gtest.h>

namespace transfer {
namespace {

TEST(Recover, IsAskedForAndTold) {
    scripts::Solution solution("field Nome text\nlayout Scheda\n  body 100\n    field Nome 10 10 200 18\n"
                               "table Nome\n  Anna\n  Bruno\nscript Vuoto\n  go to record first\n");
    addRecoverCommand();
    const QTemporaryDir folder;
    const std::string file = folder.filePath("Bottega.TB3").toStdString();
    const auto damage = [&] {
        QFile::remove(QString::fromStdString(file));
        ASSERT_EQ(maker::make("field Nome text\ntable Nome\n  Carla\n", file), "");
        QFile bytes(QString::fromStdString(file));
        ASSERT_TRUE(bytes.open(QFile::ReadWrite));
        bytes.seek(4096); // the first page of the tree: nothing opens without it
        bytes.write(QByteArray(512, 'x'));
    };
    damage();
    Relationship through;
    {
        Action action;
        through.name = "Bottega";
        through.file = *addFileReference(solution.document(), file);
        ASSERT_FALSE(action.commit());
    }
    EXPECT_FALSE(relatedDocument(solution.document(), through));
    solution.answers.reports.clear();
    solution.answers.files = {file};
    CommandCall call = frontCall();
    EXPECT_EQ(perform(Do::Recover, call).code, 0);
    EXPECT_EQ(solution.answers.asked, std::vector<int>{29});
    Document *recovered = relatedDocument(solution.document(), through).valueOr(nullptr);
    ASSERT_TRUE(recovered);
    EXPECT_EQ(recovered->recordCount(), 1);
    closeDocument(*recovered);

    // Cancelled, and an open file.
    call = frontCall();
    EXPECT_EQ(perform(Do::Recover, call).code, Fail::Stopped);
    solution.answers.files = {solution.document().path()};
    EXPECT_EQ(perform(Do::Recover, call).code, Fail::CannotCreateFile);

    // As a script's step, without dialogs.
    damage();
    solution.answers.asked.clear();
    Action action;
    Step step{Step::Recover,
              Step::HasFile | Step::WithoutDialog,
              {},
              {},
              *addFileReference(solution.document(), file)};
    Script script = *loadScript(solution.document(), scriptByName(solution.document(), "Vuoto"));
    script.steps = {step};
    EXPECT_FALSE(saveScript(solution.document(), script));
    EXPECT_FALSE(action.commit());
    solution.run("Vuoto");
    EXPECT_TRUE(solution.answers.asked.empty());
    EXPECT_TRUE(solution.answers.reports.empty());
    EXPECT_TRUE(QFile::exists(folder.filePath("Bottega danneggiato 2.TB3")));
}

} // namespace
} // namespace transfer
