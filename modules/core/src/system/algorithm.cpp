/*
 * Gives Algorithm its defaults: clear, write and read do nothing, empty answers false, and save
 * reports NotImplemented whatever name it is given.
 */
#include "kestrix2/core/algorithm.hpp"

#include "kestrix2/core/error.hpp"

namespace kx {

Algorithm::Algorithm() = default;
Algorithm::~Algorithm() = default;

void Algorithm::clear() {}
void Algorithm::write(FileStorage&) const {}
void Algorithm::read(const FileNode&) {}
bool Algorithm::empty() const { return false; }

void Algorithm::save(const std::string&) const {
    KX_Error(Error::NotImplemented, "Algorithms cannot be written to files yet");
}

std::string Algorithm::getDefaultName() const { return "my_object"; }

}  // namespace kx
