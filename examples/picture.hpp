// Saves arrays as PNG files, which every viewer opens.
#pragma once

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <stdexcept>
#include <string>

#include "kestrix2/core.hpp"

// `image` holds 8-bit pixels, grey or blue-green-red. The file is not compressed.
inline void savePicture(const std::string& path, const kx::Mat& image) {
    const bool color = image.type() == KX_8UC3;
    if (!color && image.type() != KX_8UC1) throw std::invalid_argument("savePicture: 8-bit grey or color expected");

    std::string pixels;
    for (int y = 0; y < image.rows; y++) {
        pixels += '\0';  // each row says how it is filtered: not at all
        const uchar* p = image.ptr(y);
        for (int x = 0; x < image.cols; x++, p += image.channels())
            color ? pixels.append({char(p[2]), char(p[1]), char(p[0])}) : pixels.append(1, char(p[0]));
    }

    const auto bigEndian = [](uint32_t v) { return std::string{char(v >> 24), char(v >> 16), char(v >> 8), char(v)}; };

    // The zlib stream: stored blocks of up to 65535 bytes, then the Adler-32 sum.
    std::string stream = "\x78\x01";
    constexpr size_t blockSize = 65535;
    for (size_t i = 0; i < pixels.size(); i += blockSize) {
        const size_t n = std::min(blockSize, pixels.size() - i);
        const bool last = i + n == pixels.size();
        stream += {char(last), char(n), char(n >> 8), char(~n), char(~n >> 8)};
        stream.append(pixels, i, n);
    }
    uint32_t a = 1, b = 0;
    for (const char c : pixels) {
        a = (a + uint8_t(c)) % 65521;
        b = (b + a) % 65521;
    }
    stream += bigEndian(b << 16 | a);

    std::ofstream file(path, std::ios::binary);
    const auto writeChunk = [&](const std::string& name, const std::string& data) {
        uint32_t crc = ~0u;
        for (const char c : name + data) {
            crc ^= uint8_t(c);
            for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
        }
        file << bigEndian(uint32_t(data.size())) << name << data << bigEndian(~crc);
    };
    file << "\x89PNG\r\n\x1a\n";
    writeChunk("IHDR", bigEndian(uint32_t(image.cols)) + bigEndian(uint32_t(image.rows)) +
                           std::string{8, char(color ? 2 : 0), 0, 0, 0});
    writeChunk("IDAT", stream);
    writeChunk("IEND", "");
    if (!file.flush()) throw std::runtime_error("savePicture: cannot write " + path);
}
