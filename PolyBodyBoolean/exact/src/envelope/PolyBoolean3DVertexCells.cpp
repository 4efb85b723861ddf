#include "PolyBoolean3DVertexCells.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace Poly::Boolean3D {

VertexCells::VertexCells(double size) {
  // Boxes measure some units in the last place of the largest coordinate. That is far less than a cell, and a
  // cell is far less than the distance of most vertices.
  constexpr int CellsAcross = 40;  // as a power of two
  _scale = std::ldexp(1.0, std::clamp(CellsAcross - std::ilogb(std::max(size, DBL_MIN)), -1000, 1000));
}

auto VertexCells::GetCells(const QORMathBox& box) const -> Cells {
  std::int64_t first[3], last[3];
  for (int axis = 0; axis < 3; ++axis) {
    const double low = std::floor(box.GetLow()[axis] * _scale),
                 high = std::floor(box.GetHigh()[axis] * _scale);
    constexpr double Far = 1e18;  // beyond it the numbers of cells would overflow
    if (!(low > -Far && high < Far && high - low <= 1)) return {};
    first[axis] = static_cast<std::int64_t>(low), last[axis] = static_cast<std::int64_t>(high);
  }
  Cells cells;
  cells.hashes.fill(UINT64_MAX);
  for (std::int64_t x = first[0]; x <= last[0]; ++x)
    for (std::int64_t y = first[1]; y <= last[1]; ++y)
      for (std::int64_t z = first[2]; z <= last[2]; ++z) {
        std::uint64_t hash = 0;
        for (const std::int64_t cell : {x, y, z})
          hash = ((hash ^ hash >> 32) + static_cast<std::uint64_t>(cell)) * 0x9E3779B97F4A7C15u;
        cells.hashes[cells.count++] = hash ^ hash >> 32;
      }
  if (cells.count > 1) std::sort(cells.hashes.begin(), cells.hashes.end());
  return cells;
}

void VertexCells::Stripe::Add(std::uint64_t hash, int vertex) {
  const auto put = [](std::vector<Entry>& table, const Entry& entry) {
    std::size_t at = entry.hash & (table.size() - 1);
    while (table[at].vertex != 0) at = (at + 1) & (table.size() - 1);
    table[at] = entry;
  };
  if (2 * ++count > entries.size()) {
    std::vector<Entry> larger(std::max<std::size_t>(16, 2 * entries.size()));
    for (const Entry& old : entries)
      if (old.vertex != 0) put(larger, old);
    entries = std::move(larger);
  }
  put(entries, {static_cast<std::uint32_t>(hash), vertex});
}

}  // namespace Poly::Boolean3D
