/*
 * Builds the extension's .vsix file in memory: a zip archive with two XML descriptions, the
 * embedded package.json and the extension's script. The id, the version and the manifest's values
 * all come from that same package.json, so what our_extension() reports agrees with what
 * extension_package() packs. Zip collects the entries through add(), and one finish() at the end
 * completes the archive.
 */
#include "commands/codex/tool/vscode_package.h"

#include <boost/crc.hpp>

#include "base/json/json.h"
#include "bridge/embedded.h"

namespace desktop_lib::commands::vscode_bridge {

namespace {

// Writes a zip archive without compression.
class Zip {
 public:
    // Writes the entry to `archive_` and its record to `directory_`, which finish() appends. Sizes
    // and offsets get four bytes each, so the archive must stay below 4 GiB.
    void add(std::string_view name, std::string_view content) {
        boost::crc_32_type sum;
        sum.process_bytes(content.data(), content.size());
        const auto start = archive_.size();
        // These 26 bytes are the same in the entry's own header and in its directory record. The
        // fixed date and time keep the archive identical for identical content.
        const auto write_description = [&](std::string& to) {
            number(to, 20, 2);    // The version of the format.
            number(to, 0, 2);     // No special features.
            number(to, 0, 2);     // Not compressed.
            number(to, 0, 2);     // The time: midnight.
            number(to, 0x21, 2);  // The date: 1980-01-01.
            number(to, sum.checksum(), 4);
            number(to, content.size(), 4);
            number(to, content.size(), 4);
            number(to, name.size(), 2);
            number(to, 0, 2);  // No extra data.
        };
        archive_ += "PK\x03\x04";
        write_description(archive_);
        archive_.append(name).append(content);

        directory_ += "PK\x01\x02";
        // Only the directory record has this extra version, that of the writer, before the shared
        // part.
        number(directory_, 20, 2);
        write_description(directory_);
        number(directory_, 0, 2 + 2 + 2 + 4);  // No comment, first disk, no attributes.
        // The offset of the entry's header, taken before it was written. The first entry has 0;
        // the second has 30 bytes of header + 19 of the name "[Content_Types].xml" + the size of
        // that file's content.
        number(directory_, start, 4);
        directory_ += name;
        ++count_;
    }

    // Call this once, after the last add(), because it moves the archive out. `start` must be read
    // before the directory is appended, since the end record has to say where the directory
    // begins.
    std::string finish() {
        const auto start = archive_.size();
        archive_ += directory_ + "PK\x05\x06";
        number(archive_, 0, 2 + 2);  // The whole archive is on one disk.
        number(archive_, count_, 2);
        number(archive_, count_, 2);
        number(archive_, directory_.size(), 4);
        number(archive_, start, 4);
        number(archive_, 0, 2);  // No comment.
        return std::move(archive_);
    }

 private:
    // Appends the lowest byte first, as zip requires: 0x21 in two bytes becomes 21 00. Higher
    // bytes that don't fit are dropped.
    static void number(std::string& to, std::uint64_t value, int bytes) {
        for (; bytes > 0; --bytes, value >>= 8) to += static_cast<char>(value & 0xff);
    }

    std::string archive_, directory_;
    int count_ = 0;
};

// Lists the ending of each other file in the package. A file with a new ending needs its own line
// here.
constexpr std::string_view content_types =
    R"(<?xml version="1.0" encoding="utf-8"?>
<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
<Default Extension="json" ContentType="application/json"/>
<Default Extension="js" ContentType="application/javascript"/>
<Default Extension="vsixmanifest" ContentType="text/xml"/>
</Types>
)";

// A format string, filled by position in extension_package(). The values go in without XML
// escaping, so they must not contain characters such as "&" or "<".
constexpr std::string_view manifest =
    R"(<?xml version="1.0" encoding="utf-8"?>
<PackageManifest Version="2.0.0" xmlns="http://schemas.microsoft.com/developer/vsx-schema/2011">
<Metadata>
<Identity Language="en-US" Id="{}" Version="{}" Publisher="{}"/>
<DisplayName>{}</DisplayName>
<Description xml:space="preserve">{}</Description>
</Metadata>
<Installation><InstallationTarget Id="Microsoft.VisualStudio.Code"/></Installation>
<Dependencies/>
<Assets>
<Asset Type="Microsoft.VisualStudio.Code.Manifest" Path="extension/package.json" Addressable="true"/>
</Assets>
</PackageManifest>
)";

constexpr auto description_file = "vscode-package.json";

std::string package_field(std::string_view key) {
    // The key must exist and hold a string, because the pointer is used unchecked. The text is
    // copied into the result before the parsed document goes away.
    return *json::parse(embedded_file(description_file))[key].string();
}

}  // namespace

Extension our_extension() {
    return {package_field("publisher") + "." + package_field("name"), package_field("version")};
}

std::string extension_package() {
    Zip zip;
    zip.add("[Content_Types].xml", content_types);
    zip.add("extension.vsixmanifest",
            fmt::format(manifest, package_field("name"), package_field("version"),
                        package_field("publisher"), package_field("displayName"),
                        package_field("description")));
    zip.add("extension/package.json", embedded_file(description_file));
    zip.add("extension/extension.js", embedded_file("vscode-extension.js"));
    return zip.finish();
}

}  // namespace desktop_lib::commands::vscode_bridge
