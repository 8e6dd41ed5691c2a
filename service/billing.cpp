// Simulates the billing part of Korvel's service: plans, upgrades, boost packs, the wallet, seats
// for teams, orders, redeem codes and invoices. No money moves: an order's payment page lets the
// user choose how the payment ends. Tests choose by POST to "/pay/{order}":
//     paid            paid and delivered
//     unfulfilled     paid, but the delivery failed
//     expired         not paid in time
// Two codes can be redeemed: "KORVEL-100" (100 yuan) and "KORVEL-PLAN" (30 more days
// of the customer's plan, or of the smallest one).
#include "service/billing.h"

#include <unicode/unistr.h>

#include "base/crypto.h"
#include "base/times.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

// The type is 64 bits wide because periods are computed in milliseconds: 30 days are 2'592'000'000
// ms, which no longer fits a 32-bit int.
constexpr std::int64_t minute_ms = 60'000;
constexpr std::int64_t day_ms = 24 * 60 * minute_ms;
// `up_to_date_order` compares an order's age with this limit. The comparison is strict, so an
// order that is exactly 15 minutes old can still be paid.
constexpr std::int64_t payable_for_ms = 15 * minute_ms;
// An invoice counts as issued once it is this old. No timer runs: `Invoice::issued` compares the
// clock with `created_ms` each time it is asked.
constexpr std::int64_t invoice_takes_ms = 5'000;

// Prices and limits are in fen, a hundredth of a yuan.
struct Plan {
    const char *id, *name, *tier, *scenario;
    std::vector<const char*> features;
    // `price` pays for the whole period of `days`, not for a month. Two plans can therefore be
    // compared only per day, as `preview_upgrade` does. The caps are in fen too, as is the usage
    // measured against them.
    std::int64_t days, price, cap_5h, cap_1w;
};

// The list is built once and lives until the program ends, so the pointers and references that
// `plan_of` and `known_plan` return stay valid. The order of the plans matters. The first must be
// the smallest, because `known_plan` and the plan code fall back to it. Among plans with the same
// period the price must rise, because `preview_boost` offers the first dearer one as the next step
// up.
const std::vector<Plan>& plans() {
    static const std::vector<const char*> basic{"所有 Codex 模型", "额度用尽后可用余额继续"};
    static const std::vector<const char*> more{"所有 Codex 模型", "高峰时段优先",
                                               "额度用尽后可用余额继续"};
    static const std::vector<Plan> all{
        {"standard-30", "标准月度套餐", "标准", "每天写一点代码，偶尔请 Codex 帮忙", basic, 30,
         9'900, 600, 3'000},
        {"standard-365", "标准年度套餐", "标准", "每天写一点代码，偶尔请 Codex 帮忙", basic, 365,
         99'000, 600, 3'000},
        {"advanced-30", "进阶月度套餐", "进阶", "Codex 是每天的工作伙伴", more, 30, 29'900, 2'000,
         10'000},
        {"advanced-365", "进阶年度套餐", "进阶", "Codex 是每天的工作伙伴", more, 365, 313'950,
         2'000, 10'000},
        {"enhanced-30", "加强月度套餐", "加强", "同时开着几个任务，整天不停", more, 30, 59'900,
         4'500, 22'500},
        {"enhanced-365", "加强年度套餐", "加强", "同时开着几个任务，整天不停", more, 365, 599'000,
         4'500, 22'500},
    };
    return all;
}

// Returns null for an id that isn't sold. Handlers for purchases use this to refuse the request,
// while code that shows what a customer already has uses `known_plan`, which always finds a plan.
const Plan* plan_of(std::string_view id) {
    // `Plan::id` is a `const char*`, but comparing it with a `string_view` compares the text and
    // not the addresses.
    const auto found = std::ranges::find(plans(), id, &Plan::id);
    return found == plans().end() ? nullptr : &*found;
}

// Returns the plan that a customer bought. If it is no longer sold, returns the smallest one.
const Plan& known_plan(std::string_view id) {
    const auto* plan = plan_of(id);
    return plan ? *plan : plans().front();
}

// Gives a plan the form that the client gets. The plan list, the current subscription and a team's
// seats share it, so a key changed here changes in all three replies.
Value as_json(const Plan& plan) {
    Array features;
    for (const auto* feature : plan.features) features.push_back(feature);
    return Object{{"id", plan.id},          {"name", plan.name},
                  {"tier", plan.tier},      {"scenario", plan.scenario},
                  {"features", features},   {"periodDays", plan.days},
                  {"priceFen", plan.price}, {"cap5h", plan.cap_5h},
                  {"cap1w", plan.cap_1w}};
}

// What one boost pack adds to a plan's limits for 5 hours and for a week, and what it costs for
// each day that the plan still lasts.
constexpr std::int64_t pack_5h = 100, pack_1w = 500, pack_per_day = 100;

// One place in a team that was paid for until `ends_ms`. It is kept after it expires, so that the
// team's page can still list it as expired. Renewing skips expired seats.
struct Seat {
    std::string id, plan;
    std::int64_t ends_ms = 0;
    std::string user_id;  // Empty while the seat is free.

    bool active() const { return ends_ms > times::now_ms(); }

    // These names are the keys under which a seat is kept between runs: the constructor of
    // `Billing` encodes and decodes the customers through such lists. A member that is missing
    // here would lose its value on the way.
    static constexpr auto fields = std::tuple{
        json::required("id", &Seat::id),
        json::required("plan", &Seat::plan),
        json::required("ends_ms", &Seat::ends_ms),
        json::required("user_id", &Seat::user_id),
    };
};

// The billing data of one user or one team; both use the same type. A user has a plan and packs, a
// team has seats, and either has a wallet. `customers_[id]` creates the entry on the first
// request, so these defaults are what a new customer starts with.
struct Customer {
    // In fen, so a new customer starts with ¥128.50.
    std::int64_t wallet = 12'850;
    std::string plan;
    // The plan is active until this moment. 0 means that none was ever bought. `plan` isn't
    // cleared when the time is over, so check `subscribed()` before using it.
    std::int64_t ends_ms = 0;
    // How many boost packs raise the limits of the current plan. They survive an upgrade, but
    // buying a plan anew sets them back to 0.
    std::int64_t packs = 0;
    std::vector<Seat> seats;
    Array redeemed, invoice_titles;

    bool subscribed() const { return ends_ms > times::now_ms(); }
    // A day that has begun counts as a whole one: 1 ms before the end gives 1, and 9 days and 1
    // hour give 10. An active plan thus has at least 1 day left, which keeps the price of a boost
    // pack above zero. `preview_boost` divides by that price.
    std::int64_t days_left() const { return (ends_ms - times::now_ms() + day_ms - 1) / day_ms; }
    // Returns when the team's seats expire, or 0 if all have expired.
    std::int64_t seats_end_ms() const {
        std::int64_t end = 0;
        for (const auto& seat : seats) end = std::max(end, seat.ends_ms);
        // An end in the past becomes 0, so callers can test for "no active seats" with one
        // comparison.
        return end > times::now_ms() ? end : 0;
    }

    static constexpr auto fields = std::tuple{
        json::required("wallet", &Customer::wallet),
        json::required("plan", &Customer::plan),
        json::required("ends_ms", &Customer::ends_ms),
        json::required("packs", &Customer::packs),
        json::required("seats", &Customer::seats),
        json::required("redeemed", &Customer::redeemed),
        json::required("invoice_titles", &Customer::invoice_titles),
    };
};

// What a customer wants to buy, with everything that `deliver` needs later. Price, plan, packs and
// end of seats are fixed when the order is placed and aren't computed again when it is paid.
struct Order {
    std::string id, customer;
    std::string kind;  // "wallet", "plan", "upgrade", "boost", "seats" or "system_gift"
    std::int64_t amount = 0, created_ms = 0;
    // `status` starts as "pending" and changes once, to "paid" or "expired". `exception` is
    // "pending" if the order was paid but its delivery failed, and otherwise empty. `invoice` is
    // the id of the invoice that contains the order, and empty until there is one.
    std::string status, exception, invoice;
    // The plan to deliver for "plan" and "upgrade". For "boost" and "seats" it only gives the
    // record a plan name: the customer's current plan, or the plan of the first seat.
    std::string plan;
    std::int64_t packs = 0;
    // For an order of team seats: the plan of each seat, and when the seats expire. If `renews` is
    // set, the order extends the team's active seats instead of adding new ones.
    std::vector<std::string> seats;
    std::int64_t seats_end_ms = 0;
    bool renews = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &Order::id),
        json::required("customer", &Order::customer),
        json::required("kind", &Order::kind),
        json::required("amount", &Order::amount),
        json::required("created_ms", &Order::created_ms),
        json::required("status", &Order::status),
        json::required("exception", &Order::exception),
        json::required("invoice", &Order::invoice),
        json::required("plan", &Order::plan),
        json::required("packs", &Order::packs),
        json::required("seats", &Order::seats),
        json::required("seats_end_ms", &Order::seats_end_ms),
        json::required("renews", &Order::renews),
    };
};

