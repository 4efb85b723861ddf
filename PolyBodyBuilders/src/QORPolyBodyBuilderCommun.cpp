/*
 * Edits a decorated mesh step by step: merges vertices and triangles that are the same, numbers
 * faces, and makes, orients and removes bars. The methods share the mesh with its layers and bars
 * through `_decorated`, and fail with E_FAIL while that is not initialised. Those that add bars
 * along borders differ just in the test they hand to AddBarsWhere, and most of those that remove
 * bars in the one for RemoveBarsWhere. Several tests read the faces of triangles, so faces must be
 * assigned before bars are made or removed by them.
 */
#include "QORPolyBodyBuilderCommun.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "PolyBarTriangles.h"
#include "PolyDecoMeshEdits.h"
#include "PolyIdenticalVertices.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORPolyHealCloseGapsOper.h"

using namespace Poly::Builders;

using Poly::IsInitialised;

namespace {

/// Appends what the layer holds for the vertex, as words that are equal when the values are identical.
template <int NbNumbers, class Value>
void AppendWords(const QORIPolyVertexLayer<Value>& layer, int vertex, std::vector<std::uint32_t>& words) {
  Value value;
  layer.Get(vertex, value);
  for (int i = 0; i < NbNumbers; ++i) words.push_back(PolyIdenticalVertices::WordOf(value[i]));
}

/// Adds bars on those borders of faces, and seams in them, for which `isWanted(low, sides)` holds, told the
/// lower end: along the triangles and in their order, one for each of them, or only where there is none yet.
template <class Test>
HRESULT AddBarsWhere(QORPolyDecoMeshBars* decorated, bool isOneEnough, Test isWanted) {
  if (!IsInitialised(decorated)) return E_FAIL;
  const QORIPolyMesh& mesh = *decorated->GetPolyMesh();
  const Poly::TriangleList corners = Poly::ReadCorners(mesh);
  std::vector<std::pair<int, int>> wanted;  // triangles and their corners
  // Bars are looked for around marked vertices. Besides those on borders of faces, this needs the
  // corners of triangles that use another vertex for their side, since a seam can run inside a
  // single face.
  std::vector<bool> isOnBorder = Poly::FindBorderVertices(mesh, decorated->GetFacetSupportLayer());
  for (int t = 1; t < std::ssize(corners); ++t)
    if (std::ranges::any_of(corners[t], [&](int v) { return decorated->GetVertexOfSide(v, t) != v; }))
      for (const int vertex : corners[t]) isOnBorder[vertex] = true;
  Poly::BarTriangles(corners, mesh.GetMaxVertexIndex(), &isOnBorder)
      .ForEachBar([&](int low, int, Poly::BarTriangles::Sides sides) {
        if (isWanted(low, sides))
          for (const auto& side : sides) wanted.emplace_back(side.triangle, side.corner);
      });
  // The bars come in the order of their ends. Sorting by triangle and corner makes the numbers of
  // the new bars follow the triangles.
  std::ranges::sort(wanted);
  QORPolyBars& bars = *decorated->GetPolyBars();
  for (const auto& [triangle, corner] : wanted) {
    // The bar runs the way its triangle does. Where two triangles meet and one bar is not enough,
    // each adds its own.
    const int from = corners[triangle][corner], to = corners[triangle][(corner + 1) % 3];
    int bar;
    if (!isOneEnough || !bars.FindBar(from, to)) bars.AddBar(from, to, bar);
  }
  return S_OK;
}

/// Removes the bars for which `isUnwanted(bar, faces)` holds, told the faces of the triangles there,
/// ascending.
template <class Test>
HRESULT RemoveBarsWhere(QORPolyDecoMeshBars* decorated, Test isUnwanted) {
  if (!IsInitialised(decorated)) return E_FAIL;
  QORPolyBars& bars = *decorated->GetPolyBars();
  QORRawCollint faces;
  for (int bar = 1, a, b; bar <= bars.GetMaxBarIndex(); ++bar) {
    if (FAILED(bars.GetBar(bar, a, b))) continue;
    decorated->GetPolyMesh()->GetTriangleNeighborsOfBar(a, b, faces);
    // The list is reused: the number of each triangle is replaced by that of its face. A face with
    // two triangles at the bar thus appears twice, side by side once sorted, and the tests rely on
    // that.
    for (int& entry : faces) entry = decorated->GetFacetSupportLayer()->Get(entry);
    std::sort(faces.begin(), faces.end());
    if (isUnwanted(bar, faces)) bars.RemoveBar(bar);
  }
  return S_OK;
}

/// Makes the bars that follow `bar` beyond its second vertex, or before its first one, run its way.
void OrientChain(QORPolyBars& bars, int bar, bool isForward, std::vector<bool>& isVisited) {
  // `isForward` picks an end as an index: 1 is the second vertex, 0 the first. Going forward from
  // a bar 4 to 7, a neighbour stored as 9 to 7 does not begin at 7, so it is flipped to 7 to 9 and
  // the walk goes on from 9. A closed chain ends at the first bar already visited.
  for (;;) {
    int ends[2], nextEnds[2];
    bars.GetBar(bar, ends[0], ends[1]);
    const QORRawCollint& there = bars.GetBarsOfVertex(ends[isForward]);
    const int* const next = std::find_if(there.begin(), there.end(), [&](int other) { return other != bar; });
    if (next == there.end() || isVisited[*next]) return;
    bar = *next;
    isVisited[bar] = true;
    bars.GetBar(bar, nextEnds[0], nextEnds[1]);
    if (nextEnds[!isForward] != ends[isForward]) bars.FlipBar(bar);
  }
}

// A wire of n points gives n - 1 stretches, and one with a single point gives none. Their bar is 0
// until AttachWires finds one.
std::vector<QORPolyBodyBuilderCommun::Stretch> GetStretches(const QORPolyDecoMeshBars::Wires& wires) {
  std::vector<QORPolyBodyBuilderCommun::Stretch> stretches;
  for (int wire = 1; wire <= wires.Size(); ++wire) {
    if (!wires[wire]) continue;
    const std::vector<QORMathPoint> points = Poly::ReadPoints(*wires[wire]);
    for (std::size_t i = 1; i < points.size(); ++i) stretches.push_back({wire, points[i - 1], points[i], 0});
  }
  return stretches;
}

}  // namespace

