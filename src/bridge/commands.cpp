#include "bridge/commands.h"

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

Commands::Function& Commands::add(std::string name, Function function) {
    const auto [place, added] = functions_.emplace(std::move(name), std::move(function));
    if (!added) throw std::logic_error("two commands are called " + place->first);
    return place->second;
}

void Commands::lost_job_text(const std::string& command, std::string text_with_cause) {
    functions_.at(command).lost_text = std::move(text_with_cause);
}

bool Commands::call(App& app, shell::Call call) const {
    const auto found = functions_.find(call.name);
    if (found == functions_.end()) return false;
    const auto& function = found->second;

    if (!function.on_main_thread) {
        Runtime::shared().start(run(app, function, std::move(call))).detach();
        return true;
    }
    try {
        call.resolve(json::write(function.plain(app, Arguments(call.name, call.arguments))));
    } catch (const std::exception& error) {
        call.reject(error.what());
    }
    return true;
}

Task<void> Commands::run(App& app, const Function& function, shell::Call call) {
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
        failure = fmt::format(fmt::runtime(function.lost_text), error.what());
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
