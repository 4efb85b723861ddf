#pragma once

#include <atomic>
#include <vector>

#include "PolyBoolean3DArrangementMesh.h"
#include "PolyBoolean3DPropagationQueue.h"
#include "PolyThreadMode.h"

namespace Poly::MeshArrangement {
class LazyTriangulator;
}

namespace Poly::Boolean3D {

/// Spreads the exterior over an arrangement mesh, from side to side, and has triangles cut only where it
/// arrives. The classes below this one tell who does the work.
class SidePropagator {
 public:
  /// Sides of a triangle, as bits.
  enum Side : char { Front = 1, Back = 2 };
  static constexpr Side Opposite(Side side) { return side == Front ? Back : Front; }

  virtual ~SidePropagator() = default;

  /// Cuts a triangle of the base if others touch it. Once this returns, its pieces are there.
  virtual void RequestGroup(int triangle) = 0;
  /// Whether somebody has requested this triangle already.
  virtual bool IsGroupRequested(int triangle) const = 0;
  /// Spreads the exterior from a side that looks at it to all sides that hang together with this one.
  void PropagateOnBoundary(int triangle, Side side);

  bool IsReached(int triangle, Side side) const {
    return std::atomic_ref(_pieces.GetSideByte(triangle)).load(std::memory_order_relaxed) & side;
  }
  /// A shell is what hangs together by edges before anything is cut. It has the number of one of its
  /// triangles.
  int GetShell(int triangle) const { return _shells[triangle]; }
  bool IsShellReached(int triangle) const { return _isShellReached[_shells[triangle]]; }

 protected:
  using Items = PropagationQueue::Items;

  SidePropagator(const MeshArrangement::MeshAccess& mesh, ArrangementMesh& pieces,
                 MeshArrangement::LazyTriangulator& triangulator, ThreadMode mode);

  /// Works through the items and all that they lead to.
  virtual void RunQueue(Items left) = 0;
  /// Takes one item and adds those to which it leads.
  void GoOneStep(Items& left);

  MeshArrangement::LazyTriangulator& _triangulator;

 private:
  struct EdgeUse;

  void FindShells(ThreadMode mode);
  void PropagateSideAroundEdge(int triangle, int edge, Side side, Items& found);
  bool IsInPlane(int vertex, int triangle) const;
  int FindNextTriangleAroundEdge(int triangle, int a, int b, Side side) const;
  void PushMeshNeighbour(int triangle, int a, int b, Side side, Items& found);
  void Reach(int triangle, Side side, int edge, Items& found);
  bool IsBefore(const EdgeUse& from, const EdgeUse& a, const EdgeUse& b) const;
  int GetTurn(const EdgeUse& a, const EdgeUse& b) const;

  const MeshArrangement::MeshAccess& _mesh;
  ArrangementMesh& _pieces;
  std::vector<int> _shells;           ///< by triangle of the base
  std::vector<char> _isShellReached;  ///< by shell
};

}  // namespace Poly::Boolean3D
