#pragma once

#include <array>
#include <cmath>
#include <map>
#include <set>
#include <vector>

#include "Soup.h"

namespace test {

/// A random set of unit cubes of a small grid. Its pieces touch along edges and in corners in every way.
class ShearedVoxels {
 public:
  using Cell = std::array<int, 3>;

  /// Tilts the grid by small whole numbers, so that all coordinates stay exact.
  struct Shear {
    int xByZ = 0, yByZ = 0, zByX = 0;

    static Shear Draw(Random& random) {
      if (UniformInt(random, 0, 1) == 0) return {};
      return {UniformInt(random, -1, 1), UniformInt(random, -1, 1), UniformInt(random, -1, 1)};
    }
    QORMathPoint Apply(const Cell& corner) const {
      const double z = corner[2] + zByX * corner[0];
      return {corner[0] + xByZ * z, corner[1] + yByZ * z, z};
    }
    Cell Locate(const QORMathPoint& p) const {
      const double x = p.x - xByZ * p.z;
      const auto down = [](double value) { return static_cast<int>(std::floor(value)); };
      return {down(x), down(p.y - yByZ * p.z), down(p.z - zByX * x)};
    }
  };

  /// Never empty.
  ShearedVoxels(Random& random, int size) : _size(size) {
    const double density = Uniform(random, 0.1, 0.9);
    while (_cells.empty())
      for (int i = 0; i < size * size * size; ++i)
        if (Uniform(random, 0, 1) < density) _cells.insert({i % size, i / size % size, i / size / size});
  }

  bool Has(const Cell& cell) const { return _cells.count(cell) != 0; }

  /// The closed surface, each square cut along a random diagonal. With `apart`, pieces that do not hang
  /// together by squares have points of their own; else equal positions are one point.
  Soup GetSurface(Random& random, const Shear& shear, bool apart) const {
    const std::map<Cell, int> pieces = FindRegions(*this, *this);
    Soup soup;
    std::map<std::pair<int, Cell>, int> numbers;
    for (const Cell& cell : _cells) {
      for (int side = 0; side < 6; ++side) {
        if (Has(Beside(cell, side))) continue;
        const int axis = side / 2, up = side % 2;
        int quad[4];
        for (int i = 0; i < 4; ++i) {
          Cell corner = cell;
          corner[axis] += up;
          corner[(axis + 2 - up) % 3] += i == 1 || i == 2;
          corner[(axis + 1 + up) % 3] += i >= 2;
          const auto entry =
              numbers.emplace(std::pair(apart ? pieces.at(cell) : 0, corner), soup.points.size());
          if (entry.second) soup.points.push_back(shear.Apply(corner));
          quad[i] = entry.first->second;
        }
        const int first = UniformInt(random, 0, 1);
        soup.triangles.push_back({quad[first], quad[first + 1], quad[first + 2]});
        soup.triangles.push_back({quad[first], quad[first + 2], quad[(first + 3) % 4]});
      }
    }
    return Shuffled(soup, random);
  }

  /// Numbers the regions into which the surfaces of both divide the grid and a layer of cells around it.
  static std::map<Cell, int> FindRegions(const ShearedVoxels& a, const ShearedVoxels& b) {
    const int width = a._size + 2;
    const auto isOnGrid = [&](const Cell& cell) {
      return std::all_of(cell.begin(), cell.end(), [&](int at) { return at >= -1 && at <= a._size; });
    };
    std::map<Cell, int> regions;
    for (int i = 0; i < width * width * width; ++i) {
      const Cell start = {i % width - 1, i / width % width - 1, i / width / width - 1};
      for (std::vector<Cell> open = {start}; !open.empty();) {
        const Cell cell = open.back();
        open.pop_back();
        if (!isOnGrid(cell) || a.Has(cell) != a.Has(start) || b.Has(cell) != b.Has(start)) continue;
        if (!regions.emplace(cell, i).second) continue;
        for (int side = 0; side < 6; ++side) open.push_back(Beside(cell, side));
      }
    }
    return regions;
  }

 private:
  static Cell Beside(Cell cell, int side) {
    cell[side / 2] += side % 2 ? 1 : -1;
    return cell;
  }

  int _size;
  std::set<Cell> _cells;
};

}  // namespace test