// One invoice for one or more paid orders of a customer. The link goes both ways by id: `orders`
// lists the orders, and each of them names this invoice in `Order::invoice`.
struct Invoice {
    std::string id, customer;
    std::int64_t amount = 0, created_ms = 0;
    // The title as it was sent with the application. Changing or deleting the customer's saved
    // titles later doesn't affect it.
    Value title;
    std::vector<std::string> orders;

    bool issued() const { return times::now_ms() - created_ms >= invoice_takes_ms; }
    // Pads the time to 18 digits, so the number has 20. For `created_ms` 1'700'000'000'000 it is
    // "26000001700000000000". It depends only on the creation time, so the list of invoices and
    // the PDF file show the same number.
    std::string number() const { return "26" + fmt::format("{:018}", created_ms); }

    static constexpr auto fields = std::tuple{
        json::required("id", &Invoice::id),
        json::required("customer", &Invoice::customer),
        json::required("amount", &Invoice::amount),
        json::required("created_ms", &Invoice::created_ms),
        json::required("title", &Invoice::title),
        json::required("orders", &Invoice::orders),
    };
};

std::string date(std::int64_t at_ms) {
    return times::to_rfc3339(times::utc_time(at_ms));
}

// Builds the reply that turns a request down. `on` recognizes it by its "error" key and sends it
// with status 400, so a handler refuses a request simply by returning this.
Value refusal(const char* code, const char* message) {
    return Object{{"error", Object{{"code", code}, {"message", message}}}};
}

// Divides without losing a started fen or day: 299'000 by 30 gives 9'967 instead of 9'966. This
// holds for an `amount` of at least 0 and a positive `by`.
std::int64_t divide_rounding_up(std::int64_t amount, std::int64_t by) {
    return (amount + by - 1) / by;
}

// Returns a PDF file with one page that shows these lines. It contains no font, because every PDF
// reader has one for Chinese.
std::string pdf_of(const std::vector<std::string>& lines) {
    // The text starts 72 points from the left and 770 from the bottom of an A4 page of 595 by 842
    // points. `24 TL` sets the distance by which each `T*` moves down to the next line.
    std::string page = "BT /F1 12 Tf 72 770 Td 24 TL\n";
    for (const auto& line : lines) {
        // The font's encoding, UniGB-UCS2-H, reads two bytes per character. Each line is therefore
        // converted from UTF-8 to UTF-16, and every unit is written as four hex digits: "金额"
        // becomes `<91D1989D>`. In hex form, brackets and backslashes in the text need no
        // escaping.
        const auto letters = icu::UnicodeString::fromUTF8(line);
        page += "<";
        for (int i = 0; i < letters.length(); ++i) {
            page += fmt::format("{:04X}", static_cast<unsigned>(letters[i]));
        }
        page += "> Tj T*\n";
    }
    page += "ET";

    // The position in this array is the object's number, starting from 1, and the objects refer to
    // each other by it: `5 0 R` is the font in fifth place. Inserting or moving an object means
    // changing these references.
    const std::string objects[] = {
        "<< /Type /Catalog /Pages 2 0 R >>",
        "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
        "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R "
        "/Resources << /Font << /F1 5 0 R >> >> >>",
        fmt::format("<< /Length {} >>\nstream\n{}\nendstream", page.size(), page),
        "<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H "
        "/DescendantFonts [6 0 R] >>",
        "<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /DW 1000 /FontDescriptor 7 "
        "0 R "
        "/CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >> >>",
        "<< /Type /FontDescriptor /FontName /STSong-Light /Flags 4 /FontBBox [-25 -254 1000 880] "
        "/ItalicAngle 0 /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>",
    };
    std::string file = "%PDF-1.4\n", offsets;
    int number = 0;
    for (const auto& object : objects) {
        // The offset must be taken before the object is appended, because it names the object's
        // first byte. The first one is 9, the length of the header line. The format requires
        // entries of exactly 20 bytes, so the space before the line break has to stay.
        offsets += fmt::format("{:010} 00000 n \n", file.size());
        file += fmt::format("{} 0 obj\n{}\nendobj\n", ++number, object);
    }
    const auto start = file.size();
    // The table also counts entry 0, which is always marked as free, so 7 objects give a size of
    // 8. `startxref` needs the position of the word "xref", which is why the file's size was
    // stored before this text was added.
    return file + fmt::format(
                      "xref\n0 {0}\n0000000000 65535 f \n{1}trailer\n<< /Size {0} /Root 1 0 R >>\n"
                      "startxref\n{2}\n%%EOF\n",
                      number + 1, offsets, start);
}

