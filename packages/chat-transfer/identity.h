#pragma once

#include "chat-transfer/conversation.h"

// The ids of packages, versions and events are computed from their content, so that every device
// gives the same content the same id.
namespace korvel_chat_transfer {

// Returns the one JSON text that stands for a value: members sorted, no white space.
std::string canonical_json(const json::Value& value);

// Returns "sha256:" and the digest of the value's canonical text.
std::string content_hash(const json::Value& value);

// Returns the id of a version of a conversation, computed from its events and attachments. The
// order of the events counts, that of the attachments does not.
std::string snapshot_id(const std::string& conversation_id,
                        const std::vector<PortableEvent>& events,
                        const std::vector<BlobDescriptor>& blobs);

}  // namespace korvel_chat_transfer
