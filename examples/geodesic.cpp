/*
 * Finds the shortest way over a surface between two of its vertices and prints it to the standard
 * output as OBJ lines. Run makes one body of the united mesh, replaces both wanted points by their
 * nearest vertices and hands these to the geodesic. The way comes back as a body of its own, whose
 * edges Print writes out.
 */
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyGeodesic.h"
#include "QORPolyBodyLength.h"
#include "QORPolyCellPoint.h"
#include "QORPolyCellQueries.h"

namespace {

constexpr char Help[] = R"(geodesic FILE X Y Z X Y Z > way.obj

Finds the shortest way over the surface of a body, between the vertices nearest to two points, and
prints it as a line in an OBJ file.)";

// Tries every vertex of every face, so the time grows with the size of the body. Points within a
// triangle are not considered: on a coarse mesh, the way may start far from the wanted point.
QORPolyCellPoint FindNearestVertex(const QORPolyBody& body, const QORMathPoint& wanted) {
  QORPolyCellPoint nearest;
  double least = INFINITY;
  for (QORPolyFace* const face : body.GetFaces())
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      QORMathPoint position;
      face->GetMesh()->GetVertexPosition(vertex, position);
      const double distance = position.DistanceTo(wanted);
      // A vertex on a border may be met once for each face around it. As only a smaller distance
      // replaces the last one, the first face keeps it.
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
    // OBJ numbers its points from 1 and through the whole file, not for each line. If the first
    // edge has three points, it is written as "l 1 2 3", and the next one starts at 4, even where
    // it begins at the same place.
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

void Run(Arguments& arguments) {
  arguments.Expect(7, 7);
  const QORMathPoint start(arguments.Number(1), arguments.Number(2), arguments.Number(3));
  const QORMathPoint end(arguments.Number(4), arguments.Number(5), arguments.Number(6));
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  // Where solids in the file touch or overlap, the way goes from one to the other.
  const auto body = watch.Time([&] { return MakeBody(Unite(mesh)); });
  QORPolyBodyGeodesic geodesic(body.get());
  const HRESULT code = watch.Time([&] {
    return geodesic.ComputeGeodesic(FindNearestVertex(*body, start), FindNearestVertex(*body, end));
  });
  // Any code but S_OK ends the program here, before there is any output, so a failure leaves no
  // half-written way.
  if (code != S_OK) throw std::runtime_error("no way leads over the surface from one point to the other");
  Print(*geodesic.GetGeodesicCurves());
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