// Holds all customers, orders and invoices and answers the requests about them. A purchase takes
// two steps: a handler stores a pending order with `place_order`, and later `end_payment` settles
// it and calls `deliver`, which changes the customer. Handlers that are set with `on` run with
// `mutex_` locked, while the payment page and the invoice file lock it themselves. The handlers
// keep `this`, so the object must outlive them and stay at its address.
class Billing {
 public:
    explicit Billing(StandIn& stand_in) : stand_in_(stand_in) {
        // The function encodes the three containers in one go under the lock, so the kept orders
        // and invoices match each other. It locks `mutex_` itself and must not be called by code
        // that already holds it.
        const auto kept = stand_in.keep("billing", [this] {
            const std::lock_guard lock(mutex_);
            return Value(Object{{"customers", json::encode(customers_)},
                                {"orders", json::encode(orders_)},
                                {"invoices", json::encode(invoices_)}});
        });
        // The keys must be the same as in the function above. If nothing was kept, all three
        // containers start empty.
        if (!kept.is_null()) {
            customers_ = json::decode<std::map<std::string, Customer>>(kept["customers"]);
            orders_ = json::decode<std::vector<Order>>(kept["orders"]);
            invoices_ = json::decode<std::vector<Invoice>>(kept["invoices"]);
        }
        // The handlers are set only after the kept data was loaded, so none of them can see or
        // change half-loaded containers.
        add_purchases();
        add_team();
        add_orders();
        add_invoices();
        add_redeem();
        add_payment_page();
    }

    // Describes the wallet and the plan of the customer who sent the request. It takes the lock
    // itself, so it must not be called from a handler that was set with `on`: `std::mutex` can't
    // be locked twice by the same thread.
    Purchases purchases_of(const Request& request, std::int64_t used_fen) {
        const std::lock_guard lock(mutex_);
        const auto& customer = customers_[customer_of(request)];
        // Without an active plan there is only the wallet, and the subscription is null. That
        // includes a plan that has expired, although its id is still stored.
        if (!customer.subscribed()) return {customer.wallet, nullptr};
        // Packs raise both limits. With the standard plan and 2 packs, the cap for 5 hours is 600
        // + 2 * 100 = 800 and the cap for a week is 3'000 + 2 * 500 = 4'000. Usage above the cap
        // is shown as the cap, so it never looks like more than 100%.
        const auto limit = [&](std::int64_t plan, std::int64_t pack) {
            const auto cap = plan + customer.packs * pack;
            return Object{{"usedFen", std::min(used_fen, cap)}, {"capFen", cap}};
        };
        const auto& plan = known_plan(customer.plan);
        return {customer.wallet, Object{{"active", true},
                                        {"plan", as_json(plan)},
                                        {"expiresAt", date(customer.ends_ms)},
                                        {"isTrial", false},
                                        {"fiveHours", limit(plan.cap_5h, pack_5h)},
                                        {"week", limit(plan.cap_1w, pack_1w)},
                                        {"allowOverflow", true}}};
    }

 private:
    using Handler = std::function<Value(const Request&, Customer&)>;

    // Sets the handler for requests that need a signed-in user. The handler also gets the data of
    // the customer who sent the request.
    void on(std::string method, std::string path, Handler handler) {
        stand_in_.on(std::move(method), std::move(path),
                     [this, handler = std::move(handler)](const Request& request,
                                                          http::Exchange& exchange) -> Task<void> {
                         // This check comes before `customer_of`, which may return a team's id
                         // from a header and so says nothing about whether a user is signed in.
                         if (phone_number_of(request).empty()) {
                             co_return co_await respond_json(exchange, 401,
                                                             refusal("unauthorized", "请重新登录"));
                         }
                         Value value;
                         {
                             // The lock covers the handler and ends before the reply is sent.
                             // Holding it across `co_await` could block other requests while this
                             // one waits, and the coroutine might continue on another thread than
                             // the one that locked it. A handler must not lock `mutex_` again.
                             const std::lock_guard lock(mutex_);
                             value = handler(request, customers_[customer_of(request)]);
                         }
                         // The handler's value alone decides the status: a value with "error", as
                         // `refusal` builds it, is sent as 400, and anything else as 200.
                         const int status = value["error"].is_null() ? 200 : 400;
                         co_await respond_json(exchange, status, std::move(value));
                     });
    }

    // Returns the id of the customer who sent the request: the id of the team whose workspace the
    // request names, or else the user's phone number.
    static std::string customer_of(const Request& request) {
        const auto workspace = request.headers.get("x-workspace-id");
        return workspace.empty() || workspace == "personal" ? phone_number_of(request)
                                                            : std::string(workspace);
    }

    static std::string pay_url(const Request& request, const Order& order) {
        // Uses the host that the client itself has called, so the link works under whatever
        // address and port the service is reached.
        return fmt::format("http://{}/pay/{}", request.headers.get("host"), order.id);
    }

