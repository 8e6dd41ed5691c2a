#pragma once

#include <filesystem>

#include "chat-transfer/conversation.h"

// Checks a conversation before it is sent and after it was received. The functions throw a Failure
// for the first fault that they find.
namespace korvel_chat_transfer {

// Checks that the conversation is complete and its parts belong together.
void validate_conversation(const PortableConversation& conversation);

// Checks that the package's folder holds every attachment as `blobs` describes it.
void validate_blobs(const std::filesystem::path& package, const std::vector<BlobDescriptor>& blobs);

}  // namespace korvel_chat_transfer
