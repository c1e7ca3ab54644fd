/*
 * Runs operations with random arguments, several times with the same values in different places,
 * and checks that the outcome stays the same. The operation asks for its arguments through the
 * free functions near the end, such as in() and out(), which pass to the Call in the global
 * current. In its first run a Call draws the arguments and records the results. Before each
 * further run layOut moves the inputs and picks a form for the outputs, and after it judge
 * compares errors, arrays and the memory around them. Everything follows from one seed, so a
 * failing call can be repeated.
 */
#include "operations.hpp"

#include <bit>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>
#include <sstream>

// Part of the sanitizers' runtime, absent from other builds.
extern "C" void __sanitizer_set_death_callback(void (*)()) __attribute__((weak));

namespace kx::test {

namespace {

using Sizes = std::vector<int>;

Sizes sizesOf(const Mat& m) { return Sizes(m.size.p, m.size.p + m.dims); }
Mat copyOf(const Mat& m) { return m.empty() ? m : m.clone(); }  // a clone of no elements would have no shape
std::vector<Mat> copiesOf(const std::vector<Mat>& list) {
    std::vector<Mat> copies;
    for (const Mat& m : list) copies.push_back(copyOf(m));
    return copies;
}

// A header of the same elements that has no share in their memory.
Mat borrowed(const Mat& m) { return m.empty() ? m : Mat(m.dims, m.size.p, m.type(), m.data, m.step.p); }

// Steps and memory are left out, so a view with gaps is like a continuous array of the same shape.
bool isLike(const Mat& a, const Mat& b) { return a.type() == b.type() && a.size == b.size; }

// Whether two arrays hold the same numbers, or none. NaN is a number here.
bool equal(const Mat& a, const Mat& b, double tolerance = 0) {
    // Two arrays without elements count as equal, whatever their types and shapes are.
    if (a.empty() && b.empty()) return true;
    if (!isLike(a, b)) return false;
    // Gaps between rows hold foreign elements, so an array that has them is copied before its
    // bytes are compared in one piece.
    const Mat x = a.isContinuous() ? a : a.clone(), y = b.isContinuous() ? b : b.clone();
    // Equal bytes settle most cases without a conversion; the numbers are compared only if this
    // fails, for example for 0 and -0.
    if (std::memcmp(x.data, y.data, x.total() * x.elemSize()) == 0) return true;
    Mat p, q;
    x.convertTo(p, KX_64F);
    y.convertTo(q, KX_64F);
    const double* const numbers = p.ptr<double>();
    return std::equal(numbers, numbers + p.total() * p.channels(), q.ptr<double>(), [=](double v, double w) {
        // The plain comparison is needed for infinities: their difference is NaN, which is within
        // no tolerance.
        return v == w || std::abs(v - w) <= tolerance || (std::isnan(v) && std::isnan(w));
    });
}

std::string shapeOf(const Mat& m) {
    std::string text = typeToString(m.type());
    for (int i = 0; i < m.dims; i++) text += (i ? "x" : " ") + std::to_string(m.size[i]);
    return text;
}

std::string difference(const Mat& m, const Mat& expected) {
    if (!isLike(m, expected)) return "is " + shapeOf(m) + " instead of " + shapeOf(expected);
    const auto at = [](const Mat& a, size_t i) { return Mat(1, 1, a.type(), element(a, i)); };
    // The search stops at the last element without comparing it, so the index stays valid. The
    // arrays are known to differ, so when the others agree it is this one.
    size_t i = 0;
    while (i + 1 < m.total() && equal(at(m, i), at(expected, i))) i++;
    std::ostringstream text;
    text << "holds " << at(m, i) << " instead of " << at(expected, i) << " as element " << i;
    return text.str();
}

enum Role { In, InOut, Out };

// Memory for arrays of a call. Around them lie elements that nobody may touch.
struct Frame {
    // Looks only at where the array starts, which is enough because views of a frame lie
    // completely inside it. An array without data is in no frame.
    bool holds(const Mat& m) const { return m.data && memory.datastart <= m.data && m.data < memory.datacap; }

    // The second is a copy made when the frame was drawn. It restores the memory before a further
    // run and is the base for judging what has changed.
    Mat memory, before;
    bool isTarget;         // holds an array that the call changes by its nature
    bool isTaken = false;  // that, or an output of this run
};

// One array or a list of them.
struct Argument {
    // Bits that can be combined. List allows the number of arrays to vary, Apart keeps an output
    // away from inputs, Rounded permits small differences, and Vector accepts a row where a column
    // was expected, or the reverse.
    enum Trait { List = 1, Apart = 2, Rounded = 4, Vector = 8 };

