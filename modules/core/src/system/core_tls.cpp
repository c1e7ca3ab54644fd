// One record for each thread, made when the thread first asks for it.
#include "core/src/system/core_tls.hpp"

#include "core/src/system/singleton.hpp"
#include "kestrix2/core/system.hpp"

namespace kx {

TLSData<CoreTLSData>& getCoreTlsData() { return lazySingleton<TLSData<CoreTLSData>>(); }

uint64 zmp::getZmpFeatures() { return 0; }
uint64 zmp::getZmpTopFeatures() { return 0; }
void zmp::setZmpStatus(int, const char*, const char*, int) {}
int zmp::getZmpStatus() { return 0; }
std::string zmp::getZmpErrorLocation() { return {}; }
std::string zmp::getZmpVersion() { return "disabled"; }
bool zmp::useZMP() { return false; }
bool zmp::useZMP_NotExact() { return false; }
void zmp::setUseZMP(bool) { getCoreTlsData().get()->zmpMode = 0; }
void zmp::setUseZMP_NotExact(bool) { getCoreTlsData().get()->zmpNotExactMode = 0; }

}  // namespace kx
