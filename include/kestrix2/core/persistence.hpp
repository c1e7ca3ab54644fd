// Structured storages: settings, arrays and learned state as XML, YAML or JSON text.
//
// The library doesn't bring the text formats themselves: without an emitter writing a value fails, and without a parser
// every file reads as empty. examples/json_storage.hpp has both for JSON, storage_text.hpp tells how to write others.
//
//     FileStorage fs = openJson("settings.json", FileStorage::WRITE);
//     if (!fs.isOpened()) return false;  // else what can't be written is lost in silence
//     fs << "threshold" << 3 << "kernel" << kernel << "sizes" << "[" << 5 << 7 << "]";
//
// Keys and values take turns; "{" and "}" enclose a map, "[" and "]" a sequence without keys; after "{:" and "[:" it
// stays on one line. A text that may begin with one of these is written by `write(name, text)`. Numbers are `int`,
// `float` or `double`; a vector of them is written as `Mat(v)`, one of texts as it is. Keys begin with a letter or _,
// but `write` takes any. Reading goes by name, not `>>`:
//
//     const FileStorage fs = openJson("settings.json", FileStorage::READ);
//     const int threshold = fs["threshold"], first = fs["sizes"][0];
//     const Mat kernel = fs["kernel"].mat();
#pragma once

#include <cfloat>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/sparse.hpp"

namespace kx {

class FileStorage;
class FileNodeIterator;

// What a storage read at one place: a number, a text, a sequence or a map. It is valid while the storage is open.
class KX_API FileNode {
public:
    enum {
        NONE = 0,
        INT = 1,
        REAL = 2,
        STRING = 3,
        SEQ = 4,
        MAP = 5,
        TYPE_MASK = 7,
        FLOW = 8,    // written on one line
        EMPTY = 16,  // without elements so far
        NAMED = 32
    };
    static bool isMap(int flags) { return (flags & TYPE_MASK) == MAP; }
    static bool isSeq(int flags) { return (flags & TYPE_MASK) == SEQ; }
    static bool isCollection(int flags) { return isMap(flags) || isSeq(flags); }
    static bool isFlow(int flags) { return flags & FLOW; }
    static bool isEmptyCollection(int flags) { return flags & EMPTY; }

    FileNode() = default;
    FileNode(const FileStorage* fs_, size_t ofs_) : fs(fs_), ofs(ofs_) {}

    bool empty() const { return !fs; }
    int type() const;
    bool isNone() const { return type() == NONE; }
    bool isInt() const { return type() == INT; }
    bool isReal() const { return type() == REAL; }
    bool isString() const { return type() == STRING; }
    bool isSeq() const { return type() == SEQ; }
    bool isMap() const { return type() == MAP; }
    bool isNamed() const;
    std::string name() const;
    size_t size() const;  // elements; 1 for a number or a text

    // Elements: an empty node where there is none of that name, an error for a wrong index, which is found by walking
    // there.
    FileNode operator[](const std::string& key) const;
    FileNode operator[](const char* key) const { return (*this)[std::string(key)]; }
    FileNode operator[](int i) const;
    std::vector<std::string> keys() const;
    FileNodeIterator begin() const;
    FileNodeIterator end() const;

    // Values. A real number is rounded to an int, halves to the even one. What isn't a number gives the largest one, an
    // empty node 0.
    operator int() const;
    operator float() const;
    operator double() const;
    operator std::string() const;
    double real() const { return static_cast<double>(*this); }
    std::string string() const { return static_cast<std::string>(*this); }
    Mat mat() const;

    // Plain numbers into memory: `len` bytes of structures that `fmt` describes by letters of u c w s i f d h for 8U to
    // 64F and 16F, each after a count if it is above 1. "2if" is a structure of two ints and a float.
    void readRaw(const std::string& fmt, void* vec, size_t len) const;

    // The bytes of the node, and where they are. Only the last node of a storage may take a value of another size.
    const uchar* ptr() const;
    uchar* ptr();
    size_t rawSize() const;
    void setValue(int type, const void* value, int len = -1);