    Role role;
    int traits;
    std::vector<Mat> home;      // where the values were drawn
    std::vector<Mat> values;    // and what they were
    std::vector<Mat> expected;  // what they are after the first run
    std::vector<Mat> now;       // what the operation gets in this run,
    std::vector<Mat> headers;   // the same for comparison,
    std::vector<Mat> contents;  // and what it held
    // Both point at an element of another argument's list now, so layOut clears them before it
    // fills those lists again.
    Mat* place = nullptr;       // the input that is given as output too,
    Mat* lent = nullptr;        // or the one that lies in memory which only this output holds
    bool isFixed = false;       // given as an output of fixed size and type
    bool onDevice = false;      // given as a new UMat, this one
    UMat device = {};
};

struct Fault {
    std::string text;
};

// A call of an operation. Its first run draws the arguments, the further ones give it the same values in other places.
class Call {
public:
    Call(const Operation& operation, unsigned seed) : operation_(operation), seed_(seed), random_(seed) {
        // The order of these draws is part of what a seed means: exchanging two of them changes
        // the calls behind known seeds.
        depth_ = random_();
        // Half of the calls have one channel. Of the others, one in 50 has the maximum and the
        // rest have up to 4, or in a quarter of the cases up to 9.
        channels_ = chance(2) ? 1 : chance(50) ? KX_CN_MAX : 1 + draw(chance(4) ? 9 : 4);
        sizes_ = drawSizes();
        // draw(4) - 1 gives -1, 0, 1 or 2, and -1 becomes 0. So Small comes up in half of the
        // calls, Fractions and Any in a quarter each, and Mask not at all.
        values_ = static_cast<Values>(std::max(draw(4) - 1, 0));
    }

    void check(int runs);  // throws a Fault
    uint64_t digest() const;
    std::string describe() const;
    bool accepted() const { return error_ == 0; }

    // The words. They are spoken in the same order in every run.

    template <class F>
    Argument& argument(Role role, int traits, F drawHome) {
        // True only in the first run. Later runs find the arguments recorded, which works because
        // the operation asks for them in the same order.
        if (nextArgument_ == arguments_.size()) {
            const std::vector<Mat> home = drawHome();
            const std::vector<Mat> values = copiesOf(home);
            // Until the first run is judged, the expected values are the initial ones. For a call
            // that is refused they stay so, and this is what its outputs are held to.
            arguments_.push_back({role, traits, home, values, values, home, home, values});
        }
        return arguments_[nextArgument_++];
    }
    Argument& array(Role role, Depths depths) {
        return argument(role, 0, [&] {
            // What is for floating-point numbers has to refuse others; nothing is for others only.
            constexpr int unusual[] = {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S, KX_16F};
            // One array in 40 gets a depth without regard to what was asked for, to see that
            // operations refuse it or cope with it.
            const int depth = chance(40) ? unusual[draw(std::size(unusual))] : usualDepth(depths);
            return std::vector{drawArray(chance(40) ? drawSizes() : sizes_, KX_MAKETYPE(depth, channels_), role)};
        });
    }
    Argument& array(const Sizes& sizes, int type) {
        return argument(In, 0, [&] { return std::vector{drawArray(sizes, type, In)}; });
    }
    Argument& plane(Depths depths) { return array(sizes_, usualDepth(depths)); }
    Argument& mask() {
        // Mask values are drawn only for this array, so the usual kind of values is put back for
        // the arguments that follow.
        const Values usual = std::exchange(values_, Mask);
        mask_ = &array(sizes_, chance(9) ? KX_8S : KX_8U);
        values_ = usual;
        return *mask_;
    }
    Argument& list(Role role) {
        return argument(role, Argument::List, [&] {
            std::vector<Mat> arrays(1 + draw(4));
            // In half of the lists the arrays have the channels of the call in common, in the
            // others each draws its own 1 to 4.
            const bool alike = chance(2);
            for (Mat& m : arrays)
                m = drawArray(sizes_, KX_MAKETYPE(usualDepth({}), alike ? channels_ : 1 + draw(4)), role);
            return arrays;
        });
    }
    Argument& output(int traits) {
        // In the first run an output is an empty array or an empty list, so the operation chooses
        // its size and type. These become the expected ones.
        return argument(Out, traits, [&] { return std::vector<Mat>(traits & Argument::List ? 0 : 1); });
    }

