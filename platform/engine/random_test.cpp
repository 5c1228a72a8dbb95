// Random operations on files and on a plain model in memory, which must agree in each answer. More of them:
// ENGINE_TEST_OPERATIONS=1000000

#include "platform/engine/engine.h"
#include "platform/engine/test_folder.h"

#include <gtest/gtest.h>

#include <random>

using namespace engine;

namespace {

using Path = std::vector<std::string>; // compares as keys must: unsigned bytes, shorter first

struct Node {
    std::string datum;
    bool large = false, subTree = false;
};

// One file: each path with its node. Parents are always there.
class Model {
public:
    std::map<Path, Node> nodes;

    static bool below(const Path &path, const Path &top) {
        return path.size() > top.size() && std::equal(top.begin(), top.end(), path.begin());
    }
    std::map<Path, Node>::iterator behind(const Path &top) {
        auto at = nodes.upper_bound(top);
        while (at != nodes.end() && below(at->first, top))
            ++at;
        return at;
    }
    int remove(const Path &top, bool itself) {
        auto first = itself ? nodes.lower_bound(top) : nodes.upper_bound(top), last = behind(top);
        int count = int(std::distance(first, last));
        nodes.erase(first, last);
        return count;
    }
    Node &make(Path path) {
        for (Path parent = path; parent.size() > 1;) {
            parent.pop_back();
            nodes[parent];
        }
        return nodes[path];
    }
    bool isSubTree(const Path &path) {
        if (path.empty()) return true;
        auto at = nodes.find(path);
        return at != nodes.end() && (at->second.large || at->second.subTree || behind(path) != std::next(at));
    }
};

struct ModelCursor {
    int file = 0;
    Path base, at = {""};

    Path reach(const Path &key) {
        if (key.empty()) return base;
        at = base;
        at.insert(at.end(), key.begin(), key.end());
        return at;
    }
    void enter(Path path) {
        if (path.back().empty()) path.pop_back();
        base = at = path;
        at.push_back("");
    }
};

class RandomTest : public testing::Test {
protected:
    TestFolder folder;
    std::mt19937 random{20};
    Model models[2], saved[2];
    std::array<Cursor, 6> cursors;
    std::array<ModelCursor, 6> twins;

    int any(int below) { return int(random() % unsigned(below)); }

    std::string anyElement() {
        static const std::string few[] = {"",
                                          std::string(1, 0),
                                          "\1",
                                          "\2",
                                          "\3",
                                          "\5",
                                          "\xFF",
                                          std::string("\0\0", 2),
                                          std::string("\0\xFF", 2),
                                          "\1\1",
                                          std::string("\1\0", 2),
                                          "\xFF\1"};
        if (any(3)) return few[any(std::size(few))];
        return {char(any(256)), char(any(3) * 127)};
    }
    Path anyKey() {
        Path key(size_t(any(8) ? 1 + any(3) : 0));
        for (auto &one : key)
            one = anyElement();
        // The marker stands at the end only.
        for (size_t i = 0; i + 1 < key.size(); ++i)
            if (key[i].empty()) key[i] = "\7";
        return key;
    }
    static Bytes stored(const Path &key) {
        Bytes bytes;
        for (auto &one : key)
            bytes += element(one);
        return bytes;
    }
    std::string anyDatum(int most) {
        return std::string(size_t(any(4) ? any(12) : any(most)), char('a' + any(26)));
    }

    void reopen() {
        for (Cursor &cursor : cursors)
            cursor = Cursor();
        for (int file : {0, 1}) {
            Cursor root;
            ASSERT_EQ(open(folder / std::to_string(file), false, root), kOk);
            for (size_t i = 0; i < cursors.size(); ++i)
                if (i % 2 == size_t(file)) cursors[i] = root;
        }
        for (size_t i = 0; i < twins.size(); ++i)
            twins[i] = {int(i % 2), {}, {""}};
    }

