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

    // What an algorithm keeps. The base keeps nothing: its operations do nothing, and it is never empty.
    virtual void clear();                       // forgets what was learned
    virtual void write(FileStorage& fs) const;  // as entries of the map that is being written
    virtual void read(const FileNode& node);    // from the map that `write` filled
    virtual bool empty() const;                 // whether there is nothing to work with yet
    void write(const std::shared_ptr<FileStorage>& fs, const std::string& name) const;  // as a map of this name

    // Writes the algorithm to a file, under its default name. This always fails, for want of an emitter: open a storage
    // that has one (persistence.hpp) and use `write(fs)`, and `read(node)` to get it back.
    virtual void save(const std::string& filename) const;
    virtual std::string getDefaultName() const;

protected:
    void writeFormat(FileStorage& fs) const;  // the version of what follows
};

}  // namespace kx
