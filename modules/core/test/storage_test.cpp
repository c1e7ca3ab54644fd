/*
 * Checks that what is written to a file storage can be read back, and that wrong input or wrong
 * use gives exact errors. Most round trips go through Copy, which writes with a small test emitter
 * and reads the text again with the matching parser; the Json tests use openJson instead. Other
 * tests look at the text around the values in files, at nodes added by hand, and at the helpers
 * for numbers and format strings. A storage needs its emitter or parser before it is opened, and
 * several tests depend on that order.
 */
#include <cmath>
#include <fstream>

#include "../../../examples/json_storage.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "storages.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Reads the bytes as they are, without any translation of line ends. A file that can't be opened
// gives an empty text.
std::string contents(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

constexpr const char* noEmitter =
    "The storage has no emitter for its text format: values can't be written. Set p->text_emitter before opening it";

}  // namespace

TEST(Storage, ValuesComeBack) {
    const Copy copy([](FileStorage& fs) {
        // A brace at the start of a text would open a structure, so the backslash marks it as
        // plain text and isn't stored: it reads back as "{".
        fs << "count" << 7 << "ratio" << 0.1 << "half" << 0.5f << "name"
           << "a text"
           << "brace"
           << "\\{";
        // The list holds four elements: 1, 2.5, "three" and a map with one key. The empty "none"
        // must still exist as a collection of size 0.
        fs << "list"
           << "[" << 1 << 2.5 << "three"
           << "{"
           << "inner" << -4 << "}"
           << "]"
           << "none"
           << "[:"
           << "]";
        fs << "names" << std::vector<std::string>{"x", "y"};
    });
    const FileStorage& in = copy.in;
    EXPECT_EQ(int(in["count"]), 7);
    EXPECT_EQ(double(in["ratio"]), 0.1);
    EXPECT_EQ(float(in["half"]), 0.5f);
    EXPECT_EQ(in["name"].string(), "a text");
    EXPECT_EQ(in["brace"].string(), "{");
    const FileNode list = in["list"];
    ASSERT_EQ(list.size(), 4);
    EXPECT_EQ(int(list[1]), 2);  // halves to the even one
    EXPECT_EQ(list[2].string(), "three");
    EXPECT_EQ(int(list[3]["inner"]), -4);
    EXPECT_EQ(list[3].keys(), std::vector<std::string>{"inner"});
    EXPECT_EQ(in["none"].size(), 0);
    EXPECT_EQ(in["names"][1].string(), "y");
    EXPECT_TRUE(in["unknown"].empty());
    int value = 0;
    // A missing node isn't an error here: the value becomes the given default, 5.
    read(in["unknown"], value, 5);
    EXPECT_EQ(value, 5);
    // A text has no number to give, so the conversion answers with INT_MAX instead of throwing.
    EXPECT_EQ(int(in["name"]), INT_MAX);
    // Looking up a key needs a map, and an index must be below the size, so 4 is the first one
    // refused in a list of four.
    EXPECT_ERROR(-215, "isMap()", list["x"]);
    EXPECT_ERROR(-215, "0 <= i && i < sz", list[4]);
}

// The format "i2f" must match the layout of Sample: one int and two floats, 12 bytes without
// padding. The two samples become six numbers in one sequence, and the same format puts them
// together again.
TEST(Storage, RawStructuresComeBack) {
    struct Sample {
        int id;
        float place[2];
        bool operator==(const Sample& s) const {
            return id == s.id && place[0] == s.place[0] && place[1] == s.place[1];
        }
    };
    const std::vector<Sample> samples = {{1, {0.5f, -2}}, {2, {3, 1e9f}}};
    const Copy copy([&](FileStorage& fs) {
        fs << "samples"
           << "[";
        fs.writeRaw("i2f", samples.data(), sizeof(Sample) * samples.size());
        fs << "]";
    });
    // The vector needs its full size beforehand, since readRaw gets only a pointer and a byte
    // count.
    std::vector<Sample> read(2);
    copy.in["samples"].readRaw("i2f", read.data(), sizeof(Sample) * read.size());
    EXPECT_EQ(read, samples);
}

