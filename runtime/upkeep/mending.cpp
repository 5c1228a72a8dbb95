#include "runtime/upkeep/mending.h"

#include "platform/resources/resources.h"
#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/scripts.h"
#include "runtime/formulas/formulas.h"
#include "runtime/layouts/layouts.h"

#include <algorithm>
#include <set>

namespace upkeep {
namespace {

constexpr int Texts = 517;
enum {
    FormulaLost = 20,
    ObjectsLost,
    LayoutMade,
    ScriptLost,
    NewLayoutName,
    NewScriptName,
    RelationshipLost
};

class Mending {
public:
    Mending(Document &document, Mended &mended) : m_document(document), m_mended(mended) {}

    Failure run() {
        using Step = Failure (Mending::*)();
        for (const Step step : {&Mending::mendFormulas, &Mending::mendRelationships, &Mending::mendLayouts,
                                &Mending::mendScripts}) {
            Action action;
            if (Failure failure = (this->*step)()) return failure;
            action.note({Change::Items, m_document.id(), {}, {}});
            if (Failure failure = action.commit()) return failure;
        }
        Action action;
        if (Failure failure = rebuildDependencies(m_document)) return failure;
        return action.commit();
    }

private:
    void note(int text, const Text &about) {
        m_mended.notes.push_back(resources::GetIndString(Texts, text, {about}));
    }

    // Entries of an order whose items are gone. Answers those that stand in it.
    std::set<Bytes> mendOrder(const Bytes &order, const Bytes &trees) {
        std::set<Bytes> listed;
        FileSlot slot = m_document.write();
        for (const Bytes &position : DBKeysBelow(slot, order)) {
            Text key;
            const bool stays = DBGet(slot, order + position, key) && IsValidKey(key) &&
                               DBKeyExists(slot, trees + key) && listed.insert(key).second;
            if (!stays) DBDelete(slot, order + position);
        }
        return listed;
    }

    // ---- Fields

    // A formula is compiled again from its text. Without that the field keeps the values that it has.
    Failure mendFormulas() {
        FileSlot slot = m_document.write();
        for (const Bytes &field : fieldsInOrder(m_document)) {
            FieldDefinition definition;
            if (!GetFieldDefinition(m_document, field, definition)) continue;
            const bool calculates = definition.isCalculation() || definition.options & EntersFormula;
            const bool worksOut =
                !calculates || compileAgain(slot, field, at::field::Formula, at::field::Code);
            const bool checks = !(definition.validation & ValidFormula) ||
                                compileAgain(slot, field, at::field::Rule, at::field::RuleCode);
            if (worksOut && checks) continue;
            if (!worksOut && definition.isCalculation()) definition.storageKind = FieldDefinition::Data;
            if (!worksOut) definition.options &= uint16_t(~EntersFormula);
            if (!checks) definition.validation &= uint16_t(~ValidFormula);
            note(FormulaLost, fieldName(m_document, {{}, field}));
            if (!DBPutRecord(slot, at::Fields + field + at::field::Definition, definition))
                return engineFailure();
        }
        return {};
    }

    bool compileAgain(FileSlot &slot, const Bytes &field, const Bytes &text, const Bytes &code) {
        const Bytes entry = at::Fields + field;
        Bytes stored, compiled;
        if (DBBigGet(slot, entry + code, compiled) && !compiled.empty()) return true;
        formulas::Formula formula;
        if (!DBBigGet(slot, entry + text, stored) ||
            formulas::compile(m_document, formulas::formulaText(m_document, stored), formula))
            return false;
        return DBBigPut(slot, entry + code, formula.code);
    }

    Failure mendRelationships() {
        for (const Bytes &key : itemKeys(m_document, ItemStore::Relationships)) {
            const Answer<Relationship> found = relationship(m_document, key);
            FieldDefinition match;
            if (found && GetFieldDefinition(m_document, found->masterField, match)) continue;
            note(RelationshipLost, itemName(m_document, ItemStore::Relationships, key));
            if (Failure failure = deleteNamedItem(m_document, ItemStore::Relationships, key)) return failure;
        }
        return {};
    }

    // ---- Layouts

    bool isKnown(const Bytes &relationship) {
        return relationship.empty() || documents::relationship(m_document, relationship);
    }

