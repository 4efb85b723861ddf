#include "MeshFile.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <limits>
#include <memory>
#include <stdexcept>
#include <string_view>

namespace {

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

std::string ReadText(const std::string& fileName) {
  const File file(std::fopen(fileName.c_str(), "rb"), &std::fclose);
  if (!file) throw std::runtime_error(fileName + ": cannot be opened");
  std::string text;
  std::vector<char> block(1 << 20);
  while (const std::size_t size = std::fread(block.data(), 1, block.size(), file.get()))
    text.append(block.data(), size);
  if (std::ferror(file.get())) throw std::runtime_error(fileName + ": cannot be read");
  return text;
}

bool HasEnding(const std::string& fileName, std::string_view ending) {
  return fileName.size() >= ending.size() &&
         std::equal(ending.rbegin(), ending.rend(), fileName.rbegin(),
                    [](char a, char b) { return a == (b >= 'A' && b <= 'Z' ? b - 'A' + 'a' : b); });
}

/// Goes through a text word by word and knows the line for its complaints.
class Scanner {
 public:
  explicit Scanner(const std::string& fileName)
      : _fileName(fileName), _text(ReadText(fileName)), _at(_text.data()), _end(_at + _text.size()) {}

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
    while (_at != _end && !std::isspace(static_cast<unsigned char>(*_at))) ++_at;
    return {start, _at};
  }
  bool Accept(char c) {
    if (_at == _end || *_at != c) return false;
    ++_at;
    return true;
  }

  double Coordinate() {
    Accept('+');
    double value = 0;
    const auto [next, error] = std::from_chars(_at, _end, value);
    if (error == std::errc::invalid_argument) Fail("a coordinate is expected");
    if (error != std::errc() || !std::isfinite(value)) Fail("a coordinate is not finite");
    _at = next;
    return value;
  }
  long long Integer() {
    long long value = 0;
    const auto [next, error] = std::from_chars(_at, _end, value);
    if (error != std::errc()) Fail("a whole number is expected");
    _at = next;
    return value;
  }

 private:
  char Peek(int ahead) const { return _end - _at > ahead ? _at[ahead] : '\0'; }

  std::string _fileName, _text;
  const char *_at, *_end;
  int _line = 1;
};

/// Cuts polygons into triangles and adds them to the mesh.
class PolygonCutter {
 public:
  explicit PolygonCutter(Mesh& mesh) : _mesh(mesh) {}

  /// The corners are numbers of the mesh's points; the list is used up.
  void Add(std::vector<int>& corners) {
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    while (corners.size() > 1 && corners.front() == corners.back()) corners.pop_back();
    if (corners.size() > 3) CutEars(corners);
    if (corners.size() == 3) AddTriangle(corners[0], corners[1], corners[2]);
  }

 private:
  void AddTriangle(int a, int b, int c) {
    if (a != b && b != c && c != a) _mesh.triangles.push_back({a, b, c});
  }

  void CutEars(std::vector<int>& corners) {
    ChooseProjection(corners);
    std::size_t tried = 0;
    for (std::size_t i = 0; corners.size() > 3;) {
      const std::size_t n = corners.size();
      i %= n;
      const int a = corners[(i + n - 1) % n], b = corners[i], c = corners[(i + 1) % n];
      // When no corner is an ear, the polygon crosses itself, and any cut is as good as another.
      if (tried < n && !IsEar(corners, a, b, c)) {
        ++tried, ++i;
        continue;
      }
      AddTriangle(a, b, c);
      corners.erase(corners.begin() + i);
      tried = 0, ++i;
    }
  }

  /// Looks along the axis from which the polygon appears largest, so that it turns counter-clockwise.
  void ChooseProjection(const std::vector<int>& corners) {
    QORMathVector normal;
    const QORMathPoint& first = _mesh.points[corners[0]];
    for (std::size_t i = 2; i < corners.size(); ++i)
      normal += (_mesh.points[corners[i - 1]] - first) ^ (_mesh.points[corners[i]] - first);
    const double x = std::abs(normal.x), y = std::abs(normal.y), z = std::abs(normal.z);
    const int axis = x >= y && x >= z ? 0 : y >= z ? 1 : 2;
    _u = (axis + 1) % 3, _v = (axis + 2) % 3;
    if (normal[axis] < 0) std::swap(_u, _v);
  }

  double Turn(int a, int b, int c) const {
    const QORMathPoint &p = _mesh.points[a], &q = _mesh.points[b], &r = _mesh.points[c];
    return (q[_u] - p[_u]) * (r[_v] - p[_v]) - (q[_v] - p[_v]) * (r[_u] - p[_u]);
  }
  bool IsEar(const std::vector<int>& corners, int a, int b, int c) const {
    return Turn(a, b, c) > 0 && std::none_of(corners.begin(), corners.end(), [&](int p) {
             return p != a && p != b && p != c && Turn(a, b, p) >= 0 && Turn(b, c, p) >= 0 &&
                    Turn(c, a, p) >= 0;
           });
  }

