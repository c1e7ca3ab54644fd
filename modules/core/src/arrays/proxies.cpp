// The argument proxies: what kind of object a caller passed, its shape, and the arrays made of it.
//
// Kinds fall into three groups: one array (MAT, UMAT), a list of arrays, and plain elements (a fixed block, a vector).
#include <climits>
#include <cstring>

#include "core/src/arrays/array_header.hpp"

namespace kx {

// The object is constant-initialised, so the reference can be used even while other static objects
// are still being built. Each call gives the same object, and copyTo() and setTo() pass it on as
// "no mask".
const _InputOutputArray& noArray() {
    static constinit _InputOutputArray none;
    return none;
}

namespace {

constexpr const char Unsupported[] = "Unknown/unsupported array type";

// The length of a vector, which is told as an int.
int checkedLength(size_t n) {
    // Sizes and list indices are ints here, so a longer length would wrap to a wrong or negative
    // number. INT_MAX itself still passes.
    KX_RequireIn("size", n <= INT_MAX, Error::OutOfRange, format("The vector is too long: %zu elements", n));
    return static_cast<int>(n);
}

// A std::vector of any element type, by its three pointers.
struct VectorStorage {
    // The order of the pointers matters, because storage() fills them straight from the vector's
    // own bytes. `room` is not read, but the struct needs it to be as large as a vector, since
    // VectorList steps by this size.
    uchar *begin, *end, *room;
    // The element type is unknown at this point, so the length is in bytes and callers divide it
    // by the element size.
    size_t bytes() const { return end - begin; }
};
// The build stops here on a standard library whose vector is not three pointers wide, such as a
// debug one with extra fields. Otherwise the casts below would read the wrong bytes.
static_assert(sizeof(VectorStorage) == sizeof(std::vector<double>));

// The pointers are copied out, not referenced, so the result is a snapshot. It goes stale as soon
// as the vector is resized and must then be taken again.
VectorStorage storage(const void* vector) {
    VectorStorage s;
    std::memcpy(&s, vector, sizeof s);
    return s;
}

// The inner vectors of a vector of vectors.
struct VectorList {
    // Holds a snapshot of the outer vector, so it must not be used after that vector has been
    // resized.
    explicit VectorList(const void* vector) : s(storage(vector)) {}
    int size() const { return checkedLength(s.bytes() / sizeof(VectorStorage)); }
    // `begin` counts in bytes, hence the multiplication. The result is the address of the inner
    // vector object, not of its elements, and goes back into storage() or resizeVector(). The
    // index is not checked here.
    void* operator[](int i) const { return s.begin + i * sizeof(VectorStorage); }
    VectorStorage s;
};

// The elements form one row: 48 bytes of a 12-byte type give a width of 4 and a height of 1. An
// empty vector gives 0 by 1, whereas an empty list gives 0 by 0; sameSize() has a case for that
// difference.
Size vectorSize(const void* vector, int type) {
    const size_t bytes = storage(vector).bytes();
    return bytes ? Size(checkedLength(bytes / KX_ELEM_SIZE(type)), 1) : Size(0, 1);
}

// Makes a header over the vector's own memory without copying, so it holds good only until the
// vector reallocates or dies. An empty vector has no memory to point at, but its header still
// carries the type in its flags.
Mat overVector(const void* vector, int type) {
    const VectorStorage s = storage(vector);
    if (s.bytes()) return Mat(vectorSize(vector, type), type, s.begin);
    Mat none;
    none.flags |= type;
    return none;
}

// Treats the vector as one of byte arrays with the same element size. The size has to match
// exactly, because the vector works out its length and capacity from it. Elements are moved as
// plain bytes, so this suits plain data, not types that manage resources.
template <int ElemSize>
void resizeAs(void* vector, size_t n) {
    static_cast<std::vector<std::array<uchar, ElemSize>>*>(vector)->resize(n);
}

// Resizes a vector of which only the element size is known; new elements are zero bytes.
void resizeVector(void* vector, size_t n, int elemSize) {
    struct Entry {
        int elemSize;
        void (*resize)(void*, size_t);
    };
    // One instance of resizeAs is compiled for each listed size, and the table maps the run-time
    // size to it. To support a further element size, add it to the sequence below.
    static constexpr auto table = []<int... ElemSize>(std::integer_sequence<int, ElemSize...>) {
        return std::array{Entry{ElemSize, resizeAs<ElemSize>}...};
    }
    (std::integer_sequence<int, 1, 2, 3, 4, 6, 8, 12, 16, 20, 24, 28, 32, 36, 40, 44, 48, 52, 56, 60, 64, 128, 256,
                           512>());
    // The search goes by exact size with no rounding up: 24 is found, but 68 is not and ends in
    // the error below.
    for (const Entry& e : table)
        if (e.elemSize == elemSize) return e.resize(vector, n);
    // The condition is a plain false, since this point is reached only when no entry has matched.
    KX_RequireIn(
        "create", false, Error::BadArgument,
        format("Vectors with element size %d are not supported. Please, modify OutputArray::create()\n", elemSize));
}

// A vector of vectors is left out on purpose: its members have no array header for withHeader() to
// hand over, so each method treats that kind in a case of its own.
bool isList(int kind) {
    return kind == _InputArray::STD_VECTOR_MAT || kind == _InputArray::STD_VECTOR_UMAT ||
           kind == _InputArray::STD_ARRAY_MAT;
}

// The cast is unchecked, so the caller must have matched the kind first. With T as a vector of
// uchar it also serves to resize or clear the outer level of a vector of vectors, whatever the
// inner type.
template <class T>
std::vector<T>& listOf(void* obj) {
    return *static_cast<std::vector<T>*>(obj);
}

// For STD_ARRAY_MAT, `obj` points at the first Mat and the count is kept in sz.height. Every other
// kind except STD_VECTOR_MAT is read as a vector of UMat, so call this only after isList() has
// said yes.
int listLength(int kind, void* obj, Size sz) {
    if (kind == _InputArray::STD_ARRAY_MAT) return sz.height;
    return checkedLength(kind == _InputArray::STD_VECTOR_MAT ? listOf<Mat>(obj).size() : listOf<UMat>(obj).size());
}

// An empty list is 0 by 0 and not 0 by 1, unlike an empty vector of plain elements.
Size listSize(int length) { return length ? Size(length, 1) : Size(); }

// Calls f with the one array that an index names: the wrapped one for i < 0, else element i of a list.
template <class F>
auto withHeader(int kind, void* obj, Size sz, int i, const char* self, F f) {
    // f is instantiated for both Mat& and UMat&, and its result type must be the same for both, as
    // one return type is deduced from all cases. `self` is the name of the calling method, so that
    // a failed check reports that method and not this helper. The default case takes anything left
    // to be a Mat, so callers test isArray() or isList() beforehand.
    switch (kind) {
        case _InputArray::STD_VECTOR_MAT:
            KX_CheckIn(self, i >= 0 && i < listLength(kind, obj, sz), "i < (int)vv.size()");
            return f(listOf<Mat>(obj)[i]);
        case _InputArray::STD_VECTOR_UMAT:
            KX_CheckIn(self, i >= 0 && i < listLength(kind, obj, sz), "i < (int)vv.size()");
            return f(listOf<UMat>(obj)[i]);
        case _InputArray::STD_ARRAY_MAT:
            KX_CheckIn(self, i >= 0 && i < sz.height, "i < sz.height");
            return f(static_cast<Mat*>(obj)[i]);
        case _InputArray::UMAT:
            KX_AssertIn(self, i < 0);
            return f(*static_cast<UMat*>(obj));
        default:
            KX_AssertIn(self, i < 0);
            return f(*static_cast<Mat*>(obj));
    }
}

bool isArray(int kind) { return kind == _InputArray::MAT || kind == _InputArray::UMAT; }

// Whether these are elements without a header of their own, or none at all.
bool isPlain(int kind) {
    // The comparison relies on the numeric order of the kinds and would not by itself tell arrays
    // and lists apart from elements. Callers therefore deal with those two groups first. A new
    // kind numbered up to MAT_EXPR counts as plain here without further change.
    return kind <= _InputArray::MAT_EXPR || kind == _InputArray::STD_VECTOR_BOOL ||
           kind == _InputArray::STD_ARRAY_VALUES;
}

// A `Mat_` that was moved from as a `Mat` has forgotten its type, but its proxy knows it.
template <class Header>
int typeOf(const Header& m, int flags) {
    // The flags decide only for a header without data whose type is fixed but whose shape is not.
    // As soon as there is data, the header's own type counts.
    const bool isTyped = (flags & _InputArray::FIXED_TYPE) && !(flags & _InputArray::FIXED_SHAPE);
    return isTyped && !header::hasData(m) ? KX_MAT_TYPE(flags) : m.type();
}

}  // namespace

// For a list, a negative index asks for the length, and another index for the size of that member.
// A list of five arrays gives 5 by 1 for i = -1 and the size of the third array for i = 2. For a
// single array the index must be negative.
Size _InputArray::size(int i) const {
    const int k = kind();
    if (isArray(k) || (isList(k) && i >= 0))
        return withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.size(); });
    switch (k) {
        case NO_ARRAY:
            return Size();
        case STD_VECTOR_MAT:
        case STD_VECTOR_UMAT:
        case STD_ARRAY_MAT:
            return listSize(listLength(k, obj, sz));
        case STD_VECTOR_VECTOR: {
            const VectorList vv(obj);
            // A negative index counts the inner vectors; only an index from 0 up looks into one of
            // them.
            if (i < 0) return listSize(vv.size());
            KX_Assert(i < (int)vv.size());
            return vectorSize(vv[i], KX_MAT_TYPE(flags));
        }
        case MATX_VALUE:
        case STD_ARRAY_VALUES:
        case STD_VECTOR_VALUES:
        case STD_VECTOR_BOOL:
        case MAT_EXPR:
            // These kinds have no parts that could be addressed one by one, so an index is
            // refused.
            KX_Assert(i < 0);
            if (k == STD_VECTOR_VALUES) return vectorSize(obj, KX_MAT_TYPE(flags));
            if (k == STD_VECTOR_BOOL) return Size(checkedLength(listOf<bool>(obj).size()), 1);
            return k == MAT_EXPR ? static_cast<const MatExpr*>(obj)->size() : sz;
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

// For a single array or plain elements the index plays no part. A list answers with the type of
// the member asked for, or of its first member when the index is negative.
int _InputArray::type(int i) const {
    const int k = kind();
    if (isArray(k)) return withHeader(k, obj, sz, -1, __func__, [this](const auto& m) { return typeOf(m, flags); });
    if (isList(k)) {
        if (listLength(k, obj, sz))
            return withHeader(k, obj, sz, std::max(i, 0), __func__, [](const auto& m) { return m.type(); });
        // An empty list has no member to ask, so the type is known only if the proxy was made with
        // a fixed one.
        KX_Assert((flags & FIXED_TYPE) != 0);
        return KX_MAT_TYPE(flags);
    }
    switch (k) {
        case NO_ARRAY:
            return -1;
        case MAT_EXPR:
            return static_cast<const MatExpr*>(obj)->type();
        case MATX_VALUE:
        case STD_VECTOR_VALUES:
        case STD_VECTOR_VECTOR:
        case STD_VECTOR_BOOL:
        case STD_ARRAY_VALUES:
            return KX_MAT_TYPE(flags);
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

// Returns the number of dimensions and, if `sizes` is not null, writes the extents with the rows
// first. The buffer must have room for all dimensions; callers here use KX_MAX_DIM.
int _InputArray::sizend(int* sizes, int i) const {
    const int k = kind();
    if (k == NO_ARRAY) return 0;
    if (isArray(k) || (isList(k) && i >= 0))
        return withHeader(k, obj, sz, i, __func__, [sizes](const auto& m) {
            if (sizes) std::copy(m.size.p, m.size.p + m.dims, sizes);
            return m.dims;
        });
    // Whatever is left is described as two-dimensional, even a whole list for which dims() says 1.
    // A vector of five elements gives {1, 5}.
    const Size s = size(i);
    if (sizes) {
        sizes[0] = s.height;
        sizes[1] = s.width;
    }
    return 2;
}

bool _InputArray::sameSize(const _InputArray& other) const {
    if (dims() <= 2 && other.dims() <= 2) {
        const Size a = size(), b = other.size();
        // An empty vector is 0 wide and 1 high, an empty array 0 by 0: the widths add up to 0 and
        // the heights to 1, so the two count as equal.
        return a == b || (a.width + b.width == 0 && a.height + b.height == 1);  // an empty vector and an empty array
    }
    // With more than two dimensions on either side a Size cannot hold the shape. The number of
    // dimensions is compared first, so `b` is read only as far as it was filled.
    int a[KX_MAX_DIM], b[KX_MAX_DIM];
    const int d = sizend(a);
    return d == other.sizend(b) && std::equal(a, a + d, b);
}

int _InputArray::dims(int i) const {
    const int k = kind();
    if (isArray(k) || (isList(k) && i >= 0))
        return withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.dims; });
    switch (k) {
        case NO_ARRAY:
            return 0;
        case STD_VECTOR_MAT:
        case STD_VECTOR_UMAT:
        case STD_ARRAY_MAT:
            // A list as a whole has one dimension, its length; the same goes for a vector of
            // vectors below. An inner vector has two, as it is seen as a single row.
            return 1;
        case STD_VECTOR_VECTOR: {
            if (i < 0) return 1;
            const VectorList vv(obj);
            KX_Assert(i < (int)vv.size());
            return 2;
        }
        case MAT_EXPR:
            KX_Assert(i < 0);
            // Read from the first operand, so the expression need not be evaluated for this.
            return static_cast<const MatExpr*>(obj)->a.dims;
        case MATX_VALUE:
        case STD_ARRAY_VALUES:
        case STD_VECTOR_VALUES:
        case STD_VECTOR_BOOL:
        case OPENGL_BUFFER:
            KX_Assert(i < 0);
            return 2;
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

size_t _InputArray::total(int i) const {
    const int k = kind();
    if (isArray(k) || (isList(k) && i >= 0))
        return withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.total(); });
    const Size s = size(i);
    // Widened before the multiplication, so that a product beyond the int range does not overflow.
    // For a whole list this counts its members, not their elements.
    return static_cast<size_t>(s.width) * s.height;
}

bool _InputArray::empty() const {
    const int k = kind();
    if (isArray(k)) return withHeader(k, obj, sz, -1, __func__, [](const auto& m) { return m.empty(); });
    switch (k) {
        case NO_ARRAY:
            return true;
        // Fixed blocks and expressions count as non-empty without a look at their size.
        case MATX_VALUE:
        case MAT_EXPR:
        case STD_ARRAY_VALUES:
            return false;
        case STD_VECTOR_VALUES:
        case STD_VECTOR_VECTOR:
            // For a vector of vectors this looks at the outer level alone: one that holds three
            // empty vectors is not empty.
            return storage(obj).bytes() == 0;
        // A vector of bool packs its bits and need not consist of three pointers, so it is asked
        // directly and not through storage().
        case STD_VECTOR_BOOL:
            return listOf<bool>(obj).empty();
        case STD_VECTOR_MAT:
        case STD_VECTOR_UMAT:
        case STD_ARRAY_MAT:
            return listLength(k, obj, sz) == 0;
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

bool _InputArray::isContinuous(int i) const {
    const int k = kind();
    // An index from 0 up means a row of the array, and a single row has no gaps between its
    // elements.
    if (isArray(k))
        return i >= 0 || withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.isContinuous(); });
    if (isList(k)) {
        // There is no common answer for a whole list, so an index is required.
        KX_Check(i >= 0 && i < listLength(k, obj, sz), "i >= 0 && (size_t)i < vv.size()");
        return withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.isContinuous(); });
    }
    KX_Require(isPlain(k), Error::NotImplemented, Unsupported);
    return true;
}

