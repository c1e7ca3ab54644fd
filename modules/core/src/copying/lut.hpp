// Bytes replaced by the entries of a table: for look-up tables, and for operations that cost more than a look.
#pragma once

#include "core/src/arrays/rows.hpp"

namespace kx {

// Writes the entry of every byte of array 0, of `cn` channels, to array 1. The table has 256 entries, each a value of
// `esz1` bytes or, with `perChannel`, one for every channel.
void lookUp(const Rows<2>& p, int cn, const uchar* table, size_t esz1, bool perChannel);

}  // namespace kx
