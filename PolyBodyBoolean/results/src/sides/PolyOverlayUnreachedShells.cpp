// The result of a boolean is first flooded over the surface, from where the operands touch. Shells that no
// flood reaches touch nothing, so one place on each decides about all of it: a ray goes down from there, and
// the side of the triangle that it meets first says where the shell lies.
//
// If that triangle belongs to a shell about which nothing is known yet, this one has its turn first, from a
// stack. Two shells can each lie below the other, so rays pass through those that wait there.

#include "PolyOverlayUnreachedShells.h"

#include <algorithm>
#include <iterator>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayShapes.h"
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

// Floods mark either a whole face or single triangles, so both marks have to be looked at.
bool IsUnreached(QORPolyOverlayFace* face, int triangle) {
  return !(face->flags & QORPolyOverlayFace::Visited) && !face->IsTriangleVisited(triangle) &&
         IsInPlay(face, triangle);
}

// Spreads from the first triangle over the edges within the face and compares the number found
// with that of the mesh. `found` is queue and result in one, so the loop goes by index while `add`
// appends. A face without triangles counts as connected, since 0 equals 0.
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
    // The triangle still counts as found, but nothing is reached through it.
    if (FAILED(GetTriangleVertices(face, found[i], corners))) continue;
    for (int k = 0; k < 3; ++k)
      for (const OrientedTriangle& next : EdgeTriangles(face, corners[k], corners[(k + 1) % 3]))
        if (next.face == face) add(next.triangle);
  }
  return std::ssize(found) == face->mesh->GetNbTriangles();
}

}  // namespace

// Has to run before the floods. Faces that are already touched need no test, since they are not
// taken whole anyway.
void MarkDisconnectedFaces(QORPolyOverlayOperand* operand) {
  for (QORPolyOverlayFace* face : operand->faces)
    if (face->IsUntouched() && !IsConnected(face)) face->MarkTouched();
}

// Gives the unreached triangles their shell numbers and finds out on the way whether a face is
// shared. The rows of `_shellOf` go by cell identifier, hence one more than the greatest of them.
UnreachedShells::UnreachedShells(QORPolyOverlayOperand* operand)
    : _overlay(*operand->overlay), _shellOf(_overlay.GetMaxCellId() + 1) {
  for (QORPolyOverlayFace* face : operand->faces) {
    if (face->flags & QORPolyOverlayFace::Visited) continue;
    int previous = NoShell;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (!IsUnreached(face, triangle)) continue;
      if (ShellOf(face, triangle) == NoShell) Collect(face, triangle);
      const int shell = ShellOf(face, triangle);
      // `previous` is the shell of the last unreached triangle of this face. With shells 0, 0, 1
      // the third triangle differs from the second. Comparing neighbours is enough, since a
      // sequence with two different numbers has a place where they meet.
      if ((face->flags & QORPolyOverlayFace::Reached) || (previous != NoShell && previous != shell))
        _shareAFace = true;
      previous = shell;
    }
  }
}

// Asking for a triangle beyond the end of the row makes the row longer and gives `NoShell`. The
// reference holds until the row grows again.
int& UnreachedShells::ShellOf(const QORPolyOverlayFace* face, int triangle) {
  std::vector<int>& ofFace = _shellOf[face->id];
  if (triangle >= std::ssize(ofFace)) ofFace.resize(triangle + 1, NoShell);
  return ofFace[triangle];
}

