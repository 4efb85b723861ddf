#include <algorithm>
#include <cmath>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORMathBox2D.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyBodyPlanarSectionOper.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyVertexIter2D.h"

namespace {

constexpr char Help[] = R"(section MESH X Y Z NX NY NZ PICTURE.svg

Cuts the body in a mesh file by the plane through (X, Y, Z) with the normal (NX, NY, NZ), and draws
the section as a picture.)";

/// What the body covers is filled, every line of the section is drawn.
void Draw(const QORPolyPolygon2D& section, const std::string& fileName) {
  QORMathBox2D box;
  for (QORPolyVertexIter2D vertex(section); !vertex.End(); ++vertex) box.AddInside((*vertex)->position);
  const double width = box.xmax - box.xmin, height = box.ymax - box.ymin, margin = 0.05 * (width + height);
  box.Inflate(margin);

  std::ostringstream out;
  const auto point = [&](char command, const QORPolyVertex2D* vertex) {
    out << command << vertex->position.x << ' ' << -vertex->position.y << ' ';  // pictures count downwards
  };
  out.precision(9);
  out << "<svg xmlns='http://www.w3.org/2000/svg' width='600' viewBox='" << box.xmin << ' ' << -box.ymax
      << ' ' << width + 2 * margin << ' ' << height + 2 * margin << "'>\n"
      << "<path fill='#9bc' fill-rule='evenodd' d='";
  for (QORPolyFaceIter2D face(section, true); !face.End(); ++face)
    for (QORPolyFaceLoopIter2D loop(*face); !loop.End(); ++loop) {
      char command = 'M';
      for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar, command = 'L') point(command, bar.GetVertex());
      out << "Z\n";
    }
  out << "'/>\n<path stroke='#234' stroke-width='" << margin / 20 << "' stroke-linecap='round' d='";
  for (QORPolyBarIter2D bar(section); !bar.End(); ++bar)
    point('M', Poly::StartVertex(*bar)), point('L', Poly::EndVertex(*bar));
  out << "'/>\n</svg>\n";
  WriteText(fileName, out.str());
}

void Run(Arguments& arguments) {
  arguments.Expect(8, 8);
  const QORMathPoint point(arguments.Number(1), arguments.Number(2), arguments.Number(3));
  const QORMathVector normal(arguments.Number(4), arguments.Number(5), arguments.Number(6));
  if (normal == QORMathVector()) throw std::runtime_error("the normal has no length");
  const Mesh mesh = ReadMesh(arguments[0]);

  Stopwatch watch;
  const auto body = watch.Time([&] { return MakeBody(mesh); });
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  // Sheets that are written with both of their sides are closed, too, but enclose nothing.
  constexpr double Nothing = 1e-12;  // mm3 for each mm3 of a cube with that area
  const bool isSolid = QORPolyIsSolidBody(*body) == S_OK &&
                       std::abs(GetVolume(mesh)) > Nothing * std::pow(GetArea(mesh) / 6, 1.5);
  // The points of a flat face were rounded when the file was written, and so were the numbers of a plane that
  // is to lie in that face.
  const double rounding = std::max(2 * GetRounding(mesh), 1e-5 * GetSize(mesh));
  QORPolyBodyPlanarSectionOper oper(arithmetic, *body, isSolid);
  oper.SetHalfThickness(rounding);
  std::unique_ptr<QORPolyPolygon2D> section;
  std::unique_ptr<QORPolyPolygonVertex3DPositionLayer> positions;
  std::unique_ptr<QORPolyPolygonBarSurfaceLayer> surfaces;
  const HRESULT result =
      watch.Time([&] { return oper.Run(QORMathPlane(point, normal), section, positions, surfaces); });
  Check(result, "the section");
  if (result == S_FALSE) throw std::runtime_error("the plane does not meet the body");

  Draw(*section, arguments[7]);
  std::printf("%d lines, %d points\n", section->GetNbBars(), section->GetNbVertices());
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
