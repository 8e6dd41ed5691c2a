#include "commands/proxy/image_optimizer.h"

#include <doctest/doctest.h>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <webp/decode.h>

#include "shell/gobject.h"

using namespace desktop_lib::image_optimizer;
using korvel::shell::GText;
using korvel::shell::Reference;

namespace {

// Returns a picture of random pixels, which no format can make small without loss. Its left half
// can be transparent.
std::string noise(const char* type, int width, int height, bool transparent = false) {
    const Reference<GdkPixbuf> picture(
        gdk_pixbuf_new(GDK_COLORSPACE_RGB, transparent, 8, width, height));
    auto* pixels = gdk_pixbuf_get_pixels(picture.get());
    const int channels = transparent ? 4 : 3;
    std::uint32_t random = 1;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            auto* pixel = pixels + y * gdk_pixbuf_get_rowstride(picture.get()) + x * channels;
            random = random * 1664525 + 1013904223;
            for (int i = 0; i < 3; ++i) pixel[i] = 100 + (random >> (8 + 5 * i)) % 32;
            if (transparent) pixel[3] = x < width / 2 ? 0 : 255;
        }
    }
    gchar* bytes = nullptr;
    gsize size = 0;
    gdk_pixbuf_save_to_buffer(picture.get(), &bytes, &size, type, nullptr, nullptr);
    const GText owner(bytes);
    return {bytes, size};
}

std::string size_of(const Image& image) {
    int width = 0, height = 0;
    if (image.type == "webp") {
        WebPGetInfo(reinterpret_cast<const std::uint8_t*>(image.bytes.data()), image.bytes.size(),
                    &width, &height);
    } else {
        const Reference<GdkPixbufLoader> loader(gdk_pixbuf_loader_new());
        gdk_pixbuf_loader_write(loader.get(), reinterpret_cast<const guchar*>(image.bytes.data()),
                                image.bytes.size(), nullptr);
        gdk_pixbuf_loader_close(loader.get(), nullptr);
        width = gdk_pixbuf_get_width(gdk_pixbuf_loader_get_pixbuf(loader.get()));
        height = gdk_pixbuf_get_height(gdk_pixbuf_loader_get_pixbuf(loader.get()));
    }
    return fmt::format("{} {}x{}", image.type, width, height);
}

// Adds the metadata of a camera that was held upright. They say that the picture has to be turned.
std::string turned(std::string jpeg) {
    constexpr char exif[] =
        "\xFF\xE1\x00\x22"
        "Exif\0\0"
        "MM\0\x2A\0\0\0\x08"
        "\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0";
    return jpeg.insert(2, exif, sizeof exif - 1);
}

// Returns an animated GIF with two frames of one pixel. A long comment makes the file large,
// because `optimize_image_for_upload` ignores small files.
std::string moving_gif() {
    using namespace std::string_literals;
    const auto frame = "\x21\xF9\x04\0\x0A\0\0\0\x2C\0\0\0\0\x01\0\x01\0\0\x02\x02\x44\x01\0"s;
    auto gif = "GIF89a\x01\0\x01\0\x80\0\0\0\0\0\xFF\xFF\xFF"s + frame + frame + "\x21\xFE";
    for (int i = 0; i < 600; ++i) gif += '\xFF' + std::string(255, ' ');
    return gif + "\0;"s;
}

}  // namespace

TEST_CASE("large pictures become smaller ones that look the same") {
    CHECK(size_of(optimize_image_for_upload({noise("png", 2560, 160), "png"})) == "jpeg 2048x128");
    CHECK(size_of(optimize_image_for_upload({noise("png", 256, 400, true), "png"})) ==
          "webp 256x400");
    const auto upright = optimize_image_for_upload({turned(noise("jpeg", 4096, 300)), "jpeg"});
    CHECK(size_of(upright) == "jpeg 150x2048");
}

TEST_CASE("what would gain nothing or lose something stays as it is") {
    const Image cases[] = {
        {noise("png", 100, 100), "png"}, {noise("jpeg", 700, 700), "jpeg"},
        {moving_gif(), "gif"},           {std::string(200'000, 'x'), "png"},
        {noise("bmp", 400, 400), "png"},
    };
    for (const auto& image : cases) {
        CAPTURE(image.type);
        CAPTURE(image.bytes.size());
        const auto result = optimize_image_for_upload(image);
        CHECK(result.type == image.type);
        CHECK((result.bytes == image.bytes));
    }
}
