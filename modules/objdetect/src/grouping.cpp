// Many rectangles around each object become one.
#include "kestrix2/objdetect/grouping.hpp"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <limits>

#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// Points in N dimensions. Each node of a tree parts them along one axis, its successors along the next one, so that
// those within a box are found without a look at all others.
template <size_t N>
class Points {
public:
    using Point = std::array<double, N>;

    explicit Points(const std::vector<Point>& points) {
        nodes_.reserve(points.size());
        // The index is the position in the input. It stays with the point when sorting moves the
        // node.
        for (const Point& at : points) nodes_.push_back({at, static_cast<int>(nodes_.size()), 0});
        sort(0, nodes_.size(), 0);
    }

    // Calls take(index) for each point between two corners. Those for which it is true are gone.
    template <class F>
    void takeWithin(const Point& low, const Point& high, F take) {
        // Starts with the whole range and axis 0, just as the sorting did; otherwise the
        // comparisons would be made along the wrong axes.
        takeWithin(low, high, take, 0, nodes_.size(), 0);
    }

private:
    struct Node {
        Point at;
        int index;  // -1 once it is gone
        int left;   // how many points this one and its successors still are
    };

    // The tree needs no pointers: the middle of a range is its node, and the parts before and
    // after it are its successors. Of seven points, number 3 is the root, with 0 to 2 and 4 to 6
    // below it.
    void sort(size_t begin, size_t end, size_t axis) {
        if (begin == end) return;
        const size_t middle = begin + (end - begin) / 2;
        // Only the middle one gets its final place. Points with an equal coordinate may land on
        // either side of it, which is why the search compares with <= in both directions.
        std::nth_element(nodes_.begin() + begin, nodes_.begin() + middle, nodes_.begin() + end,
                         [axis](const Node& a, const Node& b) { return a.at[axis] < b.at[axis]; });
        nodes_[middle].left = static_cast<int>(end - begin);
        sort(begin, middle, (axis + 1) % N);
        sort(middle + 1, end, (axis + 1) % N);
    }

    // Returns how many were taken.
    template <class F>
    int takeWithin(const Point& low, const Point& high, F& take, size_t begin, size_t end, size_t axis) {
        const size_t middle = begin + (end - begin) / 2;
        // The range is checked first, since an empty one at the end has no middle to read. A
        // subtree whose points are all gone is skipped, so repeated searches don't walk over them
        // again.
        if (begin == end || nodes_[middle].left == 0) return 0;
        Node& node = nodes_[middle];
        bool isWithin = node.index >= 0;
        for (size_t i = 0; i < N; i++) isWithin = isWithin && low[i] <= node.at[i] && node.at[i] <= high[i];
        // A point for which take returns false stays and can be found by a later search.
        int taken = isWithin && take(node.index);
        if (taken) node.index = -1;
        // The front part holds no coordinate above that of the node, the back part none below, so
        // a part beyond the box need not be entered.
        if (low[axis] <= node.at[axis]) taken += takeWithin(low, high, take, begin, middle, (axis + 1) % N);
        if (node.at[axis] <= high[axis]) taken += takeWithin(low, high, take, middle + 1, end, (axis + 1) % N);
        // Counts the node itself and all taken below it; each level of the recursion corrects its
        // own number.
        node.left -= taken;
        return taken;
    }

    std::vector<Node> nodes_;
};

