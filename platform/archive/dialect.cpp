#include "platform/archive/dialect.h"

#include "platform/archive/connection.h"

#include <QRegularExpression>

namespace archive {
namespace {

struct Token {
    enum Kind { Space, Word, Name, Text, Number, Symbol } kind;
    QString text; // of names and texts without their quotes
    bool is(const char *word) const {
        return kind == Word && text.compare(QLatin1String(word), Qt::CaseInsensitive) == 0;
    }
    bool isSymbol(const char *symbol) const { return kind == Symbol && text == QLatin1String(symbol); }
    bool isName() const { return kind == Word || kind == Name; }
};

using Tokens = QList<Token>;

// What stands between quotes, a doubled closing quote standing for itself. at moves behind it.
QString quotedPart(const QString &sql, qsizetype &at, QChar close) {
    QString text;
    for (++at; at < sql.size(); ++at) {
        if (sql[at] != close) {
            text += sql[at];
        } else if (at + 1 < sql.size() && sql[at + 1] == close) {
            text += sql[at++];
        } else {
            ++at;
            return text;
        }
    }
    fail(Error::General, "Istruzione non valida: manca la chiusura di un testo o di un nome");
}

Tokens tokensOf(const QString &sql) {
    static const QRegularExpression plain(
        R"((\s+)|([\p{L}_][\p{L}\p{N}_$]*)|(\d+(?:\.\d+)?(?:[eE][+-]?\d+)?|\.\d+)|(<>|<=|>=|!=|==|\|\||\?\d*|[-+*/%=<>(),.;&|~]))",
        QRegularExpression::UseUnicodePropertiesOption);
    const Token::Kind kinds[] = {Token::Space, Token::Word, Token::Number, Token::Symbol};
    Tokens tokens;
    for (qsizetype at = 0; at < sql.size();) {
        const QChar c = sql[at];
        if (c == '\'') {
            tokens << Token{Token::Text, quotedPart(sql, at, '\'')};
        } else if (c == '[' || c == '"') {
            tokens << Token{Token::Name, quotedPart(sql, at, c == '[' ? ']' : '"')};
        } else {
            const auto match = plain.match(sql, at, QRegularExpression::NormalMatch,
                                           QRegularExpression::AnchorAtOffsetMatchOption);
            if (!match.hasMatch())
                fail(Error::General, QString("Istruzione non valida: carattere '%1'").arg(c));
            tokens << Token{kinds[match.lastCapturedIndex() - 1], match.captured()};
            at = match.capturedEnd();
        }
    }
    while (!tokens.isEmpty() && (tokens.last().kind == Token::Space || tokens.last().isSymbol(";")))
        tokens.removeLast();
    return tokens;
}

QString escaped(const QString &text) {
    static const QRegularExpression special(R"(([\\%_]))");
    return QString(text).replace(special, R"(\\1)");
}

QString written(const Token &token) {
    switch (token.kind) {
    case Token::Name:
        return identifier(token.text);
    case Token::Text:
        return quoted(token.text);
    default:
        return token.text;
    }
}

qsizetype skipSpace(const Tokens &tokens, qsizetype at) {
    while (at < tokens.size() && tokens[at].kind == Token::Space)
        ++at;
    return at;
}

// The stored queries after FROM and JOIN, with their columns.
QList<QStringList> sourcesOf(const Tokens &tokens, const ColumnsOf &queryColumns) {
    QList<QStringList> sources;
    for (qsizetype i = 0; i < tokens.size(); ++i) {
        if (!tokens[i].is("FROM") && !tokens[i].is("JOIN")) continue;
        const qsizetype name = skipSpace(tokens, i + 1);
        if (name >= tokens.size() || !tokens[name].isName()) continue;
        const QStringList columns = queryColumns(tokens[name].text);
        if (!columns.isEmpty()) sources << columns;
    }
    return sources;
}

class Writer {
public:
    Writer(const Tokens &tokens, const QList<QStringList> &sources, bool condition)
        : tokens_(tokens), sources_(sources), condition_(condition) {}

    QString write() {
        QString text;
        while (at_ < tokens_.size())
            text += piece();
        return text;
    }

private:
    QString piece() {
        const Token &token = tokens_[at_++];
        if (token.is("WHERE") || token.is("HAVING") || token.is("ON")) condition_ = true;
        if (token.is("LIKE")) return "LIKE " + pattern();
        if (condition_ && (token.isSymbol("=") || token.isSymbol("<>"))) return comparison(token);
        if (token.isName()) return name(token);
        return written(token);
    }

    // A name, or table.column over a stored query.
    QString name(const Token &token) {
        if (at_ + 1 < tokens_.size() && tokens_[at_].isSymbol(".") && tokens_[at_ + 1].isName()) {
            const QString column = tokens_[at_ + 1].text;
            at_ += 2;
            for (const QStringList &columns : sources_)
                for (const QString &name : {token.text + '.' + column, column})
                    if (columns.contains(name, Qt::CaseInsensitive)) return identifier(name);
            return identifier(token.text) + '.' + identifier(column);
        }
        if (token.is("TRUE")) return "-1";
        if (token.is("FALSE")) return "0";
        // DEFAULT is a column here, except in DEFAULT VALUES.
        const qsizetype following = skipSpace(tokens_, at_);
        if (token.is("DEFAULT") && !(following < tokens_.size() && tokens_[following].is("VALUES")))
            return identifier(token.text);
        return written(token);
    }