    template <class F>
    double number(F drawNumber) {
        // Works like argument(): drawn in the first run, read back in the later ones.
        if (nextNumber_ == numbers_.size()) numbers_.push_back(drawNumber());
        return numbers_[nextNumber_++];
    }
    // A remainder gives the same number with each standard library, unlike the standard
    // distributions, so a seed means the same call everywhere. The argument n must be above 0.
    int draw(int n) { return static_cast<int>(random_() % n); }  // 0 to n - 1
    double drawValue();

    // A deque does not move its elements when it grows at the end, so references handed out
    // earlier in the call remain valid.
    const Scalar& keep(const Scalar& s) { return scalars_.emplace_back(s); }
    void keepResult(const Mat& m) { result_ = m; }
    void roundResult() { isResultRounded_ = true; }

private:
    // The constructor casts the numbers 0 to 2 to this type, so Mask has to stay last.
    enum Values { Small, Fractions, Any, Mask };

    bool chance(int n) { return draw(n) == 0; }
    int usualDepth(Depths depths) const {
        // Arguments with the same choice of depths get the same depth within a call, because
        // depth_ is drawn once.
        if (depths.size()) return depths.begin()[depth_ % depths.size()];
        // One value of depth_ in 16 gives KX_16F, the others a depth below it. So 32 gives KX_16F,
        // and 35 gives 35 / 16 = 2, the depth with number 2.
        return depth_ % 16 ? depth_ / 16 % KX_16F : KX_16F;
    }
    Sizes drawSizes();
    Mat drawArray(const Sizes& sizes, int type, Role role);
    Mat drawView(const Frame& frame, const Sizes& sizes);
    // Operations take a short column for a scalar, but only if it has no gaps.
    bool mayBeScalar(const Sizes& s) const { return s.size() == 2 && s[1] == 1 && (s[0] == 4 || s[0] == channels_); }

    // Null for arrays outside the frames, such as the copies that serve as inputs in the second
    // run.
    Frame* frameOf(const Mat& m) {
        const auto f = std::find_if(frames_.begin(), frames_.end(), [&](const Frame& frame) { return frame.holds(m); });
        return f == frames_.end() ? nullptr : &*f;
    }
    // An output in the place of an input has its own element unused, and the array to look at is
    // the input.
    Mat& object(Argument& a, size_t i) { return a.place ? *a.place : a.now[i]; }
    bool isOutput(const Mat& input) const {
        return std::any_of(arguments_.begin(), arguments_.end(),
                           [&](const Argument& a) { return a.place == &input || a.lent == &input; });
    }
    void layOut();
    void layOut(Argument& output, size_t i);
    void judge(int error);
    void judge(const Argument& a, size_t i, const Mat& m) const;

    const Operation& operation_;
    const unsigned seed_;
    std::mt19937 random_;

    // What most arguments have in common.
    unsigned depth_;
    int channels_;
    Sizes sizes_;
    Values values_;

    // Deques again: now holds arrays that the operation and other arguments refer to, and a frame
    // stays where it is while others are added or removed behind it.
    std::deque<Frame> frames_;
    std::deque<Argument> arguments_;
    std::deque<Scalar> scalars_;
    std::vector<double> numbers_;
    Argument* mask_ = nullptr;
    Mat result_, expectedResult_;

