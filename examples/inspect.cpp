/*
 * Prints a report on the soundness of one mesh: its size, free sides, orientation, folds, defects
 * and readiness for conversion. Inspect makes a body once and passes it through one checker after
 * the other, while the free sides are counted on the mesh itself. A bad answer stops nothing, so
 * the later lines of the report still appear.
 */
#include <cstdio>
#include <map>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyOrientedBoundingBox.h"
#include "QORPolyBodyQualityChecker.h"
#include "QORPolyBodySolidOrientationChecker.h"
#include "QORPolyBodyToQORBodyChecker.h"

namespace {

constexpr char Help[] = R"(inspect FILE [TOLERANCE]

Tells whether the body in a mesh file is sound, and what is wrong with it. With a TOLERANCE, a
length above 0 in the unit of the file, it also looks for places that are closer together than that.)";

// S_FALSE is a success code in COM, so a test for success alone would take a "no" for a "yes".
// Failure codes mean that the check gave no answer.
const char* Say(HRESULT answer) { return answer == S_OK ? "yes" : answer == S_FALSE ? "no" : "unknown"; }

// The texts follow a count on the same line and are therefore in the plural. Codes without a text
// of their own share the last one, but each still gets its own line with its own count.
const char* Describe(int defect) {
  using Checker = QORPolyBodyGeoChecker;
  switch (defect) {
    case Checker::DegenerateTriangles:
      return "faces with triangles without area, which alone do not make a shape invalid";
    case Checker::NeedleOrCap:
      return "thin triangles, which alone do not make a shape invalid";
    case Checker::IntersectionInFace:
      return "pairs of triangles of one face that meet, but are not joined there";
    case Checker::Intersection:
      return "pairs of triangles of two faces that meet, but are not joined there";
    case Checker::ContactInFace:
      return "pairs of triangles of one face that are closer than the tolerance";
    case Checker::Contact:
      return "pairs of triangles of two faces that are closer than the tolerance";
    case Checker::NonMatchingNormals:
      return "faces with normals that do not fit the triangles";
    case Checker::CloseVertices:
      return "vertices that are closer to another one than the tolerance";
    default:
      return "other defects";
  }
}

// Takes a copy, because joining the points changes the mesh, and Inspect goes on to use its own.
void PrintFreeSides(Mesh mesh) {
  JoinEqualPoints(mesh);
  const std::size_t count = CountFreeSides(mesh);
  std::printf("closed: %s\n", count == 0 ? "yes" : "no");
  if (count > 0)
    std::printf(
        "  %zu sides of triangles at holes, or where triangles are turned over or given twice; `heal` may "
        "help\n",
        count);
}

void Inspect(const Mesh& mesh, double tolerance) {
  const auto body = MakeBody(mesh);

  // The box may lie at an angle, so these lengths need not run along the axes of the file. Half
  // extents reach from the centre to a side, hence the factor 2.
  const QORMathVector size = QORPolyBodyOrientedBoundingBox().Run(body).GetHalfExtents() * 2.0;
  std::printf("fits into %.6g x %.6g x %.6g mm\n", size.x, size.y, size.z);
  PrintFreeSides(mesh);
  std::printf("turned outwards: %s\n",
              Say(QORPolyBodySolidOrientationChecker(GetTolerance({&mesh, 1})).Run(*body)));

  QORPolyBodyQualityChecker folds;
  // That is 162 degrees, so only surfaces that turn back almost onto each other count as folded.
  folds.SetAngularThresholdBetweenSurfaces(0.9 * QORPI);  // faces may meet at sharp edges
  folds.SetAngularThresholdInsideCurve(QORPI);            // and their borders turn as triangles do
  std::printf("free of folds: %s\n", Say(folds.Run(*body)));

  std::printf("valid shape: %s\n", Say(QORPolyBodyGeoChecker().FullCheck(*body, tolerance)));
  // Counts records by code, not the cells in them: a record with two cells adds 1. The map also
  // sorts the lines by code. The records are read from the body, so FullCheck has to run first.
  std::map<int, int> counts;
  for (const auto& error : Poly::GetGeoDiagnosis(*body)->GetErrors())
    if (error.nbCells > 0) ++counts[error.code];  // one without cells only says that there are some
  for (const auto& [code, count] : counts) std::printf("  %d %s\n", count, Describe(code));

  std::printf("ready for conversion: %s\n", Say(QORPolyIsQORBodyReady(*body, GetTolerance({&mesh, 1}))));
}

void Run(Arguments& arguments) {
  arguments.Expect(1, 2);
  // Without the argument the tolerance is 0, and giving 0 does the same.
  const double tolerance = arguments.size() == 2 ? arguments.Number(1) : 0;
  if (tolerance < 0) throw std::runtime_error("the tolerance must not be negative");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  watch.Time([&] { Inspect(mesh, tolerance); });
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
