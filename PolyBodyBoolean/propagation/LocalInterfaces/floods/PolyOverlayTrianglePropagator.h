#pragma once

#include <deque>
#include <vector>

#include "PolyOverlayKeys.h"
#include "PolyOverlayWatchedKeySet.h"
#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

class QORIPolyMesh;

namespace PolyOverlay {

/// The triangles that one step of a flood has reached. Triangle 0 stands for a whole, untouched face.
using PropagationFront = WatchedKeySet<Triangle>;

/// Decides where a flood goes. Side i of a triangle runs from its corner i to the next one.
class ITrianglePropagationPolicy : public QORPolyRefCounted {
 public:
  /// Comes before the sides of the triangle are crossed.
  virtual HRESULT VisitTriangle(QORPolyOverlayFace*, const QORIPolyMesh&, int /*triangle*/,
                                const int /*vertices*/[3]) {
    return S_OK;
  }
  virtual HRESULT CrossSide(QORPolyOverlayFace*, int /*triangle*/, const int /*vertices*/[3], int /*side*/,
                            PropagationFront&) {
    return S_OK;
  }
  /// For a face that is taken as a whole.
  virtual HRESULT CrossEdge(QORPolyOverlayFace*, QORPolyOverlayEdge*, PropagationFront&) { return S_OK; }
};

/// Floods the triangles and the untouched faces of an overlay, breadth first. It marks what it has visited
/// and the sides that it has crossed, and never clears a mark, so that one run stops the next: open a
/// `FloodScope` around them.
class TrianglePropagator {
 public:
  class Observer : public QORPolyRefCounted {
   public:
    /// Not called for a run without a seed.
    virtual HRESULT Begin(QORPolyOverlayFace*, int /*triangle*/) { return S_OK; }
    /// Called after every run, also one that fails.
    virtual HRESULT End() { return S_OK; }
    virtual HRESULT TriangleVisited(QORPolyOverlayFace*, int /*triangle*/) { return S_OK; }
    virtual HRESULT FaceVisited(QORPolyOverlayFace*) { return S_OK; }
  };

  /// The policy is counted. Without one a flood does not get beyond its seed.
  explicit TrianglePropagator(ITrianglePropagationPolicy* policy) : _policy(policy) {}

  /// Observers are counted, and are told in the order in which they were added, each once.
  void AddObserver(Observer* observer);
  void RemoveObserver(Observer* observer);

  HRESULT RunFromTriangle(QORPolyOverlayFace* face, int triangle);
  /// Only the first key of `front` is a seed; the set is empty afterwards. The first failure of the policy or
  /// an observer ends the flood after the step in which it comes. Otherwise the answer is S_FALSE when there
  /// is no seed or one of them has answered so.
  HRESULT Run(QORPolyBodyOverlay& overlay, PropagationFront& front);

 private:
  void StepOnTriangle(QORPolyOverlayFace* face, int triangle, PropagationFront& front);
  void StepOnFace(QORPolyOverlayFace* face, PropagationFront& front);
  void Enqueue(PropagationFront& front);
  void Note(HRESULT code);

  zul::SharedPtr<ITrianglePropagationPolicy> _policy;
  std::vector<zul::SharedPtr<Observer>> _observers;
  std::deque<Triangle> _queue;
  HRESULT _result = S_OK;
};

}  // namespace PolyOverlay
