#pragma once

#include "chat-transfer/conversation.h"

// Computes ids from the content that they identify, so that all devices give the same content the
// same id.
namespace korvel_chat_transfer {

// Returns the value as JSON text that is the same on all devices: with sorted keys and without
// white space.
std::string canonical_json(const json::Value& value);

// Returns "sha256:" and the digest of the value's canonical text.
std::string content_hash(const json::Value& value);

// Returns the id of one version of a conversation, computed from its events and attachments. The id
// depends on the order of the events, but not on the order of the attachments.
std::string snapshot_id(const std::string& conversation_id,
                        const std::vector<PortableEvent>& events,
                        const std::vector<BlobDescriptor>& blobs);

}  // namespace korvel_chat_transfer
