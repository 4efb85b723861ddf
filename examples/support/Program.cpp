/*
 * Holds what the command line programs share: reading their words, reporting failures, writing
 * text, and measuring meshes. A program hands its work to RunProgram, and helpers deeper down
 * throw exceptions with a sentence that ends up there as the error message. Options have to be
 * taken out before the remaining words are counted, because what still begins with two dashes is
 * refused as unknown.
 */
#include "Program.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <limits>
#include <new>
#include <stdexcept>
#include <utility>

#include "QORMathBox.h"

namespace {

/// The shortest text that reads back to a number.
struct Digits {
  int count = 0;
  int lastPlace = 0;  ///< that of the last digit, as a power of ten

  explicit Digits(double number) {
    char text[32];
    char* const end =
        std::to_chars(text, text + sizeof text, std::abs(number), std::chars_format::scientific).ptr;
    const char* const exponent = std::find(text, end, 'e');
    *end = 0;
    // The point is not a digit. 0.0125 is written 1.25e-02, which gives a count of 3 and a last
    // place of -2 + 1 - 3 = -4, as it is 125 times 0.0001. Zeros at the end do not count: 1500 has
    // two digits and the last place 2.
    count = static_cast<int>(std::count_if<const char*>(text, exponent, [](char c) { return c != '.'; }));
    lastPlace = std::atoi(exponent + 1) + 1 - count;
  }
};

}  // namespace

Arguments::Arguments(std::vector<std::string> words, std::string usage)
    : _words(std::move(words)), _usage(std::move(usage)) {}

std::optional<std::string> Arguments::TakeOption(const std::string& name) {
  const auto option = std::find(_words.begin(), _words.end(), name);
  if (option == _words.end()) return std::nullopt;
  if (option + 1 == _words.end()) throw std::runtime_error(name + " needs a value");
  std::string value = option[1];
  // Only the first one is taken. A second one with the same name stays in the line, where Expect
  // finds it if it begins with two dashes.
  _words.erase(option, option + 2);
  return value;
}

void Arguments::Expect(std::size_t least, std::size_t most) const {
  // A single dash passes, so that negative numbers can be given.
  for (const std::string& word : _words)
    if (word.starts_with("--")) throw std::runtime_error("unknown option " + word + "; usage: " + _usage);
  if (size() < least || size() > most) Refuse();
}

void Arguments::Refuse() const { throw std::runtime_error("usage: " + _usage); }

double Arguments::Number(std::size_t i) const { return ToNumber((*this)[i]); }

double ToNumber(const std::string& word) {
  char* end = nullptr;
  const double number = std::strtod(word.c_str(), &end);
  // Text left after the number, as in 1.5mm, is refused. An empty word leaves nothing behind and
  // would pass as 0, so it has its own test. Numbers too large for a double become infinite and
  // fail the last one.
  if (word.empty() || *end || !std::isfinite(number))
    throw std::runtime_error("'" + word + "' is not a finite number");
  return number;
}

int RunProgram(int argc, char** argv, const char* help, const std::function<void(Arguments&)>& run) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  const std::string text = help, name = text.substr(0, text.find(' '));
  if (std::find(words.begin(), words.end(), "--help") != words.end()) {
    std::printf("usage: %s\n", help);
    return 0;
  }
  try {
    Arguments arguments(words, text.substr(0, text.find('\n')));
    run(arguments);
    // Must stand before the handler for std::exception, which would catch std::bad_alloc too.
    return 0;
  } catch (const std::bad_alloc&) {
    std::fprintf(stderr, "%s: there is not enough memory\n", name.c_str());
    return 1;
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "%s: %s\n", name.c_str(), failure.what());
    return 1;
  }
}

void Check(HRESULT code, const std::string& what) {
  // Codes such as S_FALSE pass as well, so callers that care about the difference must look at the
  // code themselves.
  if (SUCCEEDED(code)) return;
  const char* reason = code == E_INVALIDARG    ? ": an argument is out of range"
                       : code == E_OUTOFMEMORY ? ": there is not enough memory"
                       : code == E_NOTIMPL     ? ": the library does not provide this"
                                               : "";
  throw std::runtime_error(what + " failed" + reason);
}

