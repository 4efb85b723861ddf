#pragma once

#include <cmath>
#include <map>
#include <optional>
#include <vector>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyCellContactOperator.h"
#include "QORTolerance.h"

/// Bodies that touch, and what the operator says about them.
namespace test {

/// Numbers the faces of a box, prism or lattice solid: 2 a + 1 or 2 a + 2 where the normal is against or
/// along axis a, and 0 for triangles that are not square to an axis.
inline std::vector<int> FacesByNormal(const Soup& soup) {
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathVector normal =
        (soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0));
    int face = 0;
    for (int axis = 0; axis < 3; ++axis)
      if (std::fabs(normal[axis]) > 0.999 * std::sqrt(normal.SquareNorm()))
        face = 2 * axis + 1 + (normal[axis] > 0);
    faces.push_back(face);
  }
  std::map<int, int> numbers;  // without gaps
  for (const int face : faces) numbers.emplace(face, 0);
  int next = 0;
  for (auto& [face, number] : numbers) number = next++;
  for (int& face : faces) face = numbers[face];
  return faces;
}

inline zul::SharedPtr<QORPolyBody> MakeSolid(const Soup& soup) {
  return MakeBody(soup, FacesByNormal(soup), true);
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