bool _InputArray::isSubmatrix(int i) const {
    const int k = kind();
    if (isArray(k)) return i < 0 && withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.isSubmatrix(); });
    if (isList(k)) {
        // STD_ARRAY_MAT is let through here because withHeader() checks its range itself, with a
        // message of its own.
        KX_Check(k == STD_ARRAY_MAT || (i >= 0 && i < listLength(k, obj, sz)), "(size_t)i < vv.size()");
        return withHeader(k, obj, sz, i, __func__, [](const auto& m) { return m.isSubmatrix(); });
    }
    KX_Require(isPlain(k), Error::NotImplemented, "");
    return false;
}

namespace {

// What f tells of a header's place in its buffer; 1 for a whole list, 0 for plain elements.
template <class F>
size_t placeOf(int kind, void* obj, Size sz, int i, const char* self, F f) {
    if (isArray(kind) || isList(kind)) {
        const bool ofUMats = kind == _InputArray::STD_VECTOR_UMAT;
        // A whole list of Mats has no single place in a buffer and gets the fixed answer 1. A list
        // of UMats gets no such answer: the next check demands a valid index from it.
        if (isList(kind) && i < 0 && !ofUMats) return 1;
        KX_CheckIn(self, !ofUMats || (i >= 0 && i < listLength(kind, obj, sz)), "(size_t)i < vv.size()");
        return withHeader(kind, obj, sz, i, self, f);
    }
    KX_RequireIn(self, isPlain(kind), Error::NotImplemented, "");
    return 0;
}

}  // namespace