TEST(Storage, ArraysAndRecordsComeBack) {
    const int sizes[] = {2, 6, 3};
    // Only the three cells set below are stored out of 2 * 6 * 3 = 36, and that count must survive
    // the round trip.
    SparseMat sparse(3, sizes, KX_32F);
    sparse.ref<float>(0, 1, 2) = 1.5f;
    sparse.ref<float>(0, 5, 0) = -2;
    sparse.ref<float>(1, 3, 1) = 4;
    // The second point is left at its defaults, so its classId must come back as -1.
    const std::vector<KeyPoint> points = {{1.5f, 2.5f, 3, 90, 0.25f, 1, 7}, {}};
    const std::vector<DMatch> matches = {{1, 2, 3, 0.5f}};
    for (int type : {KX_8UC1, KX_16SC3, KX_32SC1, KX_32FC2, KX_64FC4}) {
        Mat m(5, 7, type), cube({3, 2, 4}, type);
        randu(m, -200, 200);
        randu(cube, -200, 200);
        // A view of 3 rows and 4 columns inside 5 by 7: its rows aren't adjacent in memory, so
        // writing it as one run of bytes would include cells outside it.
        const Mat view = m(Rect(1, 1, 4, 3));
        const Copy copy(
            [&](FileStorage& fs) { fs << "m" << m << "view" << view << "cube" << cube << "none" << Mat(); });
        EXPECT_TRUE(same(copy.in["m"].mat(), m)) << copy.text;
        EXPECT_TRUE(same(copy.in["cube"].mat(), cube));
        // The target is a part of a larger matrix and already has the right size and type. The
        // numbers must land in frame itself; if read gave inside new memory, frame would keep its
        // 3s and the comparison would fail.
        Mat frame(6, 6, type, Scalar::all(3)), inside = frame(Rect(1, 1, 4, 3));
        read(copy.in["view"], inside);
        EXPECT_TRUE(same(frame(Rect(1, 1, 4, 3)), view));
        EXPECT_TRUE(copy.in["none"].mat().empty());
        Mat block({5, 4, 6}, type, Scalar::all(3));
        // The ranges have lengths 3, 2 and 4, just the sizes of cube, so the in-place read is
        // checked for three dimensions too.
        const Range ranges[] = {{1, 4}, {1, 3}, {1, 5}};
        Mat part = block(ranges);
        read(copy.in["cube"], part);
        EXPECT_TRUE(same(block(ranges).clone(), cube));
    }
    const Copy copy([&](FileStorage& fs) { fs << "s" << sparse << "p" << points << "d" << matches; });
    // This starts without sizes or type, so both have to come from the node.
    SparseMat s;
    read(copy.in["s"], s);
    EXPECT_EQ(s.storedCount(), 3);
    EXPECT_EQ((s.value<float>(0, 5, 0)), -2);
    EXPECT_EQ((s.value<float>(1, 3, 1)), 4);
    std::vector<KeyPoint> p;
    std::vector<DMatch> d;
    read(copy.in["p"], p);
    read(copy.in["d"], d);
    ASSERT_EQ(p.size(), 2);
    EXPECT_EQ(p[0].response, 0.25f);
    EXPECT_EQ(p[1].classId, -1);
    EXPECT_EQ(d[0].distance, 0.5f);
}