    // Completes an order, stores it and returns what the client needs to pay for it. The caller
    // sets what is bought and the amount, and must hold the lock. Nothing is delivered here.
    // Appending may move `orders_` in memory, so pointers to orders from before this call are no
    // longer valid.
    Object place_order(const Request& request, Order order) {
        order.id = crypto::new_uuid();
        order.customer = customer_of(request);
        order.created_ms = times::now_ms();
        order.status = "pending";
        // The reply is built before the order is moved away, and after the id is set, because the
        // link contains it.
        const Object response{{"orderId", order.id},
                              {"payUrl", pay_url(request, order)},
                              {"amountFen", order.amount}};
        orders_.push_back(std::move(order));
        return response;
    }

    void add_purchases() {
        on("GET", "/api/subscription/plans", [](const Request&, Customer&) -> Value {
            Array list;
            for (const auto& plan : plans()) list.push_back(as_json(plan));
            return Object{{"plans", list}};
        });
        stand_in_.on("GET", "/api/billing/pricing",
                     [](const Request&, http::Exchange& exchange) -> Task<void> {
                         const Object model{{"model", "gpt-5.5"}, {"tokensPerCredit", 10}};
                         co_await respond_json(exchange, 200, Object{{"estimate", model}});
                     });
        on("POST", "/api/billing/recharge", [this](const Request& request, Customer&) -> Value {
            const auto amount = request.json()["amountFen"].integer().value_or(0);
            // An amount that is missing or not a number counts as 0 and is refused here as well.
            if (amount < 100) return refusal("amount_too_small", "最低充值金额 ¥1。");
            return place_order(request, {.kind = "wallet", .amount = amount});
        });
        on("POST", "/api/subscription/subscribe",
           [this](const Request& request, Customer& customer) -> Value {
               const auto* plan = plan_of(request.json()["planId"].text());
               if (!plan) return refusal("plan_not_found", "套餐不存在或已下架。");
               // Delivering a plan restarts the period from that moment and drops the packs, so a
               // customer with an active plan has to use the upgrade instead.
               if (customer.subscribed())
                   return refusal("active_sub", "当前套餐到期后可重新购买。");
               return place_order(request,
                                  {.kind = "plan", .amount = plan->price, .plan = plan->id});
           });

        on("POST", "/api/subscription/upgrade/preview",
           [](const Request& request, Customer& customer) {
               return preview_upgrade(customer, plan_of(request.json()["planId"].text()));
           });
        on("POST", "/api/subscription/upgrade",
           [this](const Request& request, Customer& customer) -> Value {
               const auto* plan = plan_of(request.json()["planId"].text());
               // The price is computed again and not taken from the request. It can differ from
               // the preview that the user saw if a day has ended since then.
               const auto preview = preview_upgrade(customer, plan);
               if (preview["quote"].is_null()) return refusal("not_upgradable", "暂时无法升级");
               // `plan` can't be null here: `preview_upgrade` gives a quote only for a plan that
               // exists.
               return place_order(request, {.kind = "upgrade",
                                            .amount = *preview["quote"]["diffFen"].integer(),
                                            .plan = plan->id});
           });

        on("GET", "/api/subscription/boost/preview",
           [](const Request&, Customer& customer) { return preview_boost(customer); });
        on("POST", "/api/subscription/boost",
           [this](const Request& request, Customer& customer) -> Value {
               const auto packs = request.json()["packs"].integer().value_or(0);
               const auto preview = preview_boost(customer);
               // This check has to come before the price is read, because a refusal has no
               // "perPackFen". It also means that a customer without a plan is told so, even if
               // the number of packs is wrong too.
               if (!preview["error"].is_null()) return preview;
               if (packs < 1 || packs > 50) return refusal("bad_packs", "一次可购买 1 到 50 份。");
               // With 10 days left a pack costs 1'000 fen, so 3 packs cost 3'000.
               return place_order(request, {.kind = "boost",
                                            .amount = packs * *preview["perPackFen"].integer(),
                                            .plan = customer.plan,
                                            .packs = packs});
           });
    }

    // Tells whether the customer can change to the plan `to` and what it costs for the days that
    // are left. The end date and the packs stay as they are. The result has a "quote" only if the
    // upgrade is possible, and callers test for that. A refusal here is a normal answer with a
    // reason, not an "error", so the preview is sent with status 200.
    static Value preview_upgrade(const Customer& customer, const Plan* to) {
        const auto no = [](const char* reason) {
            return Object{{"upgradable", false}, {"reason", reason}};
        };
        if (!customer.subscribed()) return no("no_active_sub");
        if (!to) return no("plan_not_found");
        const auto& from = known_plan(customer.plan);
        // One side must be a `string_view`, or the comparison would be between two addresses.
        // Changing from the monthly to the yearly plan of the same tier isn't an upgrade.
        if (from.tier == std::string_view(to->tier)) return no("not_upgrade");
        // Compares the prices per day, multiplied out to avoid fractions. From "enhanced-30" to
        // "advanced-365", 313'950 * 30 = 9'418'500 is less than 59'900 * 365 = 21'863'500, so it
        // is a downgrade, although the yearly plan costs more in total.
        if (to->price * from.days <= from.price * to->days) return no("downgrade");
        const auto days = customer.days_left();
        // The unused part of the old plan is rounded down and the new plan's share is rounded up.
        // From "standard-30" to "advanced-30" with 10 days left, the refund is 9'900 * 10 / 30 =
        // 3'300, the new share is 299'000 / 30, rounded up to 9'967, and the difference is 6'667
        // fen.
        const auto refund = from.price * days / from.days;
        const auto difference = divide_rounding_up(to->price * days, to->days) - refund;
        // The smallest amount that can be paid is ¥1, the same as for adding to the wallet.
        if (difference < 100) return no("diff_too_small");
        return Object{{"upgradable", true},
                      {"quote", Object{{"fromPlanName", from.name},
                                       {"toPlanName", to->name},
                                       {"diffFen", difference},
                                       {"refundFen", refund},
                                       {"expiresAt", date(customer.ends_ms)},
                                       {"remainingDays", days},
                                       {"boostPacks", customer.packs},
                                       {"boostCap5h", customer.packs * pack_5h},
                                       {"boostCap1w", customer.packs * pack_1w}}}};
    }

