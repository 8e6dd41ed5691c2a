#pragma once

#include "base/json/json.h"
#include "commands/proxy/codex_http_proxy/multipart.h"

namespace desktop_lib::commands::provider_oauth {

// Converts a form that asks for changes to pictures into the JSON that ChatGPT's backend expects.
json::Value image_edit_of(const codex_http_proxy::multipart::Form& form);

}  // namespace desktop_lib::commands::provider_oauth