// Whatever a file says about an array, the answer is an error.
TEST(Storage, WrongArrays) {
    // Writes the fields of a matrix by hand, so that rows, columns, type and number of elements
    // can contradict each other. The Copy is a temporary that ends with the return statement, so
    // the matrix must be taken from it in the same expression.
    const auto array = [](int rows, int cols, const char* dt, int count) {
        return Copy([=](FileStorage& fs) {
                   fs << "m"
                      << "{"
                      << "rows" << rows << "cols" << cols << "dt" << dt << "data"
                      << "[";
                   for (int i = 0; i < count; i++) fs << i;
                   fs << "]"
                      << "}";
               })
            .in["m"]
            .mat();
    };
    // The consistent case, 2 * 3 = 6, shows that the errors below come from the contradictions and
    // not from the way the node is written.
    EXPECT_EQ(array(2, 3, "u", 6).total(), 6);
    const char* const mismatch = "nelems == m.total()*m.channels()";
    EXPECT_ERROR(-215, mismatch, array(3, 4, "u", 11));
    // The total is 2^60. Cut to 32 bits it would be 0 and agree with the empty data, so the
    // product must be computed in a wider type.
    EXPECT_ERROR(-215, mismatch, array(1 << 30, 1 << 30, "u", 0));
    // A matrix has one element type, while "uf" names two different ones.
    EXPECT_ERROR(-2, "Too complex format for the matrix", array(2, 3, "uf", 6));
    // The count in front of the letter is too large for an int.
    EXPECT_ERROR(-5, "Invalid data type specification", array(2, 3, "99999999999u", 6));
}

// Opens and closes storages without writing values, so that only the text around them is left.
// This needs no emitter.
TEST(Storage, FilesAndTheirFrames) {
    const std::string folder = testing::TempDir() + "storage_";
    const struct {
        // The text is expected after the first closing, and resumed after the file was opened once
        // more with APPEND.
        const char *name, *text, *resumed;
    } cases[] = {{"a.xml", "<?xml version=\"1.0\"?>\n<kestrix_storage>\n</kestrix_storage>\n",
                  "<?xml version=\"1.0\"?>\n<kestrix_storage>\n <!-- resumed --> \n\n</kestrix_storage>\n"},
                 {"a.json", "{\n}\n", "{\n }\n"},
                 {"a.other", "%YAML:1.0\n---\n", "%YAML:1.0\n---\n...\n---\n"}};
    for (const auto& c : cases) {
        const std::string path = folder + c.name;
        FileStorage(path, FileStorage::WRITE).release();
        EXPECT_EQ(contents(path), c.text);
        // Appending has to take up the closed file again: in XML and JSON the closing part must
        // end up behind the new content, while YAML gets a second document. The unknown ending
        // ".other" is treated as YAML.
        FileStorage(path, FileStorage::APPEND).release();
        EXPECT_EQ(contents(path), c.resumed);
        const FileStorage in(path, FileStorage::READ);
        EXPECT_TRUE(in.isOpened() && in.root().empty() && in["x"].empty());
        // Refused before anything is lost.
        EXPECT_ERROR(-215, "fmt == FileStorage::FORMAT_JSON", FileStorage(path, FileStorage::WRITE | 32));
        EXPECT_EQ(contents(path), c.resumed);
        std::remove(path.c_str());
    }
    // A missing file makes open return false rather than throw.
    EXPECT_FALSE(FileStorage().open(folder + "missing.yml", FileStorage::READ));
    const int memory = FileStorage::READ | FileStorage::MEMORY;
    // The three bytes in front are a UTF-8 byte order mark, which must be skipped before the
    // format is recognized.
    EXPECT_EQ(FileStorage("\xEF\xBB\xBF%YAML:1.0", memory).getFormat(), FileStorage::FORMAT_YAML);
    EXPECT_ERROR(-49, "Input file is empty", FileStorage("", memory));
    // The format is recognized from the very beginning of the text, so a space before the brace is
    // enough to be refused.
    EXPECT_ERROR(-49, "Unsupported file storage format", FileStorage(" {", memory));
    EXPECT_ERROR(-27, "NULL or empty filename", FileStorage("", FileStorage::READ));
    EXPECT_ERROR(-213, "There is no compressed file storage support in this configuration",
                 FileStorage("a.xml.gz", FileStorage::WRITE));
    // The folder and the ending go, and a dot that remains becomes an underscore:
    // "dir/my.data.xml" gives "my_data". For "a.yml.gz" both endings go. A name can't start with a
    // digit, and a lone underscore isn't enough for one.
    for (const auto& [path, name] :
         {std::pair("dir/my.data.xml", "my_data"), {"a.yml.gz", "a"}, {"9lives", "_9lives"}, {"_", "unnamed"}})
        EXPECT_EQ(FileStorage::getDefaultObjectName(path), name);
}

