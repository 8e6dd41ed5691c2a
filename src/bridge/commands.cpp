#include "bridge/commands.h"

#include "base/blocking.h"

namespace desktop_lib {

const json::Value* Arguments::find(std::string_view key, bool may_be_absent) const {
    if (!payload_) {
        refuse(key,
               fmt::format("command {} expected a value for key {} but the IPC call used a bytes "
                           "payload",
                           command_, key));
    }
    const auto* object = payload_->object();
    const auto* value = object ? object->find(key) : nullptr;
    if (!value && !may_be_absent) {
        refuse(key, fmt::format("command {} missing required key {}", command_, key));
    }
    return value;
}

void Arguments::refuse(std::string_view key, std::string_view cause) const {
    throw Failure(fmt::format("invalid args `{}` for command `{}`: {}", key, command_, cause));
}

void Commands::add(Dispatch dispatch, std::string name, Function function) {
    if (function.task && dispatch != Dispatch::in_background) {
        throw std::logic_error(name + " gives a task, which runs in the background");
    }
    function.dispatch = dispatch;
    const auto [place, added] = functions_.emplace(std::move(name), std::move(function));
    if (!added) throw std::logic_error("two commands are called " + place->first);
}

void Commands::set_unexpected_error_text(const std::string& command, std::string text_with_cause) {
    functions_.at(command).unexpected_error_text = std::move(text_with_cause);
}

bool Commands::call(App& app, shell::Call call) const {
    const auto found = functions_.find(call.name);
    if (found == functions_.end()) return false;
    const auto& function = found->second;
    auto& calls = app.shell().calls();
    switch (function.dispatch) {
        case Dispatch::in_order:
            calls.on_own_thread(
                [&app, &function, call = std::move(call)] { answer(app, function, call); });
            break;
        case Dispatch::on_window_thread:
            calls.on_window_thread([&app, &function, call = std::move(call)] {
                const NoBlocking window_stands_still;
                answer(app, function, call);
            });
            break;
        case Dispatch::in_background:
            calls.on_window_thread([&app, &function, call = std::move(call)]() mutable {
                app.background().start(answer_later(app, function, std::move(call)));
            });
            break;
    }
    return true;
}

void Commands::answer(App& app, const Function& function, const shell::Call& call) {
    try {
        call.resolve(json::write(function.plain(app, Arguments(call.name, call.arguments))));
    } catch (const std::exception& error) {
        call.reject(error.what());
    }
}

Task<void> Commands::answer_later(App& app, const Function& function, shell::Call call) {
    std::string failure;
    try {
        const Arguments arguments(call.name, call.arguments);
        const auto result = function.task
                                ? co_await function.task(app, arguments)
                                : co_await blocking([&] { return function.plain(app, arguments); });
        call.resolve(json::write(result));
        co_return;
    } catch (const Failure& error) {
        failure = error.message();
    } catch (const std::exception& error) {
        failure = fmt::format(fmt::runtime(function.unexpected_error_text), error.what());
    }
    call.reject(failure);
}

std::string Commands::contract() const {
    Contract types;
    std::string commands, events, names;
    for (const auto& [name, function] : functions_) {
        std::string arguments, keys;
        for (const auto& [key, type] : function.arguments) {
            const auto text = type(types);
            const bool may_miss = text.ends_with(" | null");
            arguments += fmt::format("{}{}{}: {}", arguments.empty() ? "" : "; ", key,
                                     may_miss ? "?" : "", text);
            keys += (keys.empty() ? "" : ", ") + json::quoted(key);
        }
        const auto result = function.result(types);
        commands += fmt::format(
            "  {}: {{ arguments: {}; result: {} }};\n", name,
            arguments.empty() ? "Record<never, never>" : "{ " + arguments + " }", result);
        names += fmt::format("  {}: [{}],\n", name, keys);
    }
    for (const auto& [name, type] : events_) {
        events += fmt::format("  {}: {};\n", json::quoted(name), type(types));
    }
    return "// Written by the build from the commands' registration in C++: change it there.\n\n" +
           types.declarations() + "export interface Commands {\n" + commands + "}\n\n" +
           "export interface Events {\n" + events + "}\n\n" +
           "export const argumentNames: { [C in keyof Commands]: readonly string[] } = {\n" +
           names + "};\n";
}

}  // namespace desktop_lib
