#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "PolyOverlayContactCondition.h"
#include "PolyOverlayElementsConditions.h"
#include "PolyOverlayElementsList.h"
#include "QORProgressCallback.h"

namespace Poly::Overlay {
class PositionClusterSave;
}

/// Makes an overlay conformal in floating point, in as many passes as that takes.
///
/// The first pass finds the contacts between the operands and cuts along them. Cutting rounds the new
/// vertices, so the pieces may touch in new ways; each further pass searches the triangles that have changed
/// and cuts again. A run succeeds only when a search on the rounded meshes has found nothing but contacts
/// between tips. Where slanted faces lie within rounding of each other the passes need not end; the run then
/// fails at its limits.
class QORPolyBodyOverlayIterativeBuilder {
 public:
  /// Runs the first pass. Operators with their own idea of what may touch what derive from it.
  class PassProcessor {
   public:
    virtual ~PassProcessor() = default;
    virtual HRESULT Run(PolyOverlay::ContactCondition condition, Poly::Overlay::ElementsList& elements) = 0;

    void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

   protected:
    /// Returns E_ABORT when the callback asks to stop.
    HRESULT ReportProgress(double percent);

   private:
    zul::SharedPtr<QORProgressCallback> _progress;
  };
  class FirstPassProcessor;
  class OnePassProcessor;

  /// The operands must be in the overlay, which must outlive the builder.
  explicit QORPolyBodyOverlayIterativeBuilder(QORPolyBodyOverlay& overlay);
  ~QORPolyBodyOverlayIterativeBuilder();

  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }
  /// Without one, a `FirstPassProcessor` that finds no contacts within an operand is used.
  void SetPassProcessor(std::shared_ptr<PassProcessor> processor) { _processor = std::move(processor); }

  /// May be called once; the debug context may be null. Returns S_OK, E_ABORT when the progress callback asks
  /// to stop, E_FAIL when the passes reach their limits, or the failure of a step.
  HRESULT Run(QORPolyOverlayDebug* debug);

  bool HasFinishedFirstPass() const { return _hasFinishedFirstPass; }

  /// The passes after the first ask the conditions for two tips, for a tip and a triangle, and for two
  /// triangles.
  Poly::Overlay::ElementsConditions conditions{true};
  /// Triangles that the first search after the first pass looks at, as if they had changed: those that may
  /// lie on others of their own operand.
  PolyOverlay::KeySet<PolyOverlay::Triangle> doubtfulTriangles;
  /// Solids of one operand that nearly lie on each other cross along lines that mean nothing, and exact
  /// searches would cut them there for ever. So a tolerant run first ties them to each other. What lies so
  /// close within one solid is its detail, which the cuts of a tie would fold and multiply. Doubtful
  /// triangles alone do not ask for it: those beside spared walls lie on no others.
  bool doTieOperands = false;
  /// Is asked after the first pass. If it answers false, the run fails. May be empty.
  std::function<bool()> acceptsFirstPass;
  bool doFinalDecimation = true;
  bool doFreezePatches = true;
  /// Between the passes of a tolerant run, triangles go that are thick by chance only. They fold over as soon
  /// as a corner moves, cross their neighbours, and the cuts there multiply.
  bool removesThinTriangles = false;

 private:
  PolyOverlay::ContactCondition MakeCondition() const;
  HRESULT RunFirstPass();
  HRESULT TieOperands();
  std::vector<QORPolyOverlayPoint*> GetPointsToComplete() const;
  HRESULT Converge();
  /// Tells whoever watches, and answers E_FAIL.
  HRESULT GiveUp(const char* reason) const;

  /// Both fail where more than `most` pairs touch in new places.
  HRESULT DetectContacts(std::size_t most);
  HRESULT GetTTContacts(std::size_t most);
  HRESULT ProcessContacts(unsigned newTipLimit);
  HRESULT Regularize();
  /// Has the points on the corners of these triangles completed once more.
  void RecallPoints(const PolyOverlay::KeySet<PolyOverlay::Triangle>& changed);
  HRESULT RegularizeAndMergeTips(bool isStalling);
  HRESULT Decimate();

  QORPolyBodyOverlay& _overlay;
  double _overlayingTolerance;
  double _resolution;
  bool _doCutsMultiply = false;  ///< Some search has found over half of what the one before had.
  Poly::Overlay::ElementsList _elements;
  int _passCount = 0;
  bool _hasFinishedFirstPass = false;
  std::shared_ptr<QORPolyOverlayClusterManager> _clusterManager;
  std::shared_ptr<Poly::Overlay::PositionClusterSave> _positions;
  zul::SharedPtr<QORProgressCallback> _progress;
  std::shared_ptr<PassProcessor> _processor;
  QORPolyOverlayDebug* _debug = nullptr;
};
