#include "PolyOverlayUnreachedShells.h"

#include <algorithm>
#include <iterator>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlaySurfaceProbe.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORBVHTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

bool IsUnreached(QORPolyOverlayFace* face, int triangle) {
  return !(face->flags & QORPolyOverlayFace::Visited) && !face->IsTriangleVisited(triangle) &&
         !IsTriangleKept(face, triangle);
}

bool IsConnected(QORPolyOverlayFace* face) {
  std::vector<int> found;
  std::vector<bool> isFound;
  const auto add = [&](int triangle) {
    if (triangle >= std::ssize(isFound)) isFound.resize(triangle + 1);
    if (!isFound[triangle]) found.push_back(triangle);
    isFound[triangle] = true;
  };
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    add(triangle);
    break;
  }
  for (std::size_t i = 0; i < found.size(); ++i) {
    int corners[3];
    if (FAILED(GetTriangleVertices(face, found[i], corners))) continue;
    for (int k = 0; k < 3; ++k)
      for (const OrientedTriangle& next : EdgeTriangles(face, corners[k], corners[(k + 1) % 3]))
        if (next.face == face) add(next.triangle);
  }
  return std::ssize(found) == face->mesh->GetNbTriangles();
}

}  // namespace

void MarkDisconnectedFaces(QORPolyOverlayOperand* operand) {
  for (QORPolyOverlayFace* face : operand->faces)
    if (face->IsUntouched() && !IsConnected(face)) face->MarkTouched();
}

UnreachedShells::UnreachedShells(QORPolyOverlayOperand* operand)
    : _overlay(*operand->overlay), _shellOf(_overlay.GetMaxCellId() + 1) {
  for (QORPolyOverlayFace* face : operand->faces) {
    if (face->flags & QORPolyOverlayFace::Visited) continue;
    int previous = NoShell;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (!IsUnreached(face, triangle)) continue;
      if (ShellOf(face, triangle) == NoShell) Collect(face, triangle);
      const int shell = ShellOf(face, triangle);
      if ((face->flags & QORPolyOverlayFace::Reached) || (previous != NoShell && previous != shell))
        _shareAFace = true;
      previous = shell;
    }
  }
}

int& UnreachedShells::ShellOf(const QORPolyOverlayFace* face, int triangle) {
  std::vector<int>& ofFace = _shellOf[face->id];
  if (triangle >= std::ssize(ofFace)) ofFace.resize(triangle + 1, NoShell);
  return ofFace[triangle];
}

void UnreachedShells::Collect(QORPolyOverlayFace* seedFace, int seed) {
  const int shell = static_cast<int>(_shells.size());
  auto& triangles = _shells.emplace_back().triangles;
  triangles.emplace_back(seedFace, seed);
  ShellOf(seedFace, seed) = shell;
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    const auto [face, triangle] = triangles[i];
    int corners[3];
    if (FAILED(GetTriangleVertices(face, triangle, corners))) continue;
    for (int k = 0; k < 3; ++k) {
      int a = corners[k], b = corners[(k + 1) % 3];
      QORPolyOverlayCell* const owner = GetOverlayCellOfBar(face, a, b);
      for (const OrientedTriangle& next : EdgeTriangles(owner, a, b)) {
        if (!IsUnreached(next.face, next.triangle) || ShellOf(next.face, next.triangle) != NoShell) continue;
        ShellOf(next.face, next.triangle) = shell;
        triangles.emplace_back(next.face, next.triangle);
      }
    }
  }
}

