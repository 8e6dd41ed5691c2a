#include "commands/relays/provider_oauth/accounts.h"

#include <doctest/doctest.h>
#include <sys/stat.h>

#include "base/times.h"
#include "support/disk_watch.h"
#include "support/patience.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::provider_oauth;
using namespace std::chrono_literals;

namespace {

// An account whose token is about to expire, and an account service that numbers its tokens.
struct Accounts {
    TestHome home;
    times::StoppedClock clock;
    const files::Path file = home / "provider-oauth.json";
    const OwnedBinding ann{"me", {Provider::chatgpt, "1"}};

    std::atomic<int> refreshes = 0;
    std::function<Task<void>(Account&)> service = [](Account& account) -> Task<void> {
        co_await blocking([] { std::this_thread::sleep_for(20ms); });
        account.expires_at = now() + 3600;
    };
    std::optional<Manager> manager;

    Accounts() {
        open();
        manager->put({.id = "1",
                      .owner = "me",
                      .access_token = "access-0",
                      .refresh_token = "refresh-0",
                      .expires_at = now() + 60});
    }
    void open() {
        manager.emplace(file, [this](Account& account) -> Task<void> {
            const int number = ++refreshes;
            account.refresh_token = fmt::format("refresh-{}", number);
            co_await service(account);
            account.access_token = fmt::format("access-{}", number);
        });
    }

    // Returns the access token that the task gets, or the message of its failure.
    static std::string outcome(Task<Account> task) {
        try {
            return Runtime::shared().run(std::move(task)).access_token;
        } catch (const Failure& failure) {
            return failure.message();
        }
    }
    std::string saved_refresh_token() {
        return json::read<Store>(files::read(file)).accounts.at(0).refresh_token;
    }
};

}  // namespace

TEST_CASE("tokens that were written when the program was killed are found at the next start") {
    Accounts accounts;
    auto store = json::read<Store>(files::read(accounts.file));
    store.accounts[0].refresh_token = "refresh-1";
    const auto text = json::to_text(store);
    accounts.home.write(".tmpAbc123", text);
    accounts.open();
    CHECK(accounts.saved_refresh_token() == "refresh-1");
    CHECK_FALSE(files::is_file(accounts.home / ".tmpAbc123"));

    for (const auto& other : {text.substr(0, text.size() / 2), std::string("{}")}) {
        accounts.home.write(".tmpXyz789", other);
        accounts.open();
        CHECK(accounts.saved_refresh_token() == "refresh-1");
        CHECK_FALSE(files::is_file(accounts.home / ".tmpXyz789"));
    }
}

TEST_CASE("new tokens wait on the disk until the file can be replaced") {
    Accounts accounts;
    files::remove_file(accounts.file);
    accounts.home.write("provider-oauth.json/in the way", "");
    CHECK(accounts.outcome(accounts.manager->renewed_account(accounts.ann)) ==
          "无法保存账号授权，请检查磁盘空间和文件权限后重试。");
    files::remove_tree(accounts.file);
    accounts.open();
    CHECK(accounts.saved_refresh_token() == "refresh-1");
}

TEST_CASE("however many ask at once, the tokens are renewed once") {
    Accounts accounts;
    std::atomic<int> good = 0;
    {
        std::vector<Running> requests;
        for (int i = 0; i < 10; ++i) {
            const auto ask = [](Accounts& accounts, std::atomic<int>& good) -> Task<void> {
                const auto account = co_await accounts.manager->valid_account(accounts.ann);
                if (account.access_token == "access-1") ++good;
            };
            requests.push_back(Runtime::shared().start(ask(accounts, good)));
        }
        for (auto& request : requests) CHECK(request.wait(patience));
    }
    CHECK(good == 10);

    // Two requests were refused with the same token. The second one gets the token that the first
    // one has renewed.
    auto& manager = *accounts.manager;
    CHECK(accounts.outcome(manager.valid_account_after_rejection(accounts.ann, "access-1")) ==
          "access-2");
    CHECK(accounts.outcome(manager.valid_account_after_rejection(accounts.ann, "access-1")) ==
          "access-2");
    CHECK(accounts.refreshes == 2);
    CHECK(accounts.outcome(manager.renewed_account(accounts.ann)) == "access-3");
    CHECK(manager.account(accounts.ann).generation == 3);
}

TEST_CASE("a failed renewal is tried again after half a minute, a refused account never") {
    for (const std::string refusal : {sign_in_again, another_account}) {
        CAPTURE(refusal);
        Accounts accounts;
        const auto ask = [&] {
            return accounts.outcome(accounts.manager->valid_account(accounts.ann));
        };
        std::string reason = "busy";
        accounts.service = [&](Account&) -> Task<void> { co_return throw Failure(reason); };

        CHECK(ask() == "busy");
        // The renewal failed after a new refresh token had arrived. That token must be saved,
        // because the old one wouldn't be accepted again.
        CHECK(accounts.saved_refresh_token() == "refresh-1");
        accounts.clock.advance(29s);
        CHECK(ask() == "账号授权暂时无法刷新，请稍后重试。");
        accounts.clock.advance(1s);
        reason = refusal;
        CHECK(ask() == refusal);
        accounts.clock.advance(1h);
        accounts.open();
        CHECK(ask() == sign_in_again);
        CHECK(accounts.refreshes == 2);
        CHECK(accounts.manager->account(accounts.ann).reauth);
    }
}

