#include "MeshFile.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <memory>
#include <stdexcept>
#include <string_view>
#include <system_error>

#include "PolygonCutter.h"
#include "Program.h"

namespace {

/// With `\n` at the end of each line: older systems wrote a carriage return alone.
std::string ReadText(const std::string& fileName) {
  std::error_code error;
  if (std::filesystem::is_directory(fileName, error)) throw std::runtime_error(fileName + ": is a folder");
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(fileName.c_str(), "rb"),
                                                             &std::fclose);
  if (!file) throw std::runtime_error(fileName + ": cannot be opened");
  constexpr std::size_t BlockSize = 1 << 20;
  std::string text;
  const std::uintmax_t expected = std::filesystem::file_size(fileName, error);
  if (!error) text.reserve(expected + BlockSize);  // a pipe has no size
  std::size_t size = 0;
  do {
    text.resize(size + BlockSize);
    size += std::fread(&text[size], 1, BlockSize, file.get());
  } while (size == text.size());
  if (std::ferror(file.get())) throw std::runtime_error(fileName + ": cannot be read");
  text.resize(size);
  for (std::size_t at = 0; (at = text.find('\r', at)) != std::string::npos; ++at)
    if (text[at + 1] != '\n') text[at] = '\n';
  return text;
}

bool HasEnding(const std::string& fileName, std::string_view ending) {
  return fileName.size() >= ending.size() &&
         std::equal(ending.rbegin(), ending.rend(), fileName.rbegin(),
                    [](char a, char b) { return a == (b >= 'A' && b <= 'Z' ? b - 'A' + 'a' : b); });
}

/// Goes through a text file word by word and knows the line for its complaints.
class Scanner {
 public:
  explicit Scanner(const std::string& fileName) : _fileName(fileName), _text(ReadText(fileName)) {
    if (_text.starts_with("\xEF\xBB\xBF")) _at += 3;  // a mark that some editors add
  }

  [[noreturn]] void Fail(const std::string& reason) const { Fail(reason, _line); }
  [[noreturn]] void Fail(const std::string& reason, int line) const {
    throw std::runtime_error(_fileName + ":" + std::to_string(line) + ": " + reason);
  }

  std::size_t GetSize() const { return _text.size(); }
  int GetLine() const { return _line; }

  /// To the next word of this line; false when there is none.
  bool SkipBlanks() {
    for (; _at != _end; ++_at) {
      if (*_at == '\\' && Peek(1) == '\n') {
        ++_at, ++_line;  // the line goes on below
      } else if (*_at == '\\' && Peek(1) == '\r' && Peek(2) == '\n') {
        _at += 2, ++_line;
      } else if (*_at == '\n' || *_at == '#') {
        return false;
      } else if (*_at != ' ' && *_at != '\t' && *_at != '\r') {
        return true;
      }
    }
    return false;
  }
  /// Behind the end of this line; false at the end of the file.
  bool NextLine() {
    _at = std::find(_at, _end, '\n');
    if (_at == _end) return false;
    ++_at, ++_line;
    return true;
  }
  /// To the next word on this line or below.
  bool FindWord() {
    while (!SkipBlanks())
      if (!NextLine()) return false;
    return true;
  }

  std::string_view Word() {
    const char* start = _at;
    while (!IsAtEndOfWord()) ++_at;
    return {start, _at};
  }

  double Coordinate() {
    const char* const start = _at + (*_at == '+');
    double value = 0;
    const auto [next, error] = std::from_chars(start, _end, value);
    _at = next;
    if (error == std::errc::invalid_argument || !IsAtEndOfWord()) Fail("a coordinate is expected");
    if (error != std::errc()) value = std::strtod(start, nullptr);  // too large, or too small and so 0
    if (!std::isfinite(value)) Fail("a coordinate is not finite");
    return value;
  }
  /// Three coordinates on this line.
  QORMathPoint Point() {
    QORMathPoint point;
    for (int axis = 0; axis < 3; ++axis) {
      if (!SkipBlanks()) Fail("a point needs three coordinates");
      point[axis] = Coordinate();
    }
    return point;
  }
  /// What follows a slash is passed over: OBJ names texture coordinates and normals there.
  long long Integer() {
    long long value = 0;
    const auto [next, error] = std::from_chars(_at + (*_at == '+'), _end, value);
    _at = next;
    if (error != std::errc() || !(IsAtEndOfWord() || *_at == '/')) Fail("a whole number is expected");
    Word();
    return value;
  }

 private:
  char Peek(int ahead) const { return _end - _at > ahead ? _at[ahead] : '\0'; }
  bool IsAtEndOfWord() const {
    const bool goesOnBelow = *_at == '\\' && (Peek(1) == '\n' || Peek(1) == '\r');
    return _at == _end || *_at == '#' || goesOnBelow || std::isspace(static_cast<unsigned char>(*_at));
  }

  std::string _fileName, _text;
  const char *_at = _text.data(), *_end = _at + _text.size();
  int _line = 1;
};

