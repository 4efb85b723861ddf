// Cuts the body in a mesh file by a plane and draws the section as a picture.
//
//   section MESH  X Y Z  NX NY NZ  PICTURE.svg     (a point of the plane and its normal)

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>

#include "MeshBody.h"
#include "QORMathBox2D.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyBodyPlanarSectionOper.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyVertexIter2D.h"

namespace {

double ToNumber(const char* text) {
  char* end;
  const double number = std::strtod(text, &end);
  if (end == text || *end || !std::isfinite(number))
    throw std::runtime_error(std::string("no number: ") + text);
  return number;
}

/// What the body covers is filled, every line of the section is drawn.
void Draw(const QORPolyPolygon2D& section, const char* fileName) {
  QORMathBox2D box;
  for (QORPolyVertexIter2D vertex(section); !vertex.End(); ++vertex) box.AddInside((*vertex)->position);
  const double width = box.xmax - box.xmin, height = box.ymax - box.ymin, margin = 0.05 * (width + height);
  box.Inflate(margin);

  std::ofstream out(fileName);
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
  if (!out.flush()) throw std::runtime_error(std::string("cannot write ") + fileName);
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments != 9) {
    std::fprintf(stderr, "usage: section MESH  X Y Z  NX NY NZ  PICTURE.svg\n");
    return 2;
  }
  try {
    const auto body = MakeBody(ReadMesh(arguments[1]));
    double numbers[6];
    for (int i = 0; i < 6; ++i) numbers[i] = ToNumber(arguments[2 + i]);
    if (numbers[3] == 0 && numbers[4] == 0 && numbers[5] == 0)
      throw std::runtime_error("the normal has no length");
    const QORMathPlane plane({numbers[0], numbers[1], numbers[2]}, {numbers[3], numbers[4], numbers[5]});

    const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
    QORPolyBodyPlanarSectionOper oper(arithmetic, *body);
    std::unique_ptr<QORPolyPolygon2D> section;
    std::unique_ptr<QORPolyPolygonVertex3DPositionLayer> positions;
    std::unique_ptr<QORPolyPolygonBarSurfaceLayer> surfaces;
    const HRESULT result = oper.Run(plane, section, positions, surfaces);
    if (FAILED(result)) throw std::runtime_error("the section failed");
    if (result == S_FALSE) throw std::runtime_error("the plane does not meet the body");
    Draw(*section, arguments[8]);
    std::printf("%d lines, %d points\n", section->GetNbBars(), section->GetNbVertices());
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