size_t _InputArray::offset(int i) const {
    return placeOf(kind(), obj, sz, i, __func__, [](const auto& m) {
        // A UMat stores its offset, while for a Mat it is the distance in bytes from the start of
        // the buffer. The cast gives both branches the same type, which withHeader() needs for its
        // single return type.
        if constexpr (std::is_same_v<decltype(m), const UMat&>)
            return m.offset;
        else
            return static_cast<size_t>(m.data - m.datastart);
    });
}

size_t _InputArray::step(int i) const {
    return placeOf(kind(), obj, sz, i, __func__, [](const auto& m) { return m.step.inlineSteps[0]; });
}

namespace {

// Converting an expression to Mat computes it, so every call repeats the work; keep the result if
// it is needed more than once.
Mat evaluate(const void* obj) { return *static_cast<const MatExpr*>(obj); }

// Packed bits have no address of their own, so this is a copy with one byte per value, 1 for true.
// Writing to the result does not change the vector, unlike the headers made for the other vectors.
Mat bits(const std::vector<bool>& v) {
    Mat m;
    if (v.empty()) return m;
    m.create(1, checkedLength(v.size()), KX_8U);
    std::copy(v.begin(), v.end(), m.data);
    return m;
}

}  // namespace

// Mostly gives a header over the caller's memory, which must outlive the result where the header
// holds no reference. The exceptions are a vector of bool, which is copied, and an expression,
// which is computed.
Mat _InputArray::getMat_(int i) const {
    const AccessFlag access = static_cast<AccessFlag>(flags & ACCESS_MASK);
    switch (kind()) {
        case NO_ARRAY:
            return Mat();
        case MAT: {
            const Mat& m = *static_cast<const Mat*>(obj);
            // For a single array the index picks a row, while for a list it picks a member.
            return i < 0 ? m : m.row(i);
        }
        case UMAT: {
            const Mat m = static_cast<const UMat*>(obj)->getMat(access);
            return i < 0 ? m : m.row(i);
        }
        case STD_VECTOR_VECTOR: {
            const VectorList vv(obj);
            // Unlike in size(), an index is required here: the inner vectors lie in separate
            // buffers, and no single header could span them.
            KX_Assert(0 <= i && i < (int)vv.size());
            return overVector(vv[i], KX_MAT_TYPE(flags));
        }
        case STD_VECTOR_MAT: {
            const auto& v = listOf<Mat>(obj);
            KX_Assert(0 <= i && i < (int)v.size());
            return v[i];
        }
        case STD_VECTOR_UMAT: {
            const auto& v = listOf<UMat>(obj);
            KX_Assert(0 <= i && i < (int)v.size());
            return v[i].getMat(access);
        }
        case STD_ARRAY_MAT:
            KX_Assert(0 <= i && i < sz.height);
            return static_cast<const Mat*>(obj)[i];
        case MATX_VALUE:
        case STD_ARRAY_VALUES:
            KX_Assert(i < 0);
            return Mat(sz, KX_MAT_TYPE(flags), obj);
        case STD_VECTOR_VALUES:
            KX_Assert(i < 0);
            return overVector(obj, KX_MAT_TYPE(flags));
        case STD_VECTOR_BOOL:
            KX_Assert(i < 0);
            return bits(listOf<bool>(obj));
        case MAT_EXPR:
            KX_Assert(i < 0);
            return evaluate(obj);
        case OPENGL_BUFFER:
            KX_Assert(i < 0);
            KX_Error(Error::NotImplemented,
                     "You should explicitly call mapHost/unmapHost methods for ogl::Buffer object");
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

namespace {

// Slice i along the first dimension, without a reference on the buffer.
Mat borrowedSlice(const Mat& m, int i) {
    // Steps are in bytes and `data` is a byte pointer, so the product can be added as it is.
    uchar* const p = m.data + i * m.step[0];
    // A two-dimensional array gives a row of the same width. With more dimensions the first is
    // dropped by moving on one entry in both sizes and steps: a slice of a 4 by 5 by 6 array is 5
    // by 6. The larger buffer must outlive the slice.
    return m.dims == 2 ? Mat(1, m.cols, m.type(), p) : Mat(m.dims - 1, m.size.p + 1, m.type(), p, m.step.p + 1);
}

}  // namespace

void _InputArray::getMatVector(std::vector<Mat>& mats) const {
    const int t = KX_MAT_TYPE(flags);
    // Overwrites every header of the output, so nothing from an earlier use of the vector remains.
    const auto fill = [&mats](int n, auto element) {
        mats.resize(n);
        for (int i = 0; i < n; i++) mats[i] = element(i);
    };
    switch (kind()) {
        case NO_ARRAY:
            return mats.clear();
        case MAT: {
            const Mat& m = *static_cast<const Mat*>(obj);
            // An array without dimensions has no first extent to read, so it gives an empty list.
            return fill(m.dims ? m.size[0] : 0, [&](int i) { return borrowedSlice(m, i); });
        }
        case MAT_EXPR: {
            const Mat m = evaluate(obj);
            // The computed array is local to this case. row() keeps a reference on its buffer,
            // while a borrowed slice would be left pointing at freed memory after the return.
            return fill(m.size[0], [&](int i) { return m.row(i); });
        }
        case MATX_VALUE:
        case STD_ARRAY_VALUES: {
            const Mat m(sz, t, obj);
            // Borrowing is enough here: `m` is a temporary header, but the elements belong to the
            // caller's block.
            return fill(sz.height, [&](int i) { return borrowedSlice(m, i); });
        }
        case STD_VECTOR_VALUES: {  // an element is a row, its channels are the columns
            uchar* const p = storage(obj).begin;
            return fill(size().width, [&](int i) {
                // Channels become columns and the depth alone is the type: three elements with two
                // channels give three headers of 1 by 2. The index is widened first so that the
                // byte offset cannot overflow an int.
                return Mat(1, KX_MAT_CN(t), KX_MAT_DEPTH(t), p + static_cast<size_t>(i) * KX_ELEM_SIZE(t));
            });
        }
        case STD_VECTOR_VECTOR: {
            const VectorList vv(obj);
            return fill(vv.size(), [&](int i) { return Mat(vectorSize(vv[i], t), t, storage(vv[i]).begin); });
        }
        case STD_VECTOR_MAT: {
            const auto& v = listOf<Mat>(obj);
            // The caller may pass the same vector as source and result, and then there is nothing
            // to do.
            if (&v != &mats) mats = v;
            return;
        }
        case STD_ARRAY_MAT:
            return fill(sz.height, [&](int i) { return static_cast<const Mat*>(obj)[i]; });
        case STD_VECTOR_UMAT: {
            const auto& v = listOf<UMat>(obj);
            const AccessFlag access = static_cast<AccessFlag>(flags & ACCESS_MASK);
            return fill(static_cast<int>(v.size()), [&](int i) { return v[i].getMat(access); });
        }
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

UMat _InputArray::getUMat(int i) const {
    switch (kind()) {
        case UMAT: {
            const UMat& m = *static_cast<const UMat*>(obj);
            return i < 0 ? m : m.row(i);
        }
        case STD_VECTOR_UMAT: {
            const auto& v = listOf<UMat>(obj);
            KX_Assert(0 <= i && i < (int)v.size());
            return v[i];
        }
        default:
            // Everything else goes through a host header first, so the index rules of getMat()
            // apply: a row of an array, a member of a list.
            return getMat(i).getUMat(static_cast<AccessFlag>(flags & ACCESS_MASK));
    }
}

void _InputArray::getUMatVector(std::vector<UMat>& umats) const {
    const AccessFlag access = static_cast<AccessFlag>(flags & ACCESS_MASK);
    switch (kind()) {
        case NO_ARRAY:
            return umats.clear();
        case MAT:
        case UMAT:
            // A single array stays whole and becomes a list of one, whereas getMatVector() cuts it
            // into slices along the first dimension.
            umats.resize(1);
            umats[0] = getUMat();
            return;
        case STD_VECTOR_MAT:
        case STD_ARRAY_MAT: {
            const int n = listLength(kind(), obj, sz);
            const Mat* const v = kind() == STD_ARRAY_MAT ? static_cast<const Mat*>(obj) : listOf<Mat>(obj).data();
            umats.resize(n);
            for (int i = 0; i < n; i++) umats[i] = v[i].getUMat(access);
            return;
        }
        case STD_VECTOR_UMAT:
            umats = listOf<UMat>(obj);
            return;
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

void _InputArray::copyTo(const _OutputArray& dst) const {
    // When the destination is a Mat free to take any size and type, the expression is computed
    // straight into it. In all other cases the general path below computes it into a temporary
    // array and copies that.
    if (kind() == MAT_EXPR && dst.kind() == MAT && !dst.fixedSize() && !dst.fixedType())
        return detail::evaluate(*static_cast<const MatExpr*>(obj), dst.getMatRef());
    copyTo(dst, noArray());
}

void _InputArray::copyTo(const _OutputArray& dst, const _InputArray& mask) const {
    switch (kind()) {
        case NO_ARRAY:
            // Copying from "no array" leaves the destination released, not untouched.
            return dst.release();
        case MAT_EXPR:
        case MAT:
        case UMAT:
        case MATX_VALUE:
        case STD_VECTOR_VALUES:
        case STD_VECTOR_BOOL:
        case STD_ARRAY_VALUES:
            return getMat().copyTo(dst, mask);
        default:
            KX_Error(Error::NotImplemented, "");
    }
}

namespace {

// Whether a destination of the fixed type `type0` may stand in for the requested one.
bool admits(_OutputArray::DepthMask mask, int type0) { return (static_cast<unsigned>(mask) >> (type0 & 31)) & 1; }

template <class Array>
void createArray(Array& m, const _OutputArray& out, int d, const int* sizes, int mtype, bool allowTransposed,
                 _OutputArray::DepthMask mask) {
    constexpr const char* self = "create";
    if (allowTransposed) {
        // A buffer that already has the right type is kept if its shape matches either way round:
        // a request for 3 by 1 leaves a 1 by 3 array as it is. The caller must then look at the
        // actual shape.
        if (d == 2 && m.dims == 2 && header::hasData(m) && m.type() == mtype &&
            ((m.rows == sizes[0] && m.cols == sizes[1]) || (m.rows == sizes[1] && m.cols == sizes[0])))
            return;  // also a column of a larger array
        // What does not fit and is part of a larger array is let go before a new buffer is made.
        // That is not possible if its type or size is fixed.
        if (header::hasData(m) && !m.isContinuous()) {
            KX_CheckIn(self, !out.fixedType() && !out.fixedSize(), "!fixedType() && !fixedSize()");
            m.release();
        }
    }
    if (out.fixedType()) {
        // If the mask admits the fixed type and the channel count agrees, that type replaces the
        // requested one. The caller therefore has to ask the destination for its type afterwards
        // and not assume its own request was met.
        const int type = typeOf(m, out.getFlags());
        if (KX_MAT_CN(mtype) == KX_MAT_CN(type) && admits(mask, KX_MAT_TYPE(out.getFlags())))
            mtype = type;
        else
            KX_CheckIn(self, mtype == type, "KX_MAT_TYPE(mtype) == m.type()");
    }
    if (out.fixedSize()) {
        KX_AssertIn(self, m.dims == d);
        for (int j = 0; j < d; j++) KX_AssertIn(self, m.size[j] == sizes[j]);
    }
    m.create(d, sizes, mtype);
}

// The length of a vector that is to hold a row or a column.
size_t vectorLength(int d, const int* sizes) {
    // Widened before the product is formed, as two large ints could overflow. Anything but two
    // dimensions is refused by the check below.
    const int64 total = d == 2 ? int64(sizes[0]) * sizes[1] : 0;
    KX_CheckIn("create", d == 2 && sizes[0] >= 0 && sizes[1] >= 0 && (sizes[0] == 1 || sizes[1] == 1 || total == 0),
               "d == 2 && (sizes[0] == 1 || sizes[1] == 1 || sizes[0]*sizes[1] == 0)");
    // With a positive total one of the extents is 1, so the sum less 1 is the other: 1 by 7 and 7
    // by 1 both give 7. If either extent is 0 the length is 0, so 0 by 5 does not become 4.
    return total > 0 ? static_cast<size_t>(int64(sizes[0]) + sizes[1] - 1) : 0;
}

template <class Array>
void resizeList(std::vector<Array>& v, const _OutputArray& out, size_t len, int type0) {
    const size_t len0 = v.size();
    KX_CheckIn("create", !out.fixedSize() || len == len0, "!fixedSize() || len == len0");
    v.resize(len);
    if (!out.fixedType()) return;
    // New headers start without the list's fixed type, so it is written into their flags. A later
    // create() for one of these members compares its request with that type. Members that were
    // there before are left alone.
    for (size_t j = len0; j < len; j++) v[j].flags = (v[j].flags & ~KX_MAT_TYPE_MASK) | type0;
}

}  // namespace

void _OutputArray::create(Size _sz, int mtype, int i, bool allowTransposed, DepthMask fixedDepthMask) const {
    const int k = kind();
    // The common case of a whole array with no special wishes is checked and created here at once;
    // everything else goes to the general overload.
    if (isArray(k) && i < 0 && !allowTransposed && fixedDepthMask == 0) {
        return withHeader(k, obj, sz, i, __func__, [&](auto& m) {
            const bool host = k == MAT;
            // A Size describes two dimensions at most, so a fixed array with more can never match
            // it.
            KX_CheckIn("create", !fixedSize() || (m.dims <= 2 && m.size() == _sz),
                       host ? "!fixedSize() || ((Mat*)obj)->size.operator()() == _sz"
                            : "!fixedSize() || ((UMat*)obj)->size.operator()() == _sz");
            KX_CheckIn("create", !fixedType() || typeOf(m, flags) == mtype,
                       host ? "!fixedType() || ((Mat*)obj)->type() == mtype"
                            : "!fixedType() || ((UMat*)obj)->type() == mtype");
            m.create(_sz, mtype);
        });
    }
    // A Size names the width first, but the extents are listed with the rows first.
    const int sizes[] = {_sz.height, _sz.width};
    create(2, sizes, mtype, i, allowTransposed, fixedDepthMask);
}

void _OutputArray::create(int _rows, int _cols, int mtype, int i, bool allowTransposed,
                          DepthMask fixedDepthMask) const {
    if (isArray(kind()) && i < 0 && !allowTransposed && fixedDepthMask == 0 && fixedSize()) {
        KX_Check(dims() <= 2 && size() == Size(_cols, _rows),
                 kind() == MAT ? "!fixedSize() || ((Mat*)obj)->size.operator()() == Size(_cols, _rows)"
                               : "!fixedSize() || ((UMat*)obj)->size.operator()() == Size(_cols, _rows)");
    }
    create(Size(_cols, _rows), mtype, i, allowTransposed, fixedDepthMask);
}

void _OutputArray::create(int d, const int* sizes, int mtype, int i, bool allowTransposed,
                          DepthMask fixedDepthMask) const {
    int column[2];
    // A one-dimensional request becomes a column: n turns into n by 1. The local array must live
    // as long as `sizes` points at it, which is why it is declared outside this block.
    if (d == 1) {
        d = 2;
        column[0] = sizes[0];
        column[1] = 1;
        sizes = column;
    }
    mtype = KX_MAT_TYPE(mtype);
    const int k = kind(), type0 = KX_MAT_TYPE(flags);
    if (isArray(k) || (isList(k) && i >= 0)) {
        KX_Check(isArray(k) || k == STD_ARRAY_MAT || i < listLength(k, obj, sz), "i < (int)v.size()");
        return withHeader(k, obj, sz, i, __func__,
                          [&](auto& m) { createArray(m, *this, d, sizes, mtype, allowTransposed, fixedDepthMask); });
    }
    switch (k) {
        case NO_ARRAY:
            KX_Error(Error::NullPointer, "create() called for the missing output array");
        case STD_VECTOR_MAT:
            // Without an index only the length of the list is set. The members get their buffers
            // from further calls with i from 0 up.
            return resizeList(listOf<Mat>(obj), *this, vectorLength(d, sizes), type0);
        case STD_VECTOR_UMAT:
            return resizeList(listOf<UMat>(obj), *this, vectorLength(d, sizes), type0);
        case STD_ARRAY_MAT: {
            const size_t len = vectorLength(d, sizes), len0 = sz.height;
            // The number of arrays in a fixed block cannot change, so the request is merely
            // compared with it.
            KX_Assert(len == len0);
            return;
        }
        case MATX_VALUE:
        case STD_ARRAY_VALUES:
            KX_Check(k == STD_ARRAY_VALUES || i < 0, "i < 0");
            // Fixed blocks are never allocated; create() just checks that the request fits what is
            // there. Here a different type passes only if the request has one channel and the mask
            // admits the block's own type.
            KX_Check(mtype == type0 || (KX_MAT_CN(mtype) == 1 && admits(fixedDepthMask, type0)),
                     "mtype == type0 || (KX_MAT_CN(mtype) == 1 && ((1 << type0) & fixedDepthMask) != 0)");
            if (k == STD_ARRAY_VALUES) {
                // Only the number of elements counts for this kind: a block of 6 accepts 2 by 3 as
                // well as 6 by 1. The product is taken in 64 bits so that a huge request cannot
                // wrap round to a matching area.
                KX_Check(d == 2 && sizes[0] >= 0 && sz.area() == int64(sizes[0]) * sizes[1],
                         "d == 2 && sz.area() == sizes[0]*sizes[1]");
                return;
            }
            KX_Assert(d == 2 && ((sizes[0] == sz.height && sizes[1] == sz.width) ||
                                 (allowTransposed && sizes[0] == sz.width && sizes[1] == sz.height)));
            return;
        case STD_VECTOR_VALUES:
        case STD_VECTOR_VECTOR: {
            const size_t len = vectorLength(d, sizes);
            void* v = obj;
            if (k == STD_VECTOR_VECTOR) {
                const VectorList vv(obj);
                if (i < 0) {
                    KX_Check(!fixedSize() || len == static_cast<size_t>(vv.size()), "!fixedSize() || len == vv.size()");
                    // The inner element type does not matter for the outer level, as added inner
                    // vectors start out empty. They are given a length by later calls with an
                    // index.
                    return listOf<std::vector<uchar>>(obj).resize(len);
                }
                KX_Assert(i < (int)vv.size());
                v = vv[i];
            } else {
                KX_Assert(i < 0);
            }
            KX_Check(mtype == type0 || (KX_MAT_CN(mtype) == KX_MAT_CN(type0) && admits(fixedDepthMask, type0)),
                     "mtype == type0 || (KX_MAT_CN(mtype) == KX_MAT_CN(type0) && ((1 << type0) & fixedDepthMask) != "
                     "0)");
            // Taken from the vector's own type and not from the request, because the element type
            // of a vector cannot change even where the mask lets a different request through.
            const int esz = KX_ELEM_SIZE(type0);
            KX_Check(!fixedSize() || len == storage(v).bytes() / esz,
                     "!fixedSize() || len == ((std::vector<uchar>*)v)->size() / esz");
            return resizeVector(v, len, esz);
        }
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

void _OutputArray::createSameSize(const _InputArray& source, int mtype) const {
    int sizes[KX_MAX_DIM];
    const int d = source.sizend(sizes);
    create(d, sizes, mtype);
}

void _OutputArray::release() const {
    // Must come before the assertion, which would otherwise reject a fixed destination that has
    // nothing to release.
    if (fixedSize() && empty()) return;  // a view without elements
    KX_Assert(!fixedSize());
    switch (kind()) {
        case NO_ARRAY:
            return;
        case MAT:
            return static_cast<Mat*>(obj)->release();
        case UMAT:
            return static_cast<UMat*>(obj)->release();
        case STD_VECTOR_VALUES:
            // The size 0 by 0 leads to a length of 0 in vectorLength(), so the vector is resized
            // to nothing through its element size.
            return create(Size(), KX_MAT_TYPE(flags));
        case STD_VECTOR_VECTOR:
            return listOf<std::vector<uchar>>(obj).clear();
        case STD_VECTOR_MAT:
            return listOf<Mat>(obj).clear();
        case STD_VECTOR_UMAT:
            return listOf<UMat>(obj).clear();
        default:
            KX_Error(Error::NotImplemented, Unsupported);
    }
}

void _OutputArray::clear() const {
    if (kind() != MAT) return release();
    KX_Assert(!fixedSize());
    // A Mat is cut down to zero rows and not released as a whole; the other kinds go through
    // release().
    static_cast<Mat*>(obj)->resize(0);
}

// Gives the caller's own header, so a change to it is seen by the caller. A negative index stands
// for the single array, any other for a list member. A reference to a member of a vector dies when
// that vector is resized.
Mat& _OutputArray::getMatRef(int i) const {
    const int k = kind();
    if (i < 0) {
        KX_Assert(k == MAT);
        return *static_cast<Mat*>(obj);
    }
    KX_Assert(k == STD_VECTOR_MAT || k == STD_ARRAY_MAT);
    if (k == STD_ARRAY_MAT) {
        KX_Assert(0 <= i && i < sz.height);
        return static_cast<Mat*>(obj)[i];
    }
    auto& v = listOf<Mat>(obj);
    KX_Assert(i < (int)v.size());
    return v[i];
}

UMat& _OutputArray::getUMatRef(int i) const {
    const int k = kind();
    if (i < 0) {
        KX_Assert(k == UMAT);
        return *static_cast<UMat*>(obj);
    }
    KX_Assert(k == STD_VECTOR_UMAT);
    auto& v = listOf<UMat>(obj);
    KX_Assert(i < (int)v.size());
    return v[i];
}

// The kind is all that tells what `obj` points at, so it is checked before the cast. The next
// three accessors follow the same pattern.
cuda::GpuMat& _OutputArray::getGpuMatRef() const {
    const int k = kind();
    KX_Assert(k == CUDA_GPU_MAT);
    return *static_cast<cuda::GpuMat*>(obj);
}

std::vector<cuda::GpuMat>& _OutputArray::getGpuMatVecRef() const {
    const int k = kind();
    KX_Assert(k == STD_VECTOR_CUDA_GPU_MAT);
    return *static_cast<std::vector<cuda::GpuMat>*>(obj);
}

ogl::Buffer& _OutputArray::getOGlBufferRef() const {
    const int k = kind();
    KX_Assert(k == OPENGL_BUFFER);
    return *static_cast<ogl::Buffer*>(obj);
}

cuda::HostMem& _OutputArray::getHostMemRef() const {
    const int k = kind();
    KX_Assert(k == CUDA_HOST_MEM);
    return *static_cast<cuda::HostMem*>(obj);
}

void _OutputArray::setTo(const _InputArray& value) const { setTo(value, noArray()); }

void _OutputArray::setTo(const _InputArray& value, const _InputArray& mask) const {
    switch (kind()) {
        case NO_ARRAY:
            return;
        case MAT:
        case UMAT:
        case MATX_VALUE:
        case STD_VECTOR_VALUES:
        case STD_ARRAY_VALUES:
            // Works through a header that reaches the destination's own elements. A vector of bool
            // falls into the default case: its header would be a copy, and the values would be
            // lost.
            getMat().setTo(value, mask);
            return;
        default:
            KX_Error(Error::NotImplemented, "");
    }
}

// An array whose size or type is fixed keeps its buffer and receives the elements.

void _OutputArray::assign(const Mat& m) const {
    switch (kind()) {
        case MAT:
            // Sharing the buffer would replace the destination's size and type, so a fixed one
            // gets the elements copied in. If it is free, the assignment below shares the buffer
            // of `m` without copying.
            if (fixedSize() || (fixedType() && type() != m.type())) return m.copyTo(*this);
            *static_cast<Mat*>(obj) = m;
            return;
        case UMAT:
            return m.copyTo(*this);
        case MATX_VALUE: {
            // The header is local, but it lies over the caller's block, so the copied elements end
            // up there.
            const Mat block = getMat();
            return m.copyTo(block);
        }
        default:
            KX_Error(Error::NotImplemented, "");
    }
}

void _OutputArray::assign(const UMat& m) const {
    switch (kind()) {
        case UMAT:
            if (fixedSize()) return m.copyTo(*this);
            *static_cast<UMat*>(obj) = m;
            return;
        case MAT:
            return m.copyTo(*this);
        case MATX_VALUE:
            // The source is mapped for reading on the host, and the overload for Mat does the
            // copy.
            return assign(m.getMat(READ_ACCESS));
        default:
            KX_Error(Error::NotImplemented, "");
    }
}

namespace {

// The two overloads let assignEach() treat both kinds of source alike; a Mat is passed on as
// another header on the same elements.
Mat hostView(const Mat& m) { return m; }
Mat hostView(const UMat& m) { return m.getMat(READ_ACCESS); }

// Copies each array into its place, but for those that are there already.
template <class To, class From>
void assignEach(std::vector<To>& this_v, const std::vector<From>& v) {
    // The list is not resized to fit, so the caller must have given it the right length before.
    KX_AssertIn("assign", this_v.size() == v.size());
    // Two headers with the same `u` share a buffer, and copying between them is skipped. The null
    // test is needed because headers over outside memory may both have none: they would compare
    // equal without sharing anything.
    for (size_t i = 0; i < v.size(); i++)
        if (!this_v[i].u || this_v[i].u != v[i].u) hostView(v[i]).copyTo(this_v[i]);
}

template <class From>
void assignList(int kind, void* obj, const std::vector<From>& v) {
    if (kind == _InputArray::STD_VECTOR_MAT) return assignEach(listOf<Mat>(obj), v);
    // Only lists held in a vector can be assigned as a whole; an STD_ARRAY_MAT is refused here as
    // well.
    KX_RequireIn("assign", kind == _InputArray::STD_VECTOR_UMAT, Error::NotImplemented, "");
    assignEach(listOf<UMat>(obj), v);
}

}  // namespace

void _OutputArray::assign(const std::vector<Mat>& v) const { assignList(kind(), obj, v); }
void _OutputArray::assign(const std::vector<UMat>& v) const { assignList(kind(), obj, v); }

}  // namespace kx
