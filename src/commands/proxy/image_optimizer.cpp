#include "commands/proxy/image_optimizer.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <webp/decode.h>
#include <webp/encode.h>

#include "shell/gobject.h"

namespace desktop_lib::image_optimizer {

namespace {

constexpr std::size_t least_bytes = 131'072;
constexpr std::int64_t most_pixels = 100'000'000;
constexpr int longest_side = 2048;
constexpr int quality = 85;

using Picture = korvel::shell::Reference<GdkPixbuf>;

const guint8* data_of(const std::string& bytes) {
    return reinterpret_cast<const guint8*>(bytes.data());
}

bool too_large(int width, int height) {
    return static_cast<std::int64_t>(width) * height > most_pixels;
}

// ---- Decoding. The result is null for pictures that are damaged, animated or too large.

Picture decode_webp(const std::string& bytes) {
    WebPBitstreamFeatures features;
    if (WebPGetFeatures(data_of(bytes), bytes.size(), &features) != VP8_STATUS_OK) return nullptr;
    if (features.has_animation || too_large(features.width, features.height)) return nullptr;

    int width = 0, height = 0;
    auto* pixels = WebPDecodeRGBA(data_of(bytes), bytes.size(), &width, &height);
    if (!pixels) return nullptr;
    return Picture(gdk_pixbuf_new_from_data(
        pixels, GDK_COLORSPACE_RGB, true, 8, width, height, width * 4,
        [](guchar* pixels, gpointer) { WebPFree(pixels); }, nullptr));
}

// Returns whether a PNG is animated. Only then does it have an "acTL" chunk before its pixels
// ("IDAT").
bool is_animated_png(const std::string& bytes) {
    return bytes.substr(0, bytes.find("IDAT")).contains("acTL");
}

// Decodes the picture only if it really has this type. GdkPixbuf can read many more formats, and
// for some it has old code that shouldn't get files from unknown sources.
Picture decode_others(const std::string& bytes, const std::string& type) {
    const korvel::shell::Reference<GdkPixbufLoader> loader(
        gdk_pixbuf_loader_new_with_type(type.c_str(), nullptr));
    if (!loader) return nullptr;
    g_signal_connect(loader.get(), "size-prepared",
                     G_CALLBACK(+[](GdkPixbufLoader* loader, int width, int height, gpointer) {
                         // A size of 0 makes the loader give up.
                         if (too_large(width, height)) gdk_pixbuf_loader_set_size(loader, 0, 0);
                     }),
                     nullptr);
    const bool written =
        gdk_pixbuf_loader_write(loader.get(), data_of(bytes), bytes.size(), nullptr);
    const bool whole = gdk_pixbuf_loader_close(loader.get(), nullptr);
    if (!written || !whole) return nullptr;

    auto* animation = gdk_pixbuf_loader_get_animation(loader.get());
    if (!animation || !gdk_pixbuf_animation_is_static_image(animation)) return nullptr;
    auto* picture = gdk_pixbuf_loader_get_pixbuf(loader.get());
    return Picture(picture ? gdk_pixbuf_apply_embedded_orientation(picture) : nullptr);
}

Picture decode(const Image& image) {
    if (image.type == "webp") return decode_webp(image.bytes);
    if (image.type == "png" && is_animated_png(image.bytes)) return nullptr;
    return decode_others(image.bytes, image.type);
}

// ---- Encoding

Picture shrink(Picture picture) {
    const int width = gdk_pixbuf_get_width(picture.get());
    const int height = gdk_pixbuf_get_height(picture.get());
    const int longest = std::max(width, height);
    if (longest <= longest_side) return picture;
    const auto scaled = [&](int side) {
        return std::max(1, static_cast<int>(std::int64_t{side} * longest_side / longest));
    };
    return Picture(
        gdk_pixbuf_scale_simple(picture.get(), scaled(width), scaled(height), GDK_INTERP_BILINEAR));
}

bool is_opaque(GdkPixbuf* picture) {
    if (!gdk_pixbuf_get_has_alpha(picture)) return true;
    const auto* pixels = gdk_pixbuf_read_pixels(picture);
    const int width = gdk_pixbuf_get_width(picture);
    for (int y = 0; y < gdk_pixbuf_get_height(picture); ++y) {
        const auto* row = pixels + std::int64_t{y} * gdk_pixbuf_get_rowstride(picture);
        for (int x = 0; x < width; ++x) {
            if (row[x * 4 + 3] != 255) return false;
        }
    }
    return true;
}

std::string encode_jpeg(GdkPixbuf* picture) {
    gchar* bytes = nullptr;
    gsize size = 0;
    const auto quality_text = std::to_string(quality);
    if (!gdk_pixbuf_save_to_buffer(picture, &bytes, &size, "jpeg", nullptr, "quality",
                                   quality_text.c_str(), nullptr)) {
        return {};
    }
    const korvel::shell::GText owner(bytes);
    return {bytes, size};
}

std::string encode_webp(GdkPixbuf* picture) {
    std::uint8_t* bytes = nullptr;
    const auto size = WebPEncodeRGBA(gdk_pixbuf_read_pixels(picture), gdk_pixbuf_get_width(picture),
                                     gdk_pixbuf_get_height(picture),
                                     gdk_pixbuf_get_rowstride(picture), quality, &bytes);
    const std::unique_ptr<std::uint8_t, decltype(&WebPFree)> owner(bytes, WebPFree);
    return {reinterpret_cast<const char*>(bytes), size};
}

}  // namespace

Image optimize_image_for_upload(Image image) {
    if (image.bytes.size() < least_bytes) return image;
    auto picture = decode(image);
    if (picture) picture = shrink(std::move(picture));
    if (!picture) return image;

    const bool opaque = is_opaque(picture.get());
    auto smaller = opaque ? encode_jpeg(picture.get()) : encode_webp(picture.get());
    const bool gains = !smaller.empty() && smaller.size() <= image.bytes.size() / 10 * 9;
    if (!gains) return image;
    return {std::move(smaller), opaque ? "jpeg" : "webp"};
}

}  // namespace desktop_lib::image_optimizer
