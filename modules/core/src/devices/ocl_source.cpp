// Sources of device programs, told apart by the checksum of their bytes.
#include <array>
#include <cstring>
#include <string_view>

#include "core/src/system/singleton.hpp"
#include "kestrix2/core/ocl.hpp"

namespace kx::ocl {

namespace {

// CRC-64/XZ.
uint64 checksum(std::string_view bytes) {
    static constexpr auto table = [] {
        std::array<uint64, 256> remainders{};
        for (uint64 byte = 0; byte < 256; byte++) {
            uint64 r = byte;
            for (int bit = 0; bit < 8; bit++) r = (r >> 1) ^ (r & 1 ? 0xC96C5795D7870F42 : 0);
            remainders[byte] = r;
        }
        return remainders;
    }();
    uint64 crc = ~uint64(0);
    for (const char byte : bytes) crc = (crc >> 8) ^ table[static_cast<uchar>(crc ^ byte)];
    return ~crc;
}

// The text of a C string; none counts as empty.
const char* orEmpty(const char* text) { return text ? text : ""; }

}  // namespace

ProgramSource::Impl::Impl(const std::string& module, const std::string& name, const std::string& text,
                          const std::string& digest)
    : kind_(PROGRAM_SOURCE_CODE), moduleName_(module), programName_(name), codeStr_(text) {
    updateHash(digest.empty() ? nullptr : digest.c_str());
}

ProgramSource::Impl::Impl(KIND kind, const std::string& module, const std::string& name, const uchar* address,
                          size_t length, const std::string& buildFlags)
    : kind_(kind),
      moduleName_(module),
      programName_(name),
      sourceAddr_(address),
      sourceLength_(length),
      buildFlags_(buildFlags) {}

void ProgramSource::Impl::updateHash(const char* digest) {
    if (digest) {
        digest_ = digest;
    } else {
        std::string_view bytes(reinterpret_cast<const char*>(sourceAddr_), sourceLength_);
        if (kind_ != PROGRAM_SOURCE_CODE) {
            KX_Require(1 <= kind_ && kind_ <= 3, Error::Internal, "Internal error");
        } else if (sourceAddr_) {
            KX_Assert(codeStr_.empty());
        } else {
            KX_Assert(!codeStr_.empty());
            bytes = codeStr_;
        }
        digest_ = format("%08jx", static_cast<uintmax_t>(checksum(bytes)));
    }
    digestReady_ = true;
}

ProgramSource::ProgramSource(const std::string& module, const std::string& name, const std::string& text,
                             const std::string& digest)
    : p(new Impl(module, name, text, digest)) {}

static ProgramSource fromImage(const char* self, const std::string& module, const std::string& name,
                               const uchar* binary, size_t size, const std::string& buildOptions) {
    KX_AssertIn(self, binary);
    KX_AssertIn(self, size > 0);
    using Impl = ProgramSource::Impl;
    ProgramSource source;
    source.p = Handle(new Impl(Impl::PROGRAM_BINARY, module, name, binary, size, buildOptions));
    return source;
}
ProgramSource ProgramSource::fromBinary(const std::string& module, const std::string& name, const uchar* binary,
                                        size_t size, const std::string& buildOptions) {
    return fromImage(__func__, module, name, binary, size, buildOptions);
}
ProgramSource ProgramSource::fromSPIR(const std::string& module, const std::string& name, const uchar* binary,
                                      size_t size, const std::string& buildOptions) {
    return fromImage(__func__, module, name, binary, size, buildOptions);
}

const std::string& ProgramSource::source() const {
    KX_Assert(p);
    KX_Assert(p->kind_ == Impl::PROGRAM_SOURCE_CODE);
    KX_Check(!p->sourceAddr_, "p->sourceAddr_ == NULL");
    return p->codeStr_;
}

std::string ProgramSource::hash() const { KX_Error(Error::NotImplemented, "Removed method: ProgramSource::hash()"); }

internal::ProgramEntry::operator ProgramSource&() const {
    if (!cachedSource) {
        const std::lock_guard lock(getInitializationMutex());
        if (!cachedSource) {
            using Impl = ProgramSource::Impl;
            const char* const text = orEmpty(sourceText);
            ProgramSource source;
            source.p = Handle(new Impl(Impl::PROGRAM_SOURCE_CODE, orEmpty(moduleName), orEmpty(programName),
                                       reinterpret_cast<const uchar*>(text), std::strlen(text)));
            source.p->updateHash(sourceDigest);
            cachedSource = new ProgramSource(source);
        }
    }
    return *cachedSource;
}

}  // namespace kx::ocl