void UnreachedShells::Collect(QORPolyOverlayFace* seedFace, int seed) {
  const int shell = static_cast<int>(_shells.size());
  // This reference into `_shells` stays valid because no other shell is added before the function
  // returns.
  auto& triangles = _shells.emplace_back().triangles;
  triangles.emplace_back(seedFace, seed);
  ShellOf(seedFace, seed) = shell;
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    // A copy, because `emplace_back` below may move the storage of `triangles`.
    const auto [face, triangle] = triangles[i];
    int corners[3];
    if (FAILED(GetTriangleVertices(face, triangle, corners))) continue;
    for (int k = 0; k < 3; ++k) {
      int a = corners[k], b = corners[(k + 1) % 3];
      QORPolyOverlayCell* const owner = GetOverlayCellOfBar(face, a, b);
      for (const OrientedTriangle& next : EdgeTriangles(owner, a, b)) {
        if (!IsUnreached(next.face, next.triangle) || ShellOf(next.face, next.triangle) != NoShell) continue;
        // Numbered before it is queued, so a triangle that is met again over another edge is not
        // queued twice.
        ShellOf(next.face, next.triangle) = shell;
        triangles.emplace_back(next.face, next.triangle);
      }
    }
  }
}

// Passes the triangles with their winding value to the builder, and closes each face after its
// last triangle. Without a builder neither the result nor the winding numbers change.
HRESULT UnreachedShells::Add(Shell& shell, QORPolyOverlayBodyBuilder* builder, int value) {
  if (!builder) return S_OK;
  auto& triangles = shell.triangles;
  // `BuildFaces` is to be called once for each face, so the triangles of a face must follow one
  // another. Faces with identifiers 5, 7, 5 become 5, 5, 7 and are built after the second and the
  // third triangle.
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

// The contributions of the triangles add up to the signed volume of the shell. A cavity has its
// normals turned inwards, so its sum is not positive and it stays `Open`. Calling this before
// `AddKept` spares the lumps a ray, since that skips what is decided.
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

// Tries one triangle of the shell after another until a ray succeeds. The probe must itself lie on
// this shell, or the answer would be about another one.
std::optional<ComponentProbe> UnreachedShells::FindProbe(const QORBVHTree& tree, int shell) {
  FindTriangleBelow search;
  // Triangles of waiting shells let the ray through. The asking shell is waiting too, so it does
  // not stop its own ray. Triangles without a shell, and shells that are open or decided, can stop
  // it.
  search.SetFilter([this](QORPolyOverlayFace* face, int triangle) {
    const int other = ShellOf(face, triangle);
    return IsInPlay(face, triangle) && (other == NoShell || _shells[other].state != Shell::Waiting);
  });
  for (const auto& [face, triangle] : _shells[shell].triangles)
    if (ComponentProbe probe;
        probe.Shoot(search, tree, face, triangle) && ShellOf(probe.face, probe.triangle) == shell)
      return probe;
  return std::nullopt;
}

// Say shell 1 lies below shell 0. The ray from 0 meets 1, which is still open, so 1 goes on top of
// the stack. Its own ray passes through 0, which waits, and 1 is decided. Then 0 is asked again
// and can now be judged by 1. The loop ends because a shell is pushed again only while it is open,
// and it stops being open as soon as its turn comes.
HRESULT UnreachedShells::AddKept(QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier) {
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(_overlay, 2, AllOperands);
  if (!tree) return E_FAIL;
  std::vector<int> stack;
  for (int shell = static_cast<int>(_shells.size()); shell-- > 0;) stack.push_back(shell);
  while (!stack.empty()) {
    Shell& shell = _shells[stack.back()];
    if (shell.state == Shell::Decided) {
      stack.pop_back();
      continue;
    }
    shell.state = Shell::Waiting;
    const std::optional<ComponentProbe> probe = FindProbe(*tree, stack.back());
    if (!probe) return E_FAIL;
    const int below = probe->below ? ShellOf(probe->below, probe->triangleBelow) : NoShell;
    if (below != NoShell && _shells[below].state == Shell::Open) {
      stack.push_back(below);
      continue;
    }
    // Set even if the classifier does not keep the shell, so that later rays can stop at it.
    shell.state = Shell::Decided;
    int value = 0;
    if (classifier.ClassifyByNearestTriangle(probe->face, probe->triangle, probe->vertex, probe->below,
                                             probe->triangleBelow, value))
      if (const HRESULT code = Add(shell, builder, value); FAILED(code)) return code;
  }
  return S_OK;
}

}  // namespace PolyOverlay
