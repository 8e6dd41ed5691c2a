// korvel-contract [FILE]: prints TypeScript declarations for the page: the native commands with
// their types, and the domains of Korvel's services. With FILE, writes them to that file if they
// have changed.
#include <cstdio>

#include "application/features.h"
#include "base/files.h"
#include "base/json/json.h"
#include "deployment.h"

int main(int count, char** arguments) {
    using namespace desktop_lib;
    const auto domains = fmt::format(
        "{{ product: {}, service: {}, skillHub: {} }}", json::quoted(deployment::product_domain),
        json::quoted(deployment::service_domain), json::quoted(deployment::skill_hub_issuer));
    const auto contract = all_commands().contract() + "\nexport const domains = " + domains + ";\n";
    if (count < 2) {
        fmt::print("{}", contract);
    } else if (korvel::files::read_if_exists(arguments[1]) != contract) {
        korvel::files::write_atomic(arguments[1], contract);
    }
}
