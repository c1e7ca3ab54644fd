// Many rectangles around each object become one.
#include "kestrix2/objdetect/grouping.hpp"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

bool similar(const Rect& a, const Rect& b, double eps) {
    const double delta = eps * (double(std::min(a.width, b.width)) + std::min(a.height, b.height)) * 0.5;
    const auto near = [delta](int64 p, int64 q) { return std::abs(p - q) <= delta; };
    return near(a.x, b.x) && near(a.y, b.y) && near(int64(a.x) + a.width, int64(b.x) + b.width) &&
           near(int64(a.y) + a.height, int64(b.y) + b.height);
}

// The class of each rectangle, in the order in which they appear. Chains of similar ones belong together.
std::vector<int> partition(const std::vector<Rect>& rects, double eps) {
    const int n = static_cast<int>(rects.size());
    std::vector<int> parent(n), labels(n, -1);
    for (int i = 0; i < n; i++) parent[i] = i;
    const auto root = [&parent](int i) {
        while (parent[i] != i) i = parent[i] = parent[parent[i]];
        return i;
    };
    // From left to right, so that only those are compared that begin close enough.
    std::vector<int> order = parent;
    std::sort(order.begin(), order.end(), [&](int i, int j) { return rects[i].x < rects[j].x; });
    for (auto i = order.begin(); i != order.end(); ++i) {
        const Rect& r = rects[*i];
        const double reach = eps * (double(r.width) + r.height) * 0.5;  // no tolerance between two is larger
        for (auto j = i + 1; j != order.end() && double(rects[*j].x) - r.x <= reach; ++j)
            if (similar(r, rects[*j], eps)) parent[root(*i)] = root(*j);
    }
    int count = 0;
    for (int i = 0; i < n; i++) {
        int& label = labels[root(i)];
        if (label < 0) label = count++;
    }
    std::vector<int> result(n);
    for (int i = 0; i < n; i++) result[i] = labels[root(i)];
    return result;
}

struct Group {
    int64 x = 0, y = 0, width = 0, height = 0;
    int count = 0;
    int level = 0;
    double weight = DBL_MIN;
    Rect mean;
};

bool lies(const Group& inner, const Group& outer, double eps) {
    const Rect &a = inner.mean, &b = outer.mean;
    const int64 dx = saturate_cast<int>(b.width * eps), dy = saturate_cast<int>(b.height * eps);
    return a.x >= b.x - dx && a.y >= b.y - dy && int64(a.x) + a.width <= b.x + dx + b.width &&
           int64(a.y) + a.height <= b.y + dy + b.height && (outer.count > std::max(3, inner.count) || inner.count < 3);
}

}  // namespace

void groupRectangles(std::vector<Rect>& rectList, int groupThreshold, double eps, std::vector<int>* weights,
                     std::vector<double>* levelWeights) {
    if (groupThreshold <= 0 || rectList.empty()) {
        if (weights && !levelWeights) weights->assign(rectList.size(), 1);
        return;
    }
    const bool byLevel = weights && levelWeights && !weights->empty() && !levelWeights->empty();
    if (byLevel) KX_Assert(weights->size() >= rectList.size() && levelWeights->size() >= rectList.size());

    const std::vector<int> labels = partition(rectList, eps);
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
        if (level > g.level || (level == g.level && weight > g.weight)) {
            g.level = level;
            g.weight = weight;
        }
    }
    for (Group& g : groups) {
        const float s = 1.f / g.count;
        const auto mean = [s](int64 sum) { return saturate_cast<int>(sum * s); };
        g.mean = Rect(mean(g.x), mean(g.y), mean(g.width), mean(g.height));
    }

    rectList.clear();
    if (weights) weights->clear();
    if (levelWeights) levelWeights->clear();
    for (const Group& g : groups) {
        if (g.count <= groupThreshold) continue;
        const bool covered = std::any_of(groups.begin(), groups.end(), [&](const Group& other) {
            return &other != &g && other.count > groupThreshold && lies(g, other, eps);
        });
        if (covered) continue;
        rectList.push_back(g.mean);
        if (weights) weights->push_back(byLevel ? g.level : g.count);
        if (levelWeights) levelWeights->push_back(g.weight);
    }
}
void groupRectangles(std::vector<Rect>& rectList, int groupThreshold, double eps) {
    groupRectangles(rectList, groupThreshold, eps, nullptr, nullptr);
}
void groupRectangles(std::vector<Rect>& rectList, std::vector<int>& weights, int groupThreshold, double eps) {
    groupRectangles(rectList, groupThreshold, eps, &weights, nullptr);
}
void groupRectangles(std::vector<Rect>& rectList, std::vector<int>& rejectLevels, std::vector<double>& levelWeights,
                     int groupThreshold, double eps) {
    groupRectangles(rectList, groupThreshold, eps, &rejectLevels, &levelWeights);
}

