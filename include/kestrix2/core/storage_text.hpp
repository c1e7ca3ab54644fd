// For those who bring a text format: how a storage hands over what it writes, and takes what is read.
//
// Set an emitter or a parser on `storage.p` before it is opened, as examples/json_storage.hpp does for JSON. Without an
// emitter nothing but the frame of a file can be written; without a parser a storage that is read stays empty, until
// nodes are added to its root:
//
//     FileStorage fs("{}", FileStorage::READ | FileStorage::MEMORY);
//     FileNode root(&fs, 0), map = fs.p->addNode(root, "", FileNode::MAP, nullptr, 0);
//     const int width = 7;
//     fs.p->addNode(map, "width", FileNode::INT, &width, 0);
//     fs.p->finalizeCollection(map);
//     fs.p->finishNodes();
#pragma once

#include <cstdio>
#include <deque>
#include <unordered_map>

#include "kestrix2/core/persistence.hpp"

namespace kx {

// An open map or sequence of a storage that is written.
struct StructFrame {
    std::string tag_name;
    int flags = 0;
    int indent = 0;  // of its lines
};

// Turns values into text, with the line buffer of the storage. Keys are null or empty in sequences. With each value it
// clears FileNode::EMPTY in `getCurrentStruct()->flags`, which tells it where commas go.
class KX_API FileStorageEmitter {
public:
    virtual ~FileStorageEmitter() = default;
    // The type name, if there is one, is for the emitter to write, except in JSON: there the storage adds it to a map
    // as the text "type_id".
    virtual StructFrame startWriteStruct(const StructFrame& parent, const char* key, int flags,
                                         const char* typeName) = 0;
    virtual void endWriteStruct(const StructFrame& frame) = 0;
    virtual void write(const char* key, int value) = 0;
    virtual void write(const char* key, double value) = 0;
    virtual void write(const char* key, const char* value, bool quote) = 0;
    virtual void writeScalar(const char* key, const char* text) = 0;  // a number, also .Nan, .Inf and -.Inf
    virtual void writeComment(const char* comment, bool eolComment) = 0;
};

// Reads lines with `gets` and adds nodes. If `parse` returns false, the storage is open and empty. nextBase64Row finds
// the characters of the next row from `ptr` on; false or an empty row ends them.
class KX_API FileStorageParser {
public:
    virtual ~FileStorageParser() = default;
    virtual bool parse(char* ptr) = 0;
    virtual bool nextBase64Row(char* ptr, int indent, char*& begin, char*& end) = 0;
};

class KX_API FileStorage::Impl {
public:
    Impl();
    ~Impl();
    Impl(const Impl&) = delete;
    Impl& operator=(const Impl&) = delete;

    bool open(const char* filename, int flags, const char* encoding);
    void release(std::string* out = nullptr);

    // Text. `gets` reads the next line into the buffer, or returns null. The zero behind it is at bufferEnd() - 1;
    // others are part of the line.
    void puts(const char* text);
    char* gets();
    bool eof() const;
    [[noreturn]] void parseError(const char* function, const std::string& message, const char* file, int line) const;

    // The output line: characters go to bufferPtr(), after resizeWriteBuffer made room; flush ends the line.
    char* bufferPtr() { return buffer.data() + buffer_pos; }
    char* bufferStart() { return buffer.data(); }
    char* bufferEnd() { return buffer.data() + buffer.size(); }
    char* resizeWriteBuffer(char* ptr, int len);
    void setBufferPtr(char* ptr);
    char* flush();
    void setNonEmpty() { nothing_written = false; }
    int wrapMargin() const { return wrap_width; }

    // Writing.
    void startWriteStruct(const char* key, int flags, const char* typeName);
    void endWriteStruct();
    StructFrame* getCurrentStruct();
    FileStorageEmitter& emitter(const char* function);  // an error if there is none, or nothing is written
    void writeRawData(const std::string& dt, const void* data, size_t len);

    // Nodes. An element goes to the end; finish a collection when its last one is complete.
    FileNode addNode(FileNode& collection, const std::string& key, int type, const void* value, int len);
    void convertToCollection(int type, FileNode& node);
    void finalizeCollection(FileNode& collection);
    void finishNodes();  // of the root, whose elements are the documents
    std::string getName(size_t offset) const;

    // Numbers in text. `end` is where one ends.
    double strtod(char* text, char** end);
    char* parseBase64(char* text, int indent, FileNode& collection);

    // A handle that nodes refer to: unlike those of callers, it lasts as long as the nodes do.
    FileStorage handle;
    FileStorage* const owner = &handle;
    std::string file_name;
    int open_flags = 0;
    int fmt = 0;
    bool opened = false, write_mode = false, memory_mode = false, nothing_written = true;
    int line_no = 0;

    std::deque<StructFrame> write_stack;
    std::shared_ptr<FileStorageEmitter> text_emitter;
    std::shared_ptr<FileStorageParser> text_parser;

    std::vector<FileNode> top_nodes;
    std::vector<uchar> node_data;  // a tag, the place of the name if there is one, and the value, one after the other
    std::string str_hash_data;     // every name once, each with a zero behind it
    std::unordered_map<std::string, unsigned> str_hash_index;

private:
    void init();
    void openForWriting(const std::string& encoding, bool append);
    void openForReading();
    void resumeJson();
    void resumeXml();
    bool isAtEnd(const FileNode& node) const;  // whether no node follows that isn't part of it

    struct CloseFile {
        void operator()(FILE* f) const { std::fclose(f); }
    };
    std::unique_ptr<FILE, CloseFile> file;
    std::vector<size_t> last_nodes;          // the places of the last node and of the collections that it is in
    std::string memory_output, source_text;  // in place of a file
    size_t source_pos = 0;
    std::vector<char> buffer;
    size_t buffer_pos = 0;
    int line_indent = 0, wrap_width = 71;
};

// How numbers lie in memory, as the text that FileNode::readRaw takes.
namespace fs {

KX_API char* encodeFormat(int elemType, char* dt);                         // of one type; `dt` has room for 5
KX_API int decodeFormat(const char* dt, int* formatPairs, int maxLength);  // pairs of a count and a depth; how many
KX_API int decodeSimpleFormat(const char* dt);                             // the type of an element of one depth
KX_API int calcElemSize(const char* dt, int initialSize = 0);
KX_API int calcStructSize(const char* dt, int initialSize = 0);  // with the room that aligns the next one

// Numbers as storages write them, in every locale. The buffers have room for 25 characters.
KX_API int strcasecmp(const char* a, const char* b);
KX_API char* itoa(int value, char* buffer, int);
KX_API char* doubleToString(char* buffer, double value, bool zeroAfterPoint);
KX_API char* floatToString(char* buffer, float value, bool fromHalf, bool zeroAfterPoint);

}  // namespace fs
}  // namespace kx
