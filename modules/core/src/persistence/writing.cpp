// Writing values and structures into a storage.
#include "core/src/persistence/numbers.hpp"

namespace kx {

namespace {

// Turns names, values and brackets into calls on a text emitter, while a stack of frames records
// which structures are open. Streamed text passes through a small state machine, in which a map
// wants a name and then a value, while a sequence wants values alone. Direct writes carry their
// name with them and leave that state as it is; opening and closing a structure sets it anew. The
// root frame must be on the stack before any structure is started, since each new one hangs on the
// frame at the top.
constexpr int expectName = FileStorage::EXPECT_NAME | FileStorage::IN_MAP;

// After the innermost structure has changed.
int stateOf(const FileStorage::Impl& storage) {
    // With no frame left the state is the same as in a map: the next text has to be a name.
    return storage.write_stack.empty() || FileNode::isMap(storage.write_stack.back().flags)
               ? expectName
               : int(FileStorage::EXPECT_VALUE);
}

// The pointer belongs to `text`, so the string must outlive the call it is passed to and stay
// unchanged until then.
const char* textOrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

}  // namespace

// Takes the name of the calling function, so that a failure is reported under that name and not
// this one.
FileStorageEmitter& FileStorage::Impl::emitter(const char* function) {
    KX_AssertIn(function, write_mode);
    KX_RequireIn(function, text_emitter, Error::NotImplemented,
                 "The storage has no emitter for its text format: values can't be written. Set p->text_emitter before "
                 "opening it");
    return *text_emitter;
}

// The pointer leads into the stack itself: don't keep it across a push or a pop.
StructFrame* FileStorage::Impl::getCurrentStruct() {
    KX_Assert(!write_stack.empty());
    return &write_stack.back();
}

void FileStorage::Impl::startWriteStruct(const char* key, int flags, const char* typeName) {
    KX_Assert(write_mode);
    KX_Require(FileNode::isCollection(flags), Error::BadArgument,
               "Some collection type: FileNode::SEQ or FileNode::MAP must be specified");
    // Only the type and the flow bit of the caller survive. EMPTY stays set until a first nested
    // structure clears it here or in endWriteStruct.
    flags = (flags & (FileNode::TYPE_MASK | FileNode::FLOW)) | FileNode::EMPTY;
    if (typeName && !*typeName) typeName = nullptr;
    StructFrame& parent = *getCurrentStruct();
    const StructFrame frame = emitter(__func__).startWriteStruct(parent, key, flags, typeName);
    // The emitter has already run and so still saw whether the parent was empty. This must also
    // come before the push, which may move the frames and leave `parent` dangling.
    parent.flags &= ~FileNode::EMPTY;
    write_stack.push_back(frame);
    if (!FileNode::isFlow(frame.flags)) flush();
    // In JSON the type name becomes an entry of the map itself, so it is written only once the new
    // frame is on the stack.
    if (fmt == FileStorage::FORMAT_JSON && typeName && FileNode::isMap(flags))
        text_emitter->write("type_id", typeName, false);
}

void FileStorage::Impl::endWriteStruct() {
    KX_Assert(write_mode);
    StructFrame& frame = *getCurrentStruct();
    // The structure is closed with the indent of its parent. The root has no parent, and flow
    // structures keep their own indent.
    if (fmt == FileStorage::FORMAT_JSON && write_stack.size() > 1 && !FileNode::isFlow(frame.flags))
        frame.indent = write_stack[write_stack.size() - 2].indent;
    emitter(__func__).endWriteStruct(frame);
    write_stack.pop_back();
    if (!write_stack.empty()) write_stack.back().flags &= ~FileNode::EMPTY;
}

// `len` counts bytes, not elements: with a layout of 12 bytes, 24 give two elements and 20 are
// refused. Numbers go out one by one without names.
void FileStorage::Impl::writeRawData(const std::string& dt, const void* data, size_t len) {
    KX_Assert(write_mode);
    const RawFormat layout(dt);
    KX_Check(layout.size ? len % layout.size == 0 : len == 0, "len % elemSize == 0");
    // Comes before the null check, so that null data with a length of 0 is accepted.
    if (len == 0 || layout.pairs.empty()) return;
    KX_Require(data, Error::NullPointer, "Null data pointer");
    FileStorageEmitter& text = emitter(__func__);
    const bool isJson = fmt == FileStorage::FORMAT_JSON;
    const uchar* const bytes = static_cast<const uchar*>(data);
    layout.forEach(len / layout.size, [&](int depth, size_t ofs) {
        char number[32];
        text.writeScalar(nullptr, numberToText(depth, bytes + ofs, number, isJson));
    });
}

// The state changes only after the structure has been opened, so a failure leaves it as it was.
void FileStorage::startWriteStruct(const std::string& name, int flags, const std::string& typeName) {
    p->startWriteStruct(name.c_str(), flags, typeName.c_str());
    key_name.clear();
    state = FileNode::isSeq(flags) ? int(EXPECT_VALUE) : expectName;
}
void FileStorage::endWriteStruct() {
    p->endWriteStruct();
    state = stateOf(*p);
    key_name.clear();
}

void FileStorage::write(const std::string& name, int value) { p->emitter(__func__).write(name.c_str(), value); }
void FileStorage::write(const std::string& name, double value) { p->emitter(__func__).write(name.c_str(), value); }
void FileStorage::write(const std::string& name, const std::string& value) {
    p->emitter(__func__).write(name.c_str(), value.c_str(), false);
}
void FileStorage::write(const std::string& name, const Mat& value) { kx::write(*this, name, value); }
// The sequence is closed when `sequence` goes out of scope, also if writing one of the strings
// throws.
void FileStorage::write(const std::string& name, const std::vector<std::string>& value) {
    const internal::WriteStructContext sequence(*this, name, FileNode::SEQ);
    for (const std::string& text : value) writeScalar(*this, text);
}
void FileStorage::writeRaw(const std::string& fmt, const void* vec, size_t len) { p->writeRawData(fmt, vec, len); }
void FileStorage::writeComment(const std::string& comment, bool eolComment) {
    p->emitter(__func__).writeComment(comment.c_str(), eolComment);
}

void write(FileStorage& fs, const std::string& name, int value) { fs.write(name, value); }
void write(FileStorage& fs, const std::string& name, float value) { fs.write(name, double(value)); }
void write(FileStorage& fs, const std::string& name, double value) { fs.write(name, value); }
void write(FileStorage& fs, const std::string& name, const std::string& value) { fs.write(name, value); }
// Elements of a sequence have no name, which the empty string stands for.
void writeScalar(FileStorage& fs, int value) { fs.write("", value); }
void writeScalar(FileStorage& fs, float value) { fs.write("", double(value)); }
void writeScalar(FileStorage& fs, double value) { fs.write("", value); }
void writeScalar(FileStorage& fs, const std::string& value) { fs.write("", value); }

namespace internal {

// If opening throws, the destructor never runs, so nothing is closed that was not opened.
WriteStructContext::WriteStructContext(FileStorage& fs, const std::string& name, int flags, const std::string& typeName)
    : fs_(&fs) {
    fs.startWriteStruct(name, flags, typeName);
}
// An exception leaving a destructor would end the program, hence the catch.
WriteStructContext::~WriteStructContext() {
    try {
        fs_->endWriteStruct();
    } catch (...) {  // the next write will tell
    }
}

// A closed storage gives false instead of an error, while an open one that waits for a name
// throws.
bool expectsValue(const FileStorage& fs) {
    if (!fs.isOpened()) return false;
    KX_RequireIn("operator<<", fs.state != expectName, Error::Unspecified, "No element name has been given");
    return true;
}

}  // namespace internal

// The order of the branches matters: closing brackets are recognised in any state, but an opening
// one only where a value is due. Where a name is due, "{" fails as an incorrect name.
FileStorage& operator<<(FileStorage& fs, const std::string& text) {
    if (!fs.isOpened()) return fs;
    FileStorage::Impl& storage = *fs.p;
    // Empty text gives a zero character here: refused as a name, but written as a value.
    const char c = text.c_str()[0];
    if (c == '}' || c == ']') {
        KX_Require(!storage.write_stack.empty(), Error::Unspecified, format("Extra closing '%c'", c));
        const char expected = FileNode::isMap(storage.write_stack.back().flags) ? '}' : ']';
        KX_Require(c == expected, Error::Unspecified,
                   format("The closing '%c' does not match the opening '%c'", c, expected));
        if (storage.write_stack.size() > 1)
            storage.endWriteStruct();
        else
            storage.write_stack.pop_back();  // the end of the root is written when the storage is released
        KX_Check(!storage.write_stack.empty(), "!fs_impl->write_stack.empty()");
        fs.state = stateOf(storage);
        fs.key_name.clear();
    } else if (fs.state == expectName) {
        KX_Require(('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z') || c == '_', Error::Unspecified,
                   format("Incorrect element name %s; should start with a letter or '_'", text.c_str()));
        fs.key_name = text;
        fs.state = FileStorage::EXPECT_VALUE | FileStorage::IN_MAP;
    } else if (c == '{' || c == '[') {
        int flags = c == '{' ? FileNode::MAP : FileNode::SEQ;
        std::string typeName = text.substr(1);
        // "{:" leaves nothing after the colon and opens a flow map; "{:point" opens a block map of
        // type "point". Without the colon, "{point" gives the same type.
        if (typeName.starts_with(':')) {
            typeName.erase(0, 1);
            if (typeName.empty()) flags |= FileNode::FLOW;
        }
        fs.state = c == '{' ? expectName : int(FileStorage::EXPECT_VALUE);
        storage.startWriteStruct(textOrNull(fs.key_name), flags, textOrNull(typeName));
        fs.key_name.clear();
    } else {
        // The mask drops IN_MAP, so a value passes both in a map and in a sequence.
        KX_Require((fs.state & 3) == FileStorage::EXPECT_VALUE, Error::Unspecified, "Invalid fs.state");
        // A backslash before a bracket lets a string begin with one: "\{a" is written as "{a".
        // Adding the bool skips that one character; before other characters the backslash is kept.
        const bool escaped =
            text.size() > 1 && c == '\\' && std::string_view("{}[]").find(text[1]) != std::string::npos;
        storage.emitter("write").write(fs.key_name.c_str(), text.c_str() + escaped, false);
        // In a map each name serves one value. In a sequence the state stays, and further values
        // may follow.
        if (fs.state & FileStorage::IN_MAP) fs.state = expectName;
    }
    return fs;
}

}  // namespace kx