// A node turns into a number, which `>>` would shift.
template <class T>
constexpr bool takesFromNode = requires(const FileNode node, T value) {
    // The cast keeps the kind of value that T names: int& is tried as an lvalue, and plain Setting
    // as a temporary.
    node >> static_cast<T>(value);
};
// These would compile as a shift of the node's number, leaving the target unchanged without a
// warning, so they must be rejected.
static_assert(!takesFromNode<int&> && !takesFromNode<size_t&> && !takesFromNode<std::vector<bool>::reference>);

// This also converts to int, so a rule that refuses whatever looks like a number would wrongly
// refuse it too.
struct Setting {
    operator int() const;
};
void operator>>(const FileNode&, const Setting&);  // a caller's own
static_assert(takesFromNode<Setting&> && takesFromNode<Setting>);
// A derived node needs a conversion to reach the caller's operator. The void result shows that
// this operator is still the one chosen.
struct Section : FileNode {};
static_assert(std::is_void_v<decltype(Section() >> Setting())>);

// All the errors come from one storage, so each step also starts from the state that the failed
// ones before it left behind.
TEST(Storage, WrongUse) {
    FileStorage fs("", FileStorage::WRITE | FileStorage::MEMORY);
    // The top level is a map, so a name has to come before a value.
    EXPECT_ERROR(-2, "No element name has been given", fs << 3);
    EXPECT_ERROR(-2, "Incorrect element name 1a; should start with a letter or '_'", fs << "1a");
    // The top level is closed with '}', so a ']' doesn't fit there.
    EXPECT_ERROR(-2, "The closing ']' does not match the opening '}'", fs << "]");
    EXPECT_ERROR(-213, noEmitter, fs << "a" << 3);
    // The flags 0 name neither a sequence nor a map.
    EXPECT_ERROR(-5, "Some collection type: FileNode::SEQ or FileNode::MAP must be specified",
                 fs.startWriteStruct("a", 0));
    // The same bracket fails twice with different messages: the first attempt changes the state
    // although it throws.
    EXPECT_ERROR(-215, "!fs_impl->write_stack.empty()", fs << "}");
    EXPECT_ERROR(-2, "Extra closing '}'", fs << "}");
    fs.release();
    fs << "nothing" << 3;  // a closed storage ignores it
}

// Values can't be written without an emitter: no file is lost by trying.
TEST(Storage, ObjectsThatCannotBeSaved) {
    // The folder "missing" doesn't exist, so that path fails on opening, before the lack of an
    // emitter matters.
    const std::string path = testing::TempDir() + "object.yml", missing = testing::TempDir() + "missing/object.yml";
    const std::function<void(const std::string&)> saves[] = {
        [](const std::string& name) { Algorithm().save(name); },
        [](const std::string& name) { LDA().save(name); },
    };
    for (const auto& save : saves) {
        EXPECT_ERROR(-2, "File can't be opened for writing!", save(missing));
        // Run first without a file, where none may be left behind, and then over an existing one,
        // whose content must stay.
        EXPECT_ERROR(-213, noEmitter, save(path));
        EXPECT_FALSE(std::ifstream(path));
        // The temporary stream is closed at the end of this statement, so the text is in the file
        // before save runs.
        std::ofstream(path) << "precious";
        EXPECT_ERROR(-213, noEmitter, save(path));
        EXPECT_EQ(contents(path), "precious");
        std::remove(path.c_str());
    }
}