    // Shows what one more pack would cost and change, and compares it with an upgrade to the next
    // plan. Without an active plan it returns a refusal, which the handler for the purchase passes
    // on.
    static Value preview_boost(const Customer& customer) {
        if (!customer.subscribed()) return refusal("no_active_sub", "你当前没有生效中的套餐。");
        const auto& plan = known_plan(customer.plan);
        const auto days = customer.days_left();
        // A pack is paid for the rest of the plan: with 15 days left it costs 15 * 100 = 1'500
        // fen.
        const auto price = days * pack_per_day;
        const auto cap_5h = plan.cap_5h + customer.packs * pack_5h;
        const auto cap_1w = plan.cap_1w + customer.packs * pack_1w;
        Object preview{{"perPackFen", price},
                       {"remainingDays", days},
                       {"planName", plan.name},
                       {"expiresAt", date(customer.ends_ms)},
                       {"currentCap5h", cap_5h},
                       {"currentCap1w", cap_1w},
                       {"afterCap5h", cap_5h + pack_5h},
                       {"afterCap1w", cap_1w + pack_1w},
                       {"boostPacksOwned", customer.packs}};
        for (const auto& next : plans()) {
            // Skips plans with another period, the customer's own plan and cheaper ones. As prices
            // rise within a period, the first plan that gets past this line is the next larger
            // one. For the largest plan there is none, and the reply has no "upgradeOption".
            if (next.days != plan.days || next.price <= plan.price) continue;
            const auto upgrade = preview_upgrade(customer, &next);
            const auto cost = upgrade["quote"]["diffFen"].integer();
            // Only the next larger plan is offered. If it can't be quoted, the search ends without
            // trying a still larger one.
            if (!cost) break;
            preview.add("upgradeOption",
                        Object{{"planName", next.name},
                               {"upgradeFen", *cost},
                               {"afterCap1w", next.cap_1w + customer.packs * pack_1w},
                               {"thresholdPacks", *cost / price + 1}});
            break;
        }
        return preview;
    }

    void add_team() {
        const std::string team = "/api/team/workspaces/{id}";
        on("GET", team + "/billing", [this](const Request& request, Customer&) -> Value {
            // The team is taken from the path here, not from the header that `customer_of` reads.
            const auto& customer = customers_[request.parameters[0]];
            Array seats;
            for (const auto& seat : customer.seats) {
                seats.push_back(
                    Object{{"id", seat.id},
                           {"status", seat.active() ? "active" : "expired"},
                           {"expiresAt", date(seat.ends_ms)},
                           {"assignedUserId", seat.user_id.empty() ? Value() : seat.user_id},
                           {"plan", as_json(known_plan(seat.plan))}});
            }
            return Object{{"seats", seats}, {"balance", Object{{"amountFen", customer.wallet}}}};
        });
        // Both methods set the seat's user to the "userId" of the body. Without one the text is
        // empty, which frees the seat. The seat itself stays with the team until it expires, even
        // after DELETE. An unknown seat changes nothing.
        for (const auto* method : {"PATCH", "DELETE"}) {
            on(method, team + "/seats/{seat}", [this](const Request& request, Customer&) -> Value {
                auto& seats = customers_[request.parameters[0]].seats;
                const auto seat = std::ranges::find(seats, request.parameters[1], &Seat::id);
                if (seat != seats.end()) seat->user_id = request.json()["userId"].text();
                return Object();
            });
        }
        on("POST", "/api/team/seats/subscribe", [this](const Request& request, Customer& customer) {
            return order_seats(request, customer);
        });
    }

    // Places an order for team seats. "initial" buys a team's first seats, "add" buys more that
    // end together with the active ones, and "renew" extends the active ones. It collects one plan
    // per seat, adds up the price, fixes the new end and leaves the rest to `deliver_seats`.
    Value order_seats(const Request& request, Customer& customer) {
        // The parsed body is kept in a variable because `items` below points into it.
        const auto body = request.json();
        const auto operation = body["operation"].text();
        const auto months = body["monthCount"].integer().value_or(0);
        const auto now = times::now_ms();
        const auto end = customer.seats_end_ms();
        const bool adds = operation == "add";
        // Adding and renewing both start from the end of the active seats, so they need at least
        // one.
        if (operation != "initial" && end == 0) return refusal("no_active_seats", "暂无有效席位");
        // "add" has no number of months, because its seats end when the team's other seats do.
        if (!adds && (months < 1 || months > 36))
            return refusal("bad_months", "请选择 1 到 36 个月。");

        std::vector<const Plan*> bought;
        // Renewing ignores "items": it takes the plan of each seat that is still active, so seats
        // that have expired are neither paid for nor extended.
        if (operation == "renew") {
            for (const auto& seat : customer.seats) {
                if (seat.active()) bought.push_back(&known_plan(seat.plan));
            }
        } else if (const auto* items = body["items"].array()) {
            for (const auto& item : *items) {
                const auto* plan = plan_of(item["planId"].text());
                const auto seats = item["seatCount"].integer().value_or(0);
                if (!plan || seats < 1 || seats > 99)
                    return refusal("bad_seats", "席位数量不正确。");
                // Adds the plan once per seat, so the size of `bought` is the number of seats and
                // the loops below need no counts.
                bought.insert(bought.end(), static_cast<std::size_t>(seats), plan);
            }
        }
        // A team starts with at least 2 seats and later needs at least 1. Missing or empty "items"
        // end here too. The code below relies on this check when it calls `bought.front()`.
        if (bought.size() < (operation == "initial" ? 2 : 1)) {
            return refusal("too_few_seats", "席位数量不足。");
        }

        std::int64_t total = 0;
        // The days that are left, where a started day counts in full. The value means something
        // only for "add", where `end` is known to lie ahead. Without active seats it is negative,
        // and the sum doesn't use it.
        const auto days = divide_rounding_up(end - now, day_ms);
        for (const auto* plan : bought) {
            // Added seats pay for the days left, and each seat is rounded up by itself: a
            // "standard-30" seat with 10 days left costs 9'900 * 10 / 30 = 3'300. Otherwise a seat
            // costs its price for every month, so 3 months cost 29'700.
            total += adds ? divide_rounding_up(plan->price * days, 30) : plan->price * months;
        }
        // Months count as 30 days. Renewing early loses nothing, because the new time begins at
        // the old end: with 5 days left, 2 more months end in 65 days. If no seat is active, `end`
        // is 0 and the time begins now.
        const auto new_end = adds ? end : std::max(end, now) + months * 30 * day_ms;

        // The end is stored in the order, so the seats end when the customer was told, however
        // long the payment takes.
        Order order{.kind = "seats",
                    .amount = total,
                    .plan = bought.front()->id,
                    .seats_end_ms = new_end,
                    .renews = operation == "renew"};
        for (const auto* plan : bought) order.seats.push_back(plan->id);
        auto response = place_order(request, std::move(order));
        response.add("operation", operation);
        // Null for "add", where months play no part.
        response.add("monthCount", adds ? Value() : Value(months));
        response.add("targetExpiresAt", date(new_end));
        response.add("bonusFen", bonus_of(total));
        response.add("seatCount", bought.size());
        return response;
    }

