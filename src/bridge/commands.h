#pragma once

#include <functional>
#include <map>
#include <string>
#include <tuple>

#include "bridge/app.h"
#include "bridge/contract.h"
#include "net/runtime.h"

namespace desktop_lib {

// The arguments with which the page has called a command. `take` returns the argument with the
// given name. If it has the wrong type, or is required but missing, `take` throws a Failure with an
// error text for the page.
class Arguments {
 public:
    Arguments(const std::string& command, const std::optional<json::Value>& payload)
        : command_(command), payload_(payload) {}

    template <class T>
    T take(std::string_view key) const {
        const auto* value = find(key, json::detail::is_optional<T>);
        if (!value) return T();
        try {
            return json::decode<T>(*value, json::Repeated::last_counts);
        } catch (const json::DecodeError& error) {
            refuse(key, error.message());
        }
    }

 private:
    // Returns null if an optional argument is missing. Throws a Failure if a required one is.
    const json::Value* find(std::string_view key, bool may_be_absent) const;
    [[noreturn]] void refuse(std::string_view key, std::string_view cause) const;

    const std::string& command_;
    const std::optional<json::Value>& payload_;
};

// All commands that pages can call. Each feature adds its own:
//
//     void add_commands(Commands& commands) {
//         commands.in_order("save_custom_relay_config", save, "ownerUserId", "input");
//         commands.in_background("list_custom_relay_models", list_models, "ownerUserId", "id");
//         commands.event(route_changed);
//     }
//
// The function takes the arguments in the order of their names, after `App&` if it needs the
// application. Its result is sent to the page as JSON. If it throws a Failure, the page's call is
// rejected with the Failure's message.
class Commands {
 public:
    // Commands that are added with `in_order` or `on_window_thread` run one after the other, in the
    // order in which the page has called them. Pages rely on this order.

    // For commands that finish quickly. They run on a separate thread, so they may use files,
    // databases and other programs.
    template <class F, class... Names>
    void in_order(std::string name, F function, Names... arguments) {
        add(Dispatch::in_order, std::move(name), Function::of(std::move(function), arguments...));
    }

    // Only for commands that use windows, the tray or notifications. The window is frozen until the
    // command returns, so it must not wait for anything.
    template <class F, class... Names>
    void on_window_thread(std::string name, F function, Names... arguments) {
        add(Dispatch::on_window_thread, std::move(name),
            Function::of(std::move(function), arguments...));
    }

    // For commands that may take long: later calls don't wait for them. A function that returns a
    // Task runs as a task, any other function on the thread pool for blocking work.
    template <class F, class... Names>
    void in_background(std::string name, F function, Names... arguments) {
        add(Dispatch::in_background, std::move(name),
            Function::of(std::move(function), arguments...));
    }
    // Only for commands added with `in_background`: sets what the page is told if the command
    // throws anything but a Failure. A "{}" in the text becomes the cause.
    void set_unexpected_error_text(const std::string& command, std::string text_with_cause);

    template <class Payload>
    void event(Event<Payload> event) {
        events_[std::string(event.name)] = [](Contract& contract) {
            return contract.type<Payload>();
        };
    }

    // Answers the call, now or later. Returns false if no command has that name.
    bool call(App& app, shell::Call call) const;

    // Returns the TypeScript declarations of all commands and events, for the page.
    std::string contract() const;

 private:
    using TypeOf = std::string (*)(Contract&);
    enum class Dispatch { in_order, on_window_thread, in_background };

    struct Function {
        std::function<json::Value(App&, const Arguments&)> plain;
        std::function<Task<json::Value>(App&, const Arguments&)> task;
        std::vector<std::pair<std::string, TypeOf>> arguments;
        TypeOf result;
        Dispatch dispatch;
        std::string unexpected_error_text = "{}";

        template <class F, class... Names>
        static Function of(F function, Names... names);
    };

    void add(Dispatch dispatch, std::string name, Function function);
    static void answer(App& app, const Function& function, const shell::Call& call);
    static Task<void> answer_later(App& app, const Function& function, shell::Call call);

    std::map<std::string, Function, std::less<>> functions_;
    std::map<std::string, std::function<std::string(Contract&)>> events_;
};

// ---- Templates

namespace commands_detail {

template <class T>
struct Signature : Signature<decltype(&T::operator())> {};
template <class R, class... A>
struct Signature<R (*)(A...)> {
    using Result = R;
    using Given = std::tuple<std::remove_cvref_t<A>...>;
};
template <class C, class R, class... A>
struct Signature<R (C::*)(A...) const> : Signature<R (*)(A...)> {};

template <class T>
struct OfTask {
    static constexpr bool is_task = false;
    using Result = T;
};
template <class T>
struct OfTask<Task<T>> {
    static constexpr bool is_task = true;
    using Result = T;
};

template <class Given>
struct WithoutApp {
    static constexpr bool takes_app = false;
    using Rest = Given;
};
template <class... Rest_>
struct WithoutApp<std::tuple<App, Rest_...>> {
    static constexpr bool takes_app = true;
    using Rest = std::tuple<Rest_...>;
};

template <class Function>
json::Value value_of(const Function& call) {
    if constexpr (std::is_void_v<std::invoke_result_t<Function>>) {
        call();
        return nullptr;
    } else {
        return json::encode(call());
    }
}

template <class T>
Task<json::Value> value_of_task(Task<T> task) {
    if constexpr (std::is_void_v<T>) {
        co_await std::move(task);
        co_return nullptr;
    } else {
        co_return json::encode(co_await std::move(task));
    }
}

}  // namespace commands_detail

template <class F, class... Names>
Commands::Function Commands::Function::of(F function, Names... names) {
    using namespace commands_detail;
    using Signature = commands_detail::Signature<F>;
    using Outcome = OfTask<typename Signature::Result>;
    using Application = WithoutApp<typename Signature::Given>;
    using Given = typename Application::Rest;
    static_assert(std::tuple_size_v<Given> == sizeof...(Names), "one name for each argument");

    Function result;
    const std::array<std::string, sizeof...(Names)> keys = {names...};
    [&]<std::size_t... I>(std::index_sequence<I...>) {
        (result.arguments.emplace_back(
             keys[I],
             [](Contract& contract) { return contract.type<std::tuple_element_t<I, Given>>(); }),
         ...);
    }(std::index_sequence_for<Names...>());
    result.result = [](Contract& contract) { return contract.type<typename Outcome::Result>(); };

    // Use braces, because C++ evaluates what is in them from left to right. So an error names the
    // first faulty argument.
    const auto take = [keys](const Arguments& arguments) {
        return [&]<std::size_t... I>(std::index_sequence<I...>) {
            return Given{arguments.take<std::tuple_element_t<I, Given>>(keys[I])...};
        }(std::index_sequence_for<Names...>());
    };
    const auto apply = [function](App& app, Given& given) {
        return std::apply(
            [&](auto&... argument) {
                if constexpr (Application::takes_app) {
                    return function(app, argument...);
                } else {
                    return function(argument...);
                }
            },
            given);
    };

    if constexpr (Outcome::is_task) {
        result.task = [take, apply](App& app, const Arguments& arguments) -> Task<json::Value> {
            auto given = take(arguments);
            co_return co_await value_of_task(apply(app, given));
        };
    } else {
        result.plain = [take, apply](App& app, const Arguments& arguments) {
            auto given = take(arguments);
            return value_of([&] { return apply(app, given); });
        };
    }
    return result;
}

}  // namespace desktop_lib
