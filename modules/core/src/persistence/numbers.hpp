// Numbers in storages: in raw memory and as text.
#pragma once

#include <cstring>

#include "kestrix2/core/float16.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/core/storage_text.hpp"

namespace kx {

template <class T>
T loadValue(const uchar* p) {
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// Structures in memory, as a format text describes them.
struct RawFormat {
    explicit RawFormat(const std::string& dt);

    // Calls f(depth, ofs) for every number of `count` structures, with its offset from the first one.
    template <class F>
    void forEach(size_t count, F f) const {
        for (size_t i = 0, start = 0; i < count; i++, start += size) {
            size_t ofs = 0;
            for (const Pair& pair : pairs) {
                const size_t esz = KX_ELEM_SIZE1(pair.depth);
                ofs = (ofs + esz - 1) / esz * esz;
                for (int k = 0; k < pair.count; k++, ofs += esz) f(pair.depth, start + ofs);
            }
        }
    }

    struct Pair {
        int count, depth;
    };
    std::vector<Pair> pairs;
    size_t size;
};

// Calls f with the number of this depth at p, as it is or as a float.
template <class F>
auto withNumber(int depth, const uchar* p, F f) {
    switch (depth) {
        case KX_8U:
            return f(*p);
        case KX_8S:
            return f(loadValue<schar>(p));
        case KX_16U:
            return f(loadValue<ushort>(p));
        case KX_16S:
            return f(loadValue<short>(p));
        case KX_32S:
            return f(loadValue<int>(p));
        case KX_32F:
            return f(loadValue<float>(p));
        case KX_64F:
            return f(loadValue<double>(p));
        default:
            return f(loadValue<float16_t>(p));
    }
}

// Stores a number at p, rounded and saturated.
template <class S>
void storeNumber(int depth, S value, uchar* p) {
    const auto put = [p](auto v) { std::memcpy(p, &v, sizeof v); };
    switch (depth) {
        case KX_8U:
            return put(saturate_cast<uchar>(value));
        case KX_8S:
            return put(saturate_cast<schar>(value));
        case KX_16U:
            return put(saturate_cast<ushort>(value));
        case KX_16S:
            return put(saturate_cast<short>(value));
        case KX_32S:
            return put(saturate_cast<int>(value));
        case KX_32F:
            return put(static_cast<float>(value));
        case KX_64F:
            return put(static_cast<double>(value));
        default:
            return put(float16_t(static_cast<float>(value)));
    }
}

// In a buffer of 32 characters, though not always at its start.
const char* numberToText(int depth, const uchar* p, char* buffer, bool zeroAfterPoint);

}  // namespace kx