    // A tenth of what a team pays for seats is credited to its wallet.
    static std::int64_t bonus_of(std::int64_t amount) { return (amount + 5) / 10; }

    // Gives the customer what the order has paid for. It must be called once per order and under
    // the lock; `end_payment` ensures both. The order must not be a reference into `orders_`,
    // because delivering seats appends to that vector.
    void deliver(const Order& order) {
        auto& customer = customers_[order.customer];
        if (order.kind == "wallet") customer.wallet += order.amount;
        if (order.kind == "boost") customer.packs += order.packs;
        // An upgrade changes just the plan. The end date and the packs stay, as the quote has
        // shown.
        if (order.kind == "upgrade") customer.plan = order.plan;
        // A new plan runs from the moment of payment, not from when the order was placed, and
        // starts without packs.
        if (order.kind == "plan") {
            customer.plan = order.plan;
            customer.ends_ms = times::now_ms() + known_plan(order.plan).days * day_ms;
            customer.packs = 0;
        }
        if (order.kind == "seats") deliver_seats(order, customer);
    }

    void deliver_seats(const Order& order, Customer& customer) {
        if (order.renews) {
            // Extends the seats that are active now, at the time of payment, and all of them get
            // the same end. Their ids and users don't change.
            for (auto& seat : customer.seats) {
                if (seat.active()) seat.ends_ms = order.seats_end_ms;
            }
        } else {
            for (const auto& plan : order.seats) {
                // New seats start without a user. Someone is assigned later by a PATCH request.
                customer.seats.push_back({crypto::new_uuid(), plan, order.seats_end_ms, ""});
            }
        }
        const auto bonus = bonus_of(order.amount);
        customer.wallet += bonus;
        // The bonus is recorded as an order that is already paid, so it shows up in the customer's
        // records. The wallet was credited above, and this order never passes through `deliver`.
        // Its id is derived from the order that it belongs to.
        orders_.push_back({.id = "team-seat-bonus-" + order.id,
                           .customer = order.customer,
                           .kind = "system_gift",
                           .amount = bonus,
                           .created_ms = times::now_ms(),
                           .status = "paid"});
    }

    // Returns the order, or null if there is none. An order that wasn't paid in time expires here.
    Order* up_to_date_order(std::string_view id) {
        const auto found = std::ranges::find(orders_, id, &Order::id);
        if (found == orders_.end()) return nullptr;
        // Orders expire only when they are looked up, so a status read directly from `orders_` may
        // be out of date. Go through this function before relying on it. The pointer it returns is
        // valid until the next order is added. The caller must hold the lock.
        if (found->status == "pending" && times::now_ms() - found->created_ms > payable_for_ms) {
            found->status = "expired";
        }
        return &*found;
    }

    // Null if the order has no invoice. Otherwise the status comes from the invoice's age, so it
    // changes to "issued" without anything being stored.
    Value invoice_status(const Order& order) const {
        const auto found = std::ranges::find(invoices_, order.invoice, &Invoice::id);
        if (found == invoices_.end()) return nullptr;
        return found->issued() ? "issued" : "issuing";
    }

    // Builds the entry for the list of payments. Seats are listed with the kind "plan" and are
    // told apart by the additional "workspaceId" and "seatCount". Pass an order from
    // `up_to_date_order`, because the status is copied as it is.
    Value record_of(const Order& order) const {
        Object record{{"orderId", order.id},
                      {"amountFen", order.amount},
                      {"createdAt", date(order.created_ms)},
                      {"status", order.status},
                      {"method", "alipay"},
                      {"kind", order.kind == "seats" ? "plan" : order.kind},
                      {"exceptionState", order.exception.empty() ? Value() : order.exception},
                      {"invoiceStatus", invoice_status(order)},
                      {"invoiceApplicationId", order.invoice.empty() ? Value() : order.invoice}};
        if (!order.plan.empty()) record.add("planName", known_plan(order.plan).name);
        if (order.packs > 0) record.add("boostPacks", order.packs);
        if (order.kind == "seats") {
            record.add("workspaceId", order.customer);
            record.add("seatCount", order.seats.size());
        }
        return record;
    }

    void add_orders() {
        on("GET", "/api/billing/records", [this](const Request& request, Customer&) -> Value {
            Array items;
            // Looking up each order inside the loop is possible because `up_to_date_order` may
            // change a status but never adds or removes an order.
            for (auto& each : orders_) {
                if (each.customer == customer_of(request))
                    items.push_back(record_of(*up_to_date_order(each.id)));
            }
            return Object{{"items", items}};
        });
        // Adds a kind of request about one order. Only the order's customer may send it.
        const auto on_order = [this](std::string method, std::string path,
                                     std::function<void(Order&)> change) {
            on(std::move(method), "/api/billing/order/{id}" + path,
               [this, change = std::move(change)](const Request& request, Customer&) -> Value {
                   auto* found = up_to_date_order(request.parameters[0]);
                   // The answer is the same for an order that doesn't exist and for one of another
                   // customer.
                   if (!found || found->customer != customer_of(request)) {
                       return refusal("order_not_found", "订单不存在。");
                   }
                   // The change runs before the reply is built, so the reply shows the new status.
                   // A link for paying is included only while the order is still pending.
                   change(*found);
                   return Object{
                       {"orderId", found->id},
                       {"status", found->status},
                       {"exceptionState", found->exception.empty() ? Value() : found->exception},
                       {"amountFen", found->amount},
                       {"payUrl",
                        found->status == "pending" ? Value(pay_url(request, *found)) : Value()}};
               });
        };
        // Reading an order and starting to pay it change nothing: the common reply already has the
        // current status and the link. The payment itself ends through a POST to the payment page.
        on_order("GET", "", [](Order&) {});
        on_order("POST", "/pay", [](Order&) {});
        // Canceling is stored as "expired", the same as running out of time. An order that was
        // already paid stays paid.
        on_order("POST", "/cancel", [](Order& order) {
            if (order.status == "pending") order.status = "expired";
        });
    }

