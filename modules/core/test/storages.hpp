// Structured storages for tests, in a small text format of their own: one node a line, "indent type name value".
#pragma once

#include <sstream>

#include "kestrix2/core/storage_text.hpp"
#include "test.hpp"

namespace kx::test {

// Turns each call into one line made of a kind letter, the name and the value. Closing brackets
// are lines as well, so Parser can rebuild the nesting without looking at the indent.
class Emitter : public FileStorageEmitter {
public:
    explicit Emitter(FileStorage::Impl* storage_) : storage(storage_) {}

    StructFrame startWriteStruct(const StructFrame& parent, const char* key, int flags, const char*) override {
        line(FileNode::isMap(flags) ? '{' : '[', key, "");
        // Only the frame carries the indent, one more than the parent's; line() itself writes no
        // spaces for it.
        return {"", flags, parent.indent + 1};
    }
    void endWriteStruct(const StructFrame& frame) override { line(FileNode::isMap(frame.flags) ? '}' : ']', "", ""); }
    void write(const char* key, int value) override { line('i', key, std::to_string(value)); }
    void write(const char* key, double value) override {
        char text[32];
        line('d', key, fs::doubleToString(text, value, true));
    }
    void write(const char* key, const char* value, bool) override { line('s', key, value); }
    // The number arrives as finished text, so its kind is told by its characters: "3" is an int,
    // while "3.0", "1e+10" and ".Inf" contain a dot or an e and are reals.
    void writeScalar(const char* key, const char* text) override {
        line(std::string_view(text).find_first_of(".e") == std::string_view::npos ? 'i' : 'd', key, text);
    }
    void writeComment(const char* comment, bool) override { line('#', "", comment); }

private:
    void line(char kind, const char* key, const std::string& value) {
        // A missing name is written as "-", which Parser turns back into an empty one. A node
        // really named "-" would therefore lose its name.
        const std::string text = std::string(1, kind) + (key && *key ? key : "-") + " " + value;
        // The buffer may move when it grows, so only the returned pointer may be written to. The
        // new end must be set before flush, which finishes the line.
        char* const p = storage->resizeWriteBuffer(storage->bufferPtr(), int(text.size()));
        std::copy(text.begin(), text.end(), p);
        storage->setBufferPtr(p + text.size());
        storage->flush();
    }
    FileStorage::Impl* const storage;
};

class Parser : public FileStorageParser {
public:
    explicit Parser(FileStorage::Impl* storage_) : storage(storage_) {}

    bool parse(char*) override {
        // In the YAML form that Copy writes, these are "%YAML:1.0" and "---".
        for (int i = 0; i < 2; i++) storage->gets();  // what every such file begins with
        FileNode root(storage->owner, 0);
        FileNode document = storage->addNode(root, "", FileNode::MAP, nullptr, 0);
        elements(document);
        return true;
    }
    bool nextBase64Row(char* ptr, int, char*& begin, char*& end) override {
        begin = ptr;
        // Rows have at most 7 characters, which isn't a multiple of 4, so the decoder must carry
        // base64 groups across rows. An empty row at '|' ends the data.
        end = ptr + std::min<size_t>(strcspn(ptr, "|"), 7);
        return begin != end;
    }

private:
    // Adds the nodes of one collection until its closing bracket, a line starting with a dot, or
    // the end of the text. Lines of other kinds, such as comments, are skipped.
    void elements(FileNode& parent) {
        while (char* text = storage->gets()) {
            text += strspn(text, " ");
            std::istringstream in(text + 1);
            std::string key, value;
            in >> key;
            // The value is the rest of the line, so "a text" keeps its inner space, but spaces at
            // its start are lost.
            std::getline(in >> std::ws, value);
            if (key == "-") key.clear();
            const auto add = [&](int type, const void* v) { return storage->addNode(parent, key, type, v, -1); };
            char* end = nullptr;
            const double real = *text == 'd' ? storage->strtod(value.data(), &end) : 0;
            const int integer = *text == 'i' ? std::stoi(value) : 0;
            if (*text == '}' || *text == ']' || *text == '.') break;
            if (*text == 'i') add(FileNode::INT, &integer);
            if (*text == 'd') add(FileNode::REAL, &real);
            if (*text == 's') add(FileNode::STRING, value.c_str());
            if (*text == '{' || *text == '[') {
                FileNode collection = add(*text == '{' ? FileNode::MAP : FileNode::SEQ, nullptr);
                // The nested call reads on up to the matching bracket and finalizes the collection
                // before a sibling is added to the parent.
                elements(collection);
            }
        }
        storage->finalizeCollection(parent);
    }
    // A plain pointer is enough: the storage owns its parser, and a shared one back would keep
    // both alive forever.
    FileStorage::Impl* const storage;
};

// What `write` puts into a storage, read back.
struct Copy {
    // Emitter and parser are set before each open, since writing needs the one and opening a text
    // to read already runs the other. The format is named because a storage in memory has no file
    // ending to tell it.
    template <class F>
    explicit Copy(F write) {
        FileStorage out;
        out.p->text_emitter = std::make_shared<Emitter>(out.p.get());
        out.open("", FileStorage::WRITE | FileStorage::MEMORY | FileStorage::FORMAT_YAML);
        write(out);
        text = out.releaseAndGetString();
        in.p->text_parser = std::make_shared<Parser>(in.p.get());
        in.open(text, FileStorage::READ | FileStorage::MEMORY);
    }
    std::string text;
    FileStorage in;
};

}  // namespace kx::test
