// The OpenCL interface: what it answers without a back end, and what works in full.
#include <functional>
#include <thread>

#include "setting.hpp"
#include "test.hpp"

namespace kx {
namespace {

using test::Setting;

// What a call raises, as "function: (code) text".
std::string failure(const std::function<void()>& f) {
    // The handler returns 0 and writes nothing, so the expected errors below leave no text in the
    // test's output. The earlier handler is put back after the call, since the redirection would
    // otherwise reach whatever runs next.
    const ErrorHandler previous =
        redirectError([](int, const char*, const char*, const char*, int, void*) { return 0; });
    // This stays the result when the call raises no Exception, so a missing error shows up as a
    // plain mismatch of strings.
    std::string result = "nothing";
    try {
        f();
    } catch (const Exception& e) {
        // An error -215 with text "p" in source() becomes "source: (-215) p", which is the form
        // the tables below are written in.
        result = format("%s: (%d) %s", e.function.c_str(), e.code, e.description.c_str());
    }
    redirectError(previous);
    return result;
}

// Queries have to give empty answers instead of raising errors. Handles that a caller brings along
// are still kept and copied.
TEST(OpenCL, AnswersThatNothingIsThere) {
    std::thread([] {
        EXPECT_FALSE(ocl::useOpenCL());
        // Asking for OpenCL is allowed but has no effect here: the answer is false before and
        // after.
        ocl::setUseOpenCL(true);
        EXPECT_FALSE(ocl::useOpenCL());
    }).join();
    EXPECT_EQ(ocl::Device::getDefault().ptr(), nullptr);
    EXPECT_EQ(ocl::Context::getDefault().device(0).ptr(), nullptr);
    EXPECT_FALSE(ocl::Context().create());

    // The integer lends its address as a handle, and its value plays no part. Setting the original
    // to null must leave the copy with the old address, so set() may not write through to other
    // holders.
    int handle;
    ocl::Device device(&handle);
    const ocl::Device copy = device;
    device.set(nullptr);
    EXPECT_EQ(copy.ptr(), &handle);
    EXPECT_EQ(copy.name(), "");
    EXPECT_EQ(copy.preferredVectorWidthFloat(), 0);

    // The profiling queue belongs to what the copies of a queue share: both copies give the same
    // object, and a profiling queue gives itself. It differs from the queue that it was asked
    // from.
    const ocl::Queue queue(ocl::Context::getDefault(), device), same = queue;
    const ocl::Queue& timed = queue.getProfilingQueue();
    EXPECT_NE(&timed, &queue);
    EXPECT_EQ(&timed, &same.getProfilingQueue());
    EXPECT_EQ(&timed, &timed.getProfilingQueue());

    // Two entries go in and two come out: without platforms the list is left as it was, not
    // cleared.
    std::vector<ocl::PlatformInfo> platforms(2);
    ocl::getPlatfomsInfo(platforms);
    EXPECT_EQ(platforms.size(), 2u);

    const Setting forced("KESTRIX_OPENCL_FORCE", "1");
    EXPECT_TRUE(ocl::internal::isOpenCLForced());
    // The first answer is kept, so the later "0" changes nothing. This also means that the first
    // question in the process has to come while the setting is "1".
    const Setting later("KESTRIX_OPENCL_FORCE", "0");
    EXPECT_TRUE(ocl::internal::isOpenCLForced());
}

// One table holds the refusals. The function in front of the text is the one that raised the
// error, which need not be the one called: making a Kernel from a Program fails in ptr.
TEST(OpenCL, NamesWhatIsMissing) {
    using namespace ocl;
    const std::string unsupported = "(-220) Kestrix build without OpenCL support";
    const UMat array(2, 2, KX_8U);
    const uchar image[4] = {};
    std::string text;
    // It starts with three bytes so that the check at the end can tell that getBinary emptied it
    // before raising its error.
    std::vector<char> binary(3);
    Context context;
    Device device;
    // Some rows need prepared input to reach their check. KIND(4) is a kind that updateHash does
    // not handle, and column 0 of a 2x2 matrix has a gap after each element, so it is not
    // continuous.
    const struct {
        std::string error;
        std::function<void()> call;
    } cases[] = {
        {"create: " + unsupported, [&] { Program("source", "", text); }},
        {"ptr: " + unsupported, [&] { Program().ptr(); }},
        {"getBinary: " + unsupported, [&] { Program().getBinary(binary); }},
        {"getPrefix: " + unsupported, [&] { Program().getPrefix(); }},
        {"ptr: " + unsupported, [&] { Kernel("name", Program()); }},
        {"ptr: " + unsupported, [&] { Kernel("name", "source", ""); }},
        {"runProfiling: (-215) p && p->handle && !p->isInProgress",
         [&] { Kernel().runProfiling(1, nullptr, nullptr); }},
        {"read: (-213) Removed API", [&] { Program().read("", ""); }},
        {"hash: (-213) Removed method: ProgramSource::hash()", [&] { ProgramSource().hash(); }},
        {"source: (-215) p", [&] { ProgramSource().source(); }},
        {"source: (-215) p->kind_ == Impl::PROGRAM_SOURCE_CODE",
         [&] { ProgramSource::fromBinary("", "", image, 4).source(); }},
        {"fromBinary: (-215) binary", [&] { ProgramSource::fromBinary("", "", nullptr, 4); }},
        {"fromSPIR: (-215) size > 0", [&] { ProgramSource::fromSPIR("", "", image, 0); }},
        {"updateHash: (-215) !codeStr_.empty()", [&] { ProgramSource(""); }},
        {"updateHash: (-3) Internal error",
         [&] { ProgramSource::Impl(ProgramSource::Impl::KIND(4), "", "", image, 4).updateHash(); }},
        {"init: (-220) OpenCL runtime not found!", [&] { Image2D{array}; }},
        {"isFormatSupported: (-220) OpenCL runtime not found!", [&] { Image2D::isFormatSupported(KX_8U, 4, false); }},
        {"KernelArg: (-215) _flags == LOCAL || _flags == CONSTANT || _m != NULL", [&] { KernelArg(2, nullptr); }},
        {"Constant: (-215) m.isContinuous()", [&] { KernelArg::Constant(Mat(2, 2, KX_8U).col(0)); }},
        {"setUseSVM: (-215) !enabled", [&] { context.setUseSVM(true); }},
        {"attachContext: (-220) no OpenCL platform available!", [&] { attachContext("", nullptr, nullptr, nullptr); }},
        {"initializeContextFromHandle: (-220) no OpenCL platform available!",
         [&] { initializeContextFromHandle(context, nullptr, nullptr, nullptr); }},
        {"getProfilingQueue: (-215) p", [&] { Queue().getProfilingQueue(); }},
        {"getDevice: (-215) p && d < (int)p->devices.size()", [&] { PlatformInfo().getDevice(device, 0); }},
    };
    // The calls run one after another on the shared objects above, so a row must not rely on what
    // another row leaves in them.
    for (const auto& c : cases) EXPECT_EQ(failure(c.call), c.error);
    EXPECT_TRUE(binary.empty());
}

// Counts destructor calls to show when a shared record is deleted, and that the termination flag
// stops this.
TEST(OpenCL, SharedRecordsGoWithTheLastCopy) {
    // It has to be static, because the member functions of a local struct cannot use the automatic
    // variables around it.
    static int freed = 0;
    struct Probe : ocl::Record<Probe> {
        ~Probe() { freed++; }
    };
    ocl::Handle<Probe> a(new Probe), b(new Probe);
    {
        const ocl::Handle<Probe> copy = a;
        // The first Probe loses the handle a but is still held by copy, so the count stays 0. It
        // becomes 1 when copy leaves the block, while a and b now share the second Probe.
        a = b;
        EXPECT_EQ(freed, 0);
    }
    EXPECT_EQ(freed, 1);
    // The plain pointer is kept because the handle will not delete this record, so the test has to
    // do it.
    Probe* const record = new Probe;
    // While the flag is set, the last handle goes without deleting its record. The flag must be
    // cleared before a and b go out of scope, or their Probe would stay behind too.
    __termination = true;
    { const ocl::Handle<Probe> last(record); }
    __termination = false;
    EXPECT_EQ(freed, 1);
    delete record;
}

// A digest is worked out from the code unless the caller gives one, which is then taken as it
// stands.
TEST(ProgramSource, Digests) {
    EXPECT_EQ(ocl::ProgramSource("abc").p->digest_, "2cd8094a1a277627");
    EXPECT_EQ(ocl::ProgramSource("123456789").p->digest_, "995dc9bbdf1939fa");
    EXPECT_EQ(ocl::ProgramSource("module", "name", "abc", "given").p->digest_, "given");
    EXPECT_EQ(ocl::ProgramSource("abc").source(), "abc");
    const uchar image[] = {'a', 'b', 'c'};
    // A binary gets its digest on demand: digestReady_ is false until updateHash runs. The three
    // bytes are those of "abc", so the digest must equal the one of that text above.
    const ocl::ProgramSource binary = ocl::ProgramSource::fromBinary("", "", image, sizeof image);
    EXPECT_FALSE(binary.p->digestReady_);
    binary.p->updateHash();
    EXPECT_EQ(binary.p->digest_, "2cd8094a1a277627");

    // The entries are static because the ProgramSource made from one stays tied to it: converting
    // entries[0] twice gives references to the same object.
    static const ocl::internal::ProgramEntry entries[] = {{"m", "n", "", nullptr}, {"m", "n", "abc", "given"}};
    ocl::ProgramSource &empty = entries[0], &again = entries[0], &given = entries[1];
    EXPECT_EQ(&empty, &again);
    EXPECT_EQ(empty.p->digest_, "00000000");
    EXPECT_EQ(given.p->digest_, "given");
    // A source made from an entry refers to the entry's text by address and has no string of its
    // own, so source() refuses it.
    EXPECT_ERROR(-215, "p->sourceAddr_ == NULL", given.source());
}

// A kernel without a program reports failure by its return values, -1 from set and false from run,
// where other calls raise errors.
TEST(Kernel, EmptyOneRefusesEverything) {
    ocl::Kernel kernel;
    const int value = 1;
    EXPECT_EQ(kernel.set(0, &value, sizeof value), -1);
    EXPECT_FALSE(kernel.run(1, nullptr, nullptr, true));
    EXPECT_EQ(ocl::KernelArg(ocl::KernelArg::LOCAL, nullptr, 1, 1, nullptr, 16).dataSize, 16u);
    const ocl::KernelArg constant = ocl::KernelArg::Constant(Mat(2, 3, KX_32F));
    // Two rows of three floats of 4 bytes make 2 * 3 * 4 = 24 bytes. For the local argument above,
    // the size is the given 16, as there is no data to measure.
    EXPECT_EQ(constant.dataSize, 24u);
    EXPECT_EQ(constant.widthScale, 0);
}

TEST(OpenCLAllocator, MovesDataBetweenHostBuffers) {
    ocl::OpenCLAllocator& allocator = *ocl::getOpenCLAllocator();
    EXPECT_EQ(&allocator, ocl::getOpenCLAllocator());
    const int sizes[] = {2, 8};
    // Blocks are given as rows and bytes per row. All arrays here are 2 rows of 8 bytes with a
    // step of 8, and half is a single row.
    const size_t block[] = {2, 8}, half[] = {1, 8}, step[] = {8};
    uchar in[16], out[16] = {};
    for (int i = 0; i < 16; i++) in[i] = static_cast<uchar>(i);

    // Also while this allocator is the default one.
    for (MatAllocator* current : {Mat::getStdAllocator(), static_cast<MatAllocator*>(&allocator)}) {
        Mat::setDefaultAllocator(current);
        UMat a(2, sizes, KX_8U), b(2, sizes, KX_8U);
        // Even when the OpenCL allocator is the default one, the memory of a UMat ends up managed
        // by the standard allocator.
        EXPECT_EQ(a.u->managingAllocator, Mat::getStdAllocator());
        // Writing a part of an array needs a device buffer, and there is none. The whole block is
        // accepted further down, since it replaces everything that the array held.
        EXPECT_EQ(failure([&] { allocator.upload(a.u, in, 2, half, nullptr, step, step); }),
                  "upload: (-215) u->handle != 0");
        // With the host copy marked as obsolete, the data would have to come from the device, so
        // download needs a handle. The full upload below makes the host copy current and turns the
        // flag round.
        a.u->stateFlags = UMatData::HOST_COPY_OBSOLETE;
        EXPECT_EQ(failure([&] { allocator.download(a.u, out, 2, block, nullptr, step, step); }),
                  "download: (-215) u->handle != 0");
        allocator.upload(a.u, in, 2, block, nullptr, step, step);
        EXPECT_EQ(a.u->stateFlags, UMatData::DEVICE_COPY_OBSOLETE);
        allocator.copy(a.u, b.u, 2, block, nullptr, step, nullptr, step, true);
        const size_t secondRow[] = {1, 0};
        // After the whole copy, row 1 of a, with the values 8 to 15, goes over row 0 of b. Both
        // rows of b then hold 8 to 15, hence out[0] is 8 and out[15] is 15.
        allocator.copy(a.u, b.u, 2, half, secondRow, step, nullptr, step, true);
        allocator.download(b.u, out, 2, block, nullptr, step, step);
        EXPECT_EQ(out[0], 8);
        EXPECT_EQ(out[15], 15);
        EXPECT_TRUE(ocl::internal::isCLBuffer(b = UMat(2, sizes, KX_8U)));
        Mat::setDefaultAllocator(nullptr);
    }

    // This record has neither a handle nor host memory, so each of the four calls stops at its own
    // precondition.
    UMatData record(&allocator);
    EXPECT_EQ(failure([&] { allocator.map(&record, READ_ACCESS); }), "map: (-215) u && u->handle");
    EXPECT_EQ(failure([&] { allocator.unmap(&record); }), "unmap: (-215) u->handle != 0");
    EXPECT_EQ(failure([&] { allocator.deallocate(&record); }), "deallocate: (-215) u->handle != 0");
    EXPECT_EQ(failure([&] { allocator.allocate(&record, READ_ACCESS, USAGE_DEFAULT); }),
              "allocate: (-215) u->origdata != 0");

    UMat header(5, 5, KX_32F);
    // The header is reshaped before the buffer is looked at. The failing call turns 5x5 floats
    // into 3 rows of 4 columns, which is Size(4, 3), and leaves it without data.
    EXPECT_EQ(failure([&] { ocl::convertFromBuffer(nullptr, 0, 3, 4, KX_8UC3, header); }),
              "convertFromBuffer: (-215) CL_MEM_OBJECT_BUFFER == mem_type");
    EXPECT_EQ(header.size(), Size(4, 3));
    EXPECT_EQ(header.type(), KX_8UC3);
    EXPECT_EQ(header.u, nullptr);
    EXPECT_TRUE(ocl::internal::isCLBuffer(header));
}

TEST(OpenCLAllocator, PoolsOnlyKeepTheirLimits) {
    // The setting is made before the allocator, so that the allocator finds it. 64 * 1024 * 1024
    // gives the 67108864 expected below, and the pool for HOST_ALLOC keeps its limit of 0.
    const Setting limit("KESTRIX_OPENCL_BUFFERPOOL_LIMIT", "64MB");
    const ocl::OpenCLAllocator allocator;
    BufferPoolController* const pool = allocator.getBufferPoolController();
    EXPECT_EQ(pool, allocator.getBufferPoolController("OCL"));
    EXPECT_EQ(pool->getMaxReservedSize(), 67108864u);
    EXPECT_EQ(pool->getReservedSize(), 0u);
    EXPECT_EQ(allocator.getBufferPoolController("HOST_ALLOC")->getMaxReservedSize(), 0u);
    EXPECT_EQ(failure([&] { allocator.getBufferPoolController("SVM"); }),
              "getBufferPoolController: (-5) > getBufferPoolController(): unknown BufferPool ID\n> ");
    // Without a device no buffer can be made, so a request for even one byte ends at the check of
    // the new entry.
    EXPECT_EQ(failure([&] { static_cast<ocl::OpenCLBufferPoolImpl*>(pool)->allocate(1); }),
              "_allocateBufferEntry: (-215) entry.clBuffer_ != NULL");
}

TEST(OpenCLAllocator, DescribesBlocks) {
    // checkContinuous fills these. It returns whether the block is one run of bytes in both
    // arrays; if not, newSz, the offsets and the steps describe it with the innermost dimension
    // first.
    size_t total, newSz[3], srcStart, srcofs[3], srcstep[2], dstStart, dstofs[3], dststep[2];
    const auto check = [&](std::vector<size_t> sz, std::vector<size_t> ofs, std::vector<size_t> src,
                           std::vector<size_t> dst) {
        return ocl::OpenCLAllocator::checkContinuous(static_cast<int>(sz.size()), sz.data(), ofs.data(), src.data(),
                                                     nullptr, dst.data(), total, newSz, srcStart, srcofs, srcstep,
                                                     dstStart, dstofs, dststep);
    };
    // Both steps equal the row length of 8, so the 16 bytes are one run. Row 1, byte 3 begins at 1
    // * 8 + 3 = 11.
    EXPECT_TRUE(check({2, 8}, {1, 3}, {8}, {8}));
    EXPECT_EQ(total, 16u);
    EXPECT_EQ(srcStart, 11u);
    // A step of 16 leaves gaps between the rows of the target. Sizes {2, 8} become {8, 2, 1} and
    // offsets {1, 3} become {3, 1, 0}, filled up to three dimensions.
    EXPECT_FALSE(check({2, 8}, {1, 3}, {8}, {16}));
    EXPECT_EQ(std::vector<size_t>(newSz, newSz + 3), (std::vector<size_t>{8, 2, 1}));
    EXPECT_EQ(std::vector<size_t>(srcofs, srcofs + 3), (std::vector<size_t>{3, 1, 0}));
    EXPECT_EQ(dststep[0], 16u);
    EXPECT_FALSE(check({2, 3, 4}, {0, 1, 2}, {20, 4}, {12, 4}));
    EXPECT_EQ(std::vector<size_t>(newSz, newSz + 3), (std::vector<size_t>{4, 3, 2}));
    EXPECT_EQ(std::vector<size_t>(srcstep, srcstep + 2), (std::vector<size_t>{4, 20}));
    // One run of bytes may have four dimensions. With a target step of 9 instead of 8 the block
    // has gaps, and then three dimensions are the limit.
    EXPECT_TRUE(check({2, 2, 2, 2}, {0, 0, 0, 0}, {8, 4, 2}, {8, 4, 2}));
    EXPECT_ERROR(-215, "dims <= 3", check({2, 2, 2, 2}, {0, 0, 0, 0}, {8, 4, 2}, {9, 4, 2}));
}

// In the expected names, "int16" is a vector of sixteen ints, not a 16-bit number. For vecop,
// short elements are joined into ints where they fit: four uchars make one int, and sixteen
// ushorts make an int8.
TEST(KernelText, NamesOfTypes) {
    const struct {
        int type;
        std::string own, memop, vecop;
    } types[] = {
        {KX_8UC3, "uchar3", "uchar3", "uchar3"},    {KX_8UC4, "uchar4", "uchar4", "int"},
        {KX_16SC2, "short2", "short2", "int"},      {KX_16UC(16), "ushort16", "ushort16", "int8"},
        {KX_32FC(16), "float16", "int16", "int16"}, {KX_64FC2, "double2", "ulong2", "ulong2"},
        {KX_16FC(8), "half8", "short8", "short8"},
    };
    for (const auto& t : types) {
        EXPECT_EQ(ocl::typeToStr(t.type), t.own);
        EXPECT_EQ(ocl::memopTypeToStr(t.type), t.memop);
        EXPECT_EQ(ocl::vecopTypeToStr(t.type), t.vecop);
    }
    EXPECT_EQ(failure([] { ocl::vecopTypeToStr(KX_8UC(5)); }), "vecopTypeToStr: (-215) result");

    // The suffix _sat appears where an integer target cannot hold the range of the source, and
    // _rte where a fraction has to be rounded. KX_8U to KX_16U needs neither, while KX_8S to
    // KX_16U needs _sat for negative numbers.
    const struct {
        int from, to, cn;
        std::string name;
    } conversions[] = {
        {KX_8U, KX_8U, 1, "noconvert"},
        {KX_8U, KX_32F, 1, "convert_float"},
        {KX_8U, KX_16U, 1, "convert_ushort"},
        {KX_8S, KX_16U, 1, "convert_ushort_sat"},
        {KX_32S, KX_16S, 2, "convert_short2_sat"},
        {KX_32F, KX_16U, 16, "convert_ushort16_sat_rte"},
        {KX_32F, KX_32S, 1, "convert_int_rte"},
        {KX_16F, KX_8U, 1, "convert_uchar_sat_rte"},
        {KX_64F, KX_16F, 1, "convert_half"},
    };
    // The longest name, "convert_ushort16_sat_rte", has 24 characters and a terminating zero,
    // which fills the buffer exactly.
    char buffer[25];
    for (const auto& c : conversions) EXPECT_EQ(ocl::convertTypeStr(c.from, c.to, c.cn, buffer), c.name);
    // Five channels have no vector type. The error comes from typeToStr, which convertTypeStr uses
    // for the name of the target.
    EXPECT_EQ(failure([&] { ocl::convertTypeStr(KX_8U, KX_16U, 5, buffer); }), "typeToStr: (-215) result");

    std::string options = "-D A";
    // The description is appended to the options already there. Three channels of one byte give
    // TSIZE 3 and T1SIZE 1.
    ocl::buildOptionsAddMatrixDescription(options, "src", Mat(1, 1, KX_8UC3));
    EXPECT_EQ(options,
              "-D A -D src_T=uchar3 -D src_T1=uchar -D src_CN=3 -D src_TSIZE=3 -D src_T1SIZE=1 -D src_DEPTH=0");
}

TEST(KernelText, Coefficients) {
    EXPECT_EQ(ocl::kernelToStr(Mat_<uchar>{{1, 2}, {3, 200}}), " -D COEFF=DIG(1)DIG(2)DIG(3)DIG(200)");
    // Converting to KX_8S saturates, so 200 becomes 127.
    EXPECT_EQ(ocl::kernelToStr(Mat_<uchar>{{1, 200}}, KX_8S), " -D COEFF=DIG(1)DIG(127)");
    // Floats carry the suffix f, and the small one is written with an exponent so that its digits
    // survive. 1e-9 appears as the nearest float, 9.999999717e-10.
    EXPECT_EQ(ocl::kernelToStr(std::vector<float>{0.5f, 1e-9f}), " -D COEFF=DIG(0.5000000000f)DIG(9.999999717e-10f)");
    EXPECT_EQ(ocl::kernelToStr(0.5, -1, "K"), " -D K=DIG(0.5)");
    EXPECT_ERROR(-215, "func != 0", ocl::kernelToStr(0.5, KX_16F));
    EXPECT_ERROR(-215, "!kernel.empty()", ocl::kernelToStr(Mat()));
}

TEST(KernelText, VectorWidths) {
    // One width for each depth, from KX_8U to KX_16F. The -1 at the end stands for a depth without
    // vectors, for which the answer has to be 1.
    const int widths[] = {4, 4, 2, 2, 1, 1, 1, -1};
    using Strategy = ocl::OclVectorStrategy;
    uchar buffer[64] = {};
    const Mat bytes(2, 8, KX_8U, buffer), padded(2, 6, KX_8U, buffer, 10), narrow(2, 3, KX_8U, buffer),
        shorts(2, 8, KX_16S, buffer), halves(2, 8, KX_16F, buffer);
    EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, bytes), 4);
    // The padded array has 6 columns and a step of 10 bytes. Neither is a multiple of 4 but both
    // are of 2, so the width falls from 4 to 2.
    EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, bytes, noArray(), padded), 2);
    // The view starts at byte 1, which no vector width divides, so one element at a time is left.
    EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, bytes(Rect(1, 0, 4, 2))), 1);
    EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, narrow), 1);
    EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, halves), 1);
    EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, noArray()), 1);
    // Bytes allow 4 and shorts allow 2. SameType gives up on the mixture and answers 1, while
    // AnyType answers 2, which suits both.
    for (const auto& [strategy, width] : {std::pair(Strategy::SameType, 1), std::pair(Strategy::AnyType, 2)})
        EXPECT_EQ(ocl::checkOptimalVectorWidth(widths, bytes, shorts, noArray(), noArray(), noArray(), noArray(),
                                               noArray(), noArray(), noArray(), strategy),
                  width);
    EXPECT_ERROR(-215, "src2.isMat() || src2.isUMat()", ocl::checkOptimalVectorWidth(widths, bytes, 1.0));
    EXPECT_EQ(ocl::predictOptimalVectorWidth(bytes), 1);
    EXPECT_EQ(ocl::predictOptimalVectorWidthMax(bytes), 1);
}

TEST(OpenCL, NamesErrorCodes) {
    const struct {
        int code;
        std::string name;
    } codes[] = {
        {0, "CL_SUCCESS"},
        {-5, "CL_OUT_OF_RESOURCES"},
        {-19, "CL_KERNEL_ARG_INFO_NOT_AVAILABLE"},
        {-30, "CL_INVALID_VALUE"},
        {-54, "CL_INVALID_WORK_GROUP_SIZE"},
        {-70, "CL_INVALID_DEVICE_QUEUE"},
        {-1001, "CL_PLATFORM_NOT_FOUND_KHR"},
    };
    for (const auto& c : codes) EXPECT_EQ(ocl::getOpenCLErrorString(c.code), c.name);
    // These lie outside or between the known ranges: -20 and -29 are the ends of the gap between
    // -19 and -30. INT_MIN cannot be negated in an int, so a lookup by the negated code has to
    // check the range first.
    for (const int code : {3, -20, -29, -71, -1006, INT_MIN})
        EXPECT_STREQ(ocl::getOpenCLErrorString(code), "Unknown OpenCL error");
}

}  // namespace
}  // namespace kx