    void add_payment_page() {
        stand_in_.on("GET", "/pay/{id}",
                     [this](const Request& request, http::Exchange& exchange) -> Task<void> {
                         co_await exchange.respond(200,
                                                   {{"content-type", "text/html; charset=utf-8"}},
                                                   payment_page(request.parameters[0]));
                     });
        // Ends the payment first and then shows the page, so the page tells the outcome. A body
        // without "=" is used as a whole, because `npos + 1` is 0, so a test can send just "paid".
        stand_in_.on("POST", "/pay/{id}",
                     [this](const Request& request, http::Exchange& exchange) -> Task<void> {
                         const auto id = request.parameters[0];
                         // The form on the payment page sends "result=paid", for example.
                         end_payment(id, request.body.substr(request.body.find('=') + 1));
                         co_await exchange.respond(
                             200, {{"content-type", "text/html; charset=utf-8"}}, payment_page(id));
                     });
    }

    // Ends an order's payment with this result. Does nothing if the payment has already ended, for
    // example because the user pressed a button on the payment page twice.
    void end_payment(const std::string& id, std::string_view result) {
        const std::lock_guard lock(mutex_);
        auto* found = up_to_date_order(id);
        // `up_to_date_order` has just expired the order if its time was over, so a late payment
        // ends here and delivers nothing.
        if (!found || found->status != "pending") return;
        // "unfulfilled" is paid too, but gets an exception and isn't delivered.
        found->status = result == "expired" ? "expired" : "paid";
        if (result == "unfulfilled") found->exception = "pending";
        // Pass a copy: `deliver` may add an order to `orders_`, which makes `found` invalid.
        if (result == "paid") deliver(Order(*found));
    }

    // Shows buttons for a pending order and otherwise only how it ended. It locks the mutex, so
    // `end_payment` must have returned before it is called.
    std::string payment_page(const std::string& id) {
        const std::lock_guard lock(mutex_);
        const auto* found = up_to_date_order(id);
        std::string body = "<p>没有这笔订单。</p>";
        if (found && found->status == "pending") {
            body = fmt::format(
                "<p>待支付 <b>¥{}.{:02}</b></p><form method=post>"
                "<button name=result value=paid>付款</button> "
                "<button name=result value=unfulfilled>付款，但开通失败</button> "
                "<button name=result value=expired>让订单过期</button></form>",
                found->amount / 100, found->amount % 100);
        } else if (found) {
            body = found->status == "paid" ? "<p>已付款，请回到 Korvel。</p>"
                                           : "<p>订单已过期，没有扣款。</p>";
        }
        return "<!doctype html><title>付款（测试）</title>"
               "<style>body{font:16px sans-serif;margin:4rem auto;width:28rem}</style>"
               "<h1>付款（测试）</h1>" +
               body;
    }

    void add_invoices() {
        on("GET", "/api/billing/invoices",
           [this](const Request& request, Customer& customer) -> Value {
               Array applications;
               for (const auto& invoice : invoices_) {
                   if (invoice.customer == customer_of(request)) {
                       applications.push_back(application_of(request, invoice));
                   }
               }
               return Object{{"enabled", true},
                             {"titles", customer.invoice_titles},
                             {"applications", applications},
                             {"maxOrders", 50},
                             {"maxAmountFen", 10'000'000}};
           });
        on("POST", "/api/billing/invoices",
           [this](const Request& request, Customer&) { return apply_for_invoice(request); });
        // The file is requested by its name alone and without going through `on`, so
        // `invoice_file` takes the lock. An unknown name and an invoice that isn't issued yet both
        // give 404.
        stand_in_.on("GET", "/invoices/{file}",
                     [this](const Request& request, http::Exchange& exchange) -> Task<void> {
                         const auto file = invoice_file(request.parameters[0]);
                         if (!file) co_return co_await exchange.respond(404);
                         co_await exchange.respond(200, {{"content-type", "application/pdf"}},
                                                   *file);
                     });

        const std::string title = "/api/billing/invoices/title";
        on("POST", title, [](const Request& request, Customer& customer) -> Value {
            auto title = *request.json().object();
            title.add("id", crypto::new_uuid());
            // The first title that a customer saves becomes the default. Later ones don't replace
            // it.
            title.add("isDefault", customer.invoice_titles.empty());
            customer.invoice_titles.push_back(title);
            return Object();
        });
        on("PUT", title + "/{id}", [](const Request& request, Customer& customer) -> Value {
            // The body must stay in a variable during the loop: `body.object()` points into it,
            // and a temporary value would be gone before the first step.
            const auto body = request.json();
            for (auto& title : customer.invoice_titles) {
                if (title["id"] != request.parameters[0]) continue;
                // Replaces the values that were sent and keeps the others, so a client can send
                // just what has changed.
                for (const auto& [key, value] : *body.object()) title.object()->set(key, value);
            }
            return Object();
        });
        on("POST", title + "/{id}/default",
           [](const Request& request, Customer& customer) -> Value {
               for (auto& title : customer.invoice_titles) {
                   // Sets the mark on every title and not only on the chosen one, so the former
                   // default loses it in the same pass.
                   title.object()->set("isDefault", title["id"] == request.parameters[0]);
               }
               return Object();
           });
        on("DELETE", title + "/{id}", [](const Request& request, Customer& customer) -> Value {
            std::erase_if(customer.invoice_titles,
                          [&](auto& title) { return title["id"] == request.parameters[0]; });
            return Object();
        });
    }

    // Describes an invoice with its orders. The number, file name and link are added only once it
    // is issued, when the file can be fetched as well.
    Value application_of(const Request& request, const Invoice& invoice) {
        Array orders;
        for (const auto& id : invoice.orders) {
            // The result needs no check for null: an invoice lists only orders that were found
            // when it was made, and orders are never removed.
            const auto& paid = *up_to_date_order(id);
            orders.push_back(Object{
                {"orderId", id}, {"amountFen", paid.amount}, {"createdAt", date(paid.created_ms)}});
        }
        Object application{{"id", invoice.id},
                           {"status", invoice.issued() ? "issued" : "issuing"},
                           {"amountFen", invoice.amount},
                           {"title", invoice.title},
                           {"createdAt", date(invoice.created_ms)},
                           {"orders", orders},
                           {"fileAvailable", invoice.issued()}};
        if (invoice.issued()) {
            application.add("issuedAt", date(invoice.created_ms + invoice_takes_ms));
            application.add("invoiceNo", invoice.number());
            application.add("fileName", "发票-" + invoice.number() + ".pdf");
            application.add("fileUrl", fmt::format("http://{}/invoices/{}.pdf",
                                                   request.headers.get("host"), invoice.id));
        }
        return application;
    }