    bool isUseful(const layouts::LaidObject &object) {
        FieldDefinition definition;
        switch (object.kind) {
        case LayoutObject::Field:
            if (!object.relationship.empty()) return IsValidKey(object.field) && isKnown(object.relationship);
            return GetFieldDefinition(m_document, object.field, definition);
        case LayoutObject::TextObject:
            return !object.data.text.text.empty();
        case LayoutObject::Graphic:
            return bool(readItem(m_document, ItemStore::LayoutGraphics, object.dataKey));
        case LayoutObject::Portal:
            return isKnown(object.relationship);
        default:
            return true;
        }
    }

    static bool isBracket(const layouts::LaidObject &object) {
        return object.kind == LayoutObject::GroupBegin || object.kind == LayoutObject::GroupEnd;
    }
    static bool isNested(const std::vector<layouts::LaidObject> &objects) {
        int depth = 0;
        for (const layouts::LaidObject &object : objects) {
            depth += (object.kind == LayoutObject::GroupBegin) - (object.kind == LayoutObject::GroupEnd);
            if (depth < 0) return false;
        }
        return depth == 0;
    }

    Failure mendLayouts() {
        FileSlot slot = m_document.write();
        const std::set<Bytes> listed = mendOrder(at::LayoutOrder, at::Layouts);
        const std::vector<Bytes> positions = DBKeysBelow(slot, at::LayoutOrder);
        uint16_t next = positions.empty() ? uint16_t(1) : uint16_t(NumberKeyToReal(positions.back()) + 1);
        int whole = 0;
        for (const Bytes &key : DBKeysBelow(slot, at::Layouts)) {
            Answer<layouts::Layout> layout;
            if (IsValidKey(key)) layout = layouts::loadLayout(m_document, key);
            if (!layout) {
                if (DBDelete(slot, at::Layouts + key).failed()) return engineFailure();
                continue;
            }
            if (!listed.contains(key) && !DBPut(slot, at::LayoutOrder + IdKey(next++), key))
                return engineFailure();
            if (Failure failure = mendLayout(*layout, ++whole)) return failure;
        }
        if (whole) return {};
        layouts::Layout made =
            layouts::defaultLayout(m_document, resources::GetIndString(Texts, NewLayoutName) + " 1", true);
        note(LayoutMade, made.name);
        return layouts::saveLayout(m_document, made);
    }

    Failure mendLayout(layouts::Layout &layout, int number) {
        if (layout.name.empty())
            layout.name = resources::GetIndString(Texts, NewLayoutName) + ' ' + std::to_string(number);
        size_t lost = std::erase_if(layout.objects, [&](const auto &object) { return !isUseful(object); });
        if (!isNested(layout.objects)) lost += std::erase_if(layout.objects, isBracket);
        if (lost) note(ObjectsLost, layout.name);
        return layouts::saveLayout(m_document, layout);
    }

    // ---- Scripts

    Failure mendScripts() {
        mendOrder(at::ScriptOrder, at::Scripts);
        FileSlot slot = m_document.write();
        if (DBDelete(slot, at::ScriptMenu).failed()) return engineFailure();
        int number = 0;
        for (const Bytes &key : DBKeysBelow(slot, at::Scripts)) {
            Answer<Script> script;
            if (IsValidKey(key)) script = loadScript(m_document, key);
            if (script) {
                ++number;
                if (script->name.empty())
                    script->name =
                        resources::GetIndString(Texts, NewScriptName) + ' ' + std::to_string(number);
                if (Failure failure = saveScript(m_document, *script)) return failure;
                continue;
            }
            Text name;
            DBGet(slot, at::Scripts + key + at::script::Name, name);
            note(ScriptLost, name);
            if (DBDelete(slot, at::Scripts + key).failed()) return engineFailure();
        }
        mendOrder(at::ScriptOrder, at::Scripts); // without those
        return {};
    }

    Document &m_document;
    Mended &m_mended;
};

} // namespace

Failure mendDefinitions(const std::string &path, Mended &mended) {
    const Answer<Document *> document = openUnasked(path);
    if (!document) return document.failure();
    const Failure failure = Mending(**document, mended).run();
    const Failure closing = closeDocument(**document, true);
    return failure ? failure : closing;
}

} // namespace upkeep
