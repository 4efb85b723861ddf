/*
 * Lists the faces of the bodies in mesh files, each with its area, its number of edges and its
 * geometric form. Run takes one file after the other, and ListFaces turns its mesh into a body
 * while a geometry layer collects the forms. The faces of that body are then the keys by which the
 * forms are looked up, so layer and body belong together.
 */
#include <cstdio>
#include <numbers>

#include "MeshBody.h"
#include "Program.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyBodyQueries.h"

namespace {

constexpr char Help[] = R"(faces FILE...

Reads bodies from OBJ or OFF files and tells which faces are in them: planes, cylinders, cones,
balls, free forms.)";

void Print(const QORPolyGeometricForm& form) {
  const QORMathVector& d = form.direction;
  switch (form.kind) {
    case QORPolyGeometricForm::Plane:
      std::printf("plane across (%.3f, %.3f, %.3f)", d.x, d.y, d.z);
      break;
    case QORPolyGeometricForm::Sphere:
      std::printf("sphere of radius %.4g mm", form.radius);
      break;
    case QORPolyGeometricForm::Cylinder:
      std::printf("cylinder of radius %.4g mm along (%.3f, %.3f, %.3f)", form.radius, d.x, d.y, d.z);
      break;
    case QORPolyGeometricForm::Cone:
      // The factor turns radians into degrees and doubles the angle, so the output is the full
      // opening from side to side: 0.5 in form.second is printed as 57.3 degrees.
      std::printf("cone of %.4g degrees along (%.3f, %.3f, %.3f)", 360 / std::numbers::pi * form.second, d.x,
                  d.y, d.z);
      break;
    default:
      std::printf("free form");
  }
}

void ListFaces(const char* fileName, const Mesh& mesh) {
  QORPolyBodyGeometryLayer forms;
  const auto body = MakeBody(mesh, &forms);
  // QORPolyIsSolidBody answers with a code, in which 0 means yes.
  std::printf("%s: %s with %d faces, %d edges and %d vertices\n", fileName,
              QORPolyIsSolidBody(*body) == 0 ? "solid" : "open body", body->GetNbFaces(), body->GetNbEdges(),
              body->GetNbVertices());
  for (const QORPolyFace* const face : body->GetFaces()) {
    double area = 0;
    QORMathPoint a, b, c;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->GetMesh())) {
      face->GetMesh()->GetTrianglePoints(triangle, a, b, c);
      // The cross product of two sides is as long as the parallelogram between them is large, and
      // the triangle is half of that.
      area += ((b - a) ^ (c - a)).Norm() / 2;
    }
    QORPolyGeometricForm form;
    forms.GetGeometricForm(face, form);
    std::printf("  %10.6g mm2, %zu edges: ", area, face->GetEdges().size());
    Print(form);
    std::printf("\n");
  }
}

void Run(Arguments& arguments) {
  arguments.Expect(1);
  Stopwatch watch;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const Mesh mesh = ReadMesh(arguments[i]);
    // The listing is timed together with its output, but reading the file is not.
    watch.Time([&] { ListFaces(arguments[i].c_str(), mesh); });
  }
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
