#pragma once

#include <cstdint>
#include <memory>

#include "GetCellIdFromNode.h"
#include "PolySet.h"
#include "QORBVHTreeSet.h"
#include "QORIPolyCurveIterator.h"
#include "QORPolyBVHNodePairStack.h"

class QORPolyBodySimpleClashFaceEdgeIterator;
class QORPolyBodySimpleClashResultIterator;

/// Tells whether triangles of one body meet triangles of another, and where: bodies of two trees, or of whole
/// scenes. Every answer is exact for the placed triangles; bodies that touch clash. Triangles without area
/// meet nothing, and neither does a body that lies wholly inside the other.
///
/// An operator can be run any number of times, also after the positions have changed.
class QOR_EXPORT QORPolyBodySimpleClashOper {
 public:
  enum ClashMode : int {
    FirstClash = 0,  ///< stops at the first one and gives no curves
    AllCurves = 1,   ///< the same as any other value above 0
    BoxesOnly = 4,   ///< tests no triangles: boxes that overlap count as a clash
  };
  enum ClashStatus {
    Unknown = 0,
    NoClash = 1,
    Clash = 2,
    TooClose = 3,  ///< closer than was asked for, clash or not; only QORPolyIntersectionChecker gives it
  };
  /// Which cells of two bodies are tested against each other. Of an edge and a face, the edge belongs to the
  /// body that is named first. Edges are those of trees of edges, faces those of trees of faces.
  enum ClashEntities : int {
    FaceFace = 0,
    EdgeFace = 1,
    FaceEdge = 2,
    FaceFaceAndEdgeFace = 3,
    FaceFaceAndFaceEdge = 4,
    AllEntities = 5,
  };

  /// On how many threads an operator works at most; below 2 the caller works alone. It starts as the
  /// environment's POLYCLASHMULTITHREAD. Results are the same either way.
  static int nbthreads;

  QORPolyBodySimpleClashOper() = default;
  QORPolyBodySimpleClashOper(const QORPolyBodySimpleClashOper&) = default;
  QORPolyBodySimpleClashOper& operator=(const QORPolyBodySimpleClashOper&) = default;
  virtual ~QORPolyBodySimpleClashOper() = default;

  // ---- two bodies ----

  /// The trees of two bodies, made by `QORPolyBodyBVHTreeBuilder`, and where they are put; null leaves a body
  /// where its tree has it. `secondToFirst` follows from the two placements, and is always computed from
  /// them.
  void SetTrees(QORBVHTree* first, QORBVHTree* second, const QORMathTransformation* placeFirst = nullptr,
                const QORMathTransformation* placeSecond = nullptr,
                const QORMathTransformation* secondToFirst = nullptr);
  /// Asks for surfaces to be refined on a graphics card. Meshes here are final, so the flag is only stored.
  void ActivateGPGPU(bool activate) { _refine = activate; }
  /// Does nothing.
  void DumpCanonicalInfos(const QORBVHNodeConst* /*first*/, const QORBVHNodeConst* /*second*/) const {}

  /// The curves along which the surfaces cross, and whether they meet at all. E_INVALIDARG, with the status
  /// Unknown, when a tree is missing or a placement flattens space.
  HRESULT Run(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves, ClashStatus& status);

  /// The same two bodies, cell by cell: adds an entry under the two numbers when any of their cells meet.
  /// With `bothDirections` edges of either body are tested against faces of the other. With
  /// `excludeExtremities` the two ends of an open edge do not count.
  HRESULT RunOneAgainstOne(ClashMode mode, ClashEntities entities,
                           QORPolyBodySimpleClashResultIterator* results, int firstId, int secondId,
                           bool bothDirections = false, bool excludeExtremities = false);

  // ---- two scenes, or one ----

  virtual void SetFirstOperand(const QORBVHTreeSet* set, const QORMathTransformation* placement = nullptr);
  /// Without a second scene, the objects of the first are tested against each other. `sameSet`: both hold the
  /// same objects, and none is tested against itself.
  virtual void SetSecondOperand(const QORBVHTreeSet* set, const QORMathTransformation* placement = nullptr,
                                bool sameSet = false);

