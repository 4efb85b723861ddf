#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayKeys.h"
#include "PolyOverlaySearchIndexes.h"
#include "QORPolyTriangleKDTree.h"

/// Finds the triangles of an overlay's faces that lie near a triangle or below a point.
///
/// The tree notes every edit of the faces, and `Build` applies what it has noted. In between, searches answer
/// E_FAIL. They may name triangles that are a little too far, and may run on several threads at once.
class QORPolyOverlayTriangleKDTree final : public PolyOverlay::ITriangleIndex {
 public:
  using Triangle = PolyOverlay::Triangle;

  /// The overlay must outlive the tree.
  explicit QORPolyOverlayTriangleKDTree(QORPolyBodyOverlay& overlay);
  ~QORPolyOverlayTriangleKDTree() override;

  void SetThreadMode(Poly::ThreadMode mode) { _tree.SetThreadMode(mode); }
  /// Every search reaches so much farther than it is asked to.
  void SetTolerance(double tolerance) { _tolerance = tolerance; }
  double GetTolerance() const { return _tolerance; }
  /// Only the triangles of this operand are built in, and only its edits followed; -1 stands for all.
  void SetOperandFilter(int operand) { _operandFilter = operand; }

  /// Builds the tree over all these triangles and begins to follow the edits.
  HRESULT BuildAll();
  /// Builds the tree over no more than the neighbourhood of some triangles, where it then finds whatever may
  /// touch them. It follows no edits. For few triangles of many this is much quicker.
  HRESULT BuildAround(std::span<const Triangle> triangles);
  /// Applies the noted edits; `mode` is an IndexUpdateMode. After a failure only `BuildAll` helps.
  HRESULT Build(unsigned mode);
  HRESULT Update(unsigned mode) override { return Build(mode); }
  /// Puts a triangle into the tree at once.
  HRESULT AddTriangle(const Triangle& triangle) { return _tree.Insert(triangle); }
  /// Takes the triangles that others have absorbed out of the tree, now and after later edits.
  HRESULT ExcludeOverlappingTriangles();
  /// Later edits are not followed.
  void ReleaseObserver();

  HRESULT GetElementsInRange(const QORMathPoint triangle[3], double distance,
                             PolyOverlay::KeySet<Triangle>& found) const override;
  HRESULT GetElementsInRange(const QORMathPoint& point, double distance,
                             PolyOverlay::KeySet<Triangle>& found) const;

  /// What a search leaves behind; one for each thread spares all allocations.
  struct Candidates {
    std::vector<Triangle> keys;           ///< each once
    PolyOverlay::PieceTree::Found found;  ///< scratch
  };
  /// Replaces the candidates by the triangles near a given one. Those of the operand `skippedOperand`, unless
  /// that is -1, may be left out, which is much faster where only these are near.
  HRESULT FindCandidates(const QORMathPoint triangle[3], double distance, int skippedOperand,
                         Candidates& candidates) const;
  /// Replaces the candidates by the triangles that the ray from a point towards -z may meet.
  HRESULT FindCandidatesBelow(const QORMathPoint& point, Candidates& candidates) const;

  QORPolyBodyOverlay& GetOverlay() const { return _overlay; }
  /// The tree without the overlay, for searches of another kind.
  const QORPolyTriangleKDTree<Triangle>& GetTree() const { return _tree; }

 private:
  class Observer;

  int GetTrianglePosition(const Triangle& triangle, QORMathPoint corners[3]) const;
  void FillKeys(Candidates& candidates) const;

  QORPolyBodyOverlay& _overlay;
  QORPolyTriangleKDTree<Triangle> _tree;
  std::unique_ptr<Observer> _observer;
  double _tolerance = 0;
  int _operandFilter = -1;
  bool _excludesAbsorbed = false;
};