    void keyed(Cursor &cursor, ModelCursor &twin);
    void step(Cursor &cursor, ModelCursor &twin, bool forward);
    void walk(const Cursor &cursor, const ModelCursor &twin);
    void columns(const Cursor &cursor, const ModelCursor &twin);
    void subTree(Cursor &cursor, ModelCursor &twin);
    void copyNode(Cursor &cursor, ModelCursor &twin);
};

void RandomTest::keyed(Cursor &cursor, ModelCursor &twin) {
    Path key = anyKey(), path = twin.reach(key);
    auto &nodes = models[twin.file].nodes;
    auto found = nodes.find(path);
    Datum datum;
    switch (any(6)) {
    case 0:
        ASSERT_EQ(cursor.get(stored(key), datum), found != nodes.end());
        if (found == nodes.end()) break;
        ASSERT_EQ(datum.large, found->second.large);
        ASSERT_EQ(datum.bytes, datum.large ? "" : found->second.datum);
        break;
    case 1:
        ASSERT_EQ(cursor.getLarge(stored(key), datum.bytes), found != nodes.end());
        ASSERT_EQ(datum.bytes, found != nodes.end() ? found->second.datum : "");
        break;
    case 2: // removing is rarer than putting, so that the tree grows
        if (path.empty() || any(3)) {
            ASSERT_EQ(cursor.exists(stored(key)), path.empty() || found != nodes.end());
        } else {
            ASSERT_EQ(cursor.remove(stored(key)), models[twin.file].remove(path, true) > 0);
        }
        break;
    case 3: {
        std::string data = anyDatum(9000);
        ASSERT_EQ(cursor.putLarge(stored(key), data), !path.empty());
        if (path.empty()) break;
        models[twin.file].remove(path, true);
        models[twin.file].make(path) = {data, true, false};
        break;
    }
    default: {
        std::string data = anyDatum(989);
        ASSERT_EQ(cursor.put(stored(key), data), !path.empty());
        if (path.empty()) break;
        auto &node = models[twin.file].make(path);
        node.datum = data;
        node.large = false;
        if (any(4) || key.empty() || key.back().empty()) break;
        std::vector<KeyedDatum> records{{stored(key), data}}; // and some below it at once
        for (int more = any(4); more > 0; --more) {
            key.push_back(anyElement() + "\7");
            records.push_back({stored(key), anyDatum(989)});
            path.push_back(key.back());
            auto &below = models[twin.file].nodes[path];
            below.datum = records.back().datum;
            below.large = false;
            if (any(2)) break;
            key.pop_back();
            path.pop_back();
        }
        ASSERT_TRUE(cursor.putMany(records));
    }
    }
}

void RandomTest::step(Cursor &cursor, ModelCursor &twin, bool forward) {
    auto &model = models[twin.file];
    Path parent(twin.at.begin(), twin.at.end() - 1);
    auto next = forward ? model.behind(twin.at) : model.nodes.lower_bound(twin.at);
    bool found = forward ? next != model.nodes.end() : next != model.nodes.begin();
    if (found && !forward) --next;
    found = found && Model::below(next->first, parent);
    Path expected;
    if (found) {
        expected.assign(next->first.begin(), next->first.begin() + long(parent.size()) + 1);
        found = !expected.back().empty();
    }
    Bytes key = "same";
    Datum datum;
    bool withDatum = any(2);
    ASSERT_EQ(forward ? cursor.next(key, withDatum ? &datum : nullptr)
                      : cursor.prev(key, withDatum ? &datum : nullptr),
              found);
    ASSERT_EQ(key, found ? element(expected.back()) : "same");
    if (!found) return;
    twin.at = expected;
    Node &node = model.nodes[expected];
    if (withDatum) {
        ASSERT_EQ(datum.large, node.large);
        ASSERT_EQ(datum.bytes, node.large ? "" : node.datum);
    }
}

void RandomTest::walk(const Cursor &cursor, const ModelCursor &twin) {
    const Path key = anyKey();
    Path from = twin.base;
    from.insert(from.end(), key.begin(), key.end());
    const auto &nodes = models[twin.file].nodes;
    auto expected = key.empty() ? nodes.upper_bound(from) : nodes.lower_bound(from);
    int most = any(50);
    cursor.walk(stored(key), [&](std::string_view found, std::string_view datum) {
        if (expected == nodes.end() || !Model::below(expected->first, twin.base)) {
            ADD_FAILURE() << "behind the last: " << keyText(found);
            return false;
        }
        const auto &[path, node] = *expected++;
        EXPECT_EQ(found, stored(Path(path.begin() + long(twin.base.size()), path.end())));
        EXPECT_EQ(datum, node.large ? "" : node.datum);
        return --most > 0;
    });
    EXPECT_TRUE(most <= 0 || expected == nodes.end() || !Model::below(expected->first, twin.base));
}

void RandomTest::columns(const Cursor &cursor, const ModelCursor &twin) {
    const std::vector<Path> keys{{anyElement() + "\7"}, {any(2) ? "\1" : "\5"}, {}};
    const std::string from = any(2) ? "" : anyElement();
    std::string found, expected;
    cursor.columns(
        {stored(keys[0]), stored(keys[1]), {}},
        [&](std::string_view record, size_t key, std::optional<std::string_view> datum) {
            found += keyText(record) + std::to_string(key) + std::string(datum.value_or("large")) + ";";
            return true;
        },
        from.empty() ? Bytes() : element(from));
    for (const auto &[path, node] : models[twin.file].nodes) {
        const size_t depth = path.size() - std::min(twin.base.size(), path.size());
        if (depth < 1 || depth > 2 || !Model::below(path, twin.base) || path[twin.base.size()] < from)
            continue;
        const size_t key = depth == 1 ? 2 : path.back() == keys[0][0] ? 0 : 1;
        if (depth == 2 && path.back() != keys[key][0]) continue;
        expected += keyText(element(path[twin.base.size()])) + std::to_string(key) +
                    (node.large ? "large" : node.datum) + ";";
    }
    EXPECT_EQ(found, expected);
}

void RandomTest::subTree(Cursor &cursor, ModelCursor &twin) {
    size_t other = size_t(any(int(cursors.size())));
    Path key = anyKey();
    if (key.empty()) key = {"\5"};
    int how = any(8);
    if (how < 3) { // do not sink for ever
        key = {"\1"};
        twin = {twin.file, {}, {""}};
        cursor = Cursor(cursor.file());
    }
    if (how == 3) {
        ASSERT_TRUE(cursor.enter(cursors[other]));
        ModelCursor from = twin;
        twins[other].file = from.file;
        twins[other].enter(from.at);
        return;
    }
    Path path = twin.reach(key), plain = path;
    if (plain.back().empty()) plain.pop_back();
    auto &model = models[twin.file];
    bool make = how == 4, found = model.isSubTree(plain);
    if (make) {
        ASSERT_EQ(cursor.make(stored(key), cursors[other]), !plain.empty());
        if (plain.empty()) return;
        model.remove(plain, true);
        model.make(plain).subTree = true;
    } else {
        ASSERT_EQ(cursor.find(stored(key), cursors[other]), found);
        if (!found) return;
    }
    twins[other].file = twin.file;
    twins[other].enter(path);
}

void RandomTest::copyNode(Cursor &cursor, ModelCursor &twin) {
    size_t other = size_t(any(int(cursors.size())));
    Path key = anyKey(), targetKey = anyKey();
    auto full = [](const ModelCursor &of, const Path &key) {
        Path path = of.base;
        path.insert(path.end(), key.begin(), key.end());
        if (!path.empty() && path.back().empty()) path.pop_back();
        return path;
    };
    Path from = full(twin, key), to = full(twins[other], targetKey);
    auto &source = models[twin.file], &target = models[twins[other].file];
    if (to.empty() || to.size() > 12 || source.nodes.size() > 3000) return;
    bool replace = any(2), there = from.empty() || source.nodes.count(from);
    ASSERT_EQ(copy(cursor, stored(key), cursors[other], stored(targetKey), replace), there ? kOk : kMissing);
    if (!there || (&source == &target && from == to)) return;
    std::map<Path, Node> copied;
    for (auto &[path, node] : source.nodes)
        if (path == from || Model::below(path, from)) {
            Path moved = to;
            moved.insert(moved.end(), path.begin() + long(from.size()), path.end());
            copied[moved] = node;
        }
    if (replace) target.remove(to, true);
    if (from.empty() && !target.isSubTree(to)) {
        target.remove(to, true);
        target.make(to).subTree = true;
    }
    target.make(to);
    for (auto &[path, node] : copied)
        target.nodes[path] = node;
}

TEST_F(RandomTest, AgreesWithAPlainModel) {
    const char *wish = std::getenv("ENGINE_TEST_OPERATIONS");
    const int count = wish ? std::atoi(wish) : 60000;
    for (const char *name : {"0", "1"}) {
        Cursor root;
        ASSERT_EQ(create(folder / name, "", root), kOk);
    }
    reopen();
    std::unique_ptr<Transaction> open[2];
    for (int i = 0; i < count && !HasFatalFailure(); ++i) {
        SCOPED_TRACE("operation " + std::to_string(i));
        size_t which = size_t(any(int(cursors.size())));
        Cursor &cursor = cursors[which];
        ModelCursor &twin = twins[which];
        int what = any(1000), file = twin.file;
        if (what < 420) {
            keyed(cursor, twin);
        } else if (what < 440) {
            if (any(2)) flush(cursor); // then it is read from the disk
            any(4) ? walk(cursor, twin) : columns(cursor, twin);
        } else if (what < 860) {
            for (int steps = 1 + any(5), forward = any(3); steps > 0 && !HasFatalFailure(); --steps)
                step(cursor, twin, forward != 0);
        } else if (what < 980) {
            subTree(cursor, twin);
        } else if (what < 985) {
            copyNode(cursor, twin);
        } else if (what < 990) {
            ASSERT_EQ(flush(cursor), kOk);
        } else if (what < 997) {
            if (open[file]) {
                bool commit = any(2);
                ASSERT_TRUE(!commit || open[file]->commit());
                if (!commit) models[file] = saved[file];
                open[file].reset();
            } else {
                open[file] = std::make_unique<Transaction>(cursor);
                saved[file] = models[file];
            }
        } else {
            for (auto &transaction : open) {
                ASSERT_TRUE(!transaction || transaction->commit());
                transaction.reset();
            }
            ASSERT_EQ(verify(cursor), kOk) << lastMessage();
            if (models[file].nodes.size() > 4000) {
                models[file].nodes.clear();
                Cursor root(cursor.file());
                Bytes key;
                for (root.exists(Bytes(1, '\0')), root.remove(Bytes(1, '\0')); root.next(key);)
                    ASSERT_TRUE(root.remove(key));
                ASSERT_EQ(compress(cursor), kOk);
            }
            reopen();
        }
    }
}

} // namespace