// The class of each rectangle, in the order in which they appear. Chains of similar ones belong together.
std::vector<int> partition(const std::vector<Rect>& rects, double eps) {
    // The tree only proposes candidates from a box around the four sides; this predicate decides.
    const SimilarRects similar(eps);
    const auto sides = [](const Rect& r, double shift) {
        return Points<4>::Point{r.x + shift, r.y + shift, double(r.x) + r.width + shift,
                                double(r.y) + r.height + shift};
    };
    std::vector<Points<4>::Point> points;
    for (const Rect& r : rects) points.push_back(sides(r, 0));
    Points<4> others(points);

    std::vector<int> labels(rects.size(), -1);
    // Members of the current class whose neighbours have not been looked for yet.
    std::vector<size_t> chain;
    int count = 0;
    for (size_t i = 0; i < rects.size(); i++) {
        if (labels[i] >= 0) continue;
        labels[i] = count;
        chain.push_back(i);
        while (!chain.empty()) {
            const Rect& r = rects[chain.back()];
            chain.pop_back();
            // A rectangle of 20 x 20 with eps 0.2 gives 0.2 * 40 * 0.5 = 4, so each side may
            // differ by at most 4 to be a candidate.
            const double reach = eps * (double(r.width) + r.height) * 0.5;  // no tolerance between two is larger
            const auto first = static_cast<ptrdiff_t>(chain.size());
            others.takeWithin(sides(r, -reach), sides(r, reach), [&](size_t j) {
                // Mainly the rectangle that began the class: it has a label but is still in the
                // tree, and leaves it now.
                if (labels[j] >= 0) return true;
                // It stays in the tree, as another member of this class or a later class may still
                // claim it.
                if (!similar(r, rects[j])) return false;
                labels[j] = count;
                chain.push_back(j);
                return true;
            });
            // Equal ones are similar to the same others.
            std::sort(chain.begin() + first, chain.end(), [&](size_t a, size_t b) { return points[a] < points[b]; });
            // The points compare by left, top, right and bottom, so equal rectangles now stand
            // side by side. All have their label already; dropping the repeats saves only
            // searches.
            const auto isEqual = [&](size_t a, size_t b) { return rects[a] == rects[b]; };
            chain.erase(std::unique(chain.begin() + first, chain.end(), isEqual), chain.end());
        }
        // Labels run from 0 without gaps, so the largest plus one is the number of classes.
        count++;
    }
    return labels;
}

// Sums are kept in 64 bits, as many large coordinates could overflow an int. Level and weight are
// those of the best member and keep their initial values if no levels are compared.
struct Group {
    int64 x = 0, y = 0, width = 0, height = 0;
    int count = 0;
    int level = 0;
    double weight = DBL_MIN;
    Rect mean;
};

// Drops the groups that lie within a larger one. Of pairs that lie within each other, one stays.
std::vector<Group> withoutCovered(const std::vector<Group>& groups, double eps) {
    using Point = Points<5>::Point;
    // Leaves a side of the search box open.
    constexpr double far = std::numeric_limits<double>::infinity();
    std::vector<Point> points;
    for (const Group& g : groups) {
        const Rect& r = g.mean;
        // The number of members is a fifth coordinate, so that position and strength are asked in
        // one search.
        points.push_back({double(r.x), double(r.y), double(r.x) + r.width, double(r.y) + r.height, double(g.count)});
    }
    Points<5> others(points);
    std::vector<int> coveredBy(groups.size(), -1);
    for (size_t i = 0; i < groups.size(); i++) {
        const Rect& r = groups[i].mean;
        // How far a covered group may stick out on each side: 4 for a width of 20 and eps 0.2.
        const double dx = saturate_cast<int>(r.width * eps), dy = saturate_cast<int>(r.height * eps);
        // The most members a group may have to be covered by this one. A group of 5 covers up to
        // 4, one of 3 only pairs. Above pairs the coverer is thus strictly stronger, and only
        // pairs can cover each other.
        const int count = groups[i].count > 3 ? groups[i].count - 1 : 2;  // pairs lie within any other group
        // A group that is covered itself passes what it covers on to the one at the end of its
        // chain.
        int outermost = static_cast<int>(i);
        while (coveredBy[outermost] >= 0) outermost = coveredBy[outermost];
        others.takeWithin({r.x - dx, r.y - dy, -far, -far, 0},
                          {far, far, r.x + dx + r.width, r.y + dy + r.height, double(count)}, [&](int j) {
                              // The end of the chain must not cover itself. All others still in
                              // the tree are uncovered, so each link joins two separate chains and
                              // no circle can arise.
                              if (j == outermost) return false;
                              coveredBy[j] = outermost;
                              return true;
                          });
    }
    std::vector<Group> result;
    for (size_t i = 0; i < groups.size(); i++)
        if (coveredBy[i] < 0) result.push_back(groups[i]);
    return result;
}

}  // namespace

