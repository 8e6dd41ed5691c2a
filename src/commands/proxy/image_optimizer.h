#pragma once

#include <string>

// Makes pictures smaller before they are sent to a model.
namespace desktop_lib::image_optimizer {

struct Image {
    std::string bytes;
    std::string type;  // "png", "jpeg", "gif" or "webp"
};

// Returns the picture in fewer bytes, or unchanged if that would save less than a tenth. Never
// throws. Blocks.
Image optimize_image_for_upload(Image image);

}  // namespace desktop_lib::image_optimizer