// ---- vertices and triangles ----

HRESULT QORPolyBodyBuilderCommun::MergeIdenticalVertices(bool checkFaces, bool withNormals,
                                                         bool withTexCoords) {
  if (!IsInitialised(_decorated) || _decorated->GetPolyMesh()->GetNbVertices() == 0) return E_FAIL;
  const PolyIdenticalVertices identical(*_decorated->GetPolyMesh());
  const QORRawCollint vertices = identical.GetAllVertices();
  const auto* const normals = withNormals ? _decorated->GetNormalLayer() : nullptr;
  const auto* const textures = withTexCoords ? _decorated->GetTexCoordLayer() : nullptr;
  const std::vector<int> faces = checkFaces ? Poly::FindVertexFaces(*_decorated) : std::vector<int>();
  std::vector<std::uint32_t> words;
  words.reserve(std::size_t(vertices.Size()) * (checkFaces + (normals ? 3 : 0) + (textures ? 2 : 0)));
  for (const int vertex : vertices) {
    // Negative entries become 0, so vertices without one definite face count as equal in this
    // respect.
    if (checkFaces) words.push_back(std::max(faces[vertex], 0));
    if (normals) AppendWords<3>(*normals, vertex, words);
    if (textures) AppendWords<2>(*textures, vertex, words);
  }

  // Tells for each vertex which one replaces it; a vertex that stays is mapped to itself.
  const std::vector<int> kept = identical.FindFirstOfSame(vertices, words);
  for (const int vertex : vertices) {
    // Types are settled before the merge, while both vertices can still be asked. When faces are
    // checked, the kept vertex takes the higher type: 2 merged into 1 leaves 2. Otherwise the type
    // of the vertex that goes is reset and the kept one retains its own. A kept vertex gets 0
    // here, which skips both steps.
    const int type = kept[vertex] == vertex ? 0 : _decorated->GetVertexType(vertex);
    if (type && !checkFaces) _decorated->SetVertexType(vertex, QORPolyDecoMeshBars::OrdinaryVertex);
    if (type && checkFaces && type > _decorated->GetVertexType(kept[vertex]))
      _decorated->SetVertexType(kept[vertex], type);
  }
  return _decorated->MergeVertices(kept);
}