void groupRectangles(std::vector<Rect>& rectList, int groupThreshold, double eps, std::vector<int>* weights,
                     std::vector<double>* levelWeights) {
    // Without a threshold the rectangles stay as they are. Each then counts once, but levels
    // passed together with their weights are left alone.
    if (groupThreshold <= 0 || rectList.empty()) {
        if (weights && !levelWeights) weights->assign(rectList.size(), 1);
        return;
    }
    // Two filled lists mean levels and their weights as input; otherwise the first list only
    // receives the number of members.
    const bool byLevel = weights && levelWeights && !weights->empty() && !levelWeights->empty();
    if (byLevel) KX_Assert(weights->size() >= rectList.size() && levelWeights->size() >= rectList.size());

    const std::vector<int> labels = partition(rectList, eps);
    // The list is not empty here, so there is a largest label.
    std::vector<Group> groups(*std::max_element(labels.begin(), labels.end()) + 1);
    for (size_t i = 0; i < labels.size(); i++) {
        Group& g = groups[labels[i]];
        const Rect& r = rectList[i];
        g.x += r.x;
        g.y += r.y;
        g.width += r.width;
        g.height += r.height;
        g.count++;
        if (!byLevel) continue;
        const int level = (*weights)[i];
        const double weight = (*levelWeights)[i];
        // The first member always sets both values, even with level 0 or a negative weight. After
        // that a higher level wins, and the weight decides between equal ones: (5, 9), (6, -2),
        // (6, 3) ends as (6, 3).
        if (g.count == 1 || level > g.level || (level == g.level && weight > g.weight)) {
            g.level = level;
            g.weight = weight;
        }
    }
    for (Group& g : groups) {
        const float s = 1.f / g.count;
        const auto mean = [s](int64 sum) { return saturate_cast<int>(sum * s); };
        g.mean = Rect(mean(g.x), mean(g.y), mean(g.width), mean(g.height));
    }

    // A group needs more members than the threshold: with 3 it takes four. Weak groups go before
    // the next step, so they can't cover others.
    std::erase_if(groups, [=](const Group& g) { return g.count <= groupThreshold; });
    groups = withoutCovered(groups, eps);

    // The outputs are also the inputs, so they are emptied only when everything has been read from
    // them.
    rectList.clear();
    if (weights) weights->clear();
    if (levelWeights) levelWeights->clear();
    for (const Group& g : groups) {
        rectList.push_back(g.mean);
        if (weights) weights->push_back(byLevel ? g.level : g.count);
        if (levelWeights) levelWeights->push_back(g.weight);
    }
}
void groupRectangles(std::vector<Rect>& rectList, int groupThreshold, double eps) {
    groupRectangles(rectList, groupThreshold, eps, nullptr, nullptr);
}
// The previous contents of weights don't matter; it receives the size of each group.
void groupRectangles(std::vector<Rect>& rectList, std::vector<int>& weights, int groupThreshold, double eps) {
    groupRectangles(rectList, groupThreshold, eps, &weights, nullptr);
}
void groupRectangles(std::vector<Rect>& rectList, std::vector<int>& rejectLevels, std::vector<double>& levelWeights,
                     int groupThreshold, double eps) {
    groupRectangles(rectList, groupThreshold, eps, &rejectLevels, &levelWeights);
}

// ---- By density: a rectangle is a point of its centre and the logarithm of its scale ----

