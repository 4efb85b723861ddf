#pragma once

#include <span>

#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBoolean.h"

class QORIPolyMesh;
class QORPolyBodyNaryObserver;

/// The older boolean of two solid bodies, without an overlay. Each body becomes one mesh on a common grid;
/// the triangles of their mesh boolean are regrouped by the faces that they come from. A face that nothing
/// has touched is copied with its edges; every connected piece of another one becomes a face with new edges.
/// The result stands in the frame of the first operand and has no volumes.
class QORPolyBodyGriddedBoolean {
 public:
  class FaceSplitListener {
   public:
    virtual ~FaceSplitListener() = default;
    /// A connected piece of a face is complete and more of that face is left. `pieces` gives, by triangle of
    /// the mesh, the number of its piece, or 0.
    virtual void ReactToSplitFace(const QORIPolyMesh& mesh, int piece, std::span<const int> pieces) = 0;
  };

  /// Nothing is copied; transformations may be null.
  QORPolyBodyGriddedBoolean(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                            const QORPolyBody& second, const QORMathTransformation* secondTransformation);

  /// The listener is not owned and may be null.
  void SetFaceSplitListener(FaceSplitListener* listener) { _listener = listener; }
  /// The caller releases the result; it is null after a failure. The observer hears of the cells only, with
  /// the tags 0 and 1 for the operands.
  HRESULT Run(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
              QORPolyBodyNaryObserver* observer) const;

 private:
  QORPolyBodyOperandInfo _operands[2];
  FaceSplitListener* _listener = nullptr;
};
