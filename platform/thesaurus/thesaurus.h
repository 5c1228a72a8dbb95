// Words of like meaning, by MyThes.
//
// A thesaurus file (".mth") is a small settings file that names the two data files:
//
//     [Thesaurus]
//     Indice=th_it_IT_v2.idx
//     Dati=th_it_IT_v2.dat
//
// Names without a folder are looked for beside it, then among the system's thesauri.
#pragma once

#include <QByteArrayList>
#include <QString>
#include <QStringList>
#include <memory>
#include <vector>

class MyThes;

class Thesaurus {
public:
    struct Meaning {
        QString kind;      // abbreviation of the part of speech: "s.m.", "agg."
        QStringList words; // never empty
    };

    // Nothing when the file, or one that it names, cannot be read.
    static std::unique_ptr<Thesaurus> open(const QString &path);
    ~Thesaurus();

    // The word's meanings, also for "Casa" or "CASA"; none when it is unknown.
    std::vector<Meaning> find(const QString &word) const;

    // The entries around the place where the word would stand in the alphabet, `count` at most.
    QStringList near(const QString &word, int count) const;

private:
    Thesaurus() = default;

    std::unique_ptr<MyThes> data_;
    QByteArrayList entries_; // in the order of their bytes
};
