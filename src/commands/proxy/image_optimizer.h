#pragma once

#include <string>

// Makes pictures smaller before they travel to a model.
namespace desktop_lib::image_optimizer {

struct Image {
    std::string bytes;
    std::string type;  // "png", "jpeg", "gif" or "webp"
};

// The picture in fewer bytes where that gains enough, else as it was. Never fails. Blocks.
Image optimize_image_for_upload(Image image);

}  // namespace desktop_lib::image_optimizer
