#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "Bodies.h"
#include "Measures.h"
#include "QORMathConstants.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyMeshLoopSubdivisionOper.h"
#include "QORPolyPointMeshDistance.h"
#include "QORPolyPointMeshDistanceAccelerator.h"

namespace test {

/// One face for each of the six directions that the centres of the triangles lie in.
inline std::vector<int> SixSides(const Soup& soup) {
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    QORMathVector centre;
    for (int k = 0; k < 3; ++k) centre += soup.Corner(t, k) - QORMathPoint();
    int axis = 0;
    for (int other = 1; other < 3; ++other)
      if (std::abs(centre[other]) > std::abs(centre[axis]) + 1e-9) axis = other;
    faces.push_back(2 * axis + (centre[axis] > 0));
  }
  return faces;
}

/// The cube from -10 to 10, each of its triangles split in four so many times.
inline Soup FineCube(int level) {
  const auto mesh = MakeMesh(Box({-10, -10, -10}, {10, 10, 10}));
  QORPolyMeshLoopSubdivisionOper(mesh.get(), level).Run();
  return ToSoup(*mesh);
}

/// A body of six faces, turned and shifted.
inline zul::SharedPtr<QORPolyBody> SixFaces(const Soup& soup, const QORMathTransformation& motion = {}) {
  return MakeBody(Moved(soup, motion), SixSides(soup), true);
}

/// Closed by positions, of the same genus, and with as many cells.
inline void ExpectSameKind(QORPolyBody& result, const QORPolyBody& input) {
  const Soup soup = Welded(ToSoup(result));
  EXPECT_TRUE(IsClosed(soup));
  EXPECT_EQ(EulerNumber(soup), EulerNumber(Welded(ToSoup(input))));
  EXPECT_EQ(result.GetNbFaces(), input.GetNbFaces());
  EXPECT_EQ(result.GetNbEdges(), input.GetNbEdges());
  EXPECT_EQ(result.GetNbVertices(), input.GetNbVertices());
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(result), S_OK);
}

/// How far the points of one soup are from the triangles of another, at most.
inline double FarthestPoint(const Soup& points, const Soup& surface) {
  const auto accelerator = QORPolyPointMeshDistanceAccelerator::New(*MakeMesh(surface));
  double farthest = 0;
  for (const QORMathPoint& point : points.points) {
    QORPolyPointMeshDistance::Result nearest;
    EXPECT_EQ(QORPolyPointMeshDistance().Run(point, *accelerator, nearest), S_OK);
    farthest = std::max(farthest, nearest.distance);
  }
  return farthest;
}

/// In degrees.
inline double SmallestAngle(const Soup& soup) {
  double smallest = QORPI;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    for (int k = 0; k < 3; ++k)
      smallest = std::min(smallest, (soup.Corner(t, (k + 1) % 3) - soup.Corner(t, k))
                                        .GetAngleTo(soup.Corner(t, (k + 2) % 3) - soup.Corner(t, k)));
  return smallest * 180 / QORPI;
}

}  // namespace test