    const FileStorage* fs = nullptr;
    size_t ofs = 0;

private:
    // `node >> width` would shift a number and leave the variable alone. Operators that callers write go first, even
    // those that convert the variable as well, because this one is a template.
    struct Variable {
        template <class T, class V = std::remove_reference_t<T>,
                  class = std::enable_if_t<std::is_convertible_v<T, int> && !std::is_const_v<V> &&
                                           (std::is_lvalue_reference_v<T> || std::is_class_v<V>)>>
        Variable(T&&);
    };
    template <class...>
    friend void operator>>(const FileNode&, Variable) = delete;
};

class KX_API FileNodeIterator {
public:
    FileNodeIterator() = default;
    FileNodeIterator(const FileNode& node, bool seekEnd);

    FileNode operator*() const { return FileNode(idx < nodeNElems ? fs : nullptr, ofs); }
    FileNodeIterator& operator++();
    FileNodeIterator operator++(int);
    FileNodeIterator& operator+=(int n);
    FileNodeIterator& readRaw(const std::string& fmt, void* vec, size_t len);
    size_t remaining() const { return nodeNElems - idx; }
    bool equalTo(const FileNodeIterator& it) const {
        return fs == it.fs && ofs == it.ofs && nodeNElems == it.nodeNElems && idx == it.idx;
    }
    friend bool operator==(const FileNodeIterator& a, const FileNodeIterator& b) { return a.equalTo(b); }
    friend bool operator!=(const FileNodeIterator& a, const FileNodeIterator& b) { return !a.equalTo(b); }

private:
    const FileStorage* fs = nullptr;
    size_t ofs = 0, nodeNElems = 0, idx = 0;
};

class KX_API FileStorage {
public:
    enum Mode {
        READ = 0,
        WRITE = 1,
        APPEND = 2,
        MEMORY = 4,  // the name is the text to read; what is written is returned by releaseAndGetString
        FORMAT_MASK = 7 << 3,
        FORMAT_AUTO = 0,  // by the suffix of the name, XML for memory
        FORMAT_XML = 1 << 3,
        FORMAT_YAML = 2 << 3,
        FORMAT_JSON = 3 << 3
    };
    // What the next text that is streamed in stands for.
    enum State { UNDEFINED = 0, EXPECT_VALUE = 1, EXPECT_NAME = 2, IN_MAP = 4 };

    FileStorage();
    FileStorage(const std::string& filename, int flags, const std::string& encoding = std::string());
    virtual ~FileStorage();

    // False if the file can't be opened, for whatever reason; `<<` does nothing then. Other failures are errors, as is
    // a text to read that begins with a blank or '['.
    virtual bool open(const std::string& filename, int flags, const std::string& encoding = std::string());
    virtual bool isOpened() const;
    virtual void release();  // an error if the disk is full, of which the destructor says nothing
    virtual std::string releaseAndGetString();
    int getFormat() const;

    // The key under which an object is saved in a file of this name.
    static std::string getDefaultObjectName(const std::string& filename);

    // Reading: the documents of the file, the first element of the first one, or one of its elements.
    FileNode root(int streamidx = 0) const;
    FileNode getFirstTopLevelNode() const;
    FileNode operator[](const std::string& name) const;
    FileNode operator[](const char* name) const { return (*this)[std::string(name)]; }

    // Writing. `flags` are FileNode::MAP or FileNode::SEQ, and FileNode::FLOW.
    void startWriteStruct(const std::string& name, int flags, const std::string& typeName = std::string());
    void endWriteStruct();
    void write(const std::string& name, int value);
    void write(const std::string& name, double value);
    void write(const std::string& name, const std::string& value);
    void write(const std::string& name, const Mat& value);
    void write(const std::string& name, const std::vector<std::string>& value);
    void writeRaw(const std::string& fmt, const void* vec, size_t len);
    void writeComment(const std::string& comment, bool eolComment = false);