namespace {

Point3d operator/(const Point3d& p, const Point3d& q) { return {p.x / q.x, p.y / q.y, p.z / q.z}; }
double squared(const Point3d& p) { return p.dot(p); }

// How far a sample reaches: the farther the larger it is.
Point3d reachOf(const Point3d& p) {
    // The third coordinate is a logarithm, so the reach in the plane doubles with the scale: 8 x
    // 16 at scale 1, 16 x 32 at scale 2.
    const double scale = math::exp(p.z);
    return {8 * scale, 16 * scale, 0.26236426446749106};  // the last is ln 1.3
}

// Not symmetric: the second point gives the unit. Below 1 means within one reach of it.
double distance(const Point3d& p, const Point3d& q) {  // squared, in units of the reach of q
    return squared((q - p) / reachOf(q));
}

// A sum of bells, one around each sample. Its peaks are found by moving uphill from each sample in
// turn.
struct Density {
    double weigh(size_t i, double distance) const {
        const Point3d s = reachOf(points[i]);
        // The distance is squared already, so it is only halved here. The root makes large samples
        // flatter: at scale 1 it is about 4.93.
        return weights[i] * math::exp(-distance / 2) / std::sqrt(s.x + s.y + s.z);
    }
    double at(const Point3d& p) const {
        double sum = 0;
        for (size_t i = 0; i < points.size(); i++) sum += weigh(i, distance(p, points[i]));
        return sum;
    }
    // One step uphill: the mean of all samples, each weighted by its bell at p and, on each axis,
    // by the inverse of its reach. A lone sample leads straight to itself.
    Point3d climb(const Point3d& p) const {
        Point3d num, den;
        for (size_t i = 0; i < points.size(); i++) {
            // Divided before they are subtracted: places are truncated in the end, so the last bit can move them.
            const Point3d s = reachOf(points[i]), a = points[i] / s;
            const double w = weigh(i, squared(a - p / s));
            num += a * w;
            den += Point3d(w, w, w) / s;
        }
        return num / den;
    }
    Point3d top(Point3d p) const {
        p = climb(p);
        for (int i = 0; i < 100; i++) {
            const Point3d before = p;
            p = climb(before);
            // Ends when a step is shorter than about 0.003 of the reach; the limit is on the
            // square. A hundred steps bound the work if it settles slowly.
            if (distance(p, before) <= 1e-5) break;
        }
        return p;
    }

    std::vector<Point3d> points;
    std::vector<double> weights;
};

}  // namespace

void groupRectangles_meanshift(std::vector<Rect>& rectList, std::vector<double>& foundWeights,
                               std::vector<double>& foundScales, double detectThreshold, Size winDetSize) {
    const size_t n = rectList.size();
    KX_Assert(foundWeights.size() >= n && foundScales.size() >= n);
    Density density;
    for (size_t i = 0; i < n; i++) {
        const Rect& r = rectList[i];
        // Halves go to the even number: from 4 with length 5 the middle is 6.5 and becomes 6. The
        // scales must be positive, since their logarithm is taken.
        const auto middle = [](double from, double length) { return std::rint((2 * from + length) * 0.5); };
        density.points.push_back({middle(r.x, r.width), middle(r.y, r.height), math::log(foundScales[i])});
    }
    // Copied before the list is emptied for the results. The scales are only read and keep
    // describing the samples.
    density.weights.assign(foundWeights.begin(), foundWeights.begin() + n);
    rectList.clear();
    foundWeights.clear();

    std::vector<Point3d> tops;
    for (const Point3d& p : density.points) {
        const Point3d top = density.top(p);
        // Samples of one peak end close to each other but not at the same point; the first one
        // found stands for all within its reach.
        if (std::none_of(tops.begin(), tops.end(), [&](const Point3d& t) { return distance(top, t) < 1; }))
            tops.push_back(top);
    }
    for (const Point3d& p : tops) {
        const double weight = density.at(p), scale = math::exp(p.z);
        const int width = kxTrunc(winDetSize.width * scale), height = kxTrunc(winDetSize.height * scale);
        // Written as a negation so that a weight that is not a number is dropped as well.
        if (!(weight > detectThreshold)) continue;
        // From the centre back to the corner: centre 50 and width 64 give 50 - 32 = 18.
        rectList.emplace_back(kxTrunc(p.x - width / 2), kxTrunc(p.y - height / 2), width, height);
        foundWeights.push_back(weight);
    }
}

void clipObjects(Size size, std::vector<Rect>& objects, std::vector<int>* a, std::vector<double>* b) {
    const size_t n = objects.size();
    if (a) KX_Assert(a->size() == n);
    if (b) KX_Assert(b->size() == n);
    // Never runs ahead of the reading position, so compacting in place overwrites nothing that is
    // still needed.
    size_t kept = 0;
    for (size_t i = 0; i < n; i++) {
        // In an image of 100 x 100 a square of 20 at (90, 90) shrinks to 10 x 10, and one at (120,
        // 0) has nothing left and is dropped together with its entries in both lists.
        const Rect clipped = objects[i] & Rect(Point(), size);
        if (clipped.empty()) continue;
        objects[kept] = clipped;
        if (a) (*a)[kept] = (*a)[i];
        if (b) (*b)[kept] = (*b)[i];
        kept++;
    }
    objects.resize(kept);
    if (a) a->resize(kept);
    if (b) b->resize(kept);
}

}  // namespace kx
