#include "net/authorities.h"

#include <curl/curl.h>
#include <openssl/err.h>
#include <openssl/x509_vfy.h>

#include "base/codex_environment.h"
#include "base/guarded.h"

namespace korvel {

namespace {

struct Place {
    std::string path;  // Empty if the file doesn't exist.
    std::filesystem::file_time_type modified;

    bool operator==(const Place&) const = default;
};

Place place(const std::string& path) {
    std::error_code missing;
    const auto modified = std::filesystem::last_write_time(path, missing);
    return missing ? Place() : Place{path, modified};
}

struct Places {
    std::array<Place, 3> files;
    std::string folders;  // Separated by colons.

    bool operator==(const Places&) const = default;
};

Places current_places() {
    const auto variable = [](const char* name) {
        return codex_environment::variable(name).value_or("");
    };
    // Ask libcurl where the system's certificate authorities are. Some builds of libcurl know no
    // file that contains them, only a folder.
    const auto& system = *curl_version_info(CURLVERSION_NOW);
    Places places{
        .files = {place(system.cainfo ? system.cainfo : ""), place(variable("SSL_CERT_FILE")),
                  place(variable("CODEX_CA_CERTIFICATE"))},
        .folders = variable("SSL_CERT_DIR")};
    if (!system.cainfo && system.capath) {
        places.folders += fmt::format(":{}", system.capath);
    }
    return places;
}

Authorities load(const Places& places) {
    Authorities authorities(X509_STORE_new(), X509_STORE_free);
    // A company may install only the intermediate authority that signs its servers' certificates.
    // So trust an intermediate authority even if its root authority is missing.
    X509_STORE_set_flags(authorities.get(), X509_V_FLAG_PARTIAL_CHAIN);
    for (const auto& file : places.files) {
        if (!file.path.empty()) X509_STORE_load_file(authorities.get(), file.path.c_str());
    }
    if (!places.folders.empty()) {
        X509_STORE_load_path(authorities.get(), places.folders.c_str());
    }
    // A file that can't be loaded leaves an error in OpenSSL's list. Clear the list, or the next
    // code that uses OpenSSL would take the error for its own.
    ERR_clear_error();
    return authorities;
}

}  // namespace

Authorities trusted_authorities() {
    struct Loaded {
        Places places;
        Authorities authorities;
    };
    static Guarded<Loaded> last;
    return last.with([places = current_places()](Loaded& last) {
        if (!last.authorities || last.places != places) last = {places, load(places)};
        return last.authorities;
    });
}

}  // namespace korvel