  Mesh& _mesh;
  int _u = 0, _v = 1;  // the axes seen
};

Mesh ReadObj(const std::string& fileName) {
  Scanner scanner(fileName);
  Mesh mesh;
  // Faces may stand before their points, so polygons wait in one list: their size, then their corners.
  std::vector<int> polygons;
  long long highest = 0;
  int highestLine = 0;
  bool isEmpty = true;
  do {
    if (!scanner.SkipBlanks()) continue;
    isEmpty = false;
    const std::string_view keyword = scanner.Word();
    if (keyword == "v") {
      QORMathPoint point;
      for (int axis = 0; axis < 3; ++axis) {
        if (!scanner.SkipBlanks()) scanner.Fail("a point needs three coordinates");
        point[axis] = scanner.Coordinate();
      }
      mesh.points.push_back(point);
    } else if (keyword == "f") {
      const std::size_t start = polygons.size();
      polygons.push_back(0);
      while (scanner.SkipBlanks()) {
        const long long number = scanner.Integer(), nbPoints = static_cast<long long>(mesh.points.size());
        const long long corner =
            number < 0 ? nbPoints + number : number - 1;  // below 0: counted from the last
        if (corner < 0 || corner >= std::numeric_limits<int>::max())
          scanner.Fail("there is no point " + std::to_string(number));
        if (corner >= highest) highest = corner + 1, highestLine = scanner.GetLine();
        polygons.push_back(static_cast<int>(corner));
        scanner.Word();  // the rest of "point/texture/normal"
      }
      polygons[start] = static_cast<int>(polygons.size() - start - 1);
    }
  } while (scanner.NextLine());
  if (!isEmpty && mesh.points.empty()) scanner.Fail("the file holds no points");
  if (highest > static_cast<long long>(mesh.points.size()))
    scanner.Fail("there is no point " + std::to_string(highest), highestLine);

  PolygonCutter cutter(mesh);
  mesh.triangles.reserve(polygons.size() / 4);
  std::vector<int> corners;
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
  if (header.size() < 3 || header.substr(header.size() - 3) != "OFF")
    scanner.Fail("the file does not start with OFF");
  Mesh mesh;
  mesh.points.resize(count(6));
  const int nbFaces = count(2);
  scanner.NextLine();  // a count of edges, which nobody needs
  for (QORMathPoint& point : mesh.points) {
    for (int axis = 0; axis < 3; ++axis) find(), point[axis] = scanner.Coordinate();
    scanner.NextLine();  // colours and normals
  }
  PolygonCutter cutter(mesh);
  mesh.triangles.reserve(nbFaces);
  std::vector<int> corners;
  for (int face = 0; face < nbFaces; ++face) {
    corners.resize(count(2));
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
  return mesh;
}

/// Collects a text and writes it in large blocks.
class Printer {
 public:
  explicit Printer(const std::string& fileName)
      : _fileName(fileName), _file(std::fopen(fileName.c_str(), "wb"), &std::fclose) {
    if (!_file) Fail();
  }
  Printer& operator<<(std::string_view text) {
    _text += text;
    if (_text.size() > (1 << 20)) Flush();
    return *this;
  }
  /// The shortest text that reads back to the same number.
  template <class Number>
  requires std::is_arithmetic_v<Number> Printer& operator<<(Number number) {
    char digits[32];
    return *this << std::string_view(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
  }
  void Close() {
    Flush();
    if (std::fclose(_file.release())) Fail();
  }

 private:
  [[noreturn]] void Fail() const { throw std::runtime_error(_fileName + ": cannot be written"); }
  void Flush() {
    if (std::fwrite(_text.data(), 1, _text.size(), _file.get()) != _text.size()) Fail();
    _text.clear();
  }

  std::string _fileName, _text;
  File _file;
};

}  // namespace

Mesh ReadMesh(const std::string& fileName) {
  if (HasEnding(fileName, ".obj")) return ReadObj(fileName);
  if (HasEnding(fileName, ".off")) return ReadOff(fileName);
  throw std::runtime_error(fileName + ": neither an .obj nor an .off file");
}

void WriteMesh(const std::string& fileName, const Mesh& mesh) {
  const bool isObj = HasEnding(fileName, ".obj");
  if (!isObj && !HasEnding(fileName, ".off"))
    throw std::runtime_error(fileName + ": neither an .obj nor an .off file");
  Printer out(fileName);
  if (!isObj) out << "OFF\n" << mesh.points.size() << " " << mesh.triangles.size() << " 0\n";
  for (const QORMathPoint& p : mesh.points)
    out << (isObj ? "v " : "") << p.x << " " << p.y << " " << p.z << "\n";
  const int first = isObj ? 1 : 0;
  for (const auto& [a, b, c] : mesh.triangles)
    out << (isObj ? "f " : "3 ") << a + first << " " << b + first << " " << c + first << "\n";
  out.Close();
}
