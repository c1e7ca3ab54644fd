// What a storage has read: nodes one behind the other, the elements of a collection right after its head.
#include <algorithm>

#include "core/src/persistence/numbers.hpp"

namespace kx {

namespace {

// Of a node: its tag, and the place of its name.
size_t headSize(uchar tag) { return tag & FileNode::NAMED ? 5 : 1; }

// Copies bytes instead of assigning through a pointer, as numbers follow a one-byte tag and are
// rarely aligned. The type of the argument sets how many bytes are written.
template <class T>
void storeValue(uchar* p, T value) {
    std::memcpy(p, &value, sizeof value);
}

// The stored size covers all that follows it, and that begins with the four bytes of the element
// count. So an empty collection has size 4, not 0.
constexpr int emptySize = 4;  // of a collection, which counts from behind this number

}  // namespace

// ---- Reading nodes ----

const uchar* FileNode::ptr() const {
    if (!fs) return nullptr;
    // A node keeps an offset, which stays valid while the data grows. The pointer made from it
    // lasts only until node_data is resized.
    KX_Check(ofs < fs->p->node_data.size(), "ofs < fs_data_blksz[blockIdx]");
    return fs->p->node_data.data() + ofs;
}
uchar* FileNode::ptr() { return const_cast<uchar*>(std::as_const(*this).ptr()); }

int FileNode::type() const { return fs ? *ptr() & TYPE_MASK : int(NONE); }
bool FileNode::isNamed() const { return fs && *ptr() & NAMED; }
std::string FileNode::name() const {
    return isNamed() ? fs->p->getName(loadValue<unsigned>(ptr() + 1)) : std::string();
}

size_t FileNode::size() const {
    const int t = type();
    // After the head of a collection come four bytes of size, then four of count. A single value
    // counts as one element, which lets iterators treat it as a sequence of one.
    return t == NONE ? 0 : isCollection(t) ? loadValue<int>(ptr() + headSize(*ptr()) + 4) : 1;
}

size_t FileNode::rawSize() const {
    if (!fs) return 0;
    const uchar* const p = ptr();
    const size_t head = headSize(*p);
    switch (*p & TYPE_MASK) {
        case NONE:
            return head;
        case INT:
            return head + 4;
        case REAL:
            return head + 8;
        // Strings and collections both store the length of what follows. An unnamed "abc" takes 1
        // + 4 + 4 = 9 bytes, the last of them the closing zero.
        default:
            return head + 4 + loadValue<int>(p + head);
    }
}

FileNode FileNode::operator[](const std::string& key) const {
    if (!fs) return FileNode();
    KX_Assert(isMap());
    const auto& names = fs->p->str_hash_index;
    const auto name = names.find(key);
    // Each name is kept once per storage, so a key that was never added ends the search here, and
    // the scan below compares offsets instead of text. If a name occurs twice in the map the first
    // one is found.
    if (name == names.end()) return FileNode();
    for (FileNodeIterator it = begin(); it.remaining(); ++it)
        if (loadValue<unsigned>((*it).ptr() + 1) == name->second) return *it;
    return FileNode();
}
FileNode FileNode::operator[](int i) const {
    if (!fs) return FileNode();
    KX_Assert(isSeq());
    KX_Check(0 <= i && i < static_cast<int>(size()), "0 <= i && i < sz");
    // Nodes differ in length, so this walks over i of them. To visit a whole sequence use an
    // iterator, or the time grows with the square of its length.
    return *(begin() += i);
}
std::vector<std::string> FileNode::keys() const {
    KX_Assert(isMap());
    std::vector<std::string> names;
    for (FileNodeIterator it = begin(); it.remaining(); ++it) names.push_back((*it).name());
    return names;
}

FileNode::operator int() const {
    if (!fs) return 0;
    const uchar* const p = ptr();
    // INT_MAX marks a node that is no number, while a node without a storage gives 0. This and the
    // conversion to double call each other, but for opposite types, so neither call comes back.
    return isInt() ? loadValue<int>(p + headSize(*p)) : isReal() ? kxRound(double(*this)) : INT_MAX;
}
FileNode::operator double() const {
    if (!fs) return 0;
    const uchar* const p = ptr();
    return isInt() ? int(*this) : isReal() ? loadValue<double>(p + headSize(*p)) : DBL_MAX;
}
FileNode::operator float() const {
    if (!fs) return 0;
    return isInt() || isReal() ? static_cast<float>(double(*this)) : FLT_MAX;
}
FileNode::operator std::string() const {
    if (!isString()) return std::string();
    const uchar* const text = ptr() + headSize(*ptr());
    // The stored length includes the closing zero, hence the 1 taken off.
    return std::string(reinterpret_cast<const char*>(text) + 4, loadValue<int>(text) - 1);
}

FileNodeIterator FileNode::begin() const { return FileNodeIterator(*this, false); }
FileNodeIterator FileNode::end() const { return FileNodeIterator(*this, true); }

FileNodeIterator::FileNodeIterator(const FileNode& node, bool seekEnd)
    : fs(node.fs), ofs(node.ofs), nodeNElems(node.size()) {
    if (!fs || node.isNone()) return;
    if (seekEnd) {
        // The end lies right behind the node, with the index at the count, the same state that
        // stepping through all elements leads to.
        ofs += node.rawSize();
        idx = nodeNElems;
    } else if (FileNode::isCollection(node.type())) {
        // Skips the head, the size and the count to reach the first element. For a single value
        // the offset stays, as the node is its own only element.
        ofs += headSize(*node.ptr()) + 8;
    }
}
FileNodeIterator& FileNodeIterator::operator++() {
    if (idx == nodeNElems) return *this;
    // The step is the length of the current node, so a collection inside must have its final size
    // before anything can walk past it.
    ofs += (**this).rawSize();
    idx++;
    return *this;
}
FileNodeIterator FileNodeIterator::operator++(int) {
    const FileNodeIterator before = *this;
    ++*this;
    return before;
}
FileNodeIterator& FileNodeIterator::operator+=(int n) {
    KX_Check(n >= 0, "_ofs >= 0");
    // Steps beyond the last element are dropped, and the iterator stays at the end.
    for (; n > 0 && idx < nodeNElems; n--) ++*this;
    return *this;
}

FileNodeIterator& FileNodeIterator::readRaw(const std::string& fmt, void* vec, size_t len) {
    if (!fs || idx >= nodeNElems) return *this;
    const RawFormat layout(fmt);
    // len is in bytes and must hold whole records of the format. A format of size 0 goes with a
    // length of 0 only.
    KX_Check(layout.size ? len % layout.size == 0 : len == 0, "maxsz % esz == 0");
    uchar* const bytes = static_cast<uchar*>(vec);
    layout.forEach(layout.size ? len / layout.size : 0, [&](int depth, size_t place) {
        const FileNode node = **this;
        KX_RequireIn("readRaw", node.isInt() || node.isReal(), Error::Unspecified,
                     "readRawData can only be used to read plain sequences of numbers");
        // Each number is converted from the type of its node to the depth the format asks for, so
        // integers in a file can fill an array of floats.
        node.isInt() ? storeNumber(depth, int(node), bytes + place) : storeNumber(depth, double(node), bytes + place);
        ++*this;
    });
    return *this;
}
void FileNode::readRaw(const std::string& fmt, void* vec, size_t len) const { begin().readRaw(fmt, vec, len); }

FileNode FileStorage::root(int i) const {
    return 0 <= i && i < static_cast<int>(p->top_nodes.size()) ? p->top_nodes[i] : FileNode();
}
FileNode FileStorage::getFirstTopLevelNode() const { return *root().begin(); }
FileNode FileStorage::operator[](const std::string& name) const { return root()[name]; }

void read(const FileNode& node, int& value, int defaultValue) { value = node.empty() ? defaultValue : int(node); }
void read(const FileNode& node, float& value, float defaultValue) { value = node.empty() ? defaultValue : float(node); }
void read(const FileNode& node, double& value, double defaultValue) {
    value = node.empty() ? defaultValue : double(node);
}
void read(const FileNode& node, std::string& value, const std::string& defaultValue) {
    value = node.empty() ? defaultValue : std::string(node);
}

// ---- Adding nodes ----

std::string FileStorage::Impl::getName(size_t offset) const {
    KX_Check(offset < str_hash_data.size(), "nameofs < str_hash_data.size()");
    // Names lie one behind the other, each closed by a zero, so an offset is enough to get one
    // back.
    return str_hash_data.c_str() + offset;
}

void FileNode::setValue(int type_, const void* value, int len) {
    uchar* p = ptr();
    KX_Check(p, "p != 0");
    const int current_type = type();
    // A node can get its first value or a new one of the same type, but can't change from one type
    // to another.
    KX_Check(current_type == NONE || current_type == type_, "current_type == NONE || current_type == type");
    KX_Require(type_ == INT || type_ == REAL || type_ == STRING, Error::NotImplemented,
               "Only scalar types can be dynamically assigned to a file node");
    if (type_ == STRING && len < 0) len = static_cast<int>(std::strlen(static_cast<const char*>(value)));
    // A string needs five bytes besides its text: four for the length and one for the closing
    // zero.
    const size_t head = headSize(*p), size = head + (type_ == INT ? 4 : type_ == REAL ? 8 : 5 + size_t(len));
    std::vector<uchar>& data = fs->p->node_data;
    // A value of the same size is replaced in place wherever it lies. Any other must belong to the
    // last node of the data, and p is fetched anew because resizing may move the bytes.
    if (size != rawSize()) {  // what follows can't move
        KX_Check(ofs + rawSize() == data.size() && ofs + size <= INT_MAX, "blockIdx == fs_data_ptrs.size()-1");
        data.resize(ofs + size);
        p = data.data() + ofs;
    }
    *p = static_cast<uchar>(type_ | (*p & NAMED));
    if (type_ == STRING) {
        storeValue(p + head, len + 1);
        std::memcpy(p + head + 4, value, len);
        p[head + 4 + len] = 0;
    } else {
        // The value must point to an int or a double; a pointer to float would have too few bytes
        // behind it.
        std::memcpy(p + head, value, type_ == INT ? 4 : 8);
    }
}

FileNode FileStorage::Impl::addNode(FileNode& collection, const std::string& key, int type, const void* value,
                                    int len) {
    const bool noname = key.empty() || (fmt == FileStorage::FORMAT_XML && key == "_");
    const int current = collection.type();
    // Only a node that is a collection already can contradict the key. Others take their kind from
    // it in the conversion below.
    if (FileNode::isCollection(current) && noname != (current == FileNode::SEQ))
        parseError(__func__,
                   noname ? "Map element should have a name" : "Sequence element should not have name (use <_></_>)",
                   __FILE__, __LINE__);
    convertToCollection(noname ? FileNode::SEQ : FileNode::MAP, collection);
    KX_Check(isAtEnd(collection), "blockIdx == fs_data_ptrs.size()-1");
    // last_nodes is the path of open nodes, the innermost at its end. Adding to an outer
    // collection closes those within it. Their sizes must be set now, while the data still ends
    // with them, and before they leave the list, since finalizeCollection skips nodes that aren't
    // in it.
    for (; last_nodes.back() != collection.ofs; last_nodes.pop_back()) {
        FileNode complete(owner, last_nodes.back());
        finalizeCollection(complete);
    }

    const FileNode node(owner, node_data.size());
    // Single values are listed too, for they may still be turned into a sequence, which then has
    // to count as open.
    last_nodes.push_back(node.ofs);
    node_data.push_back(static_cast<uchar>(noname ? 0 : FileNode::NAMED));
    const auto append = [this](auto number) {
        node_data.resize(node_data.size() + sizeof number);
        storeValue(node_data.data() + node_data.size() - sizeof number, number);
    };
    if (!noname) {
        // A known key yields the offset it already has. A new one gets the present length of the
        // text, which is where it is appended next.
        const auto [name, isNew] = str_hash_index.try_emplace(key, static_cast<unsigned>(str_hash_data.size()));
        if (isNew) str_hash_data.append(key.c_str(), key.size() + 1);
        append(name->second);
    }
    // The size written here is provisional until finalizeCollection. A node with neither a
    // collection type nor a value stays NONE and can be set later, as long as it is the last.
    if (FileNode::isCollection(type)) {
        node_data[node.ofs] |= static_cast<uchar>(type);
        append(emptySize);
        append(0);
    } else if (value) {
        FileNode(node).setValue(type, value, len);
    }
    // The count is right after each addition, unlike the size. The pointer must be taken here, as
    // the appends above may have moved the data.
    uchar* const count = collection.ptr() + headSize(*collection.ptr()) + 4;
    storeValue(count, loadValue<int>(count) + 1);
    return node;
}

void FileStorage::Impl::convertToCollection(int type, FileNode& node) {
    KX_Assert(type == FileNode::SEQ || type == FileNode::MAP);
    KX_Assert(node.fs && node.fs->p.get() == this);
    const int current = node.type();
    if (current == type) return;
    KX_Require(!FileNode::isCollection(current), Error::Unspecified,
               format("The node of type %d cannot be converted to collection", current));
    // Only a node without a value can become a map, because an old value has no name to be stored
    // under.
    KX_Check(current == FileNode::NONE || type == FileNode::SEQ, "type == FileNode::SEQ");
    KX_Check(node.ofs + node.rawSize() == node_data.size(), "blockIdx == fs_data_ptrs.size()-1");

    // A value that was there becomes the first element.
    const std::string text = node;
    // The values are taken out first, since the size and count of the new collection overwrite
    // their bytes.
    const int integer = current == FileNode::INT ? int(node) : 0;
    const double real = current == FileNode::REAL ? double(node) : 0;
    const size_t head = headSize(*node.ptr());
    node_data.resize(node.ofs + head + 8);
    uchar* const p = node.ptr();
    *p = static_cast<uchar>(type | (*p & FileNode::NAMED));
    storeValue(p + head, emptySize);
    storeValue(p + head + 4, 0);
    if (current == FileNode::NONE) return;
    const void* const value = current == FileNode::STRING ? text.data()
                              : current == FileNode::INT  ? (const void*)&integer
                                                          : &real;
    // The node is a sequence by now, so the conversion inside addNode returns at once and the
    // recursion ends there.
    addNode(node, "", current, value, static_cast<int>(text.size()));
}

void FileStorage::Impl::finalizeCollection(FileNode& collection) {
    if (!FileNode::isCollection(collection.type()) || !isAtEnd(collection)) return;
    // Everything from the collection to the end of the data is taken as its content, so this has
    // to run before a sibling is added. Without elements, head + 8 bytes give a size of 4, which
    // is emptySize.
    const size_t head = headSize(*collection.ptr()), size = node_data.size() - collection.ofs - head - 4;
    KX_Assert(size <= INT_MAX);
    storeValue(collection.ptr() + head, static_cast<int>(size));
}

bool FileStorage::Impl::isAtEnd(const FileNode& node) const {
    // The search needs ascending offsets. They are so because each new node starts at the end of
    // the data and is listed last.
    return std::binary_search(last_nodes.begin(), last_nodes.end(), node.ofs);
}

void FileStorage::Impl::finishNodes() {
    // The sizes of all open nodes have to be final before the loop below, which uses them to get
    // from one top node to the next.
    for (const size_t ofs : last_nodes) {
        FileNode node(owner, ofs);
        finalizeCollection(node);
    }
    const FileNode root(owner, 0);
    top_nodes.clear();
    for (FileNodeIterator it = root.begin(); it.remaining(); ++it) top_nodes.push_back(*it);
}

}  // namespace kx
