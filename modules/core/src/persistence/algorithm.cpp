// What every algorithm that keeps something can do, and how it goes into a file.
#include "kestrix2/core/algorithm.hpp"

#include "core/src/persistence/saving.hpp"

namespace kx {

// Gives an algorithm its plain defaults: clearing, writing and reading do nothing, and it never
// reports itself empty. Saving opens a storage, wraps whatever write(fs) emits in a map under the
// default name, and releases the storage at the end.
Algorithm::Algorithm() = default;
Algorithm::~Algorithm() = default;

void Algorithm::clear() {}
void Algorithm::write(FileStorage&) const {}
void Algorithm::read(const FileNode&) {}
bool Algorithm::empty() const { return false; }

void Algorithm::write(const std::shared_ptr<FileStorage>& fs, const std::string& name) const {
    // Without a name the fields join whatever collection is open in the storage, so the caller
    // must have opened one.
    if (name.empty()) return write(*fs);
    *fs << name << "{";
    write(*fs);
    *fs << "}";
}
void Algorithm::writeFormat(FileStorage& fs) const { fs << "format" << 3; }

void Algorithm::save(const std::string& filename) const {
    FileStorage fs = openToSave(filename, __func__);
    fs << getDefaultName() << "{";
    write(fs);
    fs << "}";
    fs.release();
}

std::string Algorithm::getDefaultName() const { return "my_object"; }

}  // namespace kx