HRESULT QORPolyBodyBuilderCommun::MergeIdenticalTriangles() {
  if (!IsInitialised(_decorated) || _decorated->GetPolyMesh()->GetNbTriangles() == 0) return E_FAIL;
  QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  // The repeated triangles are all found before the first is removed, so the corners read here
  // still fit the mesh. If a removal fails, the earlier ones stay done.
  for (const int triangle : Poly::FindRepeatedTriangles(*_decorated, Poly::ReadCorners(mesh), false))
    if (const HRESULT result = mesh.RemoveTriangle(triangle); FAILED(result)) return result;
  return S_OK;
}

// Raises the vertices where several faces meet to PolyVertex; the types of the others are left as
// they are.
HRESULT QORPolyBodyBuilderCommun::IdentifyPolyVertices() {
  if (!IsInitialised(_decorated)) return E_FAIL;
  const std::vector<int> faces = Poly::FindVertexFaces(*_decorated);
  for (int vertex = 1; vertex < std::ssize(faces); ++vertex)
    if (faces[vertex] == Poly::SeveralFaces)
      _decorated->SetVertexType(vertex, QORPolyDecoMeshBars::PolyVertex);
  return S_OK;
}

HRESULT QORPolyBodyBuilderCommun::FillNNormalsLayerDefault() {
  if (!IsInitialised(_decorated)) return E_FAIL;
  if (!_decorated->GetNormalLayer()) *_decorated->GetNNormalsLayer() = {};
  Poly::FillFaceValues(*_decorated, _decorated->GetNormalLayer(), *_decorated->GetNNormalsLayer());
  return S_OK;
}

HRESULT QORPolyBodyBuilderCommun::Heal(float tolerance) {
  if (!IsInitialised(_decorated)) return E_FAIL;
  // Written as a negation so that NaN is refused as well. A tolerance of 0 is accepted.
  if (!(tolerance >= 0) || std::isinf(tolerance)) return E_INVALIDARG;
  return QORPolyHealCloseGapsOper(*_decorated, tolerance).Run();
}

HRESULT QORPolyBodyBuilderCommun::ComputeToleranceUsingBoundingBox(int divisor, float& tolerance) const {
  if (!IsInitialised(_decorated) || divisor == 0) return E_FAIL;
  const QORMathBox box = Poly::GetBoxOfVertices(*_decorated->GetPolyMesh());
  if (box.IsEmpty()) return E_FAIL;
  tolerance = static_cast<float>(box.GetDiagonal().z) / static_cast<float>(divisor);
  return S_OK;
}

// ---- faces ----

HRESULT QORPolyBodyBuilderCommun::FlagConnectedFaces(QORMapOfIntToInt* previous) {
  int last;
  if (!IsInitialised(_decorated) || FAILED(_decorated->GetMaxKeyForTriangles(last))) return E_FAIL;
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  // In the worst case each triangle is a piece of its own and needs a new number, which must not
  // overflow.
  if (last > INT_MAX - mesh.GetNbTriangles()) return E_FAIL;
  QORPolySurfaceFacetSupportLayer& faces = *_decorated->GetFacetSupportLayer();
  const std::vector<int> firsts = Poly::FindPieces(*_decorated);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    // The first triangle of a piece takes the next number and the others copy it from there, so it
    // must come before them. With 7 as the highest number and the pieces {1, 2} and {3}, triangle
    // 1 gets 8, triangle 2 reads 8 from it and triangle 3 gets 9.
    const bool isFirst = firsts[triangle] == triangle;
    const int face = isFirst ? ++last : faces.Get(firsts[triangle]);
    // The old face must be read before it is overwritten below. The map leads from new faces to
    // old ones, and several pieces of one old face share its value.
    if (isFirst && previous) previous->Update(face, faces.Get(triangle));
    faces.Set(triangle, face);
  }
  return S_OK;
}

// Triangles beyond the end of the partition, or whose subset is 0, keep the face they have.
HRESULT QORPolyBodyBuilderCommun::FillTriangleSupportFromPartition(Poly::DisjointSets& partition) {
  if (!IsInitialised(_decorated)) return E_FAIL;
  for (const int triangle : QORIPolyMeshTriangleIterator(_decorated->GetPolyMesh()))
    if (const int subset = triangle < partition.Size() ? partition.Find(triangle) : 0)
      _decorated->GetFacetSupportLayer()->Set(triangle, subset);
  return S_OK;
}