    int run_ = 0, error_ = 0;
    size_t nextArgument_ = 0, nextNumber_ = 0;
    ptrdiff_t drawnFrames_ = 0;  // without those of outputs
    bool isResultRounded_ = false;
};

// Up to four dimensions, most of them about as long as a vector, a few vectors or a block; some 0 or 1.
Sizes Call::drawSizes() {
    // Lengths lie around powers of two, where vector loops and their remainders meet: draw 5 gives
    // 32 and so 31, 32 or 33. The lower bound is for 1 - 1, as an empty array is to come only from
    // the one case in 30.
    const auto length = [&] { return chance(30) ? 0 : std::max((1 << draw(chance(9) ? 11 : 7)) + draw(3) - 1, 1); };
    if (chance(60)) return {};
    if (chance(8)) return Sizes(2, 1 + draw(20));
    // Mostly up to 5 rows with a length of any kind. The limit of 70 on the other dimension keeps
    // arrays from growing large in both.
    if (!chance(4)) return {chance(5) ? std::min(length(), 70) : 1 + draw(5), length()};
    Sizes sizes(3 + draw(2));
    for (int& s : sizes) s = 1 + draw(3);
    sizes.back() = std::min(length(), 70);
    return sizes;
}

double Call::drawValue() {
    if (values_ == Mask) return chance(2) ? 0 : draw(256);
    if (values_ == Small) return draw(10);
    // The left operand of a shift is evaluated first, so the order of the two draws is fixed. The
    // shift by 0 to 31 keeps the sign.
    const int bits = static_cast<int>(random_()) >> draw(32);  // all magnitudes
    // Sixteenths are exact in binary, so halves occur often enough to test how ties are rounded.
    if (values_ == Fractions) return bits / 16.;
    // As floats, 1e-310 becomes 0 and DBL_MAX is out of range, so these also test conversions
    // between the two types.
    constexpr double special[] = {NAN, INFINITY, -INFINITY, -0., 1e-310, DBL_MAX};
    return chance(50) ? special[draw(std::size(special))] : bits;
}

// A view of a new frame, or now and then, but not for an output, of one that holds other arrays.
Mat Call::drawArray(const Sizes& sizes, int type, Role role) {
    if (sizes.empty()) return Mat();
    // An array with a length of 0 has a shape and a type but no elements, and so needs no frame.
    if (std::find(sizes.begin(), sizes.end(), 0) != sizes.end()) return Mat(sizes, type);
    const bool isTarget = role == InOut;
    if (role != Out && chance(6))
        for (Frame& f : frames_) {
            // Views share a frame if their types agree. Two arrays that the call changes may not,
            // for where they overlap there would be no single right result.
            if (f.memory.type() != type || (f.isTarget && isTarget)) continue;
            if (const Mat view = drawView(f, sizes); !view.empty()) {
                f.isTarget |= isTarget;
                return view;
            }
        }

    // In three of four cases the frame is larger than the array by up to 3 in each dimension. The
    // view then has gaps between its rows and foreign elements around it.
    Sizes room = sizes;
    if (!chance(4))
        for (int& s : room) s += draw(4);
    // With one column, the elements of the view follow each other without gaps, which a column
    // that may pass for a scalar needs.
    if (mayBeScalar(sizes)) room[1] = 1;
    // Values are drawn as doubles and then converted, so one way of drawing serves all types; what
    // does not fit is changed by the conversion.
    Mat values(room, KX_64FC(KX_MAT_CN(type)));
    for (double *p = values.ptr<double>(), *end = p + values.total() * values.channels(); p != end; p++)
        *p = drawValue();
    Mat memory;
    values.convertTo(memory, type);
    // The clone records the contents before the operation can touch them. The view is found
    // without fail here, as the frame is at least as large in each dimension.
    return drawView(frames_.emplace_back(Frame{memory, memory.clone(), isTarget}), sizes);
}

// A view of this size anywhere in a frame, if there is room for it.
Mat Call::drawView(const Frame& frame, const Sizes& sizes) {
    const Mat& m = frame.memory;
    if (m.dims != static_cast<int>(sizes.size()) || (mayBeScalar(sizes) && m.cols > 1)) return Mat();
    std::vector<Range> ranges;
    for (int i = 0; i < m.dims; i++) {
        if (sizes[i] == 0 || sizes[i] > m.size[i]) return Mat();
        // The range includes both ends: a length of 10 in a frame of 13 may start at 0, 1, 2 or 3.
        const int start = draw(m.size[i] - sizes[i] + 1);
        ranges.emplace_back(start, start + sizes[i]);
    }
    const Mat view = m(ranges);
    // One view in four does not count as a user of the memory, so an operation sees arrays with
    // and without ownership.
    return chance(4) ? borrowed(view) : view;
}

// Prepares a further run. In the second one the inputs are copies, else they are where they were drawn.
void Call::layOut() {
    // Removes the frames that were added for the outputs of the previous run. Those from the first
    // run stay, since the homes of the arguments are views of them.
    frames_.erase(frames_.begin() + drawnFrames_, frames_.end());
    for (Frame& f : frames_) {
        // The memory already has this size and type, so the copy goes into it and the views remain
        // valid.
        f.before.copyTo(f.memory);
        f.isTaken = f.isTarget;
    }
    // This loop has to finish before the next one starts, because an output may pick its place
    // among the inputs of any argument.
    for (Argument& a : arguments_) {
        a.place = a.lent = nullptr;
        a.isFixed = a.onDevice = false;
        a.now = run_ == 1 ? copiesOf(a.values) : a.home;
        // A list output gets as many arrays as the first run returned, empty until a form is
        // chosen for them.
        if (a.role == Out) a.now.assign(a.expected.size(), Mat());
    }
    for (Argument& a : arguments_) {
        if (a.role == Out)
            for (size_t i = 0; i < a.now.size(); i++) layOut(a, i);
        a.headers.clear();
        // Taken after the forms are chosen, since object() depends on place. The headers have no
        // share in the memory, so they do not keep alive what the operation is meant to release.
        for (size_t i = 0; i < a.now.size(); i++) a.headers.push_back(borrowed(object(a, i)));
        a.contents = copiesOf(a.headers);
    }
}

// Gives an output one of the forms in which a caller may pass it.
void Call::layOut(Argument& a, size_t i) {
    const Mat& result = a.expected[i];
    const int form = draw(6);
    // Form 0 leaves the output empty, or for half of the single outputs passes a new UMat.
    if (form == 0) {
        a.onDevice = !(a.traits & Argument::List) && chance(2);
        a.device = UMat();
        return;
    }
    // An array of another size and type has to be replaced by the operation. After a refusal this
    // is used for all other forms, so that judge can see whether the array was left alone.
    if (form == 1 || !accepted()) {
        a.now[i] = drawArray(drawSizes(), KX_MAKETYPE(draw(KX_DEPTH_MAX), 1 + draw(3)), Out);
        return;
    }
    if (form == 2 || a.traits & Argument::Apart) {
        // An array that fits already, in a frame of its own. It may also be passed as fixed,
        // unless its traits allow another shape or forbid sharing.
        a.now[i] = drawArray(sizesOf(result), result.type(), Out);
        a.isFixed = !(a.traits & ~Argument::Rounded) && !result.empty() && chance(2);
        return;
    }

    // in place of an input, or somewhere in the memory that it lies in, or as all that keeps this memory
    std::vector<Mat*> inputs;
    for (Argument& b : arguments_)
        for (Mat& m : b.now) {
            const Frame* const f = frameOf(m);
            // An input qualifies if no output uses it and its frame has no other array that this
            // run changes. Otherwise two outputs could overwrite each other.
            if (b.role == In && !isOutput(m) && !(f && f->isTaken)) inputs.push_back(&m);
        }
    if (inputs.empty()) return;
    Mat* const input = inputs[draw(static_cast<int>(inputs.size()))];
    // The input moves into memory whose only owner is the output. An operation that replaces the
    // output before it has read the input then loses the input's values, which shows up as a wrong
    // result.
    if (form == 3 && !a.lent && !input->empty()) {
        const Mat memory(1, static_cast<int>(input->total() * input->elemSize()), KX_8U);
        const Mat values(input->dims, input->size.p, input->type(), memory.data);
        input->copyTo(values);
        *input = values;
        a.now[i] = memory;
        a.lent = input;
        return;
    }
    Frame* const f = frameOf(*input);
    if (f) f->isTaken = true;
    // The same Mat object becomes input and output. An input outside the frames offers nothing
    // else, since there is no surrounding memory to place a view in.
    if (!(a.traits & Argument::List) && (!f || chance(2)))
        a.place = input;
    else if (f && f->memory.type() == result.type())
        a.now[i] = drawView(*f, sizesOf(result));
}

void Call::judge(int error) {
    if (run_ == 0) {
        error_ = error;
        // The first run sets the standard. Its outputs are copied below because the frames are
        // restored and written again in later runs.
        expectedResult_ = result_;
        for (Argument& a : arguments_)
            if (accepted() && a.role != In) a.expected = copiesOf(a.now);
    }
    if (error != error_) throw Fault{"error " + std::to_string(error) + " instead of " + std::to_string(error_)};

    // Builds what the frames should hold now: their contents before the call, with the outputs
    // written in at their places. What still differs was written outside of the outputs.
    std::vector<Mat> after;
    for (const Frame& f : frames_) after.push_back(f.before.clone());
    for (size_t k = 0; k < arguments_.size(); k++) {
        Argument& a = arguments_[k];
        if (a.now.size() != a.expected.size()) throw Fault{"the length of list " + std::to_string(k) + " has changed"};
        // In the first run a list output starts with no arrays and may have grown, so there are no
        // headers for the new ones yet.
        a.headers.resize(a.now.size());
        a.contents.resize(a.now.size());
        for (size_t i = 0; i < a.now.size(); i++) {
            const Mat& m = object(a, i);
            // This array is judged as the output that took its place or its memory, where a change
            // is expected.
            if (a.role == In && isOutput(m)) continue;
            try {
                judge(a, i, m);
            } catch (const Fault& fault) {
                throw Fault{"array " + std::to_string(k) + ' ' + fault.text};
            }
            if (accepted() && a.role != In)
                for (size_t f = 0; f < frames_.size(); f++)
                    if (frames_[f].holds(m))
                        m.copyTo(Mat(m.dims, m.size.p, m.type(), after[f].data + (m.data - frames_[f].memory.data),
                                     m.step.p));
        }
    }
    for (size_t f = 0; f < frames_.size(); f++)
        if (!equal(frames_[f].memory, after[f]))
            throw Fault{"frame " + std::to_string(f) + ", beside the outputs, " +
                        difference(frames_[f].memory, after[f])};
    // A rounded result is compared only when the values are small, and then to within 1e-5.
    // Otherwise the result has to agree exactly.
    if (isResultRounded_ ? values_ == Small && !equal(result_, expectedResult_, 1e-5)
                         : !equal(result_, expectedResult_))
        throw Fault{"the result " + difference(result_, expectedResult_)};
}

void Call::judge(const Argument& a, size_t i, const Mat& m) const {
    const Mat &header = a.headers[i], &contents = a.contents[i];
    // Same address and same shape: the operation neither allocated new memory nor changed the
    // header.
    const bool isKept = m.data == header.data && isLike(m, header);
    if (!accepted() || a.role == In) {
        if (!isKept) throw Fault{"was replaced"};
        // frames are looked at as a whole
        const auto holds = [&](const Frame& f) { return f.holds(m); };
        // An input in a frame may overlap an array that the call changes, so its contents cannot
        // be judged here. Arrays outside the frames have nothing of this kind and must be as
        // before.
        if (std::none_of(frames_.begin(), frames_.end(), holds) && !equal(m, contents))
            throw Fault{"has changed: it " + difference(m, contents)};
        return;
    }
    Mat expected = a.expected[i];
    // Size takes the width first, so this asks for the transposed shape. If the first run gave 1
    // row of 5 and this one 5 rows of 1, the expected array is reshaped to 5 rows before the
    // comparison.
    if (a.traits & Argument::Vector && !m.empty() && m.size() == Size(expected.rows, expected.cols))
        expected = expected.reshape(0, m.rows);
    // An output that already has the right size and type must be written where it is, as the
    // caller may have other headers of that memory.
    if (!(a.traits & ~Argument::Rounded) && isLike(header, expected) && !isKept) throw Fault{"was replaced, but fits"};
    // The first run had an empty output, so its elements outside the mask say nothing about an
    // output that had contents. Here the old contents are the base, and only the selected elements
    // come from the first run.
    if (run_ > 0 && a.role == Out && mask_ && isLike(contents, expected) &&
        expected.size == mask_->values[0].size) {  // what the mask leaves out stays
        const Mat& mask = mask_->values[0];
        const Mat selected = expected;
        expected = contents.clone();
        // The mask may have been drawn as KX_8S; this header reads the same bytes as KX_8U.
        selected.copyTo(expected, Mat(mask.dims, mask.size.p, KX_8U, mask.data));
    }
    const bool isRounded = a.traits & Argument::Rounded;
    // Rounding errors of large or special values have no useful bound, so only the type and the
    // size are checked for them.
    if (isRounded && values_ != Small && isLike(m, expected)) return;
    // Rounded outputs may be off by 1 in integer types and by 1e-5 in floating-point ones. Other
    // outputs must agree exactly.
    if (!equal(m, expected, !isRounded ? 0 : m.depth() < KX_32F ? 1 : 1e-5)) throw Fault{difference(m, expected)};
}

void Call::check(int runs) {
    for (run_ = 0; run_ < runs; run_++) {
        // The first run has nothing to lay out, because its arguments are drawn while the
        // operation asks for them.
        if (run_ > 0) layOut();
        nextArgument_ = nextNumber_ = 0;
        int error = 0;
        try {
            operation_.run();
        } catch (const Exception& e) {
            // A refusal is an ordinary outcome that has to be the same in each run. Other
            // exceptions are faults at once.
            error = e.code;
        } catch (const std::exception& e) {
            throw Fault{std::string("threw ") + e.what()};
        }
        // Up to here the frames come from drawing the arguments; the ones that layOut adds later
        // stand behind them and can be cut off by this count.
        if (run_ == 0) drawnFrames_ = static_cast<ptrdiff_t>(frames_.size());
        for (Argument& a : arguments_)
            if (a.onDevice) a.now[0] = a.device.getMat(READ_ACCESS);
        judge(error);
    }
}

// A number for what the first run gave, in which all NaNs are alike.
uint64_t Call::digest() const {
    uint64_t sum = 0;
    const auto take = [&](uint64_t bits) {
        // The multiplication carries changes only towards the higher bits, and the shift brings
        // them back down. The sum depends on the order of what it takes.
        sum = (sum ^ bits) * 0x9e3779b97f4a7c15;
        sum ^= sum >> 32;
    };
    const auto takeArray = [&](const Mat& m) {
        // Type and shape go in before the numbers, so arrays with the same numbers in another
        // shape give another digest.
        take(m.type());
        for (const int size : sizesOf(m)) take(size);
        Mat numbers;
        m.convertTo(numbers, KX_64F);
        for (const double *p = numbers.ptr<double>(), *end = p + numbers.total() * numbers.channels(); p != end; p++)
            take(std::isnan(*p) ? ~uint64_t() : std::bit_cast<uint64_t>(*p));
    };
    take(error_);
    takeArray(expectedResult_);
    // For a refused call, the outputs are left out and the error code speaks for them.
    for (const Argument& a : arguments_)
        if (accepted() && a.role != In) std::for_each(a.expected.begin(), a.expected.end(), takeArray);
    return sum;
}

std::string Call::describe() const {
    std::ostringstream text;
    text << operation_ << "\nrun " << run_ << " with";
    // the last one first: so GCC evaluates arguments
    for (size_t k = arguments_.size(); k-- > 0;) {
        const Argument& a = arguments_[k];
        constexpr const char* roles[] = {"in", "inout", "out"};
        text << "\n  array " << k << ", " << roles[a.role] << (a.isFixed ? ", fixed" : "")
             << (a.place  ? ", in the place of an input"
                 : a.lent ? ", holds the memory of an input"
                          : "");
        // The headers show the arrays as they were passed, even if the operation has replaced them
        // since.
        for (const Mat& m : a.headers) {
            text << "\n    " << shapeOf(m);
            for (size_t f = 0; f < frames_.size(); f++)
                if (const Mat& memory = frames_[f].memory; frames_[f].holds(m))
                    text << " at byte " << m.data - memory.data << " of frame " << f << ", " << shapeOf(memory);
        }
    }
    text << "\n  numbers, the last one first:";
    for (double n : numbers_) text << ' ' << n;
    // Valid only while a test is running, as otherwise there is no current test to name.
    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    text << "\nAgain: KESTRIX_CALL_SEED=" << seed_ << ' ' << std::filesystem::read_symlink("/proc/self/exe").string()
         << " --gtest_filter=" << test.test_suite_name() << '.' << test.name() << '\n';
    return text.str();
}

// The Call being run, null between calls. The functions that operations use to get their arguments
// do not check it, so they may be used only inside Operation::run.
Call* current;

// A call that ends the process is described too.
void watchForCrashes() {
    static constexpr auto tell = [] {
        // The pointer is cleared first, so that a second crash while describing the call does not
        // start the description again.
        if (const Call* const call = std::exchange(current, nullptr)) std::fputs(call->describe().c_str(), stderr);
    };
    // The address is null if no sanitizer is linked in. With one, its own report comes with the
    // description, and the signal handlers below are not installed.
    if (__sanitizer_set_death_callback) return __sanitizer_set_death_callback(tell);
    for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT})
        std::signal(signal, [](int s) {
            // With the default action back in place, raising the signal again ends the process the
            // way it would have ended without this handler.
            std::signal(s, SIG_DFL);
            tell();
            std::raise(s);
        });
}

