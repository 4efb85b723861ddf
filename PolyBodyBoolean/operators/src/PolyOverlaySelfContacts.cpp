#include "PolyOverlaySelfContacts.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyIndexGraph.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// Makes a number of the positions of triangles, in their order. Lists that differ in a single coordinate
/// never have the same one.
class ShapeNumber {
 public:
  void Add(const QORIPolyMesh& mesh) {
    QORMathPoint corners[3];
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
      for (const QORMathPoint& corner : corners)
        for (const int axis : {0, 1, 2}) Add(_ofAxes[axis], std::bit_cast<std::uint64_t>(corner[axis]));
    }
  }
  std::uint64_t Get() const {
    std::uint64_t number = 1;
    for (const std::uint64_t ofAxis : _ofAxes) Add(number, ofAxis);
    return number;
  }

 private:
  /// Maps different numbers to different ones, whichever of its two operands they are.
  static void Add(std::uint64_t& number, std::uint64_t next) {
    number = (number ^ next) * 0x9E3779B97F4A7C15u;
    number ^= number >> 32;
  }

  std::uint64_t _ofAxes[3] = {};
};

/// What the body of an operand remembers. Placed, or on a grid, the operand has another shape than its body:
/// rounding may have parted solids that touch.
class KnownShape {
 public:
  explicit KnownShape(const QORPolyOverlayOperand& operand) : _body(*operand.body) {
    ShapeNumber number;
    for (const QORPolyOverlayFace* face : operand.faces) number.Add(*face->mesh);
    _number = number.Get();
  }
  bool IsSimple() const { return _number != 0 && _body.GetSimpleShape() == _number; }
  void NoteSimple() const { _body.NoteSimpleShape(_number); }

 private:
  const QORPolyBody& _body;
  std::uint64_t _number;
};

/// The triangles of an operand that have an area. Their corners are one where they lie at one place.
struct Surface {
  std::vector<Triangle> keys;
  Poly::MeshArrangement::MeshAccess mesh;  ///< its triangles have the places of their keys

  Surface(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode) {
    for (const QORPolyOverlayFace* face : operand.faces) {
      const auto first = static_cast<int>(mesh.points.size()) - 1;  // vertices count from 1
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        auto& [a, b, c] = mesh.corners.emplace_back();
        face->mesh->GetTriangle(triangle, a, b, c);
        for (int* corner : {&a, &b, &c}) *corner += first;
        keys.emplace_back(face, triangle);
      }
      for (int vertex = 1; vertex <= face->mesh->GetMaxVertexIndex(); ++vertex)
        face->mesh->GetVertexPosition(vertex, mesh.points.emplace_back());
    }
    const std::vector<int> places = Poly::WeldPoints(mesh.points, mode);
    for (auto& corners : mesh.corners)
      for (int& corner : corners) corner = places[corner];
    RemoveFlatTriangles(mode);
  }

  QORMathBox GetBox(int triangle) const {
    return {mesh.Corner(triangle, 0), mesh.Corner(triangle, 1), mesh.Corner(triangle, 2)};
  }

  /// What the triangle encloses together with the first point.
  double GetVolume(int triangle) const {
    const QORMathPoint& origin = mesh.points[0];
    return (mesh.Corner(triangle, 0) - origin) *
           ((mesh.Corner(triangle, 1) - origin) ^ (mesh.Corner(triangle, 2) - origin)) / 6;
  }

  /// Searches only where the body does not remember that there are none.
  std::vector<Poly::MeshArrangement::Contact> FindContacts(const KnownShape& shape,
                                                           Poly::ThreadMode mode) const {
    if (shape.IsSimple()) return {};
    const Poly::MeshArrangement::TriangleTree tree(mesh, mode);
    auto contacts = Poly::MeshArrangement::IntersectionSearch(mesh, tree, mode).Run();
    if (contacts.empty()) shape.NoteSimple();
    return contacts;
  }

  /// Tells for each triangle the first one of its shell, which hangs together by sides that two triangles
  /// share. Solids that have only an edge in common are shells of their own.
  std::vector<int> FindShells() const {
    const auto nbPoints = static_cast<int>(mesh.points.size());
    const auto trianglesAt =
        Poly::IndexGraph::Build(mesh.Size(), nbPoints, [&](int triangle, const auto& name) {
          for (const int corner : mesh.corners[triangle]) name(corner);
        });
    Poly::DisjointSets shells(mesh.Size());
    struct Side {
      int count = 0, first, last;
    };
    std::vector<Side> sides(mesh.points.size());  // from one low end, by their high ends
    for (int low = 0; low < nbPoints; ++low) {
      const auto forEachHigh = [&](const auto& act) {
        for (const int triangle : trianglesAt[low])
          for (const int high : mesh.corners[triangle])
            if (high > low) act(triangle, sides[high]);
      };
      forEachHigh([](int triangle, Side& side) { (side.count++ == 0 ? side.first : side.last) = triangle; });
      forEachHigh([&](int, Side& side) {
        if (std::exchange(side.count, 0) == 2) shells.Unite(side.first, side.last);
      });
    }
    return shells.FindAll();
  }

 private:
  void RemoveFlatTriangles(Poly::ThreadMode mode) {
    const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
    const std::vector<int> kept = Poly::Select(keys.size(), mode, [&](int t) {
      return !arithmetic.AreColinear(mesh.Corner(t, 0), mesh.Corner(t, 1), mesh.Corner(t, 2));
    });
    if (kept.size() == keys.size()) return;
    for (std::size_t i = 0; i < kept.size(); ++i) {
      keys[i] = keys[kept[i]];
      mesh.corners[i] = mesh.corners[kept[i]];
    }
    keys.resize(kept.size());
    mesh.corners.resize(kept.size());
  }
};

