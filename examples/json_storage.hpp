// Keeps settings, arrays and learned state in JSON files. To use it elsewhere, copy this header:
//
//     kx::FileStorage fs = openJson("settings.json", kx::FileStorage::WRITE);
//     if (!fs.isOpened()) return false;  // else what can't be written is lost in silence
//     fs << "threshold" << 3;
//
// It reads every JSON file that begins with '{' and has no empty names. `true` and `false` are 1 and 0. A name with
// `null` counts as missing, in a list `null` is an element that isNone(). Numbers may be NaN, Infinity and -Infinity,
// which Python writes and reads.
#pragma once

#include <algorithm>
#include <cctype>
#include <charconv>
#include <climits>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/storage_text.hpp"

class JsonEmitter : public kx::FileStorageEmitter {
public:
    explicit JsonEmitter(kx::FileStorage::Impl& storage_) : storage(storage_) {}

    kx::StructFrame startWriteStruct(const kx::StructFrame& parent, const char* key, int flags, const char*) override {
        element(key, kx::FileNode::isMap(flags) ? "{" : "[");
        return {"", flags | (parent.flags & kx::FileNode::FLOW), parent.indent + 4};
    }
    void endWriteStruct(const kx::StructFrame& frame) override {
        if (!kx::FileNode::isFlow(frame.flags)) storage.flush();
        put(kx::FileNode::isMap(frame.flags) ? "}" : "]");
    }
    void write(const char* key, int value) override { element(key, std::to_string(value)); }
    void write(const char* key, double value) override {
        char text[25];
        writeScalar(key, kx::fs::doubleToString(text, value, true));
    }
    void write(const char* key, const char* value, bool) override { element(key, quoted(value)); }
    void writeScalar(const char* key, const char* text) override {
        const std::string_view number = text;
        char buffer[32];
        element(key, number == ".Nan"                  ? "NaN"
                     : number == ".Inf"                ? "Infinity"
                     : number == "-.Inf"               ? "-Infinity"
                     : number.find('e') != number.npos ? shortest(number, buffer)
                                                       : number);
    }
    void writeComment(const char*, bool) override {}  // JSON has none

private:
    // A line for each, but as many as fit into one where a list or a map is to stay on its line.
    void element(const char* key, std::string_view value) {
        int& flags = storage.getCurrentStruct()->flags;
        const bool named = key && *key, flow = kx::FileNode::isFlow(flags);
        KX_Check(named == kx::FileNode::isMap(flags), "Elements of a map have names, those of a list have none");
        const bool first = kx::FileNode::isEmptyCollection(flags);
        flags &= ~kx::FileNode::EMPTY;
        if (!first) put(",");
        if (!flow || storage.bufferPtr() - storage.bufferStart() > storage.wrapMargin())
            storage.flush();
        else if (!first)
            put(" ");
        if (named) put(quoted(key) + ": ");
        put(value);
    }
    void put(std::string_view text) {
        char* const p = storage.resizeWriteBuffer(storage.bufferPtr(), int(text.size()));
        storage.setBufferPtr(std::copy(text.begin(), text.end(), p));
    }
    // With no more digits than it takes to read the same value again: 1.3 for 1.3000000000000000e+00.
    std::string_view shortest(std::string_view number, char (&buffer)[32]) {
        const auto read = [&] {
            char* end = buffer;
            return storage.strtod(buffer, &end);
        };
        const auto print = [&](auto v) {
            char* const end = std::to_chars(buffer, buffer + 31, v).ptr;
            *end = 0;
            return std::string_view(buffer, size_t(end - buffer));
        };
        buffer[number.copy(buffer, 31)] = 0;
        const double value = read();
        if (number.size() < 16) {  // floats have fewer digits
            const std::string_view text = print(float(value));
            if (float(read()) == float(value)) return text;  // by way of a double it may become its neighbour
        }
        return print(value);
    }
    static std::string quoted(const char* text) {
        std::string result = "\"";
        for (; const char c = *text; text++) {
            if (c == '"' || c == '\\') result += '\\';
            if (uchar(c) < ' ') {
                char code[7];
                std::snprintf(code, sizeof code, "\\u%04x", unsigned(c));
                result += code;
            } else {
                result += c;
            }
        }
        return result + '"';
    }

    kx::FileStorage::Impl& storage;
};

class JsonParser : public kx::FileStorageParser {
public:
    explicit JsonParser(kx::FileStorage::Impl& storage_) : storage(storage_) {}

    bool parse(char* text) override {
        p = end = text;
        // What is being read, innermost last: the list of documents, in it a map, and so on.
        std::vector<kx::FileNode> open = {kx::FileNode(storage.owner, 0)};
        do {
            std::string key;
            if (open.back().isMap()) {
                key = quoted();
                expect(':');
            }
            const char first = next();
            if (first == '{' || first == '[') {
                p++;
                const int type = first == '{' ? kx::FileNode::MAP : kx::FileNode::SEQ;
                open.push_back(storage.addNode(open.back(), key, type, nullptr, 0));
                if (next() != closing(open.back())) continue;
            } else {
                scalar(open.back(), key);
            }
            while (open.size() > 1 && next() == closing(open.back())) {
                p++;
                storage.finalizeCollection(open.back());
                open.pop_back();
            }
            if (open.size() > 1) expect(',');
        } while (open.size() > 1);
        if (next() || p != end) fail("the end of the file");
        return true;
    }
    bool nextBase64Row(char*, int, char*&, char*&) override { return false; }

private:
    static char closing(const kx::FileNode& node) { return node.isMap() ? '}' : ']'; }

