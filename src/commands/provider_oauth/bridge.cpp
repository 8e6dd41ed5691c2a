#include "commands/provider_oauth/bridge.h"

namespace desktop_lib::commands::provider_oauth {

Task<custom_relay::CustomRelayService> resolve_service(App&, std::string,
                                                       custom_relay::CustomRelayService service) {
    // Accounts can be signed in and looked at, but not used yet.
    if (service.oauth) throw Failure("无法启动账号连接服务，请稍后重试。");
    co_return service;
}

}  // namespace desktop_lib::commands::provider_oauth
