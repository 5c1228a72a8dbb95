// Keeps out of a line edit what Windows text cannot hold: the host would get a question mark.
#pragma once

#include "platform/profile/profile.h"

#include <QValidator>

class WindowsTextValidator : public QValidator {
public:
    using QValidator::QValidator;
    State validate(QString &text, int &) const override {
        bool whole = true;
        toWindowsText(text, &whole);
        return whole ? Acceptable : Invalid;
    }
};
