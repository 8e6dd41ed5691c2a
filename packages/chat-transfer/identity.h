#pragma once

#include "chat-transfer/conversation.h"

// What a package, a version and an event are called follows from their content, so that every
// device gives the same content the same name.
namespace korvel_chat_transfer {

// The one JSON text that stands for a value: members sorted, no white space.
std::string canonical_json(const json::Value& value);

// "sha256:" and the digest of the canonical text.
std::string content_hash(const json::Value& value);

// Names a version of a conversation by its events and attachments. The order of the events counts,
// that of the attachments does not.
std::string snapshot_id(const std::string& conversation_id,
                        const std::vector<PortableEvent>& events,
                        const std::vector<BlobDescriptor>& blobs);

}  // namespace korvel_chat_transfer
