// Settings that a program keeps in a file, and finds when it is started again.
#include <iostream>
#include <stdexcept>

#include "json_storage.hpp"
#include "kestrix2/core.hpp"

using namespace kx;

namespace {

struct Settings {
    int threshold = 100;
    std::string name = "Camera at the door";
    Rect region = Rect(40, 30, 560, 420);
    Mat calibration = Mat_<double>({{812.5, 0, 319.5}, {0, 812.5, 239.5}, {0, 0, 1}});
};

void save(const Settings& s, const std::string& path) {
    FileStorage fs = openJson(path, FileStorage::WRITE);
    if (!fs.isOpened()) throw std::runtime_error("Can't write " + path);
    const Rect& r = s.region;
    fs << "threshold" << s.threshold;
    fs.write("name", s.name);  // whatever it begins with
    fs << "region"
       << "[:" << r.x << r.y << r.width << r.height << "]";
    fs << "calibration" << s.calibration;
    fs.release();  // tells if the disk is full
}

// What the file doesn't have stays as it is.
Settings load(const std::string& path) try {
    Settings s;
    const FileStorage fs = openJson(path, FileStorage::READ);
    read(fs["threshold"], s.threshold, s.threshold);
    read(fs["name"], s.name, s.name);
    fs["region"].readRaw("4i", &s.region, sizeof s.region);
    read(fs["calibration"], s.calibration, s.calibration);
    return s;
} catch (const Exception&) {
    throw std::runtime_error("Can't read " + path);
}

}  // namespace

int main(int argc, char** argv) {
    const std::string path = std::string(argc > 1 ? argv[1] : ".") + "/settings.json";
    Settings settings = load(path);
    std::cout << settings.name << ": threshold " << settings.threshold << ", region " << settings.region
              << ", calibration\n"
              << settings.calibration << "\n";
    settings.threshold++;  // the next start finds it
    save(settings, path);
}
