// The base of algorithms that keep settings or learned state.
#pragma once

#include <memory>
#include <string>

#include "kestrix2/core/defs.h"

namespace kx {

class FileStorage;
class FileNode;

class KX_API Algorithm {
public:
    Algorithm();
    virtual ~Algorithm();

    virtual void clear();
    virtual void write(FileStorage& fs) const;
    void write(const std::shared_ptr<FileStorage>& fs, const std::string& name) const;  // as a map of this name
    virtual void read(const FileNode& node);
    virtual bool empty() const;

    // Writes the algorithm to a file, under its default name.
    virtual void save(const std::string& filename) const;
    virtual std::string getDefaultName() const;

protected:
    void writeFormat(FileStorage& fs) const;  // the version of what follows
};

}  // namespace kx
