#pragma once

#include <functional>
#include <span>
#include <vector>

#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBoolean.h"
#include "QORProgressCallback.h"

class QORIPolyMesh;
class QORPolyBodyNaryObserver;

/// The boolean of two solid bodies, or the union of more, without an overlay: the exact boolean of their
/// triangles, which remember from which faces they come. A face that nothing has touched keeps its mesh, and
/// its edges where the same faces meet as before. Every connected piece of another face becomes a face with
/// new edges. The result stands in the frame of the first operand, and has volumes if an operand can have
/// some.
///
/// Whatever the name says, there is no grid: no coordinate is snapped.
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

  /// At least two. If there are more, they can only be united.
  explicit QORPolyBodyGriddedBoolean(std::span<const QORPolyBodyOperandInfo> operands)
      : _operands(operands.begin(), operands.end()) {}

  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }
  /// The listener is not owned and may be null.
  void SetFaceSplitListener(FaceSplitListener* listener) { _listener = listener; }
  /// The second operand is a sheet, which parts the first one: see `Boolean3D::Pipeline::Split`. What lies
  /// behind it is the intersection, and what it looks at is the subtraction.
  void SetSecondIsSheet(bool isSheet) { _secondIsSheet = isSheet; }
  /// Makes results like those of an overlay: with volumes if told so, and without a body where nothing is
  /// left. What is not closed is refused. An observer also hears of vertices and triangles, and from which
  /// cells all edges come.
  ///
  /// `refusesDoubt`: there is still an overlay that can follow. So it also refuses results with traces of
  /// faces that lie in one plane but for rounding, and answers E_NOTIMPL where an observer would not hear all
  /// origins.
  void ReplaceOverlay(bool withVolumes, bool refusesDoubt);
  /// The caller releases the result; it is null after a failure.
  HRESULT Run(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
              QORPolyBodyNaryObserver* observer) const;

 private:
  zul::SharedPtr<QORPolyBody> Combine(QORPolyBoolean::BooleanOperation operation,
                                      QORPolyBodyNaryObserver* observer, const std::function<void()>& begin,
                                      QORProgressCallback* progress) const;

  std::vector<QORPolyBodyOperandInfo> _operands;
  bool _replacesOverlay = false, _withVolumes = false, _refusesDoubt = false, _secondIsSheet = false;
  FaceSplitListener* _listener = nullptr;
  zul::SharedPtr<QORProgressCallback> _progress;
};