Mesh ReadObj(const std::string& fileName) {
  Scanner scanner(fileName);
  Mesh mesh;
  constexpr std::size_t BytesOfShortLine = 20;
  mesh.points.reserve(scanner.GetSize() / BytesOfShortLine);
  mesh.triangles.reserve(scanner.GetSize() / BytesOfShortLine);
  PolygonCutter cutter(mesh);
  // Faces may stand before their points, so the first polygon to be cut waits in this list, and so do all
  // faces behind it: their size, then their corners.
  std::vector<int> polygons, corners;
  long long highest = 0;
  int highestLine = 0;
  bool isEmpty = true;
  do {
    if (!scanner.SkipBlanks()) continue;
    isEmpty = false;
    const std::string_view keyword = scanner.Word();
    if (keyword == "v") {
      mesh.points.push_back(scanner.Point());
    } else if (keyword == "f") {
      corners.clear();
      while (scanner.SkipBlanks()) {
        const long long number = scanner.Integer(), nbPoints = static_cast<long long>(mesh.points.size());
        const long long corner =
            number < 0 ? nbPoints + number : number - 1;  // below 0: counted from the last
        if (corner < 0 || corner >= std::numeric_limits<int>::max())
          scanner.Fail("there is no point " + std::to_string(number));
        if (corner >= highest) highest = corner + 1, highestLine = scanner.GetLine();
        corners.push_back(static_cast<int>(corner));
      }
      if (corners.size() < 3) scanner.Fail("a face needs three corners");
      if (corners.size() == 3 && polygons.empty()) {
        cutter.Add(corners);
      } else {
        polygons.push_back(static_cast<int>(corners.size()));
        polygons.insert(polygons.end(), corners.begin(), corners.end());
      }
    }
  } while (scanner.NextLine());
  if (!isEmpty && mesh.points.empty()) scanner.Fail("the file holds no points");
  if (highest > static_cast<long long>(mesh.points.size()))
    scanner.Fail("there is no point " + std::to_string(highest), highestLine);

  for (std::size_t at = 0; at < polygons.size(); at += polygons[at] + 1) {
    corners.assign(polygons.begin() + at + 1, polygons.begin() + at + 1 + polygons[at]);
    cutter.Add(corners);
  }
  return mesh;
}

Mesh ReadOff(const std::string& fileName) {
  Scanner scanner(fileName);
  const auto find = [&] {
    if (!scanner.FindWord()) scanner.Fail("the file ends too early");
  };
  // A count that the size of the file cannot hold is never believed.
  const auto count = [&](int leastBytes) {
    find();
    const long long number = scanner.Integer();
    if (number < 0 || static_cast<std::size_t>(number) > scanner.GetSize() / leastBytes)
      scanner.Fail("a count does not fit the size of the file");
    return static_cast<int>(number);
  };

  find();
  const std::string_view header = scanner.Word();
  // Letters in front announce further numbers behind each point; a digit or an n, other dimensions.
  if (!header.ends_with("OFF") || header.find_first_not_of("STCN") != header.size() - 3)
    scanner.Fail("the file does not start with OFF");
  Mesh mesh;
  mesh.points.resize(count(6));
  const int nbFaces = count(2);
  scanner.NextLine();  // a count of edges, which nobody needs
  for (QORMathPoint& point : mesh.points) {
    for (int axis = 0; axis < 3; ++axis) {
      find();
      point[axis] = scanner.Coordinate();
    }
    scanner.NextLine();  // colours and normals
  }
  PolygonCutter cutter(mesh);
  mesh.triangles.reserve(nbFaces);
  std::vector<int> corners;
  for (int face = 0; face < nbFaces; ++face) {
    corners.resize(count(2));
    if (corners.size() < 3) scanner.Fail("a face needs three corners");
    for (int& corner : corners) {
      find();
      const long long number = scanner.Integer();
      if (number < 0 || number >= static_cast<long long>(mesh.points.size()))
        scanner.Fail("there is no point " + std::to_string(number));
      corner = static_cast<int>(number);
    }
    cutter.Add(corners);
    scanner.NextLine();
  }
  if (scanner.FindWord()) scanner.Fail("the file goes on behind its last face");
  return mesh;
}

void Append(std::string& text, std::string_view word) { text += word; }
/// The shortest text that reads back to the same number.
template <class Number>
requires std::is_arithmetic_v<Number>
void Append(std::string& text, Number number) {
  char digits[32];
  text.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
}

}  // namespace

Mesh ReadMesh(const std::string& fileName) {
  const bool isObj = HasEnding(fileName, ".obj");
  if (!isObj && !HasEnding(fileName, ".off"))
    throw std::runtime_error(fileName + ": neither an .obj nor an .off file");
  Mesh mesh = isObj ? ReadObj(fileName) : ReadOff(fileName);
  mesh.fileName = fileName;
  return mesh;
}

void WriteMesh(const std::string& fileName, const Mesh& mesh) {
  const bool isObj = HasEnding(fileName, ".obj");
  if (!isObj && !HasEnding(fileName, ".off"))
    throw std::runtime_error(fileName + ": neither an .obj nor an .off file");
  std::string text;
  const auto write = [&text](const auto&... words) { (Append(text, words), ...); };
  if (!isObj) write("OFF\n", mesh.points.size(), " ", mesh.triangles.size(), " 0\n");
  for (const QORMathPoint& p : mesh.points) write(isObj ? "v " : "", p.x, " ", p.y, " ", p.z, "\n");
  const int first = isObj ? 1 : 0;
  for (const auto& [a, b, c] : mesh.triangles)
    write(isObj ? "f " : "3 ", a + first, " ", b + first, " ", c + first, "\n");
  WriteText(fileName, text);
}