// Nodes are added through whichever handle is left, and only where they can be found again.
TEST(Storage, AddingNodes) {
    std::vector<FileStorage> handles(1);
    // The parser keeps a plain pointer to the storage's inner object, which survives when the
    // handles are copied.
    handles[0].p->text_parser = std::make_shared<Parser>(handles[0].p.get());
    handles.resize(9);  // copies the first one and ends it
    FileStorage& fs = handles[0];
    // The parser skips the first two lines and takes the third as an int with the name "number"
    // and the value 5.
    fs.open("{}\n\ninumber 5", FileStorage::READ | FileStorage::MEMORY);
    EXPECT_EQ(int(fs["number"]), 5);

    // Root 0 is the document the parser made. Here first becomes root 1 and inner its element, and
    // both stay open at the end of the node data.
    FileNode root(&fs, 0), first = fs.p->addNode(root, "", FileNode::SEQ, nullptr, 0),
                           inner = fs.p->addNode(first, "", FileNode::SEQ, nullptr, 0);
    const int value = 7;
    const auto add = [&](FileNode& node) { return int(fs.p->addNode(node, "", FileNode::INT, &value, 0)); };
    EXPECT_EQ(add(inner), 7);
    fs.p->finalizeCollection(inner);
    fs.p->finalizeCollection(first);
    add(inner);  // both are still the last ones
    // This puts a number behind inner. Adding to inner once more would need room in the middle of
    // the data, so it is refused.
    add(first);
    EXPECT_ERROR(-215, "blockIdx == fs_data_ptrs.size()-1", add(inner));
    // A new root follows first, so from here on first can't grow either.
    FileNode second = fs.p->addNode(root, "", FileNode::SEQ, nullptr, 0);
    add(second);
    fs.p->finalizeCollection(second);
    fs.p->finalizeCollection(first);  // changes nothing
    EXPECT_ERROR(-215, "blockIdx == fs_data_ptrs.size()-1", add(first));
    fs.p->finishNodes();
    // Here inner holds the number added before it was finalized and the one added after. Its
    // parent has the second number next to it.
    EXPECT_EQ(fs.root(1)[0].size(), 2);
    EXPECT_EQ(int(fs.root(1)[1]), 7);
    EXPECT_EQ(int(fs.root(2)[0]), 7);

    FileNode none;
    // A node must belong to the storage it is added through: an empty node has none, and second
    // belongs to another handle's storage.
    EXPECT_ERROR(-215, "node.fs && node.fs->p.get() == this", add(none));
    EXPECT_ERROR(-215, "node.fs && node.fs->p.get() == this",
                 handles[1].p->addNode(second, "", FileNode::INT, &value, 0));

    const FileNode number = fs["number"];
    // The vector moves its elements again, so the reference fs must not be used after this line.
    // The node has to stay readable although the handle it came from has moved.
    handles.resize(99);
    EXPECT_EQ(int(number), 5);
}

TEST(Storage, TextOfNumbers) {
    char text[32];
    // Whole numbers such as 3 get ".0" so that they stay reals, and negative zero loses its sign.
    // Others get 17 significant digits, enough to restore a double exactly.
    const std::pair<double, const char*> doubles[] = {
        {3, "3.0"},         {-0.0, "0.0"}, {0.1, "1.0000000000000001e-01"}, {1e10, "1.0000000000000000e+10"},
        {INFINITY, ".Inf"}, {NAN, ".Nan"}};
    for (auto [value, expected] : doubles) EXPECT_STREQ(fs::doubleToString(text, value, true), expected);
    // A float needs 9 significant digits to come back exactly. The half precision form makes do
    // with 5.
    EXPECT_STREQ(fs::floatToString(text, 0.1f, false, false), "1.00000001e-01");
    EXPECT_STREQ(fs::floatToString(text, 0.1f, true, false), "1.0000e-01");
    FileStorage in("{", FileStorage::READ | FileStorage::MEMORY);
    // The number is passed by value because strtod takes a writable pointer. The end is returned
    // as an offset, since a pointer into this copy would be dangling after the call.
    const auto parsed = [&](std::string number) {
        char* end = nullptr;
        const double value = in.p->strtod(number.data(), &end);
        return std::pair(value, int(end - number.data()));
    };
    // Parsing stops at the comma, after 4 characters.
    EXPECT_EQ(parsed("3.25,"), std::pair(3.25, 4));
    EXPECT_EQ(parsed("-.inf"), std::pair(-HUGE_VAL, 5));
    EXPECT_TRUE(std::isnan(parsed(".NaN").first));
    // This is 1e-401, far below the smallest double, and must become 0 rather than an error.
    EXPECT_EQ(parsed("0." + std::string(400, '0') + "1").first, 0);
    EXPECT_ERROR(-212, "(0): Bad format of floating-point constant", parsed("1.5x"));
    // The array has no terminating zero, so parsing must stop at the comma by itself.
    const std::unique_ptr<char[]> line(new char[4]{'2', '.', '5', ','});  // what follows isn't read: it may be long
    char* end = nullptr;
    EXPECT_EQ(in.p->strtod(line.get(), &end), 2.5);

    in.p->text_parser = std::make_shared<Parser>(in.p.get());
    FileNode root(&in, 0), list = in.p->addNode(root, "", FileNode::SEQ, nullptr, 0);
    std::string block = "M2kgICAgICAgICAgICAgICAgICAgICAgAQAAAAIAAAD/////BAA=|";  // "3i", 1, 2, -1 and half a number
    in.p->parseBase64(block.data(), 0, list);
    // The incomplete fourth number is dropped without an error.
    ASSERT_EQ(list.size(), 3);
    EXPECT_EQ(int(list[2]), -1);
    const FileNode none = in.p->addNode(list, "", FileNode::NONE, nullptr, 0);
    EXPECT_TRUE(none.begin() == none.end());
}

