// Simulates the part of Korvel's service that lets phones work with a user's computer. It gives out
// pairing codes, lists the paired phones, and issues the tokens by which runs of Codex are billed.
// Tests pair a phone by POST to "/control/phone":
//     {"phone": "13800000000", "endpointId": "…", "label": "Pixel", "phoneDeviceId": "phone-1"}
// Here "phone" is the phone number with which the user signed in.
#include "base/crypto.h"
#include "base/times.h"
#include "deployment.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

// The paired phones of each user, by the user's phone number.
using Phones = Guarded<std::map<std::string, Array>>;

Value pairing_of(const Value& phone) {
    return Object{{"id", phone["id"]},
                  {"label", phone["label"]},
                  {"phoneDeviceId", phone["phoneDeviceId"]},
                  {"lastSeenAt", phone["lastSeenAt"]}};
}

Value authorization_of(const Value& phone) {
    return Object{{"endpointId", phone["endpointId"]},
                  {"label", phone["label"]},
                  {"phoneDeviceId", phone["phoneDeviceId"]}};
}

Array all_as(const Array& phones, Value (*form)(const Value&)) {
    Array list;
    for (const auto& phone : phones) list.push_back(form(phone));
    return list;
}

}  // namespace

void add_phones(StandIn& stand_in) {
    const auto phones = std::make_shared<Phones>();
    using Handler = std::function<Value(const Request&, Array& phones)>;
    const auto on_phones = [&stand_in, phones](std::string method, std::string path,
                                               Handler handler) {
        stand_in.on(std::move(method), std::move(path),
                    [phones, handler = std::move(handler)](const Request& request,
                                                           http::Exchange& exchange) -> Task<void> {
                        const auto user = phone_number_of(request);
                        if (user.empty()) {
                            const Object error{{"code", "unauthorized"}, {"message", "请重新登录"}};
                            co_return co_await respond_json(exchange, 401,
                                                            Object{{"error", error}});
                        }
                        co_await respond_json(exchange, 200, phones->with([&](auto& phones) {
                            return handler(request, phones[user]);
                        }));
                    });
    };

    stand_in.on("POST", "/control/phone",
                [phones](const Request& request, http::Exchange& exchange) -> Task<void> {
                    auto phone = *request.json().object();
                    phone.set("id", crypto::new_uuid());
                    phone.set("lastSeenAt", times::to_rfc3339(times::utc_now()));
                    const auto user = request.json()["phone"].text();
                    phones->with([&](auto& phones) { phones[user].push_back(phone); });
                    co_await respond_json(exchange, 200, pairing_of(phone));
                });

    on_phones("POST", "/api/remote/pairings/code", [](const Request&, Array&) -> Value {
        constexpr std::int64_t lasts_ms = 5 * 60 * 1000;
        const auto end = times::utc_time(times::now_ms() + lasts_ms);
        return Object{{"code", crypto::hex(crypto::random_bytes(8))},
                      {"expiresAt", times::to_rfc3339(end)}};
    });
    on_phones("GET", "/api/remote/pairings",
              [](const Request&, Array& phones) -> Value { return all_as(phones, pairing_of); });
    on_phones("DELETE", "/api/remote/pairings", [](const Request& request, Array& phones) -> Value {
        const auto id = request.json()["pairingId"].text();
        const auto removed =
            std::erase_if(phones, [&](const Value& phone) { return phone["id"] == id; });
        return Object{{"revoked", removed > 0}};
    });
    on_phones(
        "GET", "/api/remote/p2p/authorized-phones",
        [](const Request&, Array& phones) -> Value { return all_as(phones, authorization_of); });

    on_phones("POST", "/api/zelvo/run-credentials", [](const Request&, Array&) -> Value {
        return Object{{"token", desktop_lib::deployment::run_token_prefix +
                                    crypto::to_base64url(crypto::random_bytes(32))},
                      {"credentialId", crypto::new_uuid()}};
    });
    on_phones("DELETE", "/api/zelvo/run-credentials",
              [](const Request&, Array&) -> Value { return Object{{"revoked", true}}; });

    for (const auto* path : {"/api/account/devices/presence", "/api/remote/p2p/desktop-addr",
                             "/api/remote/p2p/telemetry", "/api/zelvo/notifications"}) {
        on_phones("POST", path, [](const Request&, Array&) -> Value { return Object(); });
    }
}

}  // namespace korvel::service