HRESULT UnreachedShells::Add(Shell& shell, QORPolyOverlayBodyBuilder* builder, int value) {
  if (!builder) return S_OK;
  auto& triangles = shell.triangles;
  std::stable_sort(triangles.begin(), triangles.end(),
                   [](const auto& a, const auto& b) { return a.first->id < b.first->id; });
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    const auto [face, triangle] = triangles[i];
    int corners[3];
    if (FAILED(GetTriangleVertices(face, triangle, corners))) return E_FAIL;
    builder->AddTriangle(triangle, corners, value);
    UpdateOtherOperandWN(face, triangle, value);
    const bool endsFace = i + 1 == triangles.size() || triangles[i + 1].first != face;
    if (const HRESULT code = endsFace ? builder->BuildFaces(face, false) : S_OK; FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT UnreachedShells::AddAll(QORPolyOverlayBodyBuilder* builder, int value) {
  for (Shell& shell : _shells)
    if (const HRESULT code = Add(shell, builder, value); FAILED(code)) return code;
  return S_OK;
}

HRESULT UnreachedShells::AddLumps(QORPolyOverlayBodyBuilder* builder, int value) {
  for (Shell& shell : _shells) {
    double volume = 0;
    for (const auto& [face, triangle] : shell.triangles)
      volume += GetTriangleVolumeContribution(_overlay, Triangle(face, triangle));
    if (volume <= 0) continue;
    shell.state = Shell::Decided;
    if (const HRESULT code = Add(shell, builder, value); FAILED(code)) return code;
  }
  return S_OK;
}

/// Two shells can each lie below the other, so rays pass through those that wait.
std::optional<ComponentProbe> UnreachedShells::FindProbe(const QORBVHTree& tree, int shell) {
  FindTriangleBelow search;
  search.SetFilter([this](QORPolyOverlayFace* face, int triangle) {
    const int other = ShellOf(face, triangle);
    return other == NoShell || _shells[other].state != Shell::Waiting;
  });
  for (const auto& [face, triangle] : _shells[shell].triangles)
    if (ComponentProbe probe;
        probe.Shoot(search, tree, face, triangle) && ShellOf(probe.face, probe.triangle) == shell)
      return probe;
  return std::nullopt;
}

/// Returns true if a face of the shell has met the other operand, here or in another shell.
bool UnreachedShells::MayTouchOther(const Shell& shell) {
  constexpr unsigned Met =
      QORPolyOverlayFace::Inside | QORPolyOverlayFace::Outside | QORPolyOverlayFace::HasLostOverlap;
  return std::ranges::any_of(shell.triangles, [](const auto& key) { return (key.first->flags & Met) != 0; });
}

/// Asks at the largest triangles. Those that lie on the other operand tell by how they lie there, others by
/// what surrounds them. Of a machine part and its near copy, nearly all lie on each other.
unsigned UnreachedShells::FindMarks(const Shell& shell, const SurfaceProbe& other,
                                    const ComponentClassifier& classifier) const {
  struct Place {
    QORMathPoint corners[3];
    QORMathPoint middle;
    QORMathVector normal;
  };
  std::vector<Place> places;
  for (const auto& [face, triangle] : shell.triangles) {
    Place& place = places.emplace_back();
    auto& [a, b, c] = place.corners;
    face->mesh->GetTrianglePoints(triangle, a, b, c);
    place.middle = a + ((b - a) + (c - a)) * (1.0 / 3);
    place.normal = (b - a) ^ (c - a);
  }
  constexpr std::ptrdiff_t MostPlaces = 10;
  const auto end = places.begin() + std::min(std::ssize(places), MostPlaces);
  std::partial_sort(places.begin(), end, places.end(), [](const Place& a, const Place& b) {
    return a.normal.SquareNorm() > b.normal.SquareNorm();
  });

  const QORPolyBodyOverlayOptions& options = _overlay.GetOptions();
  const double tolerance = options.DoTolerant() ? options.GetOverlayingTolerance() : 0;
  const QORPolyOverlayOperand* const own = shell.triangles.front().first->operand;
  double inside = 0, outside = 0, flushInside = 0, flushOutside = 0;
  for (auto place = places.begin(); place != end; ++place) {
    const double area = place->normal.Norm();
    if (const int sense = other.FindParallel(place->middle, place->normal, tolerance))
      (classifier.IsFlushInside(own, sense < 0) ? flushInside : flushOutside) += area;
    else if (const std::optional<int> depth = other.GetDepth(place->middle, tolerance))
      (*depth != 0 ? inside : outside) += area;
  }
  // A surface may rest on a solid with a part of it, and stay whole. Of a solid, that part has to go.
  const bool isSurface = !(own->dimensions & QORPolyOverlayOperand::Solids);
  if (isSurface && inside + outside == 0)
    // It may slope away from the solid so little that only its corners are clearly on a side.
    for (auto place = places.begin(); place != end; ++place)
      for (const QORMathPoint& corner : place->corners) {
        constexpr double WayToMiddle = 0.01;
        const QORMathPoint beside = corner + (place->middle - corner) * WayToMiddle;
        if (const std::optional<int> depth = other.GetDepth(beside, tolerance))
          (*depth != 0 ? inside : outside) += place->normal.Norm();
      }
  if (!isSurface || inside + outside == 0) {
    inside += flushInside;
    outside += flushOutside;
  }
  // A flake, whose triangles lie back to back, may do as it likes.
  const double least = 0.05 * (inside + outside);
  if (inside > least && outside > least) return QORPolyOverlayFace::Inside | QORPolyOverlayFace::Outside;
  if (inside + outside == 0) return 0;
  return inside >= outside ? QORPolyOverlayFace::Inside : QORPolyOverlayFace::Outside;
}

HRESULT UnreachedShells::AddKept(QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier) {
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(_overlay, 2, AllOperands);
  if (!tree) return E_FAIL;
  std::optional<SurfaceProbe> other;
  std::vector<int> stack;
  for (int shell = static_cast<int>(_shells.size()); shell-- > 0;) stack.push_back(shell);
  while (!stack.empty()) {
    Shell& shell = _shells[stack.back()];
    if (shell.state == Shell::Decided) {
      stack.pop_back();
      continue;
    }
    shell.state = Shell::Waiting;
    QORPolyOverlayFace* const face = shell.triangles.front().first;
    int value = 0;
    if (classifier.NeedsOnlyOtherOperand() && MayTouchOther(shell)) {
      if (!other) other.emplace().Add(_overlay.GetOperand(1 - face->operand->index));
      const unsigned marks = FindMarks(shell, *other, classifier);
      const bool isInside = marks & QORPolyOverlayFace::Inside,
                 isOutside = marks & QORPolyOverlayFace::Outside;
      // It lacks a curve. If it went to one side as a whole, a thin plate and a part with small features
      // could seem to have nothing in common.
      if (isInside && isOutside) return E_FAIL;
      if (isInside || isOutside) {
        shell.state = Shell::Decided;
        if (classifier.ClassifyByMarks(face, isInside, isOutside, value))
          if (const HRESULT code = Add(shell, builder, value); FAILED(code)) return code;
        continue;
      }
    }
    const std::optional<ComponentProbe> probe = FindProbe(*tree, stack.back());
    if (!probe) return E_FAIL;
    const int below = probe->below ? ShellOf(probe->below, probe->triangleBelow) : NoShell;
    if (below != NoShell && _shells[below].state == Shell::Open) {
      stack.push_back(below);
      continue;
    }
    shell.state = Shell::Decided;
    if (classifier.ClassifyByNearestTriangle(probe->face, probe->triangle, probe->vertex, probe->below,
                                             probe->triangleBelow, value))
      if (const HRESULT code = Add(shell, builder, value); FAILED(code)) return code;
  }
  return S_OK;
}

}  // namespace PolyOverlay
