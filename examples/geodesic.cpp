// Finds the shortest way over the surface of a body from a mesh file, between the vertices nearest to two
// points, and prints it as a line in an OBJ file.
//
//   geodesic FILE X Y Z X Y Z > way.obj

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include "MeshBody.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyGeodesic.h"
#include "QORPolyBodyLength.h"
#include "QORPolyCellPoint.h"
#include "QORPolyCellQueries.h"

namespace {

QORPolyCellPoint FindNearestVertex(const QORPolyBody& body, char** coordinates) {
  const QORMathPoint wanted(std::atof(coordinates[0]), std::atof(coordinates[1]), std::atof(coordinates[2]));
  QORPolyCellPoint nearest;
  double least = INFINITY;
  for (QORPolyFace* const face : body.GetFaces())
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      QORMathPoint position;
      face->GetMesh()->GetVertexPosition(vertex, position);
      const double distance = position.DistanceTo(wanted);
      if (distance < least) least = distance, nearest = {face, QORPolyMeshPointDef(vertex)};
    }
  return nearest;
}

/// The pieces of the way on each face, one after the other.
void Print(const QORPolyBody& way) {
  double length;
  QORMathPoint start, end, middle;
  QORPolyBodyLength().ComputeEdgesLength(way, length, start, end, middle);
  std::printf("# %.6g mm\n", length);
  int nbPoints = 0;
  for (const QORPolyEdge* const edge : way.GetEdges()) {
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    const int first = nbPoints + 1;
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      QORMathPoint position;
      curve.GetVertexPosition(vertex, position);
      std::printf("v %.17g %.17g %.17g\n", position.x, position.y, position.z);
      ++nbPoints;
    }
    std::printf("l");
    for (int point = first; point <= nbPoints; ++point) std::printf(" %d", point);
    std::printf("\n");
  }
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments != 8) {
    std::fprintf(stderr, "usage: geodesic FILE X Y Z X Y Z   (.obj or .off)\n");
    return 2;
  }
  try {
    const auto body = MakeBody(ReadMesh(arguments[1]));
    QORPolyBodyGeodesic geodesic(body.get());
    geodesic.UseInitialPathMethod(QORPolyBodyGeodesic::ImprovedFMMMethod);
    if (geodesic.ComputeGeodesic(FindNearestVertex(*body, arguments + 2),
                                 FindNearestVertex(*body, arguments + 5)) != 0) {
      std::fprintf(stderr, "no way leads from one point to the other\n");
      return 1;
    }
    Print(*geodesic.GetGeodesicCurves());
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
