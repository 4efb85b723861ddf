#pragma once

#include <cmath>
#include <map>
#include <optional>
#include <tuple>
#include <vector>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyCellContactOperator.h"
#include "QORPolyCellQueries.h"
#include "QORPolyEdge.h"
#include "QORPolyFace.h"
#include "QORPolyVertex.h"
#include "QORTolerance.h"

/// Bodies that touch, and what the operator says about them.
namespace test {

/// Numbers the faces of a solid with flat sides square to the axes: one for each plane, in the order in which
/// they come.
inline std::vector<int> FacesByPlane(const Soup& soup) {
  std::map<std::tuple<int, int, long>, int> numbers;
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathVector normal =
        (soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0));
    int axis = std::fabs(normal.y) > std::fabs(normal.x) ? 1 : 0;
    if (std::fabs(normal.z) > std::fabs(normal[axis])) axis = 2;
    const long place = std::lround(1e6 * soup.Corner(t, 0)[axis]);
    faces.push_back(numbers.try_emplace({axis, normal[axis] > 0, place}, numbers.size()).first->second);
  }
  return faces;
}

inline zul::SharedPtr<QORPolyBody> MakeSolid(const Soup& soup) {
  return MakeBody(soup, FacesByPlane(soup), true);
}

/// A solid turned around the z axis, with one face for each side of its outline. The outline lists (radius,
/// height) counter-clockwise; it is closed, or begins and ends on the axis.
inline zul::SharedPtr<QORPolyBody> MakeTurnedSolid(const std::vector<QORMathPoint2D>& outline,
                                                   int nbSectors) {
  Soup soup;
  std::vector<int> faces;
  const int nbCorners = static_cast<int>(outline.size());
  std::vector<int> starts;
  for (const QORMathPoint2D& corner : outline) {
    starts.push_back(static_cast<int>(soup.points.size()));
    for (int k = 0; k < (corner.x == 0 ? 1 : nbSectors); ++k) {
      const double angle = 2 * M_PI * k / nbSectors;
      soup.points.emplace_back(corner.x * std::cos(angle), corner.x * std::sin(angle), corner.y);
    }
  }
  const auto at = [&](int corner, int sector) {
    corner %= nbCorners;
    return outline[corner].x == 0 ? starts[corner] : starts[corner] + sector % nbSectors;
  };
  for (int side = 0; side < nbCorners; ++side)
    for (int k = 0; k < nbSectors; ++k) {
      const std::array<int, 4> quad = {at(side, k), at(side, k + 1), at(side + 1, k + 1), at(side + 1, k)};
      for (const std::array<int, 3>& triangle :
           {std::array{quad[0], quad[1], quad[2]}, std::array{quad[0], quad[2], quad[3]}})
        if (triangle[0] != triangle[1] && triangle[1] != triangle[2] && triangle[2] != triangle[0]) {
          soup.triangles.push_back(triangle);
          faces.push_back(side);
        }
    }
  return MakeBody(soup, faces, true);
}

using CellContacts = std::vector<QORPolyBodyCellContact::CellContact>;

/// What the operator is asked with; the bodies get the tags 1, 2, 3...
struct ContactScene {
  std::vector<zul::SharedPtr<QORPolyBody>> bodies;
  std::vector<std::optional<QORMathTransformation>> placements;
  QORPolyBodyCellContactOptions options{QORGetDefaultTolerance(), nullptr};

  void Add(const Soup& soup) { Add(MakeSolid(soup), {}); }
  void Add(zul::SharedPtr<QORPolyBody> body, std::optional<QORMathTransformation> placement) {
    bodies.push_back(std::move(body));
    placements.push_back(std::move(placement));
  }

  std::vector<QORPolyBodyOperandInfo> GetOperands() const {
    std::vector<QORPolyBodyOperandInfo> operands;
    for (std::size_t i = 0; i < bodies.size(); ++i)
      operands.push_back(
          {bodies[i].get(), placements[i] ? &*placements[i] : nullptr, static_cast<int>(i) + 1});
    return operands;
  }
  HRESULT Compute(CellContacts& contacts) const {
    QORPolyBodyCellContactOperator finder(options);
    const HRESULT code = finder.ComputeContacts(GetOperands());
    contacts = GetContacts(finder);
    return code;
  }
  static CellContacts GetContacts(const QORPolyBodyCellContactOperator& finder) {
    CellContacts contacts;
    finder.GetCellContact([&](const QORPolyBodyCellContact::CellContact& contact) {
      contacts.push_back(contact);
      return S_OK;
    });
    return contacts;
  }
};

inline double GetArea(const QORPolyBodyCellContact::ContactGeo& geo) {
  double area = 0;
  for (const auto& overlap : geo.Overlaps) area += Area(ToSoup(*overlap.Mesh));
  return area;
}

/// The areas in contact by the tags of two bodies, the lower first.
inline std::map<std::pair<int, int>, double> GetAreas(const CellContacts& contacts) {
  std::map<std::pair<int, int>, double> areas;
  for (const auto& contact : contacts)
    areas[std::minmax(contact.Cells[0].Tag, contact.Cells[1].Tag)] += GetArea(contact.Geos[0]);
  return areas;
}

}  // namespace test