// ---- making bars ----

HRESULT QORPolyBodyBuilderCommun::AttachWires(std::vector<Stretch>* stretches) {
  // Turns the wires into bars along the triangle sides that join the same positions. The wires are
  // used up: they are copied into stretches and then removed, even where no side fits.
  if (!IsInitialised(_decorated)) return E_FAIL;
  std::vector<Stretch> own;
  std::vector<Stretch>& all = stretches ? *stretches : own;
  all = GetStretches(_decorated->GetWires());
  _decorated->GetWires().RemoveAll();
  if (all.empty()) return S_OK;

  // The ends of stretches are numbered by position, from 1.
  const QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const PolyIdenticalVertices identical(mesh);
  Poly::Map<PolyIdenticalVertices::Key, int, PolyIdenticalVertices::Comparator> numbers;
  // Equal positions get the same number, because a second Insert with the same key has to leave
  // the first number in place.
  const auto numberOf = [&](const QORMathPoint& position) {
    numbers.Insert(identical.KeyOf(position), static_cast<int>(numbers.Size()) + 1);
    return *numbers.Find(identical.KeyOf(position));
  };
  const auto endsOf = [&](const Stretch& stretch) {
    return std::minmax({numberOf(stretch.from), numberOf(stretch.to)});
  };
  // The smaller end comes first in the key, so a stretch fits a side whichever way either of them
  // runs.
  QORMapOfIntIntToInt firstBars;  // by ends
  for (const Stretch& stretch : all) firstBars.Insert(endsOf(stretch), 0);
  // Stays 0 for vertices where no stretch ends, and for the corner 0 of triangles that do not
  // exist. Numbers begin at 1, so a pair with a 0 in it is not among the keys.
  std::vector<int> numberAt(mesh.GetMaxVertexIndex() + 1);
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    numbers.Locate(identical.KeyOf(Poly::PositionOf(mesh, vertex)), numberAt[vertex]);

  for (const auto& corners : Poly::ReadCorners(mesh))
    for (int i = 0, bar; i < 3; ++i) {
      const int from = corners[i], to = corners[(i + 1) % 3];
      int* const first =
          numberAt[from] ? firstBars.Find(std::minmax({numberAt[from], numberAt[to]})) : nullptr;
      // Two triangles on the same stretch both add a bar, each in its own direction; the stretch
      // remembers the first.
      if (first && SUCCEEDED(_decorated->GetPolyBars()->AddBar(from, to, bar)) && !*first) *first = bar;
    }
  // The key is there for each stretch, as all were inserted above. The bar stays 0 if no triangle
  // has such a side.
  for (Stretch& stretch : all) stretch.bar = *firstBars.Find(endsOf(stretch));
  return S_OK;
}

// A bar with a single triangle is on the rim of the mesh.
HRESULT QORPolyBodyBuilderCommun::FillPolyBarsFromEdgeVertices() {
  return AddBarsWhere(_decorated, true,
                      [](int, Poly::BarTriangles::Sides sides) { return sides.size() == 1; });
}

HRESULT QORPolyBodyBuilderCommun::FillPolyBarsFromTriangleSupport() {
  // May be null here: AddBarsWhere checks the mesh before it calls the test, so the pointer is not
  // followed in that case.
  const auto* const faces = _decorated ? _decorated->GetFacetSupportLayer() : nullptr;
  return AddBarsWhere(_decorated, false, [&](int, Poly::BarTriangles::Sides sides) {
    // Takes just the plain case of two triangles with different faces, both assigned. Each side
    // gets a bar, so the two faces have one each.
    if (sides.size() != 2) return false;
    const int one = faces->Get(sides[0].triangle), other = faces->Get(sides[1].triangle);
    return one && other && one != other;
  });
}

