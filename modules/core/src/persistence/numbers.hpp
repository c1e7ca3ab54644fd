// Numbers in storages: in raw memory and as text.
#pragma once

#include <cstring>

#include "core/src/numbers/tables.hpp"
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

// Calls f with the number of this depth at p.
template <class F>
void withNumber(int depth, const uchar* p, F f) {
    withEveryType(depth, [&]<class T> { f(loadValue<T>(p)); });
}

// Stores a number at p, rounded and saturated.
template <class S>
void storeNumber(int depth, S value, uchar* p) {
    withEveryType(depth, [=]<class T> {
        const T number = saturate_cast<T>(value);
        std::memcpy(p, &number, sizeof number);
    });
}

// Returns the buffer, which has room for 32 characters.
const char* numberToText(int depth, const uchar* p, char* buffer, bool zeroAfterPoint);

}  // namespace kx
