#pragma once

#include <algorithm>
#include <vector>

#include "QORPolyBVHAttribute.h"
#include "QORPolyCellId.h"
#include "QORPolyMathGeoDistanceUtil.h"

/// Some elements of one kind on one face, edge or vertex, in the frame in which a measure is taken.
struct BVHMeasureBetweenLocal_BVHContent {
  using Util = QORPolyMathGeoDistanceUtil;
  using Kind = Util::Element::Kind;

  struct Element {
    QORMathPoint corners[3];  ///< a point or a bar repeats its last one
    QORMathBox box;
    /// Of a triangle in its face's mesh, of the curve vertex where a bar starts, of a point in its cloud.
    int number = 0;

    /// The largest v * p of its points p.
    double GetReach(const QORMathVector& v) const {
      return std::max({v * corners[0].ToVector(), v * corners[1].ToVector(), v * corners[2].ToVector()});
    }
  };

  const QORPolyBVHAttribute* attribute = nullptr;
  /// Only if somebody has named a cell to `GetContent`. The attribute knows the cell in any case.
  zul::SharedPtr<QORCellId> cell;
  Kind kind = Kind::IsTriangle;
  std::vector<Element> elements;
  std::vector<BVHMeasureBetweenLocal_BVHContent> parts;  ///< have the elements instead when there are many
  QORMathBox box;            ///< around them; empty for an element without end, which is alone
  QORMathVector normal;      ///< of a plane, which has no corners, or the mean one of triangles
  double offset = 0;         ///< of a plane: normal * p for its points
  bool isBackwards = false;  ///< a half-line that goes on beyond the start of its bar

  bool IsEndless() const { return kind == Kind::IsLine || kind == Kind::IsHalfLine || kind == Kind::IsPlane; }
  /// The element as the distances take it.
  Util::Element Get(const Element& element) const {
    const QORMathPoint(&corners)[3] = element.corners;
    switch (kind) {
      case Kind::IsPoint:
        return corners[0];
      case Kind::IsSegment:
        return Util::Segment(corners[0], corners[1]);
      case Kind::IsHalfLine:
        return Util::HalfLine(corners[isBackwards], corners[!isBackwards]);
      case Kind::IsLine:
        return Util::Line(corners[0], corners[1]);
      case Kind::IsPlane:
        return Util::Plane(normal, offset);
      default:
        return Util::Triangle(corners);
    }
  }
};