TEST(Storage, Formats) {
    char text[8];
    EXPECT_STREQ(fs::encodeFormat(KX_8UC3, text), "3u");
    EXPECT_STREQ(fs::encodeFormat(KX_64F, text), "d");
    // Neighbouring groups of the same type are joined, so two pairs of floats count as four
    // channels.
    EXPECT_EQ(fs::decodeSimpleFormat("2f2f"), KX_32FC4);
    // Sizes include padding as in a C struct: "di" has 8 + 4 = 12 bytes and is rounded up to 16,
    // and in "hd" the double starts at offset 8, which gives 16 too.
    const std::tuple<const char*, int, int> sizes[] = {
        {"ic", 8, 8}, {"di", 16, 16}, {"3u", 3, 3}, {"hd", 16, 16}, {"", 0, 0}};
    for (auto [dt, element, structure] : sizes) {
        EXPECT_EQ(fs::calcElemSize(dt), element) << dt;
        EXPECT_EQ(fs::calcStructSize(dt), structure) << dt;
    }
    EXPECT_ERROR(-2, "Too complex format for the matrix", fs::decodeSimpleFormat("512u"));
    // The count alone fits an int, and 8 + 2147483639 is exactly INT_MAX. Only rounding that up to
    // a multiple of 8 overflows, so this step has to be checked as well.
    EXPECT_ERROR(-5, "Invalid data type specification", fs::calcStructSize("d2147483639u"));
    EXPECT_ERROR(-5, "Invalid data type specification", fs::calcStructSize("0u"));
    EXPECT_ERROR(-5, "Invalid data type specification", fs::calcStructSize("3x"));
}

TEST(Json, ValuesComeBack) {
    // The name collects what JSON must escape (quotes, a backslash, a line break, a control
    // character) and adds a two-byte UTF-8 letter.
    const std::string path = testing::TempDir() + "values.json", name = "{ \"a\\b\"\n\x01 \xC3\xA9";
    Mat numbers(20, 30, KX_64F), small(3, 3, KX_32FC2);
    randu(numbers, -1e9, 1e9);
    randu(small, -1, 1);
    // JSON has no notation for infinities, and 5e-324 is the smallest positive double, so these
    // are the values most easily lost.
    numbers.at<double>(0, 1) = INFINITY;
    numbers.at<double>(0, 2) = -INFINITY;
    numbers.at<double>(0, 3) = 5e-324;
    small.at<Vec2f>(0, 0)[0] = 7.038531e-26f;  // as a double these digits lie between two floats
    FileStorage out = openJson(path, FileStorage::WRITE);
    out << "numbers" << numbers << "empty"
        << "["
        << "]"
        << "list"
        << "[:" << INT_MIN << 2147483648.0 << NAN << "]";
    out.release();
    // The closed file is continued, and the new values must join the same top-level object, so
    // that one reading finds all of them.
    out = openJson(path, FileStorage::APPEND);
    // The operator << would take the leading brace of this text for the start of a map, so write
    // is called directly.
    out.write("name", name);
    out << "small" << small;
    out.release();

    const FileStorage in = openJson(path, FileStorage::READ);
    EXPECT_TRUE(same(in["numbers"].mat(), numbers));
    EXPECT_TRUE(same(in["small"].mat(), small));
    EXPECT_EQ(in["name"].string(), name);
    EXPECT_EQ(in["empty"].size(), 0);
    EXPECT_EQ(int(in["list"][0]), INT_MIN);
    // One more than INT_MAX: it has to come back as a real and not wrap around.
    EXPECT_EQ(double(in["list"][1]), 2147483648.0);
    EXPECT_TRUE(std::isnan(double(in["list"][2])));
    std::remove(path.c_str());
}

