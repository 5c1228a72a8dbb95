#include "tools/tbmake/reasons.h"

#include <map>

namespace maker {
namespace {

using namespace documents;

const std::map<int, const char *> &reasons() {
    static const std::map<int, const char *> all{
        {Fail::NoMemory, "there is not enough memory"},
        {Fail::NoFile, "the file is not there"},
        {Fail::NoRecord, "there is no such record"},
        {Fail::NoField, "there is no such field, or its type does not take this"},
        {Fail::NoRelationship, "there is no such relationship"},
        {Fail::NoAccess, "the password does not allow it"},
        {Fail::FieldNotWritable, "nothing can be written into this field: it is worked out"},
        {Fail::WrongRelationship, "the relationship lacks one of its two fields"},
        {Fail::NoDate, "this is no date"},
        {Fail::NoTime, "this is no time"},
        {Fail::NoNumber, "this field takes numbers only"},
        {Fail::OutOfRange, "the value lies outside the field's range"},
        {Fail::NotUnique, "another record has this value, and the field is unique"},
        {Fail::NotExisting, "no other record has this value, and the field takes existing ones only"},
        {Fail::NotInList, "the value is not in the field's value list"},
        {Fail::AgainstFormula, "the value breaks the field's check"},
        {Fail::MustNotBeEmpty, "the field is required, and empty"},
        {Fail::Utf16Text, "it is in UTF-16: save it as CSV or as UTF-8 text"},
        {Fail::CannotCreateFile, "the file cannot be made: is there room, and may you write there?"},
        {Fail::CannotOpenFile, "the file cannot be opened"},
        {Fail::DiskFull, "the disk is full"},
        {Fail::WrongFieldName, "a field's name has 1 to 60 characters"},
        {Fail::FieldNameInUse, "there is another field of this name"},
        {Fail::ListNameInUse, "there is another value list of this name"},
        {Fail::NoFullPassword, "the first password must have full access"},
        {Fail::PasswordsDiffer, "there is another such password, or it has more than 31 characters"},
        {Fail::SecondSummary, "records are sorted by one summary at most"},
        {Fail::NotSortable, "records cannot be sorted by this field"},
        {Fail::SortedByAlready, "the records are sorted by this field already"},
        {3102, "the function lacks an argument"},
        {3103, "the function has too many arguments, or a separator is out of place"},
        {3104, "this closing parenthesis has no opening one"},
        {3105, "a closing parenthesis is missing"},
        {3106, "the formula is empty"},
        {3107, "an operator such as + or & is missing between two values"},
        {3108, "there is no such field or function"},
        {3109, "this is no number"},
        {3111, "it would depend on its own result"},
        {3112, "the text's closing quote is missing, or it has more than 250 characters"},
        {3114, "a summary field belongs here"},
        {3116, "Stato knows no such information"},
        {3117, "a value is missing"}};
    return all;
}

} // namespace

std::string reason(const Failure &failure) {
    const auto known = reasons().find(failure.code);
    return known == reasons().end() ? "error " + std::to_string(failure.code) : known->second;
}

} // namespace maker
