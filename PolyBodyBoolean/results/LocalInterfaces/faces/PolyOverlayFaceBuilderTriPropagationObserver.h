#pragma once

#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayPropagatorAroundBars.h"

class QORPolyOverlayBodyBuilder;

namespace PolyOverlay {

/// Makes faces of a result from what each run of a flood visits. The flood has to stay within the face on
/// which it begins: let `CrossInFace` process its crossings.
class FaceBuilderTriPropagationObserver : public TrianglePropagator::Observer {  // spare
 public:
  /// A triangle is turned over when its jump for that operand is negative; -1 stands for the operand of its
  /// face.
  FaceBuilderTriPropagationObserver(QORPolyOverlayBodyBuilder* builder, int tagOperand)
      : _builder(builder), _tagOperand(tagOperand) {}

  /// With a tag other than 0 all triangles take their orientation from its sign instead.
  void SetFixedTag(int tag) { _fixedTag = tag; }

  HRESULT Begin(QORPolyOverlayFace* face, int triangle) override;
  HRESULT TriangleVisited(QORPolyOverlayFace* face, int triangle) override;
  /// Builds the faces. E_FAIL when no run has begun.
  HRESULT End() override;

  bool IsCurrentFace(const QORPolyOverlayFace* face, int /*triangle*/) const { return face == _face; }
  /// Enters the triangle across a bar if it is the only accepted one and lies in the current face.
  HRESULT CrossInFace(const PropagatorAroundBars::PropagationParameters& parameters,
                      PropagationFront& front) const;  // spare

 private:
  QORPolyOverlayBodyBuilder* _builder;
  QORPolyOverlayFace* _face = nullptr;  ///< null between runs
  int _fixedTag = 0;
  int _tagOperand;
};

/// Returns false if a point joins the tips at two corners of the triangle.
bool IsTriangleFreeOfLinkedTips(const QORPolyOverlayFace* face, int triangle);

/// One step of a flood over untouched faces: takes the face out of `faces`, marks it as reached and enters
/// its neighbours. With a builder it also adds the face to the result, turned as `value` says, and makes that
/// value its winding number for the other operand.
HRESULT PropagateFromWholeFace(QORPolyOverlayFace* face, FaceSet& faces, PropagationFront* front,
                               QORPolyOverlayBodyBuilder* builder, int value);  // spare

}  // namespace PolyOverlay