unsigned setting(const char* name, unsigned usual) {
    const char* const text = std::getenv(name);
    // Base 0 accepts 16, 0x10 and 020 for the same number. Text that is no number gives 0.
    return text ? static_cast<unsigned>(std::strtoul(text, nullptr, 0)) : usual;
}

_InputOutputArray given(Argument& a) {
    if (a.onDevice) return a.device;
    Mat& m = a.place ? *a.place : a.now[0];
    // Passing the array as const is what marks it as fixed in size and type; the operation may
    // still write its elements.
    return a.isFixed ? _InputOutputArray(static_cast<const Mat&>(m)) : _InputOutputArray(m);
}

}  // namespace

// A reference to the recorded element, not a copy, so that an output in its place is the very same
// object for the operation.
const Mat& in(Depths depths) { return current->array(In, depths).now[0]; }
Mat& inout(Depths depths) { return current->array(InOut, depths).now[0]; }
const Mat& plane(Depths depths) { return current->plane(depths).now[0]; }
const Mat& array(const Sizes& sizes, int type) { return current->array(sizes, type).now[0]; }
const std::vector<Mat>& ins() { return current->list(In).now; }
std::vector<Mat>& inouts() { return current->list(InOut).now; }

_InputArray operand() {
    // The choice is a recorded number, so further runs take the same branch. Four of the eight
    // values lead to an ordinary array.
    switch (number(0, 7)) {
        case 0:
            return current->keep(scalar());
        case 1:
            return current->keep(scalar())[0];
        case 2:
            return array({1, 1}, KX_64F);
        case 3:
            return in({KX_8U, KX_16S, KX_32F});
        default:
            return in();
    }
}
_InputArray mask() { return number(0, 1) ? _InputArray(current->mask().now[0]) : _InputArray(); }