// Numbers get the fewest digits that still restore them: 1.3 stays "1.3", and 2.0 keeps its ".0"
// so that it isn't read as an int.
TEST(Json, NumbersAreShort) {
    FileStorage out = openJson("", FileStorage::WRITE | FileStorage::MEMORY);
    out << "a"
        << "[:" << 1.3 << -0.1 << 2.0 << 1e300 << 1 / 3. << "]"
        << "b"
        << "[:";
    // Floats are shortened as floats. Converted to double first, 0.1f would show digits such as
    // 0.10000000149.
    const float floats[] = {0.1f, 16777216, 3e9f};
    out.writeRaw("f", floats, sizeof floats);
    out << "]";
    EXPECT_EQ(out.releaseAndGetString(),
              "{\n    \"a\": [1.3, -0.1, 2.0, 1e+300, 0.3333333333333333],\n"
              "    \"b\": [0.1, 16777216.0, 3e+09]\n}\n");
}

TEST(Json, TextsOfOthers) {
    const auto parsed = [](const std::string& text) { return openJson(text, FileStorage::READ | FileStorage::MEMORY); };
    const FileStorage in = parsed(R"({"a":[true,null,-0.5E+1],"none":null,
        "text":"\u00e9\u20ac\ud83d\ude00\/\t\ud83d"})");
    // JSON's true becomes the number 1, while null stays in the list as an element without a
    // value.
    EXPECT_EQ(int(in["a"][0]), 1);
    EXPECT_TRUE(in["a"][1].isNone());
    EXPECT_EQ(double(in["a"][2]), -5);
    EXPECT_TRUE(in["none"].empty());
    EXPECT_EQ(in["text"].string(), "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80/\t\xEF\xBF\xBD");
    // With one nested call per bracket, 100000 levels could exhaust the stack, so this depth must
    // be handled without such recursion.
    const int depth = 100000;
    EXPECT_EQ(parsed("{\"a\":" + std::string(depth, '[') + std::string(depth, ']') + "}")["a"].size(), 1);

    // Messages give the line and the column, both counted from 1. A malformed number such as 01 is
    // reported where it starts: in {"a": 01} that is column 7.
    const std::pair<const char*, const char*> damaged[] = {
        {"{\n\"a\": 1,\n", "(2): Expected a text in quotes in column 9"},
        {"{\n\"a\": [1, 2\n}", "(3): Expected ',' in column 1"},
        {"{\"a\": 1}\n\n}", "(3): Expected the end of the file in column 1"},
        {"{\"a\":\n\"b\n\"}", "(2): Expected a closing quote in column 3"},
        {"{\"a\": \"\\u12", "(1): Expected a character in column 8"},
        {"{\"a\": 01}", "(1): Expected a value in column 7"},
        {"{\"a\": 1.}", "(1): Expected a value in column 7"},
        {"{\"a\": 1e}", "(1): Bad format of floating-point constant"},
        {"{\"a\" 1}", "(1): Expected ':' in column 6"},
    };
    for (const auto& d : damaged) EXPECT_ERROR(-212, d.second, parsed(d.first)) << d.first;
}
