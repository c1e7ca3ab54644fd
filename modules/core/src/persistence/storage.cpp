// Opening and closing structured storages, and their text.
#include <algorithm>
#include <cstring>

#include "core/src/persistence/saving.hpp"
#include "kestrix2/core/filesystem.hpp"
#include "kestrix2/core/storage_text.hpp"

namespace kx {

namespace Error {
// Raised by openForReading when a text is empty or begins like none of the known formats.
enum StorageCode { BadStorage = -49 };
}

namespace {

// Both texts are 18 characters long, and must stay equally long: resumeXml writes the mark over
// the tag in place, and a shorter one would leave a piece of the tag behind.
constexpr const char *closingTag = "</kestrix_storage>", *resumedMark = " <!-- resumed --> ";

std::string lowerCase(std::string text) {
    for (char& c : text)
        if ('A' <= c && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    return text;
}

// An ending .gz is taken off first, so "a.XML.gz" is XML. A storage without a name is XML too, and
// unknown endings mean YAML.
int formatOf(const std::string& filename) {
    if (filename.empty()) return FileStorage::FORMAT_XML;
    std::string name = lowerCase(filename);
    if (name.ends_with(".gz")) name.resize(name.size() - 3);
    return name.ends_with(".xml")    ? FileStorage::FORMAT_XML
           : name.ends_with(".json") ? FileStorage::FORMAT_JSON
                                     : FileStorage::FORMAT_YAML;
}

// Accepts "gz" and "gz" with one digit, as in "a.yml.gz9".
bool isCompressed(const std::string& filename) {
    const size_t dot = filename.rfind('.');
    if (dot == std::string::npos) return false;
    const std::string suffix = filename.substr(dot + 1);
    return suffix == "gz" || (suffix.size() == 3 && suffix.starts_with("gz") && '0' <= suffix[2] && suffix[2] <= '9');
}

}  // namespace

// ---- The handle ----

FileStorage::FileStorage() : p(std::make_shared<Impl>()) {}
// The result of open is dropped here, so a file that can't be opened shows in isOpened(), while
// invalid arguments raise an error.
FileStorage::FileStorage(const std::string& filename, int flags, const std::string& encoding) : FileStorage() {
    FileStorage::open(filename, flags, encoding);
}
// The Impl is held by a shared pointer, so its destructor completes the output when the last
// handle to it goes.
FileStorage::~FileStorage() = default;

bool FileStorage::open(const std::string& filename, int flags, const std::string& encoding) {
    const bool ok = p->open(filename.c_str(), flags, encoding.c_str());
    // The top level is a map, so a name is expected before the first value.
    if (ok) state = EXPECT_NAME | IN_MAP;
    return ok;
}
bool FileStorage::isOpened() const { return p->opened; }
void FileStorage::release() { p->release(); }
// The text stays empty unless the storage was writing to memory.
std::string FileStorage::releaseAndGetString() {
    std::string text;
    p->release(&text);
    return text;
}
int FileStorage::getFormat() const { return p->fmt; }

// Makes an identifier of the file's name: "out/my data.xml.gz" gives "my_data" and "3d-map.json"
// gives "_3d-map". A name with nothing before its ending, like ".xml", is an error.
std::string FileStorage::getDefaultObjectName(const std::string& filename) {
    const size_t folder = filename.find_last_of("/:\\");
    std::string name = filename.substr(folder == std::string::npos ? 0 : folder + 1);
    const size_t dot = name.rfind('.');
    if (dot != std::string::npos) {
        // Has to be known before the ending is cut off, as a compressed file has a second ending
        // to remove.
        const bool compressed = name.compare(dot, 3, ".gz") == 0;
        name.resize(dot);
        if (compressed && name.rfind('.') != std::string::npos) name.resize(name.rfind('.'));
    }
    KX_Require(!name.empty(), Error::BadArgument, "Invalid filename");
    const auto isLetter = [](char c) { return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z'); };
    if (!isLetter(name[0]) && name[0] != '_') name.insert(0, 1, '_');
    for (char& c : name)
        if (!isLetter(c) && !('0' <= c && c <= '9') && c != '-') c = '_';
    return name == "_" ? "unnamed" : name;
}

FileStorage openToSave(const std::string& filename, const char* function) {
    // Asked before fopen, whose mode "ab" creates a missing file. That mode also leaves existing
    // content alone, so the test changes nothing, and a file it created is removed again.
    const bool isNew = !utils::fs::exists(filename);
    FILE* const file = std::fopen(filename.c_str(), "ab");
    KX_RequireIn(function, file, Error::Unspecified, "File can't be opened for writing!");
    std::fclose(file);
    if (isNew) std::remove(filename.c_str());
    // A storage in memory refuses the same values.
    FileStorage(filename, FileStorage::WRITE | FileStorage::MEMORY).p->emitter(function);
    return FileStorage(filename, FileStorage::WRITE);
}

// ---- Opening and closing ----

FileStorage::Impl::Impl() : handle(std::shared_ptr<Impl>(std::shared_ptr<Impl>(), this)) { init(); }
// Completing the output can fail, and an exception leaving a destructor would end the program.
FileStorage::Impl::~Impl() {
    try {
        release();
    } catch (...) {  // there is nobody to tell
    }
}

// Returns to the closed state. It serves the constructor, a failed open and the end of release,
// and closes the file without looking at the result, so release checks that itself beforehand.
void FileStorage::Impl::init() {
    file.reset();
    file_name.clear();
    source_text.clear();
    memory_output.clear();
    buffer.clear();
    write_stack.clear();
    top_nodes.clear();
    node_data.clear();
    last_nodes.clear();
    str_hash_index.clear();
    str_hash_data.assign(1, '\0');  // place 0 is no name
    source_pos = buffer_pos = 0;
    fmt = line_indent = line_no = 0;
    opened = write_mode = memory_mode = false;
    nothing_written = true;
}

bool FileStorage::Impl::open(const char* filename, int flags, const char* encoding) {
    // A storage still open is completed first, with its closing text, before its members are used
    // anew.
    release();
    const bool append = (flags & 3) == FileStorage::APPEND, memory = flags & FileStorage::MEMORY, write = flags & 3;
    const std::string given = filename ? filename : "", text = encoding ? encoding : "";
    // What follows the last '?' are parameters.
    const std::string name = given.find('\n') == std::string::npos ? given.substr(0, given.rfind('?')) : "";
    // Only reading from a file insists on a name here. Text with a line break counts as no name,
    // so passing it without MEMORY ends here.
    KX_Require(!name.empty() || memory || write, Error::NullPointer, "NULL or empty filename");
    KX_Require(!append || !memory, Error::BadFlag,
               "FileStorage::APPEND and FileStorage::MEMORY are not currently compatible");
    if (!memory)
        KX_Require(!isCompressed(name), Error::NotImplemented,
                   append ? "Appending data to compressed file is not implemented"
                          : "There is no compressed file storage support in this configuration");
    // When reading, the format stays 0 until openForReading sees the text. When writing, a format
    // in the flags goes before the ending of the name.
    const int format = !write                             ? 0
                       : flags & FileStorage::FORMAT_MASK ? flags & FileStorage::FORMAT_MASK
                                                          : formatOf(name);
    // Before a file is emptied.
    KX_Check(format <= FileStorage::FORMAT_JSON, "fmt == FileStorage::FORMAT_JSON");
    if (format == FileStorage::FORMAT_XML) {
        KX_Require(lowerCase(text) != "utf-16", Error::BadArgument,
                   "UTF-16 XML encoding is not supported! Use 8-bit encoding\n");
        KX_Check(text.size() < 1000, "strlen(encoding) < 1000");
    }
    if (!memory) {
        // Mode "wb" empties the file at once, so arguments are checked above this line.
        file.reset(std::fopen(name.c_str(), append ? "a+b" : write ? "wb" : "rb"));
        // A file that can't be opened is reported by the result, not by an error, and the storage
        // stays closed.
        if (!file) return false;
    }
    try {
        file_name = memory && !write ? "" : name;
        open_flags = flags & ~64;
        write_mode = write;
        memory_mode = memory;
        fmt = format;
        if (write) {
            openForWriting(text, append);
        } else {
            if (memory) source_text = given;
            openForReading();
        }
    } catch (...) {
        // Closes the file and clears opened, so that a later release doesn't add a closing text to
        // a file whose opening failed halfway.
        init();
        throw;
    }
    return true;
}

void FileStorage::Impl::openForWriting(const std::string& encoding, bool append) {
    const bool isJson = fmt == FileStorage::FORMAT_JSON, isXml = fmt == FileStorage::FORMAT_XML;
    // Appending to a new or empty file is the same as writing one from the start. The position is
    // moved first because ftell need not give the end right after opening.
    if (append) {
        std::fseek(file.get(), 0, SEEK_END);
        append = std::ftell(file.get()) > 0;
    }
    // The lowest entry stands for the top-level map. release closes the structures above it and
    // writes the end of this one itself.
    write_stack.push_back({"", FileNode::MAP | FileNode::EMPTY, isJson ? 4 : 0});
    buffer.resize(isXml ? 25600 : 17408);
    opened = true;
    if (append && isJson) {
        resumeJson();
    } else if (append && isXml) {
        resumeXml();
    } else if (isJson) {
        puts("{\n");
    } else if (isXml) {
        puts(encoding.empty() ? "<?xml version=\"1.0\"?>\n"
                              : ("<?xml version=\"1.0\" encoding=\"" + encoding + "\"?>\n").c_str());
        puts("<kestrix_storage>\n");
    } else {
        // Appended YAML becomes a document of its own: "..." ends the one before and "---" starts
        // the next.
        puts(append ? "...\n---\n" : "%YAML:1.0\n---\n");
    }
}

// The last '}' goes; the first new element brings a comma if there are others.
void FileStorage::Impl::resumeJson() {
    // In append mode all writing goes to the end of the file, so it is opened again in a mode that
    // can overwrite the '}'.
    file.reset(std::fopen(file_name.c_str(), "r+b"));
    KX_CheckIn("open", file, "file != 0");
    long place = -1;
    int before = 0;
    // Steps back from the end one character at a time, first to the last '}', then to the
    // character before it that isn't a space. In {"a": 1} that is the 1. fseek fails at the start
    // of the file, which ends the loop.
    for (long i = 1; std::fseek(file.get(), -i, SEEK_END) == 0; i++) {
        const int c = std::fgetc(file.get());
        if (place < 0 && c == '}')
            place = std::ftell(file.get()) - 1;
        else if (place >= 0 && !std::strchr(" \t\r\n", c)) {
            before = c;
            break;
        }
    }
    KX_RequireIn("open", place >= 0, Error::Unspecified, "Could not find '}' in the end of file.\n");
    // Right behind '{' the map is still empty, and a comma would be wrong there.
    if (before != '{') write_stack.back().flags &= ~FileNode::EMPTY;
    // Besides finding the place, this is needed because C requires repositioning between reading
    // and writing the same stream.
    std::fseek(file.get(), place, SEEK_SET);
    puts(" ");
}

void FileStorage::Impl::resumeXml() {
    file.reset(std::fopen(file_name.c_str(), "r+b"));
    KX_CheckIn("open", file, "file != 0");
    std::fseek(file.get(), 0, SEEK_END);
    // The tag is looked for in the last 1024 bytes, or in the whole file if that is shorter.
    const long size = std::ftell(file.get()), searched = std::min(size, 1024L);
    std::string end(searched, '\0');
    std::fseek(file.get(), -searched, SEEK_END);
    end.resize(std::fread(end.data(), 1, searched, file.get()));
    const size_t place = end.rfind(closingTag);
    KX_RequireIn("open", place != std::string::npos, Error::Unspecified,
                 "Could not find </kestrix_storage> in the end of file.\n");
    // Turns the place within the searched part into one in the file: with 3000 bytes, 1024
    // searched and the tag at 1005, it is 2981.
    std::fseek(file.get(), size - searched + static_cast<long>(place), SEEK_SET);
    puts(resumedMark);
    // New elements go behind whatever followed the old closing tag.
    std::fseek(file.get(), 0, SEEK_END);
    puts("\n");
}

void FileStorage::Impl::openForReading() {
    if (file) {
        char block[1 << 14];
        while (const size_t n = std::fread(block, 1, sizeof block, file.get())) source_text.append(block, n);
        file.reset();
    }
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    std::string_view text = source_text;
    if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
    // The text alone decides, whatever the file is called. It has to begin with one of these marks
    // right away, apart from a byte order mark.
    fmt = text.starts_with("%YAML")   ? FileStorage::FORMAT_YAML
          : text.starts_with("{")     ? FileStorage::FORMAT_JSON
          : text.starts_with("<?xml") ? FileStorage::FORMAT_XML
                                      : 0;
    KX_RequireIn("open", fmt, Error::BadStorage,
                 text.empty() ? "Input file is empty" : "Unsupported file storage format");
    source_pos = source_text.size() - text.size();

    const int head[] = {4, 0};  // an empty sequence, of the documents
    node_data.assign(1, FileNode::SEQ);
    last_nodes.assign(1, 0);
    node_data.insert(node_data.end(), reinterpret_cast<const uchar*>(head), reinterpret_cast<const uchar*>(head + 2));
    // Set before parsing, because gets refuses to work on a storage that isn't opened.
    opened = true;
    if (!text_parser) return;
    // The parser starts on an empty line, so the real first line is still to be fetched.
    buffer.assign(4, '\0');
    if (text_parser->parse(buffer.data())) finishNodes();
    source_text.clear();
    buffer.clear();
}

void FileStorage::Impl::release(std::string* out) {
    if (!opened) return;
    if (out) out->clear();
    // Whatever fails, the file is closed in the end.
    const std::unique_ptr<Impl, void (*)(Impl*)> closed(this, [](Impl* self) { self->init(); });
    if (!write_mode) return;
    while (write_stack.size() > 1) endWriteStruct();
    // Elements are collected in buffer, while puts writes straight to the output, so the last line
    // has to go out before the closing text.
    flush();
    if (fmt == FileStorage::FORMAT_XML) puts("</kestrix_storage>\n");
    if (fmt == FileStorage::FORMAT_JSON) puts("}\n");
    // Taken before the guard above runs init, which clears memory_output.
    if (out && memory_mode) *out = std::move(memory_output);
    // Some write errors show only when the file is closed. Letting go of the pointer first keeps
    // init from closing the file a second time.
    if (FILE* const f = file.release())
        KX_Require(std::fclose(f) == 0, Error::Unspecified, "The storage could not be written to the end");
}

// ---- Text ----

void FileStorage::Impl::puts(const char* text) {
    KX_Assert(write_mode);
    if (memory_mode)
        memory_output += text;
    else
        KX_Require(file && std::fputs(text, file.get()) >= 0, Error::Unspecified,
                   file ? "The storage could not be written" : "The storage is not opened");
}

// Returns the next line with its line break and a closing zero, or null at the end. The line lives
// in buffer, so the next call overwrites it.
char* FileStorage::Impl::gets() {
    KX_Require(opened && !write_mode, Error::Unspecified, "The storage is not opened");
    if (eof()) return nullptr;
    // A last line without a break ends with the text: in "a\nbc" the ends are 2 and 4. eof() above
    // makes sure that size() - 1 can't wrap.
    const size_t end = std::min(source_text.find('\n', source_pos), source_text.size() - 1) + 1;
    buffer.assign(source_text.begin() + source_pos, source_text.begin() + end);
    buffer.push_back('\0');
    source_pos = end;
    line_no++;
    return buffer.data();
}
bool FileStorage::Impl::eof() const { return source_pos >= source_text.size(); }

// Puts the storage's name and current line before the message; source and line tell where in the
// code the error was found.
void FileStorage::Impl::parseError(const char* function, const std::string& message, const char* source,
                                   int line) const {
    const std::string text = format("%s(%d): %s", file_name.c_str(), line_no, message.c_str());
    error(Error::ParseError, text, function, source, line);
}

// Makes room for len more characters behind ptr. Growing may move the buffer, so callers must go
// on with the returned pointer and forget older ones. With 100 bytes, 90 written and 20 wanted, it
// grows to 150.
char* FileStorage::Impl::resizeWriteBuffer(char* ptr, int len) {
    const size_t written = ptr - buffer.data();
    KX_Check(written <= buffer.size(), "written_len <= (int)buffer.size()");
    if (written + len >= buffer.size()) buffer.resize(std::max(written + len + 2, buffer.size() * 3 / 2));
    buffer_pos = written;
    return bufferPtr();
}
void FileStorage::Impl::setBufferPtr(char* ptr) {
    KX_Check(ptr >= bufferStart() && ptr <= bufferEnd(), "ptr >= bufferstart && ptr <= bufferEnd()");
    buffer_pos = ptr - bufferStart();
}

char* FileStorage::Impl::flush() {
    // A buffer holding nothing but indentation is not written, so repeated calls produce no blank
    // lines.
    if (buffer_pos > static_cast<size_t>(line_indent)) {
        resizeWriteBuffer(bufferPtr(), 2);
        std::memcpy(bufferPtr(), "\n", 2);
        puts(bufferStart());
    }
    // The next line is indented for the structure now on top of the stack, so the stack has to be
    // changed before flush is called.
    line_indent = write_stack.empty() ? 0 : write_stack.back().indent;
    if (buffer.size() < static_cast<size_t>(line_indent) + 2) buffer.resize(2 * line_indent);
    std::fill_n(buffer.begin(), line_indent, ' ');
    buffer_pos = line_indent;
    return bufferPtr();
}

}  // namespace kx
