#pragma once

#include <memory>
#include <optional>

#include "BooleanAttempts.h"
#include "PolyMap.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORMathTransformation.h"
#include "QORProgressCallback.h"
#include "QORResult.h"

class QORBVHNodeConst;
class QORBVHTree;
class QORPolyBody;
class QORPolyBodyOverlay;
class QORPolyBodyOverlayIterativeBuilder;
class QORPolyBodyOverlayOptions;
class QORPolyExactArithmetic;
class QORPolyOverlayDebug;
namespace PolyOverlay {
class SolidWalls;
struct WallLosses;
}  // namespace PolyOverlay

/// Creates the overlay of two bodies and runs the stages that make it conformal. All of them work in the
/// frame of the first body. Bodies and transformations must outlive the overlay; transformations may be null.
class QORPolyBodyOverlayBuilder {
 public:
  /// The options are copied. The debug context is not owned and may be null.
  QORPolyBodyOverlayBuilder(const QORPolyBodyOverlayOptions& options, QORPolyOverlayDebug* debug);
  /// The same with the options of the attempt, in whose way `Run` then cuts.
  QORPolyBodyOverlayBuilder(const PolyOverlay::BooleanAttempt& attempt, QORPolyOverlayDebug* debug);
  ~QORPolyBodyOverlayBuilder();
  QORPolyBodyOverlayBuilder(const QORPolyBodyOverlayBuilder&) = delete;
  QORPolyBodyOverlayBuilder& operator=(const QORPolyBodyOverlayBuilder&) = delete;

  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  /// Reports the end of the overlay to the debug context and lets go of it. Answers S_FALSE.
  HRESULT Reset();

  /// Makes an overlay that holds the two bodies and no contact yet. E_FAIL when there is an overlay already,
  /// the tags are equal, a body is refused, or the options ask for both a tolerance and the grid.
  HRESULT CreateOverlay(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                        int firstTag, const QORPolyBody& second,
                        const QORMathTransformation* secondTransformation, int secondTag);

  /// Makes a new overlay and finds its contacts. The iterative construction always leaves it conformal; the
  /// other one cuts the triangles only with `postProcess`.
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag,
              bool postProcess);

  /// Finds the contacts of the bodies of two root nodes in one descent, whatever the options say about
  /// passes. The tags are 0 and 1. E_FAIL when a node has no body.
  HRESULT RunOnTrees(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                     const QORMathTransformation* firstTransformation,
                     const QORMathTransformation* secondTransformation, bool postProcess);

  /// Makes a new overlay in which only the edges of the second body are laid onto the faces of the first.
  HRESULT RunOverlayingEdgeOperand1(const QORPolyBody& first,
                                    const QORMathTransformation* firstTransformation, int firstTag,
                                    const QORPolyBody& second,
                                    const QORMathTransformation* secondTransformation, int secondTag);

  /// Makes a new overlay conformal in one step, on exact points. Each body is also cut along itself.
  HRESULT RunExactConformity(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                             int firstTag, const QORPolyBody& second,
                             const QORMathTransformation* secondTransformation, int secondTag);

  /// Makes a new overlay conformal along those free edges of the two bodies that lie within the overlaying
  /// tolerance of each other. `orientations`, when given, gets -1 for each face cell that has to be turned
  /// over to agree with its neighbours, and +1 for the others.
  HRESULT RunOverlayingEdgeEdge(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                int firstTag, const QORPolyBody& second,
                                const QORMathTransformation* secondTransformation, int secondTag,
                                QORMapOfPtrToInt* orientations);

  /// Why `Run` has failed.
  PolyOverlay::Refusal GetRefusal() const { return _refusal; }
  /// A bit for each operand of which winding numbers tell where it overlaps itself, as it was cut along
  /// itself wherever it meets itself.
  unsigned GetKnownOverlaps() const { return _knownOverlaps; }
  /// Returns true if the overlay has lost vertices that the shape does not need, up to rounding.
  bool IsSimplified() const { return _isSimplified; }
  /// Returns true if the tolerant passes have taken most of its volume from a solid.
  bool HasCrushedSolid() const { return _hasCrushedSolid; }
  /// Returns true if the passes have lost walls that the attempt has to keep, and adds these to the set. See
  /// `PolyOverlay::SolidWalls`.
  bool FindLostWalls(const PolyOverlay::WallLosses& losses,
                     PolyOverlay::KeySet<PolyOverlay::Triangle>& walls) const;
  /// Null before the first run and after `Reset`.
  const std::shared_ptr<QORPolyBodyOverlay>& GetOverlay() const { return _overlay; }
  /// The transformation of the first body: it places the overlay, and what is built from it, in the world.
  const QORMathTransformation* GetTransformation() const { return _transformation; }

 private:
  /// Cuts a solid body along itself, on exact points, and returns true if solids overlap within it.
  bool DoSolidsOverlap(const QORPolyBody& body) const;
  HRESULT Refuse(HRESULT code, PolyOverlay::Refusal refusal);
  /// How far this attempt may move points beyond what the caller's tolerances allow.
  double GetRounding() const;
  HRESULT RunPasses();
  HRESULT RunTolerantPasses(QORPolyBodyOverlayIterativeBuilder& passes);
  HRESULT CutExactly();
  HRESULT RunOnce(bool postProcess);
  HRESULT RunTolerant(const QORBVHTree& first, const QORBVHTree& second);
  HRESULT Finish(HRESULT code, bool postProcess);

  std::shared_ptr<QORPolyBodyOverlayOptions> _options;
  std::shared_ptr<QORPolyExactArithmetic> _arithmetic;
  zul::SharedPtr<QORProgressCallback> _progress;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  const QORMathTransformation* _transformation = nullptr;
  std::optional<QORMathTransformation> _products[2];  ///< of a caller's transformation and a node's
  QORPolyOverlayDebug* _debug;
  PolyOverlay::BooleanAttempt _attempt;
  PolyOverlay::Refusal _refusal = PolyOverlay::Refusal::None;
  unsigned _knownOverlaps = 0;
  bool _isSimplified = false;
  bool _hasCrushedSolid = false;
  PolyOverlay::KeySet<PolyOverlay::Triangle> _closedWalls;  ///< for which the run has failed
  std::unique_ptr<PolyOverlay::SolidWalls> _walls;  ///< null unless tolerant passes have come to their end
  HRESULT _result = S_FALSE;                        ///< of the last stage that ran
};