_InputOutputArray out() { return given(current->output(0)); }
_InputOutputArray apart() { return given(current->output(Argument::Apart)); }
_InputOutputArray rounded() { return given(current->output(Argument::Rounded)); }
_InputOutputArray vector() { return given(current->output(Argument::Rounded | Argument::Vector)); }
std::vector<Mat>& outs() { return current->output(Argument::List).now; }

int number(int first, int last) {
    // Both ends are included, and an int survives the way through double unchanged.
    return static_cast<int>(current->number([=] { return first + current->draw(last - first + 1); }));
}
double real() {
    return current->number([] { return current->drawValue(); });
}
Scalar scalar() {
    // The calls in a braced list are made from left to right, unlike those in a list of function
    // arguments, so the four values have a fixed order.
    const double values[] = {real(), real(), real(), real()};
    return {values[0], values[1], values[2], values[3]};
}
int depth() { return number(-1, KX_64F); }

void roundResult() { current->roundResult(); }
void keepResult(const Mat& result) { current->keepResult(result); }

std::ostream& operator<<(std::ostream& out, const Operation& operation) { return out << operation.text; }

// The words of the call, and its number in the table: add_in_operand_out_0.
std::string nameOf(const testing::TestParamInfo<Operation>& test) {
    std::string name;
    // The added dot ends the text with an underscore, and neighbouring signs are merged into one.
    // The number after it tells operations with the same words apart.
    for (const char c : test.param.text + '.') {
        if (std::isalnum(static_cast<uchar>(c)))
            name += c;
        else if (!name.empty() && name.back() != '_')
            name += '_';
    }
    return name + std::to_string(test.index);
}

