// Tells whether two bodies meet, and along which curves.
//
//   clash FIRST SECOND [X Y Z]     moves the second body by (X, Y, Z) first

#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>

#include "MeshBody.h"
#include "QORIPolyCurveIterator.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodySimpleClashOper.h"

namespace {

double GetLength(const QORIPolyCurve& curve) {
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetVertexPosition(vertex, points.emplace_back());
  if (curve.IsClosed()) points.push_back(points[0]);
  double length = 0;
  for (std::size_t i = 1; i < points.size(); ++i) length += points[i].DistanceTo(points[i - 1]);
  return length;
}

void Clash(const char* firstFile, const char* secondFile, const QORMathVector& way) {
  // The trees can be kept and used again as long as the bodies stay as they are.
  const QORPolyBodyBVHTreeBuilder builder;
  const auto first = builder.Run(MakeBody(ReadMesh(firstFile)).get());
  const auto second = builder.Run(MakeBody(ReadMesh(secondFile)).get());
  const QORMathTransformation placement(way);

  QORPolyBodySimpleClashOper oper;
  oper.SetTrees(first.get(), second.get(), nullptr, &placement);
  std::unique_ptr<QORIPolyCurveIterator> curves;
  QORPolyBodySimpleClashOper::ClashStatus status;
  if (FAILED(oper.Run(QORPolyBodySimpleClashOper::AllCurves, curves, status)))
    throw std::runtime_error("the clash failed");

  std::printf(status == QORPolyBodySimpleClashOper::Clash ? "clash\n" : "no clash\n");
  if (!curves) return;
  for (curves->Begin(); !curves->End(); ++*curves)
    std::printf("  %s curve of %.6g mm\n", curves->Get()->IsClosed() ? "closed" : "open",
                GetLength(*curves->Get()));
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments != 3 && nbArguments != 6) {
    std::fprintf(stderr, "usage: clash FIRST SECOND [X Y Z]   (.obj or .off)\n");
    return 2;
  }
  try {
    QORMathVector way;
    for (int axis = 0; axis < 3 && nbArguments == 6; ++axis) way[axis] = std::stod(arguments[3 + axis]);
    Clash(arguments[1], arguments[2], way);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
