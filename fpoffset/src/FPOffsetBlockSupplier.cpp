// Makes the blocks, in three steps: `AddTriangleBlocks` puts a prism on each triangle, `BarBlockBuilder`
// fills the wedges that open between them along bars, and `AddNodeBlock` what is left around vertices. The
// latter two are rounded as they are made, by `RoundArc` and `RoundBlock` in `FPOffsetSAGSubdivider.cpp`.

#include "FPOffsetBlockSupplier.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyQuickHull3D.h"

namespace Poly::FPOffset {

// A count of -2 gives the triangle twice, turned over. The list is a copy, so the block may change
// while a caller goes through it.
std::vector<Corners> Block::GetTriangles() const {
  std::vector<Corners> triangles;
  for (const auto& [sorted, count] : _counts)
    triangles.insert(triangles.end(), std::abs(count),
                     count > 0 ? sorted : Corners{sorted[0], sorted[2], sorted[1]});
  return triangles;
}

// A sag beyond the offset gives a least radius of 0: with an offset of 2 and a sag of 5 the square
// would otherwise come to 9.
BlockSupplier::BlockSupplier(const Operand& operand, const Options& options, double shake, BlockMesh& mesh)
    : _operand(operand),
      _mesh(mesh),
      _mode(options.IsMTOn() ? AllThreads : CallingThread),
      _side(GetSide(options)),
      _offset(options.GetOffsetValue()),
      _sag(options.GetSAG()),
      _leastSquareRadius(std::pow(std::max(0.0, _offset - _sag), 2)),
      _directions(operand, options, shake),
      _isPrism(operand.mesh->GetNbTriangles() + 1) {}

// The order matters: the tests decide how each triangle is treated, `AddTriangleBlocks` lists the
// bars, and nodes come last because `AddNodeBlock` erases the arcs it has used.
void BlockSupplier::Run() {
  const auto testPrisms = [this](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t t = begin + 1; t <= end; ++t) _isPrism[t] = IsPrism(static_cast<int>(t));
  };
  ForEachRange(_isPrism.size() - 1, IndexGrain / 16, testPrisms, _mode);
  AddTriangleBlocks();
  _mesh.Dump("fpoffset_aftertrianglesadd.poly");
  BarBlockBuilder(*this).Build();
  _mesh.Dump("fpOffset_afterBarBlocAdd.poly");
  for (int node = 1; node <= _operand.mesh->GetNbVertices(); ++node) AddNodeBlock(node);
  _mesh.Dump("fpOffset_afterNodeBlocAdd.poly");
}

// ---- triangles ----