TEST_P(Operations, Hold) {
    // Installs the handlers once per process, however many operations are tested.
    static const bool watching = (watchForCrashes(), true);
    ASSERT_TRUE(watching);
    const ErrorHandler previous =
        redirectError([](int, const char*, const char*, const char*, int, void*) { return 0; });

    static const char* const file = std::getenv("KESTRIX_DIGESTS");
    static std::ofstream digests(file ? file : "");
    const char* const name = testing::UnitTest::GetInstance()->current_test_info()->name();
    // With a file for digests the number of calls is fixed at 300 unless set, so that the file
    // does not depend on the speed of the machine. Otherwise 0 leaves the decision to the time
    // limit.
    const unsigned seed = setting("KESTRIX_CALL_SEED", 1), most = setting("KESTRIX_CALLS", file ? 300 : 0);
    // 50 milliseconds of processor time for each operation, not of elapsed time.
    const std::clock_t end = std::clock() + CLOCKS_PER_SEC / 20;
    unsigned calls = 0, accepted = 0;
    while (!HasFailure() && (most ? calls < most : calls < 300 && std::clock() < end)) {
        // Each call has its own seed, counted up from the first. Giving a failing call's seed as
        // KESTRIX_CALL_SEED makes it the first call.
        Call call(GetParam(), seed + calls++);
        current = &call;
        try {
            // A digest covers the first run alone, so one run is enough for the file.
            call.check(file ? 1 : 5);
        } catch (const Fault& fault) {
            ADD_FAILURE() << fault.text << '\n' << call.describe();
        }
        accepted += call.accepted();
        // The counter has already moved on, so the seed of this call is one less. Flushing each
        // line keeps it in the file if a later call ends the process.
        if (file) digests << name << ' ' << seed + calls - 1 << ' ' << call.digest() << std::endl;
        if (most == 1) std::cout << call.describe();
        // Has to happen before the call is destroyed at the end of this pass, as the crash
        // handlers follow this pointer.
        current = nullptr;
    }
    // An operation that accepts almost nothing would pass without testing much. Of 300 calls, more
    // than 300 / 20 = 15 must be accepted; below 50 calls the share says too little.
    if (GetParam().refuses)
        EXPECT_EQ(accepted, 0u);
    else
        EXPECT_TRUE(HasFailure() || calls < 50 || accepted > calls / 20) << "nearly every call is refused";
    redirectError(previous);
}
// The operations are supplied elsewhere by instantiating the suite. Without this line GoogleTest
// reports a failure in a program that has no instantiation.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(Operations);

}  // namespace kx::test