void WriteText(const std::string& fileName, const std::string& text) {
  std::ofstream file(fileName, std::ios::binary);
  const bool wasOpened = file.is_open();
  file << text;
  // Buffered text may reach the disk only now, so the state is tested after closing.
  file.close();
  if (file) return;
  std::error_code ignored;
  // A file that could not be opened still has its old content and must stay. Devices are not
  // regular files and are left alone too.
  if (wasOpened && std::filesystem::is_regular_file(fileName, ignored))
    std::filesystem::remove(fileName, ignored);
  throw std::runtime_error("cannot write " + fileName);
}

double Stopwatch::Now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void Stopwatch::Report() const { std::printf("seconds %.6f\n", _seconds); }

double GetVolume(const Mesh& mesh) {
  // Summed around one of its points and in long numbers, so that no digits are lost far from the origin.
  long double volume = 0;
  for (const auto& [a, b, c] : mesh.triangles) {
    const QORMathPoint& p = mesh.points[a];
    // Six times the signed volume of the tetrahedron from the first point to the triangle. The
    // choice of that point cancels out only in a closed mesh.
    volume += ((mesh.points[b] - p) ^ (mesh.points[c] - p)) * (p - mesh.points[0]);
  }
  return static_cast<double>(volume / 6);
}

double GetArea(const Mesh& mesh) {
  long double area = 0;
  for (const auto& [a, b, c] : mesh.triangles) {
    const QORMathVector normal = (mesh.points[b] - mesh.points[a]) ^ (mesh.points[c] - mesh.points[a]);
    area += std::hypot(normal.x, normal.y, normal.z);
  }
  return static_cast<double>(area / 2);
}

double GetSize(const Mesh& mesh) {
  QORMathBox box;
  for (const auto& corners : mesh.triangles)
    for (const int corner : corners) box.AddInside(mesh.points[corner]);
  return mesh.triangles.empty() ? 0 : box.GetDiagonal().Norm();
}

double GetRounding(const Mesh& mesh) {
  // Programs write five digits or more, or as many decimals. With nine digits a float is complete.
  constexpr int Fewest = 5, DigitsOfFloat = 9;
  int mostDigits = 0, lastPlace = 0;
  std::size_t nbRounded = 0;
  for (std::size_t i = 0; i < mesh.points.size() && mostDigits < DigitsOfFloat; ++i) {
    int digits = 0;
    for (int axis = 0; axis < 3; ++axis) {
      const Digits number(mesh.points[i][axis]);
      digits = std::max(digits, number.count);
      lastPlace = std::min(lastPlace, number.lastPlace);
    }
    mostDigits = std::max(mostDigits, digits);
    // A point counts as rounded by its longest coordinate. Once nine digits are seen the loop
    // ends, as the step of a float is then the coarser one.
    nbRounded += digits >= Fewest;
  }
  double reach = 0;  // from the origin, which decides how coarse a float is
  for (const auto& corners : mesh.triangles)
    for (const int corner : corners) reach = std::max(reach, mesh.points[corner].DistanceTo(QORMathPoint()));
  // The logarithms below need a reach above 0; an empty mesh has none.
  if (!(reach > 0)) return 0;
  // The distance between neighbouring floats at this reach: for 50 it is 2 to the power 5 + 1 -
  // 24, about 0.000004.
  double step = std::ldexp(1.0, std::ilogb(reach) + 1 - std::numeric_limits<float>::digits);
  if (2 * nbRounded > mesh.points.size())
    step = std::max(step, std::pow(10, std::floor(std::log10(reach)) + 1 - mostDigits));
  if (lastPlace <= -Fewest) step = std::max(step, std::pow(10, lastPlace));
  return step;
}

void Stopwatch::Report(const Mesh& result) const {
  std::printf("triangles %zu volume %.15g area %.15g ", result.triangles.size(), GetVolume(result),
              GetArea(result));
  Report();
}