    QString pattern() {
        at_ = skipSpace(tokens_, at_);
        // An untranslated pattern would silently find nothing.
        if (at_ >= tokens_.size() || tokens_[at_].kind != Token::Text)
            fail(Error::General, "Istruzione non valida: dopo LIKE e' richiesto un testo");
        const QString text = escaped(tokens_[at_++].text).replace('*', '%').replace('?', '_');
        return quoted(text) + R"( ESCAPE '\')";
    }

    // SQLite's own = ignores the case of the letters A to Z only.
    QString comparison(const Token &token) {
        const qsizetype value = skipSpace(tokens_, at_);
        if (value >= tokens_.size() || tokens_[value].kind != Token::Text) return token.text;
        at_ = value + 1;
        return (token.text == "=" ? " LIKE " : " NOT LIKE ") + quoted(escaped(tokens_[value].text)) +
               R"( ESCAPE '\')";
    }

    const Tokens &tokens_;
    const QList<QStringList> &sources_;
    bool condition_; // = compares, and does not assign
    qsizetype at_ = 0;
};

QString written(const Tokens &tokens, const QList<QStringList> &sources, bool condition) {
    return Writer(tokens, sources, condition).write().trimmed();
}

// Splits at the top-level tokens that match; brackets are kept whole.
template <typename Matches> QList<qsizetype> topLevel(const Tokens &tokens, Matches matches) {
    QList<qsizetype> found;
    int depth = 0;
    for (qsizetype i = 0; i < tokens.size(); ++i) {
        if (tokens[i].isSymbol("(")) ++depth;
        if (tokens[i].isSymbol(")")) --depth;
        if (depth == 0 && matches(tokens[i])) found << i;
    }
    return found;
}

QList<OrderTerm> orderTerms(const Tokens &tokens, const QList<QStringList> &sources) {
    QList<OrderTerm> terms;
    auto ends = topLevel(tokens, [](const Token &t) { return t.isSymbol(","); }) << tokens.size();
    qsizetype begin = 0;
    for (qsizetype end : ends) {
        Tokens term = tokens.mid(begin, end - begin);
        begin = end + 1;
        term.removeIf([](const Token &t) { return t.kind == Token::Space; });
        OrderTerm result;
        if (term.size() > 1 && (term.last().is("DESC") || term.last().is("ASC")))
            result.direction = term.takeLast().text.toUpper();
        if (term.isEmpty()) fail(Error::General, "Istruzione non valida: manca una colonna dopo ORDER BY");
        result.expression = written(term, sources, false);
        if (term.size() == 1 && term[0].isName())
            result.column = term[0].text;
        else if (term.size() == 3 && term[1].isSymbol(".") && result.expression.count('"') == 2)
            result.column = result.expression.mid(1, result.expression.size() - 2);
        terms << result;
    }
    return terms;
}

// SELECT ... FROM name [WHERE ...] [ORDER BY ...] and nothing else; otherwise the parts stay empty.
void split(const Tokens &tokens, const QList<QStringList> &sources, Translation &result) {
    const auto clauses = topLevel(tokens, [](const Token &t) {
        for (const char *word :
             {"SELECT", "DISTINCT", "FROM", "WHERE", "ORDER", "GROUP", "HAVING", "UNION", "LIMIT", "JOIN"})
            if (t.is(word)) return true;
        return false;
    });
    qsizetype next = 0;
    const auto clause = [&](const char *word, int words = 1) {
        if (next >= clauses.size() || !tokens[clauses[next]].is(word)) return Tokens();
        qsizetype begin = clauses[next++] + 1;
        if (words == 2) begin = skipSpace(tokens, begin) + 1;
        return tokens.mid(begin, (next < clauses.size() ? clauses[next] : tokens.size()) - begin);
    };
    const Tokens columns = clause("SELECT");
    Tokens from = clause("FROM");
    const Tokens where = clause("WHERE"), order = clause("ORDER", 2);
    from.removeIf([](const Token &t) { return t.kind == Token::Space; });
    const auto isCall = [](const Token &t) { return t.isSymbol("("); }; // might be an aggregate
    if (next < clauses.size() || from.size() != 1 || !from[0].isName() ||
        std::any_of(columns.begin(), columns.end(), isCall))
        return;
    result.columns = written(columns, sources, false);
    result.source = from[0].text;
    result.where = written(where, sources, true);
    if (!order.isEmpty()) result.order = orderTerms(order, sources);
}

} // namespace

Translation translate(const QString &sql, const ColumnsOf &queryColumns) {
    const Tokens tokens = tokensOf(sql);
    const QList<QStringList> sources = sourcesOf(tokens, queryColumns);
    Translation result;
    result.text = written(tokens, sources, false);
    split(tokens, sources, result);
    return result;
}

QList<OrderTerm> orderOf(const QString &statement) {
    const Tokens tokens = tokensOf(statement);
    const auto order = topLevel(tokens, [](const Token &t) { return t.is("ORDER"); });
    if (order.isEmpty()) return {};
    return orderTerms(tokens.mid(skipSpace(tokens, order.last() + 1) + 1), {});
}

QString translateCondition(const QString &condition, const QStringList &columns) {
    return written(tokensOf(condition), {columns}, true);
}

} // namespace archive
