#pragma once

#include <array>
#include <optional>
#include <vector>

#include "QORPolyInterferenceImpl.h"

/// Two objects that touch: the triangles within the tolerance of the other object, and two points in contact.
class QOR_EXPORT QORPolyContactInterf : public QORPolyInterferenceImpl {
 public:
  static constexpr InterferenceType Type = Contact;

  /// The two numbers of triangles are not read.
  QORPolyContactInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy,
                       int /*nbFirstTriangles*/ = 0, int /*nbSecondTriangles*/ = 0)
      : QORPolyInterferenceImpl(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Type; }
  void SwapInterferingObjects() override;

  void AddFirstObjectTriangle(const QORMathPoint corners[3]) { Add(corners, _triangles[0]); }
  void AddSecondObjectTriangle(const QORMathPoint corners[3]) { Add(corners, _triangles[1]); }
  /// A new mesh of that object's triangles, in their order; corners at one place are one vertex.
  zul::SharedPtr<QORIPolyMesh> GetFirstObjectContact() const { return MakeMesh(_triangles[0]); }
  zul::SharedPtr<QORIPolyMesh> GetSecondObjectContact() const { return MakeMesh(_triangles[1]); }

  void SetTwoPointsInContact(const QORMathPoint& onFirst, const QORMathPoint& onSecond) {
    _points = {onFirst, onSecond};
  }
  /// E_FAIL, with nothing written, when they are unknown.
  HRESULT GetTwoPointsInContact(QORMathPoint& onFirst, QORMathPoint& onSecond) const;

  /// The parts of the triangles that are really in contact; null when unknown.
  void SetFirstObjectRefinedMesh(QORIPolyMesh& mesh) { _refined[0] = &mesh; }
  void SetSecondObjectRefinedMesh(QORIPolyMesh& mesh) { _refined[1] = &mesh; }
  const zul::SharedPtr<QORIPolyMesh>& GetFirstObjectRefinedContactArea() const { return _refined[0]; }
  const zul::SharedPtr<QORIPolyMesh>& GetSecondObjectRefinedContactArea() const { return _refined[1]; }

 private:
  using Triangle = std::array<QORMathPoint, 3>;

  static void Add(const QORMathPoint corners[3], std::vector<Triangle>& triangles) {
    triangles.push_back({corners[0], corners[1], corners[2]});
  }
  static zul::SharedPtr<QORIPolyMesh> MakeMesh(const std::vector<Triangle>& triangles);

  std::vector<Triangle> _triangles[2];
  std::optional<std::array<QORMathPoint, 2>> _points;
  zul::SharedPtr<QORIPolyMesh> _refined[2];
};