    [[noreturn]] void fail(const std::string& expected) const {
        const auto column = std::to_string(p - storage.bufferStart() + 1);
        storage.parseError("parse", "Expected " + expected + " in column " + column, __FILE__, __LINE__);
    }

    // The next character that isn't blank, on whatever line; 0 at the end of the file.
    char next() {
        for (;; p++) {
            if (p == end) {
                if (storage.eof()) return 0;
                p = storage.gets();
                end = storage.bufferEnd() - 1;
            }
            if (*p != ' ' && *p != '\n' && *p != '\r' && *p != '\t') return *p;
        }
    }
    void expect(char c) {
        if (next() != c) fail(std::string("'") + c + "'");
        p++;
    }

    void scalar(kx::FileNode& parent, const std::string& key) {
        const auto add = [&](int type, const void* value, size_t size = 0) {
            storage.addNode(parent, key, type, value, int(size));
        };
        const auto skip = [this](std::string_view word) {
            const bool found = std::strncmp(p, word.data(), word.size()) == 0;
            if (found) p += word.size();
            return found;
        };
        if (*p == '"') {
            const std::string text = quoted();
            add(kx::FileNode::STRING, text.data(), text.size());
        } else if (skip("null")) {
            if (key.empty()) add(kx::FileNode::NONE, nullptr);
        } else if (const bool yes = skip("true"); yes || skip("false")) {
            const int value = yes;
            add(kx::FileNode::INT, &value);
        } else {
            // The storage reads numbers that JSON doesn't allow: 007, .5 and 1.
            const char* const q = p + (*p == '-');
            const size_t n = std::strspn(q, "0123456789");
            const bool isWord = std::strncmp(q, "Infinity", 8) == 0 || std::strncmp(p, "NaN", 3) == 0;
            if (!isWord && (n == 0 || (n > 1 && *q == '0') || (q[n] == '.' && !std::isdigit(uchar(q[n + 1])))))
                fail("a value");
            const double value = storage.strtod(p, &p);
            const bool whole = n > 0 && q[n] != '.' && q[n] != 'e' && q[n] != 'E';
            if (whole && INT_MIN <= value && value <= INT_MAX) {
                const int integer = int(value);
                add(kx::FileNode::INT, &integer);
            } else {
                add(kx::FileNode::REAL, &value);
            }
        }
    }

    std::string quoted() {
        if (next() != '"') fail("a text in quotes");
        std::string text;
        for (p++; *p != '"';) {
            const char* const run = p;
            while (*p != '"' && *p != '\\' && uchar(*p) >= ' ') p++;
            text.append(run, size_t(p - run));
            if (*p == '\\')
                escaped(text);
            else if (*p != '"')
                fail("a closing quote");
        }
        p++;
        return text;
    }
    void escaped(std::string& text) {
        constexpr std::string_view codes = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
        if (const size_t code = codes.find(p[1]); code != codes.npos) {
            text += characters[code];
            p += 2;
            return;
        }
        unsigned c = unit();
        if (c >> 10 == 0xD800 >> 10 && p[0] == '\\' && p[1] == 'u') {  // the first half of a character
            char* const second = p;
            const unsigned low = unit();
            if (low >> 10 == 0xDC00 >> 10)
                c = 0x10000 + ((c & 0x3FF) << 10 | (low & 0x3FF));
            else
                p = second;
        }
        if (c >> 11 == 0xD800 >> 11) c = 0xFFFD;  // a half alone is none

        // In UTF-8, whose first byte tells how many more there are.
        const int more = c < 0x80 ? 0 : c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
        text += char(more ? 0x780 >> more | c >> 6 * more : c);
        for (int i = more; i-- > 0;) text += char(0x80 | (c >> 6 * i & 0x3F));
    }
    // The number in \uXXXX.
    unsigned unit() {
        unsigned value = 0;
        if (p[1] != 'u' || end - p < 6 || std::from_chars(p + 2, p + 6, value, 16).ptr != p + 6) fail("a character");
        p += 6;
        return value;
    }

    kx::FileStorage::Impl& storage;
    char *p = nullptr, *end = nullptr;  // the rest of the line
};

// In a file, or with kx::FileStorage::MEMORY in a text.
inline kx::FileStorage openJson(const std::string& filename, int flags) {
    kx::FileStorage storage;
    storage.p->text_emitter = std::make_shared<JsonEmitter>(*storage.p);
    storage.p->text_parser = std::make_shared<JsonParser>(*storage.p);
    storage.open(filename, flags | kx::FileStorage::FORMAT_JSON);
    return storage;
}
