// What the library makes of a photograph, on one sheet for your friends: photograph FOLDER [FILE], a JPEG or PNG.
#define STBI_FAILURE_USERMSG
#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>

#include <fstream>
#include <iostream>
#include <kestrix2/imgproc.hpp>
#include <kestrix2/photo.hpp>

using namespace kx;

namespace {

// Cameras store what their sensor sees, and with it a note how they were held.
void turnUpright(Mat& photo, const std::string& file) {
    std::string start(65536, '\0');
    std::ifstream(file, std::ios::binary).read(start.data(), 65536);
    using namespace std::string_literals;
    for (const std::string& note : {"\22\1\3\0\1\0\0\0"s, "\1\22\0\3\0\0\0\1\0"s}) {  // in either order of bytes
        const size_t found = start.find(note);
        const int held = found == std::string::npos ? 0 : start[found + note.size()];
        if (held == 3) rotate(photo, photo, ROTATE_HALF_TURN);
        if (held == 6) rotate(photo, photo, ROTATE_CLOCKWISE);
        if (held == 8) rotate(photo, photo, ROTATE_COUNTERCLOCKWISE);
        if (held) return;
    }
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    const std::string file = argc > 2 ? argv[2] : folder + "/first_picture.png";  // which another example draws

    // Files have red, green, blue; the library has blue, green, red.
    int width, height;
    uchar* const pixels = stbi_load(file.c_str(), &width, &height, nullptr, 3);
    if (!pixels) {
        std::cerr << "Cannot read " << file << " as JPEG or PNG: " << stbi_failure_reason() << "\n"
                  << "Usage: photograph FOLDER [FILE]\n";
        return 1;
    }
    Mat photo;
    cvtColor(Mat(height, width, KX_8UC3, pixels), photo, COLOR_RGB_TO_BGR);
    stbi_image_free(pixels);
    turnUpright(photo, file);

    // All pictures on the sheet have this size.
    const double scale = 560. / std::max(photo.cols, photo.rows);
    const Size size(std::max(kxRound(photo.cols * scale), 40), std::max(kxRound(photo.rows * scale), 40));
    resize(photo, photo, size, 0, 0, scale < 1 ? INTER_AREA : INTER_CUBIC);

    constexpr int gap = 28, line = 44;
    const int column = std::max(size.width, 240) + gap, row = size.height + line;
    Mat sheet(3 * row + gap, 3 * column + gap, KX_8UC3, Scalar(246, 249, 250));
    int count = 0;
    const auto show = [&](const std::string& name, const Mat& picture) {
        const Point corner(gap + count % 3 * column, gap + count / 3 * row);
        picture.copyTo(sheet(Rect(corner, size)));
        putText(sheet, name, corner + Point(0, size.height + 25), FONT_DUPLEX, 0.6, Scalar(80, 70, 60), 1,
                LINE_ANTIALIASED);
        count++;
    };
    show("As it was taken", photo);

    Mat clean;
    fastNlMeansDenoising(photo, clean, 6);
    show("Less noise", clean);

    // Of each place the brightness that shows it best.
    Mat light;
    createMergeMertens(0, 0, 1)->process(std::vector<Mat>{clean, clean * 2, clean * 3}, light);
    light.convertTo(light, KX_8U, 255);
    show("Light in the shadows", light);

    // A pencil marks what is darker than its surroundings.
    Mat gray, surroundings, pencil;
    cvtColor(clean, gray, COLOR_BGR_TO_GRAY);
    GaussianBlur(gray, surroundings, Size(), 6);
    divide(gray, surroundings, pencil, 250);
    cvtColor(pencil, pencil, COLOR_GRAY_TO_BGR);
    show("Pencil", pencil);

    Mat paint;
    edgePreservingFilter(light, paint, FILTER_NORMALIZED, 30, 0.5f);
    multiply(paint, pencil, paint, 1 / 230.);
    show("Watercolor", paint);

    Mat comic;
    stylization(light, comic, 30, 0.8f);
    show("Comic", comic);

    Mat edges;
    morphologyEx(clean, edges, MORPH_GRADIENT);
    show("Edges", edges * 2.5);

    // Each row makes a channel from blue, green and red.
    Mat old;
    transform(photo, old, Matx33f(0.08f, 0.42f, 0.20f, 0.10f, 0.52f, 0.26f, 0.12f, 0.61f, 0.31f));
    show("A hundred years ago", old);

    // The middle with a white rim, laid on a table. A view knows the pixels around it, unless it is isolated.
    const int rim = (size.width + size.height) / 60;
    const Rect middle(size.width / 10, size.height / 10, size.width * 4 / 5, size.height * 4 / 5);
    Mat print;
    copyMakeBorder(photo(middle), print, rim, 4 * rim, rim, rim, BORDER_CONSTANT | BORDER_ISOLATED, Scalar::all(245));
    Mat_<double> turn = getRotationMatrix2D(Point2f(Size2f(print.size()) / 2), 6, 0.75);
    turn(0, 2) += (size.width - print.cols) / 2;
    turn(1, 2) += (size.height - print.rows) / 2;
    warpAffine(print, print, turn, size, INTER_CUBIC, BORDER_CONSTANT, mean(photo) * 0.5);
    show("Printed", print);

    cvtColor(sheet, sheet, COLOR_BGR_TO_RGB);
    if (!stbi_write_png((folder + "/photograph.png").c_str(), sheet.cols, sheet.rows, 3, sheet.data, int(sheet.step))) {
        std::cerr << "Cannot write " << folder << "/photograph.png\n";
        return 1;
    }
}
