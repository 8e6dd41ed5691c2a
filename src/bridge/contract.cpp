#include "bridge/contract.h"

namespace desktop_lib {

bool Contract::begin_declaration(const std::string& name, const void* type) {
    const auto [place, added] = declarations_.try_emplace(name, type, "");
    if (place->second.type != type) throw std::logic_error("two records are called " + name);
    return added;
}

void Contract::declare(const std::string& name, std::string text) {
    declarations_.at(name).text = std::move(text);
}

std::string Contract::declarations() const {
    std::string all;
    for (const auto& [name, declaration] : declarations_)
        all += "export " + declaration.text + "\n\n";
    return all;
}

}  // namespace desktop_lib
