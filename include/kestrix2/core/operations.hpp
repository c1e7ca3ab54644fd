// The operations on whole arrays, by subject, and one on vectors of any elements.
#pragma once

#include <algorithm>
#include <type_traits>
#include <utility>
#include <vector>

#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/lut.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/rng.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

// Found by name only: an application's own `partition` of the library's types stays the one that is called.
namespace by_name {

// Finds the classes of elements that belong together: those for which the predicate holds, and chains of them. Returns
// how many there are; `labels` receives the class of each element, numbered in the order in which they appear. The
// predicate is asked about every pair, both ways round.
template <class T, class Predicate,
          std::enable_if_t<std::is_invocable_r_v<bool, Predicate&, const T&, const T&>, int> = 0>
int partition(const std::vector<T>& vec, std::vector<int>& labels, Predicate predicate) {
    std::vector<size_t> parents(vec.size());  // an earlier element of the same class, or itself
    for (size_t i = 0; i < vec.size(); i++) parents[i] = i;
    const auto first = [&](size_t i) {
        while (parents[i] != i) i = parents[i] = parents[parents[i]];
        return i;
    };
    for (size_t i = 0; i < vec.size(); i++)
        for (size_t j = 0; j < vec.size(); j++) {
            if (i == j || !predicate(vec[i], vec[j])) continue;
            const size_t a = first(i), b = first(j);
            parents[std::max(a, b)] = std::min(a, b);
        }
    labels.resize(vec.size());
    int count = 0;
    for (size_t i = 0; i < vec.size(); i++) labels[i] = parents[i] == i ? count++ : labels[parents[i]];
    return count;
}
// Two vectors of one type would fit `std::partition` as well.
template <class Predicate, std::enable_if_t<std::is_invocable_r_v<bool, Predicate&, int, int>, int> = 0>
int partition(const std::vector<int>& vec, std::vector<int>& labels, Predicate predicate) {
    return by_name::partition<int, Predicate>(vec, labels, std::move(predicate));
}

}  // namespace by_name
using namespace by_name;

}  // namespace kx
