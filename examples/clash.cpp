/*
 * Tells whether two bodies meet, and prints the length of each curve along which they do. One tree
 * per body serves both the clash and, if that finds no crossing, a second search for one body
 * inside the other, since surfaces that stay apart do not rule that out. The shift of the second
 * body goes to both searches as a placement, so its mesh need not be moved.
 */
#include <cstdio>
#include <vector>

#include "MeshBody.h"
#include "Program.h"
#include "QORIPolyCurveIterator.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodySimpleClashOper.h"
#include "QORPolyInterfClashOper.h"

namespace {

constexpr char Help[] = R"(clash FIRST SECOND [X Y Z]

Tells whether two bodies meet, and along which curves, or whether one lies inside the other. The
second body is moved by (X, Y, Z) first. The files are OBJ or OFF.)";

double GetLength(const QORIPolyCurve& curve) {
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetVertexPosition(vertex, points.emplace_back());
  // The way back to the start belongs to a closed curve: a triangle with sides of 3, 4 and 5
  // measures 12, and would measure 7 without it.
  if (curve.IsClosed()) points.push_back(points[0]);
  double length = 0;
  for (std::size_t i = 1; i < points.size(); ++i) length += points[i].DistanceTo(points[i - 1]);
  return length;
}

/// For bodies whose surfaces do not meet.
bool IsOneInside(QORBVHTree& first, QORBVHTree& second, const QORMathTransformation& placement) {
  QORBVHTreeSet pair;
  Check(pair.AddTree(1, &first), "adding the first body");
  Check(pair.AddTree(2, &second, &placement), "adding the second body");
  QORPolyInterfClashOper oper;
  oper.SetFirstOperand(&pair);
  oper.DetectInclusion(true);
  oper.ComputeCompleteInclusion(true);
  Check(oper.Run(), "the search for an inclusion");
  // The count alone tells neither an inclusion from a crossing nor which body is the inner one;
  // that is why the caller rules out a crossing first.
  return oper.GetClashes()->Size() > 0;
}

void Clash(const Mesh& firstMesh, const Mesh& secondMesh, const QORMathVector& way) {
  // The trees can be kept and used again as long as the bodies stay as they are.
  const QORPolyBodyBVHTreeBuilder builder;
  const auto firstBody = MakePart(firstMesh), secondBody = MakePart(secondMesh);
  const auto first = builder.Run(firstBody.get()), second = builder.Run(secondBody.get());
  const QORMathTransformation placement(way);

  QORPolyBodySimpleClashOper oper;
  oper.SetTrees(first.get(), second.get(), nullptr, &placement);
  std::unique_ptr<QORIPolyCurveIterator> curves;
  QORPolyBodySimpleClashOper::ClashStatus status;
  Check(oper.Run(QORPolyBodySimpleClashOper::AllCurves, curves, status), "the clash");

  const bool isInside =
      status != QORPolyBodySimpleClashOper::Clash && IsOneInside(*first, *second, placement);
  std::printf(isInside                                      ? "clash: one lies inside the other\n"
              : status == QORPolyBodySimpleClashOper::Clash ? "clash\n"
                                                            : "no clash\n");
  if (!curves) return;
  for (curves->Begin(); !curves->End(); ++*curves)
    std::printf("  %s curve of %.6g mm\n", curves->Get()->IsClosed() ? "closed" : "open",
                GetLength(*curves->Get()));
}

void Run(Arguments& arguments) {
  // The range lets 3 and 4 arguments through, which would be an incomplete shift; they are refused
  // below.
  arguments.Expect(2, 5);
  QORMathVector way;
  if (arguments.size() == 5)
    way = {arguments.Number(2), arguments.Number(3), arguments.Number(4)};
  else if (arguments.size() != 2)
    arguments.Refuse();
  const Mesh first = ReadMesh(arguments[0]), second = ReadMesh(arguments[1]);

  Stopwatch watch;
  watch.Time([&] { Clash(first, second, way); });
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