bool BlockSupplier::IsPrism(int triangle) const {
  const Corners corners = _operand.GetCorners(triangle);
  QORMathPoint points[6];
  for (int k = 0; k < 3; ++k) {
    points[k] = _operand.GetPosition(corners[k]);
    points[k + 3] = _directions.GetOffsetPoint(corners[k], triangle);
    if (!points[k + 3].IsFinite()) ThrowExceptionHR(E_INVALIDARG);
  }
  std::vector<Corners> hull;
  QuickHull3D(points, hull);
  // Sets of the six points as bits: the base, the top, and the three upright edges.
  const auto isInHull = [&hull](unsigned wanted) {
    // Point k is bit k, so the hull triangle 0, 1, 4 gives 0b010011. It holds the upright edge
    // 0b010010, but not 0b001001.
    return std::any_of(hull.begin(), hull.end(), [wanted](const Corners& c) {
      return ((1u << c[0] | 1u << c[1] | 1u << c[2]) & wanted) == wanted;
    });
  };
  // Base and top make two triangles, and the three sides two each. With one of the six points
  // inside, the hull has only six.
  constexpr std::size_t NbTrianglesOfPrism = 8;
  constexpr std::array Parts{0b000'111u, 0b111'000u, 0b001'001u, 0b010'010u, 0b100'100u};
  return hull.size() == NbTrianglesOfPrism && std::all_of(Parts.begin(), Parts.end(), isInHull);
}

// Prisms are written at once. Hulls wait, as `JoinHulls` may still take triangles out of them.
void BlockSupplier::AddTriangleBlocks() {
  std::map<int, Block> hulls;  // by triangle
  for (int triangle = 1; triangle <= _operand.mesh->GetNbTriangles(); ++triangle)
    if (_isPrism[triangle])
      AddPrism(triangle);
    else
      hulls.emplace(triangle, MakeTriangleHull(triangle));
  JoinHulls(hulls);
  for (auto& [triangle, block] : hulls) {
    // The triangle stays even if the hull does without it, as it bounds the solid.
    const Corners base = _operand.GetCorners(triangle);
    // The base is in the mesh already, so its count moves from the block into the label instead of
    // making a second triangle. If the hull does without it, the count is 0 and only the part of
    // the solid remains.
    const int count = block.Count(base);
    block.Add(base, -count);
    _mesh.labels.SetLabel(triangle, {_mesh.labels.Get(triangle).solid, count});
    WriteBlock(block, _operand.map.GetTriangle(triangle));
  }
  std::sort(_ribbonBars.begin(), _ribbonBars.end());
  _ribbonBars.erase(std::unique(_ribbonBars.begin(), _ribbonBars.end()), _ribbonBars.end());
}

// The base needs no triangle, as `AddBlocks` has labelled it. Walls are made at free bars only:
// elsewhere neighbours with common offset vertices would make the same wall in opposite senses,
// and the remaining bars are listed for later.
void BlockSupplier::AddPrism(int triangle) {
  const Corners base = _operand.GetCorners(triangle);
  Corners top;
  for (int k = 0; k < 3; ++k) top[k] = _directions.GetOrAddOffsetVertex(base[k], triangle, _mesh);
  Block block;
  block.Add(top, _side);
  QORRawCollint around;
  for (int k = 0; k < 3; ++k) {
    const int a = base[k], b = base[(k + 1) % 3];
    ThrowIfFailed(_operand.mesh->GetTriangleNeighborsOfBar(a, b, around));
    // Two triangles that run along the bar in opposite senses give 1 - 1 = 0. Three may give 1 + 1
    // - 1 = 1, where one wall would be left over.
    int balance = 0;
    for (const int other : around) balance += GetOrientation(other, a, b);
    if (around.Size() == 1)
      AddRibbonQuad(a, b, top[k], top[(k + 1) % 3], _side, block);
    else if (_directions.GetDirectionCount(a) > 1 || _directions.GetDirectionCount(b) > 1)
      _ribbonBars.push_back(MakeBar(a, b));
    else if (balance != 0)
      _twistedBars.push_back(MakeBar(a, b));
  }
  WriteBlock(block, _operand.map.GetTriangle(triangle));
}

// This hull keeps all its walls, so unlike in `AddPrism` its bars are listed whatever lies beside
// them.
Block BlockSupplier::MakeTriangleHull(int triangle) {
  const Corners base = _operand.GetCorners(triangle);
  std::vector<int> vertices(base.begin(), base.end());
  for (int k = 0; k < 3; ++k) {
    const int a = base[k], b = base[(k + 1) % 3];
    vertices.push_back(_directions.GetOrAddOffsetVertex(a, triangle, _mesh));
    const bool isWhole = _directions.GetDirectionCount(a) == 1 && _directions.GetDirectionCount(b) == 1;
    (isWhole ? _twistedBars : _ribbonBars).push_back(MakeBar(a, b));
  }
  return MakeHull(vertices);
}

/// Two hulls at a bar with whole ends have the tetrahedron between the bar and its offset in common. Where
/// each has two sides of it, all four can go: it is then covered once instead of twice. Hulls may not be
/// joined in a ring, as what all of them cover would be taken away as often as it is covered.
void BlockSupplier::JoinHulls(std::map<int, Block>& hulls) {
  DisjointSets joined(_operand.mesh->GetNbTriangles() + 1);
  QORRawCollint around;
  for (auto& [triangle, block] : hulls) {
    const Corners base = _operand.GetCorners(triangle);
    for (int k = 0; k < 3; ++k) {
      const int a = base[k], b = base[(k + 1) % 3];
      ThrowIfFailed(_operand.mesh->GetTriangleNeighborsOfBar(a, b, around));
      if (around.Size() != 2) continue;
      const int other = around[1] == triangle ? around[2] : around[1];
      const auto neighbor = hulls.find(other);
      if (other < triangle || neighbor == hulls.end()) continue;
      // If 1 is joined with 2 and 2 with 3, the pair of 1 and 3 is left alone.
      if (joined.Find(triangle) == joined.Find(other)) continue;
      std::array corners{a, b, _directions.GetOrAddOffsetVertex(a, triangle, _mesh),
                         _directions.GetOrAddOffsetVertex(b, triangle, _mesh)};
      if (corners[2] != _directions.GetOrAddOffsetVertex(a, other, _mesh) ||
          corners[3] != _directions.GetOrAddOffsetVertex(b, other, _mesh))
        continue;
      std::sort(corners.begin(), corners.end());
      // Each side leaves out one corner, and all four face the same way, out or in. So if the
      // hulls have two sides each, the four sums are all 1 or all -1, depending on how the sorted
      // corners turn.
      const std::array<Corners, 4> sides{Corners{corners[1], corners[2], corners[3]},
                                         {corners[0], corners[3], corners[2]},
                                         {corners[0], corners[1], corners[3]},
                                         {corners[0], corners[2], corners[1]}};
      const int sign = block.Count(sides[0]) + neighbor->second.Count(sides[0]);
      if (sign == 0 || std::any_of(sides.begin(), sides.end(), [&, &block = block](const Corners& side) {
            return block.Count(side) + neighbor->second.Count(side) != sign;
          }))
        continue;
      for (const Corners& side : sides) {
        // Neither block is closed after this, but both together are, since exactly the surface of
        // one tetrahedron is gone.
        block.Add(side, -block.Count(side));
        neighbor->second.Add(side, -neighbor->second.Count(side));
      }
      joined.Unite(triangle, other);
    }
  }
}

// ---- nodes ----

void BlockSupplier::AddNodeBlock(int node) {
  // With a single direction the triangles here share one offset vertex, and no gap opens.
  if (_directions.GetDirectionCount(node) < 2) return;
  const QORPolyCell* const source = _operand.map.GetVertex(node);
  Block block;
  if (_directions.GetDirectionCount(node) > 2) {
    std::vector<int> vertices = _directions.GetOffsetVertices(node);
    vertices.push_back(node);
    block = MakeHull(vertices);
    for (Corners cap : block.GetTriangles()) {
      // Hull sides at the node move into its arcs. For node 5 the side 5, 90, 80 sorts to 5, 80,
      // 90 with parity -1: the arc gets -1, and adding 1 clears it from the block.
      const int parity = Sort(cap);
      if (cap[0] != node) continue;  // a vertex of the base comes first
      GetOrAddArc(node, {cap[1], cap[2]}).count += parity;
      block.Add(cap, -parity);
    }
    if (!block.IsEmpty()) RoundBlock(block, node, 0, source);
  }
  for (const auto& [ends, arc] : _arcs[node]) {
    int previous = ends.first;
    // Points p and q between the ends e and f give a fan over e-p, p-q and q-f. Braces are
    // evaluated from left to right, so `previous` is read before it moves on.
    for (const int point : arc.points) block.Add({node, std::exchange(previous, point), point}, arc.count);
    block.Add({node, previous, ends.second}, arc.count);
  }
  _arcs.erase(node);
  WriteBlock(block, source);
}

// ---- what all blocks need ----

Block BlockSupplier::MakeHull(const std::vector<int>& vertices) const {
  std::vector<QORMathPoint> points;
  for (const int vertex : vertices) points.push_back(_mesh.points[vertex]);
  std::vector<Corners> hull;
  QuickHull3D(points, hull);
  Block block;
  // Hull corners are positions in `vertices`, not numbers of the mesh: in 7, 8, 9, 20 position 3
  // means vertex 20.
  for (const Corners& c : hull) block.Add({vertices[c[0]], vertices[c[1]], vertices[c[2]]}, 1);
  return block;
}

void BlockSupplier::AddRibbonQuad(int a, int b, int x, int y, int count, Block& block) const {
  if (count == 0) return;
  std::array q = count > 0 ? std::array{a, b, x, y} : std::array{b, a, y, x};
  const std::vector<QORMathPoint>& p = _mesh.points;
  // A twisted quad folds along its diagonal. This changes the cut from a-y to x-b, or back for a
  // negative count, so that the fourth corner never lies on the positive side of the first
  // triangle. The same quad with the opposite count therefore gets the other diagonal.
  if (_exact.Orientation3D(p[q[0]], p[q[1]], p[q[3]], p[q[2]]) > 0) q = {q[2], q[0], q[3], q[1]};
  block.Add({q[0], q[1], q[3]}, std::abs(count));
  block.Add({q[0], q[3], q[2]}, std::abs(count));
}

void BlockSupplier::WriteBlock(const Block& block, const QORPolyCell* source) {
  for (const auto& [sorted, count] : block.GetCounts()) {
    // Swapping two corners turns the triangle over. Unlike in `GetTriangles`, a count of 2 makes
    // one triangle that carries the 2.
    const Corners corners = count > 0 ? sorted : Corners{sorted[1], sorted[0], sorted[2]};
    _mesh.triangleFiliation.AddSource(_mesh.AddTriangle(corners, std::abs(count)), source);
  }
}

// In 4, 7, 9 the bar from 9 to 4 gives 1, as the search wraps around, and from 4 to 9 it gives -1.
// Both ends must be corners of the triangle, or the result means nothing.
int BlockSupplier::GetOrientation(int triangle, int a, int b) const {
  const Corners corners = _operand.GetCorners(triangle);
  return corners[(std::find(corners.begin(), corners.end(), a) - corners.begin() + 1) % 3] == b ? 1 : -1;
}

}  // namespace Poly::FPOffset