/// Returns true if the box of one shell lies in that of another one.
bool MayShellsBeNested(const Surface& surface, const std::vector<int>& shellOf) {
  std::vector<QORMathBox> boxes(shellOf.size());
  for (int triangle = 0; triangle < surface.mesh.Size(); ++triangle)
    boxes[shellOf[triangle]].AddInside(surface.GetBox(triangle));
  std::vector<int> shells;
  QORMathBox all;
  for (int shell = 0; shell < std::ssize(boxes); ++shell)
    if (shellOf[shell] == shell) {
      shells.push_back(shell);
      all.AddInside(boxes[shell]);
    }

  int axis = 0;
  for (const int other : {1, 2})
    if (all.GetDiagonal()[other] > all.GetDiagonal()[axis]) axis = other;
  std::ranges::sort(shells, {}, [&](int shell) { return boxes[shell].GetLow()[axis]; });
  const auto isIn = [&](int shell, int other) {
    return boxes[other].IsContaining(boxes[shell].GetLow()) &&
           boxes[other].IsContaining(boxes[shell].GetHigh());
  };
  for (auto shell = shells.begin(); shell != shells.end(); ++shell)
    for (auto next = shell + 1;
         next != shells.end() && boxes[*next].GetLow()[axis] <= boxes[*shell].GetHigh()[axis]; ++next)
      if (isIn(*next, *shell) || isIn(*shell, *next)) return true;
  return false;
}

}  // namespace

std::uint64_t GetShapeNumber(const QORPolyBody& body) {
  ShapeNumber number;
  for (const QORPolyFace* face : body.GetFaces())
    if (const QORIPolyMesh* const mesh = face->GetMesh()) number.Add(*mesh);
  return number.Get();
}

Shells::Shells(const QORPolyBodyOverlay& overlay) {
  int nbBefore = 0;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    const Surface surface(*operand, overlay.GetThreadMode());
    const std::vector<int> shellOf = surface.FindShells();
    for (int triangle = 0; triangle < surface.mesh.Size(); ++triangle) {
      const int shell = nbBefore + shellOf[triangle];
      _ofTriangles.Insert(surface.keys[triangle], shell);
      Tip corners[3];
      if (FAILED(GetTriangleTipHandles(overlay, surface.keys[triangle], corners))) continue;
      for (const Tip& corner : corners)
        if (_ofTips.Insert(corner, shell) == S_FALSE && *_ofTips.Find(corner) != shell)
          _ofTips.Update(corner, Several);
    }
    nbBefore += surface.mesh.Size();
  }
}

KeySet<Triangle> FindSelfContacts(const QORPolyBodyOverlay& overlay) {
  KeySet<Triangle> found;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    const KnownShape shape(*operand);
    if (shape.IsSimple()) continue;
    const Surface surface(*operand, overlay.GetThreadMode());
    for (const auto& contact : surface.FindContacts(shape, overlay.GetThreadMode()))
      for (const int triangle : {contact.first, contact.second}) found.Insert(surface.keys[triangle]);
  }
  return found;
}

bool AreShellsPlainSolids(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode) {
  const Surface surface(operand, mode);
  const std::vector<int> shellOf = surface.FindShells();
  std::vector<double> volumes(shellOf.size());
  for (int triangle = 0; triangle < surface.mesh.Size(); ++triangle)
    volumes[shellOf[triangle]] += surface.GetVolume(triangle);
  if (std::ranges::any_of(volumes, [](double volume) { return volume < 0; })) return false;
  const bool isOneShell = std::ranges::adjacent_find(shellOf, std::not_equal_to()) == shellOf.end();
  return (isOneShell || !MayShellsBeNested(surface, shellOf)) &&
         surface.FindContacts(KnownShape(operand), mode).empty();
}

}  // namespace PolyOverlay
