// Steps that decide what runs next.
#include "runtime/scripts/ownsteps.h"

#include "runtime/documents/stepparameters.h"

namespace scripts {
namespace {

Answer<bool> isConditionTrue(StepCall &call) {
    const Answer<FieldValue> value = workOutStep(call, NumberType, ResultFor::Condition);
    if (value.failed()) return value.failure();
    return value && formulas::isTrue(*value);
}

// A number of seconds, or a time: "1:30" in the formats of the field's file.
Answer<milliseconds> timeInField(StepCall &call, const Bytes &key) {
    const Answer<FieldValue> value = valueOfField(call, key);
    if (!value) return value.failure();
    const IntlFormats &formats = value->home ? value->home->formats() : call.document.formats();
    if (value->type == NumberType) {
        double seconds = 0;
        TextToNumber(value->text.text, seconds, formats);
        return milliseconds(int64_t(std::clamp(seconds * 1000, 0.0, double(LongestPause.count()))));
    }
    int32_t seconds = 0;
    Intl_StrToInt(TimeType, value->text.text, formats, seconds);
    return milliseconds(std::chrono::seconds(seconds));
}

} // namespace

Failure performScriptStep(StepCall &call) {
    const ScriptCall *running = call.engine.state() == State::Running ? call.engine.current() : nullptr;
    if (running && !running->mayCall) return {};
    Document *target = &call.document;
    if (call.has(Step::HasFile)) {
        const Answer<std::string> path = fileToOpen(call);
        if (!path) return {Fail::NoFile, {}, fileReferenceName(call.document, call.step.file)};
        const Answer<Document *> opened = openDocument(*path, {.origin = &call.document});
        if (!opened) return opened.failed() ? opened.failure() : Failure(Fail::Stopped);
        target = *opened;
        showDocument(*target, false);
    }
    return call.engine.start(
        *target, call.step.name,
        {.options = call.step.options, .mayCall = call.has(Step::PerformsOthers) || !running});
}

Failure pauseStep(StepCall &call) {
    if (call.engine.state() != State::Running) {
        call.engine.resume(); // a button
        return {};
    }
    PauseParameters step;
    if (!fromParameters(call.step.parameters, step)) {
        call.engine.pause();
        return call.step.parameters.empty() ? Failure() : Failure(Fail::NoParameter);
    }
    const Answer<milliseconds> time =
        step.fromField ? timeInField(call, step.field) : milliseconds(std::chrono::seconds(step.seconds));
    // No time at all is no pause; without a time it is the person who goes on.
    if (time.failed() || time.valueOr({}) > milliseconds()) call.engine.pause(time.valueOr({}));
    return time.failure();
}

// Without an answer neither branch is right: the one behind it is left out.
Failure ifStep(StepCall &call) {
    const Answer<bool> isTrue = isConditionTrue(call);
    if (!isTrue || !*isTrue) call.engine.jump(call.step.name);
    return isTrue.failure();
}

Failure elseStep(StepCall &call) { // behind the branch that ran
    call.engine.jump(call.step.name);
    return {};
}

Failure loopStep(StepCall &call) {
    return call.engine.enterLoop(call.step.name) ? Failure() : Fail::NoMemory;
}

Failure exitLoopStep(StepCall &call) {
    const Answer<bool> isTrue = isConditionTrue(call);
    if (isTrue && *isTrue) call.engine.leaveLoop();
    return isTrue.failure();
}

Failure endLoopStep(StepCall &call) {
    call.engine.jump(call.step.name);
    return {};
}

Failure haltStep(StepCall &call) {
    call.engine.halt();
    return {};
}

Failure exitScriptStep(StepCall &call) {
    call.engine.leaveScript();
    return {};
}

Failure allowStopStep(StepCall &call) {
    // Who makes the solution must not be locked out by it.
    const bool mayDesign = bool(Frame::current()->layoutMode);
    call.engine.errors.mayStop =
        mayDesign || call.engine.state() == State::Idle || call.has(Step::SwitchedOn);
    return {};
}

Failure captureErrorsStep(StepCall &call) {
    call.engine.setCapturesErrors(call.has(Step::SwitchedOn));
    return {};
}

} // namespace scripts
