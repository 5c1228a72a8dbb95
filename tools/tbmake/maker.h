// Makes solution files from a readable source; README.md tells how it is written.
//
//     ASSERT_EQ(maker::make(R"(
//         field Nome text
//         field Anni number
//         table Nome | Anni
//           Rossi | 30
//     )", path), "");
//
// The files are closed when it answers, and can be opened like any other.
#pragma once

#include "runtime/documents/documents.h"

#include <string>
#include <string_view>

namespace maker {

// What is wrong, with its line and what to write instead; empty when all went well. Then `path` is a new
// file, and so is every further file of the source, beside it. After a mistake
// all that was there before is still there.
// `folder`: where the source names pictures from.
std::string make(std::string_view source, const std::string &path, const std::string &folder = ".");

// Writes such a file as the former generation had it, as far as that could hold it: see README.md. What is
// wrong, or nothing.
std::string makeFormer(const std::string &path, const std::string &former);

// The other way: a source that makes such a file again, for people to read and for tests to compare.
std::string describe(documents::Document &document);

} // namespace maker
