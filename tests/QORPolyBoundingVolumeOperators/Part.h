#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORMathBox.h"
#include "QORPolyCellId.h"

/// Bodies that may meet themselves, and what all pairs of their triangles tell about it.
namespace self_check {

using test::Random;
using Pairs = std::set<std::pair<int, int>>;

/// A body of some faces and the triangles of which it is made.
struct Part {
  test::Soup soup;
  std::vector<int> faceOf;                  ///< from 0, for each triangle
  std::vector<std::vector<int>> triangles;  ///< of each face
  zul::SharedPtr<QORPolyBody> body;

  Part(test::Soup soup_, int nbFaces, Random& random) : soup(std::move(soup_)), triangles(nbFaces) {
    const bool mixed = test::UniformInt(random, 0, 1);
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
      const int inTurn = static_cast<int>(t * nbFaces / soup.triangles.size());
      faceOf.push_back(mixed ? test::UniformInt(random, 0, nbFaces - 1) : inTurn);
      triangles[faceOf.back()].push_back(static_cast<int>(t));
    }
    body = nbFaces == 1 ? test::MakeBody(soup) : test::MakeBody(soup, faceOf);
    PartLoosePoints();
  }
  /// Faces that have a point in common, but no edge there, are not joined in the body: each gets its own.
  void PartLoosePoints() {
    std::map<std::pair<int, int>, int> own;
    for (int face = 1; face <= body->GetNbFaces(); ++face)
      for (std::size_t t = 0; t < triangles[face - 1].size(); ++t) {
        int vertices[3], row;
        body->GetFace(face)->GetMesh()->GetTriangle(static_cast<int>(t) + 1, vertices);
        for (int i = 0; i < 3; ++i) {
          QORPolyCell* cell = nullptr;
          body->GetFace(face)->GetSurfaceVertexCellLayer()->GetCell(vertices[i], cell, row);
          if (cell && cell->GetDimension() < 2) continue;
          int& point = soup.triangles[triangles[face - 1][t]][i];
          const auto [entry, isNew] = own.try_emplace({face, point}, static_cast<int>(soup.points.size()));
          if (isNew) soup.points.push_back(QORMathPoint(soup.points[point]));
          point = entry->second;
        }
      }
  }
  int Find(QORCellId* face, int triangle) const { return triangles[face->GetIndex() - 1][triangle - 1]; }
};

/// Whether two triangles meet elsewhere than in the corner or the bar that they share.
inline bool Intersect(const Part& part, int s, int t) {
  const test::Soup& soup = part.soup;
  auto a = soup.triangles[s], b = soup.triangles[t];
  const test::Triangle first = test::GetTriangle(soup, s), second = test::GetTriangle(soup, t);
  // Shared corners to the front.
  int nbShared = 0;
  for (int& corner : a)
    if (const auto same = std::find(b.begin() + nbShared, b.end(), corner); same != b.end())
      std::swap(*same, b[nbShared]), std::swap(corner, a[nbShared]), ++nbShared;
  const auto& p = soup.points;
  if (nbShared == 0) return test::DoMeet(first, second);
  // From a shared corner, every other common point leads to one on the far side of either triangle.
  if (nbShared == 1)
    return test::DoesSegmentMeet(p[a[1]], p[a[2]], second) || test::DoesSegmentMeet(p[b[1]], p[b[2]], first);
  if (nbShared == 3) return part.faceOf[s] != part.faceOf[t];  // one mesh may hold a triangle twice
  const QORMathVector bar = p[a[1]] - p[a[0]];
  return test::Orientation(p[a[0]], p[a[1]], p[a[2]], p[b[2]]) == 0 &&
         (bar ^ (p[a[2]] - p[a[0]])) * (bar ^ (p[b[2]] - p[a[0]])) > 0;
}

inline bool AreNeighbours(const test::Soup& soup, int s, int t) {
  for (const int corner : soup.triangles[s])
    if (std::ranges::count(soup.triangles[t], corner)) return true;
  return false;
}

struct Conflicts {
  Pairs intersecting;
  std::map<std::pair<int, int>, double> close;  ///< with the distance

  void ExpectSame(const Conflicts& expected) const {
    EXPECT_EQ(intersecting, expected.intersecting);
    ASSERT_EQ(close.size(), expected.close.size());
    for (auto mine = close.begin(); const auto& [pair, distance] : expected.close) {
      EXPECT_EQ(mine->first, pair);
      EXPECT_NEAR((mine++)->second, distance, 1e-9);
    }
  }
};

/// `mayMeet` leaves out pairs that are known to have nothing but corners in common, and to be neighbours.
template <class Filter = bool (*)(int, int)>
Conflicts FindByBruteForce(
    const Part& part, double clearance, const Filter& mayMeet = [](int, int) { return true; }) {
  const test::Soup& soup = part.soup;
  const auto boxOf = [&](int t) {
    return QORMathBox(soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2));
  };
  Conflicts found;
  for (int s = 0; s < static_cast<int>(soup.triangles.size()); ++s)
    for (int t = 0; t < s; ++t) {
      if (!mayMeet(t, s) || !boxOf(s).IsIntersecting(boxOf(t), clearance)) continue;
      if (Intersect(part, s, t)) {
        found.intersecting.insert({t, s});
      } else if (!AreNeighbours(soup, s, t)) {
        const double distance =
            std::sqrt(test::SquareDistance(test::GetTriangle(soup, s), test::GetTriangle(soup, t)));
        if (distance <= clearance) found.close[{t, s}] = distance;
      }
    }
  return found;
}

/// A crumpled sheet; where few positions are possible nearly every contact is degenerate.
inline test::Soup Crumpled(Random& random, int steps) {
  test::Soup sheet =
      test::Sheet(1, 1, test::UniformInt(random, 1, 5), test::UniformInt(random, 1, 5), 0, random);
  for (QORMathPoint& p : sheet.points)
    for (double* x : {&p.x, &p.y, &p.z}) *x = test::UniformInt(random, 0, 3 * steps) / double(steps);
  std::erase_if(sheet.triangles, [&](const auto& t) {
    const auto& p = sheet.points;
    return ((p[t[1]] - p[t[0]]) ^ (p[t[2]] - p[t[0]])).SquareNorm() == 0;
  });
  return sheet;
}

/// Boxes that touch, overlap or lie apart, in one body; some of them joined where they touch.
inline test::Soup Boxes(Random& random) {
  std::vector<test::Soup> boxes;
  for (int i = 0; i < 3; ++i) {
    const QORMathPoint low(test::UniformInt(random, 0, 3), test::UniformInt(random, 0, 3),
                           test::UniformInt(random, 0, 3));
    boxes.push_back(test::Box(low, low + QORMathVector(1, 1, test::UniformInt(random, 1, 2))));
  }
  const test::Soup all = test::Together(boxes);
  return test::UniformInt(random, 0, 1) ? test::Welded(all) : all;
}

}  // namespace self_check