TEST_CASE("an account service that could not be reached may be asked again at once") {
    Accounts accounts;
    const auto ask = [&] {
        return accounts.outcome(accounts.manager->valid_account(accounts.ann));
    };
    const auto reachable = std::exchange(
        accounts.service, [](Account&) -> Task<void> { co_return throw Unreachable("offline"); });
    CHECK(ask() == "offline");
    accounts.service = reachable;
    CHECK(ask() == "access-2");
}

TEST_CASE("a renewal that failed while the clock was ahead is tried again when it is right") {
    Accounts accounts;
    const auto renew = [&] {
        return accounts.outcome(accounts.manager->renewed_account(accounts.ann));
    };
    // With a wrong clock, no certificate is valid, so the renewal fails. When the clock is right
    // again, the next renewal must not be delayed.
    accounts.service = [](Account&) -> Task<void> { co_return throw Failure("busy"); };
    accounts.clock.advance(24h);
    CHECK(renew() == "busy");
    accounts.clock.advance(-24h);
    accounts.service = [](Account&) -> Task<void> { co_return; };
    CHECK(renew() == "access-2");
}

TEST_CASE("new tokens are kept although nobody waits for them any more") {
    Accounts accounts;
    {
        const auto ask = [](Accounts& accounts) -> Task<void> {
            co_await accounts.manager->valid_account(accounts.ann);
        };
        const auto request = Runtime::shared().start(ask(accounts));
        while (accounts.refreshes == 0) std::this_thread::sleep_for(1ms);
    }
    CHECK(accounts.outcome(accounts.manager->valid_account(accounts.ann)) == "access-1");
    CHECK(accounts.saved_refresh_token() == "refresh-1");
}

TEST_CASE("a new sign-in wins over a renewal that is under way") {
    Accounts accounts;
    accounts.service = [&](Account& account) -> Task<void> {
        auto signed_in = account;
        signed_in.access_token = "signed in";
        signed_in.generation = 1;
        co_await blocking([&] { accounts.manager->put(signed_in); });
    };
    CHECK(accounts.outcome(accounts.manager->valid_account(accounts.ann)) == "signed in");
    CHECK(accounts.manager->account(accounts.ann).access_token == "signed in");
}

TEST_CASE("accounts that can't be saved are saved with the next change") {
    Accounts accounts;
    auto& manager = *accounts.manager;
    files::remove_file(accounts.file);
    files::make_folders(accounts.file / "in the way");
    const auto not_saved = "无法保存账号授权，请检查磁盘空间和文件权限后重试。";
    CHECK_THROWS_WITH(manager.put({.id = "2", .owner = "me"}), not_saved);
    CHECK(accounts.outcome(manager.valid_account(accounts.ann)) == not_saved);
    CHECK(accounts.refreshes == 0);
    CHECK(files::entries(accounts.home.path()).size() == 1);

    files::remove_tree(accounts.file);
    const OwnedBinding second{"me", {Provider::chatgpt, "2"}};
    manager.retain_bindings({accounts.ann, second});
    struct stat status{};
    CHECK(stat(accounts.file.c_str(), &status) == 0);
    CHECK((status.st_mode & 0777) == 0600);
    accounts.open();
    CHECK(accounts.manager->accounts().size() == 2);

    accounts.manager->retain_bindings({{"me", {Provider::grok, "1"}}, second});
    CHECK(accounts.manager->accounts().size() == 1);
    CHECK_THROWS_WITH(accounts.manager->account(accounts.ann), sign_in_again);
}

TEST_CASE("without room for new tokens the old ones are not used up") {
    Accounts accounts;
    const auto ask = [&] {
        return accounts.outcome(accounts.manager->valid_account(accounts.ann));
    };
    {
        const DiskWatch full([](std::string_view call, const std::string&) {
            return call == "reserve" ? ENOSPC : 0;
        });
        CHECK(ask() == "无法保存账号授权，请检查磁盘空间和文件权限后重试。");
    }
    CHECK(accounts.refreshes == 0);
    CHECK(ask() == "access-1");
    CHECK(accounts.saved_refresh_token() == "refresh-1");
}

TEST_CASE("only a file that is whole is read") {
    const std::string account =
        R"({"id":"1","owner":"me","provider":"copilot","identity":"","label":"","access_token":"",)"
        R"("refresh_token":"","github_token":"","expires_at":1,"token_endpoint":"","api_base":""})";
    const auto read = [](const std::string& content) {
        TestHome home;
        home.write("file", content);
        return Manager(home / "file", {}).accounts();
    };
    CHECK(read("{\"accounts\":[" + account + "],\"later\":1}").at(0).generation == 0);
    for (const std::string damaged : {"", "{}", "{\"accounts\":[{}]}", "{\"accounts\":[]} x"}) {
        CAPTURE(damaged);
        CHECK_THROWS_WITH(read(damaged), "无法读取账号授权文件，请检查文件是否损坏。");
    }
}