// Unlike FillPolyBarsFromTriangleSupport this copes with any number of triangles at a bar, finds
// seams inside a face, and makes one bar per place.
HRESULT QORPolyBodyBuilderCommun::FillPolyBarsFromFaceBorders() {
  const auto* const faces = _decorated ? _decorated->GetFacetSupportLayer() : nullptr;
  std::vector<std::array<int, 3>> beside;  // the face of each triangle, and the vertices of its side there
  return AddBarsWhere(_decorated, true, [&](int low, Poly::BarTriangles::Sides sides) {
    beside.clear();
    for (const auto& [high, triangle, corner, isForward] : sides)
      if (const int face = faces->Get(triangle))
        beside.push_back(
            {face, _decorated->GetVertexOfSide(low, triangle), _decorated->GetVertexOfSide(high, triangle)});
    // Sorting puts the triangles of a face next to each other, and if the first and last of such a
    // group are equal, so are all between. Face 3 with the vertices 5, 6 on both sides needs no
    // bar; with 5, 6 on one side and 5, 9 on the other it has a seam there.
    std::ranges::sort(beside);
    for (auto first = beside.begin(), next = first; first != beside.end(); first = next) {
      next = std::find_if(first, beside.end(), [&](const auto& side) { return side[0] != (*first)[0]; });
      // A face ends where it has an odd number of triangles.
      if ((next - first) % 2 == 1 || *first != next[-1]) return true;
    }
    return false;
  });
}

// ---- tidying bars ----

HRESULT QORPolyBodyBuilderCommun::FlagBarsUniform() {
  if (!IsInitialised(_decorated)) return E_FAIL;
  for (int bar = 1; bar <= _decorated->GetPolyBars()->GetMaxBarIndex(); ++bar)
    _decorated->GetBarSupportLayer()->Set(bar, 1);
  return S_OK;
}

HRESULT QORPolyBodyBuilderCommun::OrientAllBars() {
  if (!IsInitialised(_decorated)) return E_FAIL;
  QORPolyBars& bars = *_decorated->GetPolyBars();
  std::vector<bool> isVisited(bars.GetMaxBarIndex() + 1);
  // The bar with the lowest number in a chain keeps its direction, and the rest are turned to
  // follow it, first beyond its second vertex and then before its first.
  for (int bar = 1, a, b; bar <= bars.GetMaxBarIndex(); ++bar) {
    if (isVisited[bar] || FAILED(bars.GetBar(bar, a, b))) continue;
    isVisited[bar] = true;
    for (const bool isForward : {true, false}) OrientChain(bars, bar, isForward, isVisited);
  }
  return S_OK;
}

// A bar is full if some face lies on two sides of it: the faces 3, 3 or 3, 3, 4 count, 3, 4 do
// not. Triangles without a face share the number 0 and count alike. With `keepSupported`, bars
// that have a support stay.
HRESULT QORPolyBodyBuilderCommun::RemoveFullBars(bool keepSupported) {
  return RemoveBarsWhere(_decorated, [&](int bar, const QORRawCollint& faces) {
    return std::adjacent_find(faces.begin(), faces.end()) != faces.end() &&
           !(keepSupported && _decorated->GetBarSupportLayer()->Get(bar));
  });
}

// Counts triangles, not different faces: a bar with the faces 3, 3 has two entries and stays.
HRESULT QORPolyBodyBuilderCommun::RemoveHoleBars() {
  return RemoveBarsWhere(_decorated, [](int, const QORRawCollint& faces) { return faces.Size() == 1; });
}

HRESULT QORPolyBodyBuilderCommun::RemoveNonManiolfdBars() {
  return RemoveBarsWhere(_decorated, [](int, const QORRawCollint& faces) { return faces.Size() > 2; });
}

HRESULT QORPolyBodyBuilderCommun::RemoveLooseBars() {
  return RemoveBarsWhere(_decorated, [](int, const QORRawCollint& faces) { return faces.IsEmpty(); });
}

HRESULT QORPolyBodyBuilderCommun::RemoveRedondantBars() {
  if (!IsInitialised(_decorated)) return E_FAIL;
  QORPolyBars& bars = *_decorated->GetPolyBars();
  // Of several bars between the same two vertices, the one that FindBar returns stays.
  for (int bar = 1, a, b; bar <= bars.GetMaxBarIndex(); ++bar)
    if (SUCCEEDED(bars.GetBar(bar, a, b)) && bars.FindBar(a, b) != bar) bars.RemoveBar(bar);
  return S_OK;
}
