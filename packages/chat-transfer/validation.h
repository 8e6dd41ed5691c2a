#pragma once

#include <filesystem>

#include "chat-transfer/conversation.h"

// Both sides check what they write and what they receive. The first fault is a Failure.
namespace korvel_chat_transfer {

// That the conversation is complete and its parts belong together.
void validate_conversation(const PortableConversation& conversation);

// That the attachments lie in the package's folder as they are described.
void validate_blobs(const std::filesystem::path& package, const std::vector<BlobDescriptor>& blobs);

}  // namespace korvel_chat_transfer
