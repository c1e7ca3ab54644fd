// Arrays and features in storages.
#include <algorithm>

#include "core/src/persistence/numbers.hpp"

namespace kx {

namespace {

// Stores dense arrays, sparse arrays and lists of features, and reads them back. An array becomes
// a map with its sizes, its element type and one flat sequence of numbers. Reading goes the other
// way round: type and sizes come first and are checked, then memory is made, then the numbers are
// converted into it. Features have no map; writer and reader share one list of fields, so the
// order of that list is the format.
constexpr const char *matrix = "kestrix-matrix", *ndMatrix = "kestrix-nd-matrix",
                     *sparseMatrix = "kestrix-sparse-matrix";

std::string formatOf(int type) {
    char text[8];
    return fs::encodeFormat(type, text);
}

// The element type and the sizes that a map of an array tells.
int readType(const FileNode& node) {
    const std::string dt = node["dt"];
    // A missing entry converts to an empty string, and so does one that is not text, so both end
    // here.
    KX_AssertIn("read", !dt.empty());
    return fs::decodeSimpleFormat(dt.c_str());
}
std::vector<int> readSizes(const FileNode& node) {
    const FileNode sizes_node = node["sizes"];
    KX_AssertIn("read", !sizes_node.empty());
    std::vector<int> sizes(sizes_node.size());
    KX_CheckIn("read", sizes.size() <= KX_MAX_DIM, "sizes_node.size() <= KX_MAX_DIM");
    sizes_node.readRaw("i", sizes.data(), sizes.size() * sizeof(int));
    return sizes;
}

template <class F>
void writeSequence(FileStorage& fs, const char* name, F f) {
    fs << name << "[:";
    f();
    fs << "]";
}

}  // namespace

void write(FileStorage& fs, const std::string& name, const Mat& m) {
    const bool plane = m.dims <= 2;
    const std::string dt = formatOf(m.type());
    const internal::WriteStructContext map(fs, name, FileNode::MAP, plane ? matrix : ndMatrix);
    // The reader tells the two layouts apart by whether there are rows, so an array of more
    // dimensions must not write that entry.
    if (plane)
        fs << "rows" << m.rows << "cols" << m.cols;
    else
        writeSequence(fs, "sizes", [&] { fs.writeRaw("i", m.size.p, m.dims * sizeof(int)); });
    fs << "dt" << dt;
    // writeRaw takes one unbroken block, so an array with gaps between its rows is packed into a
    // copy first.
    const Mat whole = m.isContinuous() ? m : m.clone();
    writeSequence(fs, "data", [&] { fs.writeRaw(dt, whole.data, whole.total() * whole.elemSize()); });
}

void read(const FileNode& node, Mat& m, const Mat& defaultValue) {
    if (node.empty()) return defaultValue.copyTo(m);
    const int type = readType(node);
    int rows = 0, cols = 0;
    read(node["rows"], rows, -1);
    read(node["cols"], cols, -1);
    // The default of -1 marks absent rows and sends the reader to the list of sizes. Absent
    // columns stay at -1 and fail the check below.
    const std::vector<int> sizes = rows < 0 ? readSizes(node) : std::vector<int>{rows, cols};
    const FileNode data_node = node["data"];
    KX_Assert(!data_node.empty());
    // Sizes from a file may be anything: they must agree with the data before there is memory for them.
    double nelems = KX_MAT_CN(type);
    // The product is kept in double because sizes from a file can exceed an int: 65536 x 65536 is
    // 4294967296. For a 2 x 4 array of three channels it comes to 24, the count of single numbers
    // in the data.
    for (const int size : sizes) nelems *= size;
    // The signs need their own test, as two negative sizes can give a fitting product: -2 x -3 is
    // 6.
    KX_Check(nelems == data_node.size() && std::all_of(sizes.begin(), sizes.end(), [](int n) { return n >= 0; }),
             "nelems == m.total()*m.channels()");
    m.create(static_cast<int>(sizes.size()), sizes.data(), type);
    if (m.empty()) return;
    // readRaw fills one unbroken block. If m has gaps between its rows, a packed array takes the
    // numbers and is copied over afterwards.
    Mat whole = m.isContinuous() ? m : Mat(m.dims, m.size.p, type);
    data_node.readRaw(formatOf(type), whole.data, whole.total() * whole.elemSize());
    if (whole.data != m.data) whole.copyTo(m);
}

Mat FileNode::mat() const {
    Mat m;
    read(*this, m);
    return m;
}

// ---- Sparse arrays: the elements in order, each with the indices that differ from those of the one before ----

void write(FileStorage& fs, const std::string& name, const SparseMat& m) {
    const std::string dt = formatOf(m.type());
    // An array without a header has no dimensions to ask for. It is written with empty sizes and
    // data, which the reader turns into a released array.
    const int dims = m.hdr ? m.dims() : 0;
    const internal::WriteStructContext map(fs, name, FileNode::MAP, sparseMatrix);
    writeSequence(fs, "sizes", [&] { fs.writeRaw("i", dims ? m.size() : nullptr, dims * sizeof(int)); });
    fs << "dt" << dt;
    std::vector<SparseMatConstIterator> elements;
    if (dims)
        for (SparseMatConstIterator it = m.begin(), end = m.end(); it != end; ++it) elements.push_back(it);
    const auto indices = [](const SparseMatConstIterator& it) { return it.node()->indices; };
    // Sorting brings elements with the same leading indices together, which lets the loop below
    // leave the repeated ones out. Only iterators are moved, not the elements.
    std::sort(elements.begin(), elements.end(), [&](auto& a, auto& b) {
        return std::lexicographical_compare(indices(a), indices(a) + dims, indices(b), indices(b) + dims);
    });
    writeSequence(fs, "data", [&] {
        const int* previous = nullptr;
        for (const SparseMatConstIterator& it : elements) {
            const int* const idx = indices(it);
            int k = 0;
            if (previous) {
                // k is the first index that differs from the element before. Two elements with
                // equal indices would have none, hence the assertion.
                k = static_cast<int>(std::mismatch(idx, idx + dims, previous).first - idx);
                KX_AssertIn("write", k < dims);
                // A negative number tells how many indices are kept. With three dimensions, (2, 7,
                // 0) after (2, 5, 1) has k = 1 and is written as -1, 7, 0. If the last index alone
                // differs there is no marker, just that index.
                if (k < dims - 1) writeScalar(fs, k - dims + 1);
            }
            for (; k < dims; k++) writeScalar(fs, idx[k]);
            fs.writeRaw(dt, it.ptr, m.elemSize());
            previous = idx;
        }
    });
}

void read(const FileNode& node, SparseMat& m, const SparseMat& defaultValue) {
    if (node.empty()) return void(m = defaultValue);
    const int type = readType(node);
    const std::vector<int> sizes = readSizes(node);
    const int dims = static_cast<int>(sizes.size());
    if (dims == 0) return m.release();
    m.create(dims, sizes.data(), type);
    const FileNode data = node["data"];
    KX_Assert(data.isSeq());
    const std::string dt = formatOf(type);
    std::vector<int> idx(dims);
    bool isFirst = true;
    for (FileNodeIterator it = data.begin(); it.remaining(); isFirst = false) {
        const auto next = [&] {
            const FileNode n = *it;
            KX_AssertIn("read", n.isInt());
            ++it;
            return int(n);
        };
        int k = 0, idx_k = next();
        if (!isFirst) {
            // Undoes the marker of the writer: with three dimensions -1 gives k = 1, and the
            // indices before k stay in idx from the last element. A number that isn't negative is
            // itself the last index.
            k = idx_k < 0 ? dims - 1 + idx_k : dims - 1;
            KX_Check(k >= 0, "-dims < idx_k");
            if (idx_k < 0) idx_k = next();
        }
        for (;; idx_k = next()) {
            // Every index is checked against its size before the element is looked up, since m.ptr
            // gets them straight from the file.
            KX_Check(0 <= idx_k && idx_k < sizes[k], "idx_k >= 0");
            idx[k] = idx_k;
            if (++k == dims) break;
        }
        // readRaw returns quietly when nothing is left, so indices without a value must be caught
        // before it.
        KX_Require(it.remaining(), Error::Unspecified,
                   "readRawData can only be used to read plain sequences of numbers");
        it.readRaw(dt, m.ptr(idx.data(), true), m.elemSize());
    }
}

// ---- Features: a short sequence of numbers for each ----

namespace {

// Files depend on this order, for reading and writing alike. The comma operator guarantees that
// the calls run from left to right.
template <class F>
void forFields(KeyPoint& k, F f) {
    f(k.x), f(k.y), f(k.diameter), f(k.angle), f(k.response), f(k.octave), f(k.classId);
}
template <class F>
void forFields(DMatch& m, F f) {
    f(m.queryIndex), f(m.trainIndex), f(m.imageIndex), f(m.distance);
}

template <class T>
void writeRecords(FileStorage& fs, const std::string& name, const std::vector<T>& records) {
    const internal::WriteStructContext list(fs, name, FileNode::SEQ);
    // A copy, because forFields takes its record by a reference that isn't const.
    for (T record : records) {
        const internal::WriteStructContext fields(fs, "", FileNode::SEQ | FileNode::FLOW);
        forFields(record, [&fs](auto value) { writeScalar(fs, value); });
    }
}

template <class T>
void readFields(FileNodeIterator& it, T& record) {
    forFields(record, [&it](auto& value) {
        // A field with an empty node becomes zero. The decay is needed as value is a reference,
        // which can't be made from nothing.
        read(*it, value, std::decay_t<decltype(value)>());
        ++it;
    });
}

template <class T>
void readRecord(const FileNode& node, T& record, const T& defaultValue) {
    if (node.empty()) return void(record = defaultValue);
    FileNodeIterator it = node.begin();
    readFields(it, record);
}

// A sequence for each, or all numbers in one.
template <class T>
void readRecords(const FileNode& node, std::vector<T>& records) {
    records.clear();
    FileNodeIterator it = node.begin();
    // The first element decides the layout of the whole list. In a flat one every seven numbers
    // make a KeyPoint and every four a DMatch, so 14 numbers give two key points.
    const bool nested = (*it).isSeq();
    while (it.remaining()) {
        T& record = records.emplace_back();
        if (nested)
            readRecord(*it, record, T()), ++it;
        else
            readFields(it, record);
    }
}

}  // namespace

void write(FileStorage& fs, const std::string& name, const std::vector<KeyPoint>& value) {
    writeRecords(fs, name, value);
}
void write(FileStorage& fs, const std::string& name, const std::vector<DMatch>& value) {
    writeRecords(fs, name, value);
}
void read(const FileNode& node, KeyPoint& value, const KeyPoint& other) { readRecord(node, value, other); }
void read(const FileNode& node, DMatch& value, const DMatch& other) { readRecord(node, value, other); }
void read(const FileNode& node, std::vector<KeyPoint>& value) { readRecords(node, value); }
void read(const FileNode& node, std::vector<DMatch>& value) { readRecords(node, value); }

}  // namespace kx