  /// An entry for each pair of objects of which cells meet, added to `results`, which are made when null.
  /// With `recordTrees`, the operator remembers which objects had their boxes overlap.
  HRESULT Run(ClashMode mode, ClashEntities entities,
              zul::SharedPtr<QORPolyBodySimpleClashResultIterator>& results, bool excludeExtremities = false,
              bool recordTrees = false, bool bothDirections = false);
  const QORSetOfInt& GetClashingTreesFromSet1() const { return _clashingTrees[0]; }
  const QORSetOfInt& GetClashingTreesFromSet2() const { return _clashingTrees[1]; }

  /// The leaves whose boxes overlap, after a run with `BoxesOnly` on two bodies.
  QORPolyBVHNodePairStack& GetDebugCouples() { return _couples; }
  /// Of the last run on two bodies: tests of two boxes and of two second volumes, which the trees of bodies
  /// do without; pairs of leaves whose boxes overlap, how many of them clash, and how many pairs of triangles
  /// were tested.
  void GetDebugInfos(std::int64_t& volumeTests, std::int64_t& secondVolumeTests, std::int64_t& couples,
                     std::int64_t& clashingPairs, std::int64_t& trianglePairs) const;

  // ---- what a node of a body's tree stands for ----

  static bool IsPolyBody(const QORBVHNodeConst& node);
  /// The node of a face, or a leaf with some of its triangles.
  static bool IsPolyFace(const QORBVHNodeConst& node);
  static bool IsPolyEdge(const QORBVHNodeConst& node);
  static bool IsPolyCell(const QORBVHNodeConst& node) { return IsPolyFace(node) || IsPolyEdge(node); }
  /// The cell that the node belongs to, or null.
  static zul::SharedPtr<QORCellId> GetId(const QORBVHNodeConst& node) { return GetCellIdFromNode(&node); }

 protected:
  // The steps of a run on two bodies, for derived operators. Such a run descends on the calling thread, pair
  // by pair, and takes more time than that of a plain operator, which does without these steps.

  /// Returns true if the boxes of two nodes overlap. Otherwise nothing below them is looked at.
  virtual bool Filter(const QORBVHNodeConst* first, const QORBVHNodeConst* second);
  /// Anything but 0 ends the descent.
  virtual int Cancel();
  /// Takes in two leaves, whose triangles are tested at the end of the run; with `FirstClash` at once, and a
  /// clash ends the run. A failure ends it as well.
  virtual HRESULT ProcessLeafNodes(const QORBVHNodeConst* first, const QORBVHNodeConst* second);
  /// Returns which of two nodes is split: 1 for the first, if its box has more volume, else 2.
  virtual int Choose(const QORBVHNodeConst* first, const QORBVHNodeConst* second);
  /// Called when all below two nodes is done that `Filter` has let through.
  virtual void End(const QORBVHNodeConst* /*first*/, const QORBVHNodeConst* /*second*/) {}
  /// Returns true if the boxes of two nodes overlap, also where `Filter` asks for something else.
  bool BVOverlap(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
    return QORPolyBodySimpleClashOper::Filter(first, second);
  }

 private:
  struct Descent;

  /// The run with these steps.
  HRESULT RunStepByStep(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves, ClashStatus& status);
  HRESULT Descend(const QORBVHNodeConst& first, const QORBVHNodeConst& second);
  /// Tests the couples that wait, and empties their stack.
  HRESULT ClashCouples(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves, ClashStatus& status);

  /// A body and a scene; each kind of run reads its own.
  struct Operand {
    zul::SharedPtr<QORBVHTree> tree;
    const QORBVHTreeSet* set = nullptr;
    QORMathTransformation placement;
  };
  Operand _first, _second;
  bool _sameSet = false, _refine = false;
  QORSetOfInt _clashingTrees[2];
  QORPolyBVHNodePairStack _couples;
  std::shared_ptr<Descent> _descent;  ///< null outside of a run by these steps
  std::int64_t _nbVolumeTests = 0, _nbCouples = 0, _nbClashingCouples = 0, _nbTrianglePairs = 0;
};