    // Creates an invoice for the chosen orders, or refuses without changing anything. The first
    // loop checks and adds up, and only when every order has passed does the second one mark them.
    // With a single loop, a bad third order would leave the first two marked with an invoice that
    // doesn't exist.
    Value apply_for_invoice(const Request& request) {
        const auto body = request.json();
        Invoice invoice{.id = crypto::new_uuid(),
                        .customer = customer_of(request),
                        .amount = 0,
                        .created_ms = times::now_ms(),
                        .title = body["title"],
                        .orders = {}};
        const auto* ids = body["orderIds"].array();
        if (!ids || ids->empty() || invoice.title["name"].text().empty()) {
            return refusal("bad_invoice", "请选择付款和发票抬头。");
        }
        for (const auto& id : *ids) {
            const auto* paid = up_to_date_order(id.text());
            // The order must belong to this customer, be paid and delivered, and not be part of
            // another invoice.
            const bool fits = paid && paid->customer == invoice.customer &&
                              paid->status == "paid" && paid->exception.empty() &&
                              paid->invoice.empty();
            // An id that was sent twice passes the check above, because orders are marked only
            // later, so it is looked for among those already accepted. `fits` must be tested
            // first: if it is true, `paid` isn't null.
            if (!fits || std::ranges::count(invoice.orders, paid->id) > 0) {
                return refusal("order_not_invoiceable",
                               "有付款已经开过发票或不能开票，请重新勾选。");
            }
            invoice.amount += paid->amount;
            invoice.orders.push_back(paid->id);
        }
        // From here on the orders can't be put on another invoice.
        for (const auto& id : invoice.orders) up_to_date_order(id)->invoice = invoice.id;
        invoices_.push_back(invoice);
        return Object{{"id", invoice.id}};
    }

    std::optional<std::string> invoice_file(std::string_view name) {
        const std::lock_guard lock(mutex_);
        for (const auto& invoice : invoices_) {
            // The name must be the full id with ".pdf", as in the link from `application_of`.
            if (name != invoice.id + ".pdf" || !invoice.issued()) continue;
            return pdf_of(
                {"电子发票（测试）", "发票号码 " + invoice.number(),
                 "购买方 " + invoice.title["name"].text(), "税号 " + invoice.title["taxNo"].text(),
                 fmt::format("金额 ¥{}.{:02}", invoice.amount / 100, invoice.amount % 100)});
        }
        return std::nullopt;
    }

    // Sets the handlers for redeem codes. Each code has a title for the preview, a record for the
    // customer's list and a function that changes the customer. Unlike a purchase, redeeming takes
    // effect at once and places no order.
    void add_redeem() {
        struct Code {
            const char *code, *title;
            Object record;
            std::function<void(Customer&)> deliver;
        };
        // Static, because the handlers use the list long after this function has returned.
        static const std::vector<Code> codes{
            {"KORVEL-100",
             "¥100 余额",
             {{"type", "wallet"}, {"amountFen", 10'000}},
             [](Customer& customer) { customer.wallet += 10'000; }},
            {"KORVEL-PLAN",
             "30 天标准套餐",
             {{"type", "plan"}, {"planName", plans()[0].name}},
             [](Customer& customer) {
                 const auto now = times::now_ms();
                 // A customer with an active plan keeps it and gets more time. Otherwise the
                 // smallest plan begins.
                 if (!customer.subscribed()) customer.plan = plans()[0].id;
                 // Adds to the time that is left, or counts from now if there is none: with 10
                 // days left the plan ends in 40 days, and an expired one ends in 30.
                 customer.ends_ms = std::max(customer.ends_ms, now) + 30 * day_ms;
             }},
        };
        const auto code_in = [](const Request& request) -> const Code* {
            const auto found = std::ranges::find(codes, request.json()["code"].text(), &Code::code);
            return found == codes.end() ? nullptr : &*found;
        };
        const auto unknown = [] { return refusal("invalid_code", "兑换码不正确，请检查后重试"); };
        // The handlers capture by value, because `code_in` and `unknown` are local and end with
        // this function.
        on("POST", "/api/billing/redeem/preview", [=](const Request& request, Customer&) -> Value {
            const auto* code = code_in(request);
            return code ? Value(Object{{"title", code->title}}) : unknown();
        });
        on("POST", "/api/billing/redeem", [=](const Request& request, Customer& customer) -> Value {
            const auto* code = code_in(request);
            if (!code) return unknown();
            // A copy, so that the id and the time go into this customer's record and not into the
            // shared list of codes.
            auto record = code->record;
            record.add("id", crypto::new_uuid());
            record.add("redeemedAt", date(times::now_ms()));
            customer.redeemed.push_back(record);
            code->deliver(customer);
            return Object();
        });
        on("GET", "/api/billing/redeem/records", [](const Request&, Customer& customer) -> Value {
            return Object{{"items", customer.redeemed}};
        });
    }

    StandIn& stand_in_;
    std::mutex mutex_;  // Guards the members below.
    // The customers by their ids: a user's phone number or a team's id.
    std::map<std::string, Customer> customers_;
    // New orders are appended, which may move the others in memory. That is why invoices refer to
    // orders by id and pointers to orders are kept only briefly.
    std::vector<Order> orders_;
    std::vector<Invoice> invoices_;
};

// Global, because the request handlers use it until the program ends.
std::unique_ptr<Billing> billing;

}  // namespace

Purchases purchases_of(const Request& request, std::int64_t used_fen) {
    // `add_billing` must have been called before, because `billing` is null until then.
    return billing->purchases_of(request, used_fen);
}

void add_billing(StandIn& stand_in) {
    billing = std::make_unique<Billing>(stand_in);
}

}  // namespace korvel::service