// ---- By density: a rectangle is a point of its centre and the logarithm of its scale ----

namespace {

struct Point3 {
    double x, y, z;
};
Point3 operator-(const Point3& p, const Point3& q) { return {p.x - q.x, p.y - q.y, p.z - q.z}; }
Point3 operator/(const Point3& p, const Point3& q) { return {p.x / q.x, p.y / q.y, p.z / q.z}; }
double squared(const Point3& p) { return p.x * p.x + p.y * p.y + p.z * p.z; }

// How far a sample reaches: the farther the larger it is.
Point3 reachOf(const Point3& p) {
    const double scale = math::exp(p.z);
    return {8 * scale, 16 * scale, 0.26236426446749106};  // the last is ln 1.3
}

double distance(const Point3& p, const Point3& q) {  // squared, in units of the reach of q
    return squared((q - p) / reachOf(q));
}

struct Density {
    double weigh(size_t i, double distance) const {
        const Point3 s = reachOf(points[i]);
        return weights[i] * math::exp(-distance / 2) / std::sqrt(s.x + s.y + s.z);
    }
    double at(const Point3& p) const {
        double sum = 0;
        for (size_t i = 0; i < points.size(); i++) sum += weigh(i, distance(p, points[i]));
        return sum;
    }
    Point3 climb(const Point3& p) const {
        Point3 num{}, den{};
        for (size_t i = 0; i < points.size(); i++) {
            // Divided before they are subtracted: places are truncated in the end, so the last bit can move them.
            const Point3 s = reachOf(points[i]), a = points[i] / s;
            const double w = weigh(i, squared(a - p / s));
            num = {num.x + w * a.x, num.y + w * a.y, num.z + w * a.z};
            den = {den.x + w / s.x, den.y + w / s.y, den.z + w / s.z};
        }
        return {num.x / den.x, num.y / den.y, num.z / den.z};
    }
    Point3 top(Point3 p) const {
        p = climb(p);
        for (int i = 0; i < 100; i++) {
            const Point3 before = p;
            p = climb(before);
            if (distance(p, before) <= 1e-5) break;
        }
        return p;
    }

    std::vector<Point3> points;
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
        const auto middle = [](double from, double length) { return std::rint((2 * from + length) * 0.5); };
        density.points.push_back({middle(r.x, r.width), middle(r.y, r.height), math::log(foundScales[i])});
    }
    density.weights.assign(foundWeights.begin(), foundWeights.begin() + n);
    rectList.clear();
    foundWeights.clear();

    std::vector<Point3> tops;
    for (const Point3& p : density.points) {
        const Point3 top = density.top(p);
        if (std::none_of(tops.begin(), tops.end(), [&](const Point3& t) { return distance(top, t) < 1; }))
            tops.push_back(top);
    }
    for (const Point3& p : tops) {
        const double weight = density.at(p), scale = math::exp(p.z);
        const int width = kxTrunc(winDetSize.width * scale), height = kxTrunc(winDetSize.height * scale);
        if (!(weight > detectThreshold)) continue;
        rectList.emplace_back(kxTrunc(p.x - width / 2), kxTrunc(p.y - height / 2), width, height);
        foundWeights.push_back(weight);
    }
}

void clipObjects(Size size, std::vector<Rect>& objects, std::vector<int>* a, std::vector<double>* b) {
    const size_t n = objects.size();
    if (a) KX_Assert(a->size() == n);
    if (b) KX_Assert(b->size() == n);
    size_t kept = 0;
    for (size_t i = 0; i < n; i++) {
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
