#pragma once

#include <utility>

#include "PolyOverlayRecords.h"

class QORBVHTree;
class QORPolyOverlayBodyBuilder;

// Decides about the faces that the floods from contact segments have not reached. A *component* is a set of
// such faces that hang together by edges; it goes into the result whole or not at all.
namespace PolyOverlay {

class FindTriangleBelow;

/// Returns the nearest triangle within the distance that does not belong to the operand `hidden`, or a null
/// face.
std::pair<QORPolyOverlayFace*, int> FindNearestTriangle(const QORBVHTree& tree,
                                                        const QORPolyOverlayOperand* hidden,
                                                        const QORMathPoint& point, double distance);

/// A vertex of a component and the triangle straight below it.
struct ComponentProbe {
  /// Returns false if the ray from that triangle does not start clear of the other faces.
  bool Shoot(const FindTriangleBelow& search, const QORBVHTree& tree, QORPolyOverlayFace* fromFace,
             int fromTriangle);

  QORPolyOverlayFace *face = nullptr, *below = nullptr;
  int triangle = 0, vertex = 0, triangleBelow = 0;
};

/// Both questions answer true for a component that is kept, and write its orientation in the result.
class ComponentClassifier {
 public:
  virtual ~ComponentClassifier() = default;

  /// Returns false for an operand whose faces are not to be decided about.
  virtual bool Concerns(int operand) const = 0;
  /// Touching contacts have marked the component as lying inside or outside the other operand.
  virtual bool ClassifyByMarks(QORPolyOverlayFace* face, bool inside, bool outside, int& value) const = 0;
  /// `nearest` holds the first triangle straight below a vertex of the component, or is null.
  virtual bool ClassifyByNearestTriangle(QORPolyOverlayFace* face, int triangle, int probeVertex,
                                         QORPolyOverlayFace* nearest, int nearestTriangle,
                                         int& value) const = 0;
};

/// For a split by a surface: keeps the components of one operand that the result encloses, which are its
/// cavities.
class RayTriangleWindingTest final : public ComponentClassifier {
 public:
  RayTriangleWindingTest(int operand, int value) : _operand(operand), _value(value) {}

  bool Concerns(int operand) const override { return operand == _operand; }
  bool ClassifyByMarks(QORPolyOverlayFace*, bool, bool, int& value) const override;
  bool ClassifyByNearestTriangle(QORPolyOverlayFace* face, int triangle, int probeVertex,
                                 QORPolyOverlayFace* nearest, int nearestTriangle, int& value) const override;

 private:
  int _operand, _value;
};

/// Keeps what a boolean keeps. The type is a `QORPolyBoolean::BooleanOperation`.
class BooleanComponentClassifier final : public ComponentClassifier {
 public:
  explicit BooleanComponentClassifier(int type) : _type(type) {}
  /// Only one operand, which counts as the first, is decided about, and is kept with the given orientation.
  BooleanComponentClassifier(int type, int operand, int value)
      : _type(type), _onlyOperand(operand), _value(value) {}

  bool Concerns(int operand) const override { return _onlyOperand < 0 || operand == _onlyOperand; }
  bool ClassifyByMarks(QORPolyOverlayFace* face, bool inside, bool outside, int& value) const override;
  bool ClassifyByNearestTriangle(QORPolyOverlayFace* face, int triangle, int probeVertex,
                                 QORPolyOverlayFace* nearest, int nearestTriangle, int& value) const override;

 private:
  int _type;
  int _onlyOperand = -1, _value = 1;
};

/// Decides about every component, by its marks or else by a ray downwards, and adds those that are kept to
/// the builder, which may be null. Fails for a component with both marks, and when no ray from it gives a
/// clear answer. The tree is one over the faces of all operands; the first form builds it if it is needed.
HRESULT ClassifyUnreachedFaces(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder* builder,
                               const ComponentClassifier& classifier);
HRESULT ClassifyUnreachedFaces(QORPolyBodyOverlay& overlay, const QORBVHTree* tree,
                               QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier);
/// S_FALSE when the component of the face has no mark.
HRESULT ClassifyComponentByMarks(QORPolyOverlayBodyBuilder* builder, QORPolyOverlayFace* face,
                                 const ComponentClassifier& classifier);

/// Adds a face with an orientation, and stores that as its winding number for the other operand.
HRESULT AddWholeFace(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face, int value);

}  // namespace PolyOverlay
