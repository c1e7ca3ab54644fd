// Values of which every thread has its own.
#pragma once

#include <vector>

#include "kestrix2/core/defs.h"

namespace kx {

// The part of TLSData that does not depend on the type. A class derived from it calls release() in its destructor.
//
// A thread's value outlives the thread: only release() and cleanup() free values, those of all threads at once. Neither
// may run while another thread makes or uses its value.
class KX_API TLSDataContainer {
public:
    TLSDataContainer(const TLSDataContainer&) = delete;
    TLSDataContainer& operator=(const TLSDataContainer&) = delete;

    void* getData() const;                            // the calling thread's value, made when first asked for
    void gatherData(std::vector<void*>& data) const;  // appends the values of all threads, oldest thread first
    void release();                                   // frees all values for good; does nothing the second time
    void cleanup();                                   // frees all values; threads that ask again get new ones

protected:
    TLSDataContainer();
    virtual ~TLSDataContainer();

private:
    virtual void* createDataInstance() const = 0;
    virtual void deleteDataInstance(void* data) const = 0;

    int key_;  // the slot that holds this container's values; -1 once released
};

template <class T>
class TLSData : public TLSDataContainer {
public:
    TLSData() = default;
    ~TLSData() override { release(); }

    T* get() const { return static_cast<T*>(getData()); }
    void gather(std::vector<T*>& data) const {
        std::vector<void*> values;
        gatherData(values);
        for (void* value : values) data.push_back(static_cast<T*>(value));
    }

private:
    void* createDataInstance() const override { return new T(); }  // numbers begin at 0
    void deleteDataInstance(void* data) const override { delete static_cast<T*>(data); }
};

namespace utils {
KX_API int getThreadID();  // threads are numbered from 0, in the order in which they first ask
}

}  // namespace kx