    int state = UNDEFINED;
    std::string key_name;

    class Impl;
    std::shared_ptr<Impl> p;

private:
    explicit FileStorage(std::shared_ptr<Impl> p_) : p(std::move(p_)) {}
};

// A point that stands out in an image, and a pair of them that belong together.
struct KeyPoint {
    float x = 0, y = 0, diameter = 0, angle = -1, response = 0;
    int octave = 0, classId = -1;
};
struct DMatch {
    int queryIndex = -1, trainIndex = -1, imageIndex = -1;
    float distance = FLT_MAX;
};

namespace detail {
// What vectors of texts convert to, so that an application's own function that writes them comes first.
struct Texts {
    Texts(const std::vector<std::string>& list_) : list(list_) {}
    const std::vector<std::string>& list;
};
}  // namespace detail

// Under a name, or with an empty one into a sequence.
KX_API void write(FileStorage& fs, const std::string& name, int value);
KX_API void write(FileStorage& fs, const std::string& name, float value);
KX_API void write(FileStorage& fs, const std::string& name, double value);
KX_API void write(FileStorage& fs, const std::string& name, const std::string& value);
KX_API void write(FileStorage& fs, const std::string& name, const Mat& value);
KX_API void write(FileStorage& fs, const std::string& name, const SparseMat& value);
KX_API void write(FileStorage& fs, const std::string& name, const std::vector<KeyPoint>& value);
KX_API void write(FileStorage& fs, const std::string& name, const std::vector<DMatch>& value);
inline void write(FileStorage& fs, const std::string& name, const detail::Texts& value) { fs.write(name, value.list); }
KX_API void writeScalar(FileStorage& fs, int value);
KX_API void writeScalar(FileStorage& fs, float value);
KX_API void writeScalar(FileStorage& fs, double value);
KX_API void writeScalar(FileStorage& fs, const std::string& value);

// The value of a node, or the default if there is no node.
KX_API void read(const FileNode& node, int& value, int defaultValue);
KX_API void read(const FileNode& node, float& value, float defaultValue);
KX_API void read(const FileNode& node, double& value, double defaultValue);
KX_API void read(const FileNode& node, std::string& value, const std::string& defaultValue);
KX_API void read(const FileNode& node, Mat& value, const Mat& defaultValue = Mat());
KX_API void read(const FileNode& node, SparseMat& value, const SparseMat& defaultValue = SparseMat());
KX_API void read(const FileNode& node, KeyPoint& value, const KeyPoint& defaultValue);
KX_API void read(const FileNode& node, DMatch& value, const DMatch& defaultValue);
KX_API void read(const FileNode& node, std::vector<KeyPoint>& value);
KX_API void read(const FileNode& node, std::vector<DMatch>& value);

KX_API FileStorage& operator<<(FileStorage& fs, const std::string& text);
inline FileStorage& operator<<(FileStorage& fs, const char* text) { return fs << std::string(text); }
inline FileStorage& operator<<(FileStorage& fs, char* text) { return fs << std::string(text); }

namespace internal {

KX_API bool expectsValue(const FileStorage& fs);  // an error if it expects a name, false if it is closed

// A map or a sequence from here to the end of the scope.
class KX_API WriteStructContext {
public:
    WriteStructContext(FileStorage& fs, const std::string& name, int flags,
                       const std::string& typeName = std::string());
    ~WriteStructContext();
    WriteStructContext(const WriteStructContext&) = delete;
    WriteStructContext& operator=(const WriteStructContext&) = delete;

private:
    FileStorage* fs_;
};

}  // namespace internal

template <class T>
FileStorage& operator<<(FileStorage& fs, const T& value) {
    if (!internal::expectsValue(fs)) return fs;
    write(fs, fs.key_name, value);
    if (fs.state & FileStorage::IN_MAP) fs.state = FileStorage::EXPECT_NAME | FileStorage::IN_MAP;
    return fs;
}

}  // namespace kx
