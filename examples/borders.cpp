/*
 * Moves the border between the high and the low triangles of a mesh to a given level and cuts the
 * mesh along it. MakeInput makes a body whose edges follow that border and carry the plane of the
 * level as their target. The optimizer moves the edges, GatherStrayPoints pulls in points that did
 * not arrive, and only then does PostProc cut the faces. The input is kept, as the picture and the
 * printed lengths compare it with the result.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <set>
#include <sstream>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyLength.h"
#include "QORPolyBodyMeshCurveOptimizer.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORPolyCellQueries.h"
#include "QORPolyCurvesFromBarsBuilder.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyMeshCurve.h"
#include "QORZULOutput.h"

namespace {

constexpr char Help[] = R"(borders MESH HEIGHT PICTURE.svg

Takes the ragged border between the triangles of a mesh that lie above a height and those below it,
moves it to that level, and cuts the mesh into faces along it. HEIGHT is a z in the unit of the file.

The picture shows the mesh from the front, with the border before in red and after in blue.)";

using Body = zul::SharedPtr<QORPolyBody>;
using Line = std::vector<QORMathPoint>;

/// The mesh as one face, with edges along the border between its triangles above the height and those below.
/// They shall come to lie on that level.
Body MakeInput(const Mesh& mesh, double height, double longestSide) {
  const Body body = MakeSheet(mesh);
  Check(Poly::SubstituteWithEditableGeometry(*body), "making the mesh editable");
  Check(QORPolyBodySplitRefiner(longestSide, true).Run(*body), "refining the mesh");
  // Fetched after the refinement, so that the numbers of triangles and vertices used below are
  // those of the refined mesh.
  QORIPolyMesh& surface = *body->GetFace(1)->GetMesh();

  // The mean z of the corners decides: for a height of 2, corners at 1, 2 and 4 add up to 7, more
  // than 6, so the triangle is above. A mean just at the height counts as below.
  std::set<std::pair<int, int>> sidesBelow, sidesAbove;  // of triangles
  for (const int triangle : QORIPolyMeshTriangleIterator(surface)) {
    int a, b, c;
    QORMathPoint p, q, r;
    surface.GetTriangle(triangle, a, b, c);
    surface.GetTrianglePoints(triangle, p, q, r);
    (p.z + q.z + r.z > 3 * height ? sidesAbove : sidesBelow).insert({{a, b}, {b, c}, {c, a}});
  }
  QORPolyBars bars;
  int number;
  // Neighbours that are turned alike run along their common side in opposite directions, so a
  // border side is (4, 7) in one set and (7, 4) in the other. Walking one set only adds it once.
  // Sides on the rim of the mesh have no counterpart and are left out.
  for (const auto& [from, to] : sidesAbove)
    if (sidesBelow.contains({to, from})) bars.AddBar(from, to, number);
  std::vector<QORPolyCurvesFromBarsBuilder::Curve> borders;
  Check(QORPolyCurvesFromBarsBuilder::Build(surface, {}, bars, {}, borders), "finding the border");
  if (borders.empty()) throw std::runtime_error("no triangles above that height meet triangles below it");

  const auto level = zul::MakeShared<QORPolyMathSurfaceSupport>();
  level->surface = zul::MakeShared<QORPolyMathSurface>();
  level->surface->kind = QORPolyMathSurface::Plane;
  level->surface->origin = {0, 0, height};
  level->surface->direction = {0, 0, 1};
  for (const auto& border : borders) {
    const auto curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(&surface));
    for (const int vertex : QORPolyCurveVertexIterator(*border.line))
      curve->AppendVertex(QORPolyMeshPointDef(border.line->GetSurfaceVertex(vertex)));
    curve->AddLayer(level.get());
    // A ring begins and ends at the same vertex, which is how GatherStrayPoints tells it from an
    // open border.
    QORPolyVertex* const start = body->MakeVertex();
    body->MakeEdge(curve.get(), start, border.isRing ? start : body->MakeVertex());
  }
  return body;
}

/// Points that climb or fall towards the level may end in a dent or under an overhang. They join the nearest
/// one before them that has arrived. Ends that lie on the rim of the mesh stay there.
void GatherStrayPoints(const QORPolyBody& border, double height, double largestMiss) {
  for (const QORPolyEdge* const edge : border.GetEdges()) {
    auto& curve = dynamic_cast<QORPolyMeshCurve&>(*Poly::GetCurve(edge));
    const bool isRing = edge->GetStartVertex() == edge->GetEndVertex();
    QORPolyMeshPointDef arrived;
    // A ring is walked twice. If its points 1 and 2 are astray and 3 has arrived, the first turn
    // passes over 1 and 2, as there is nothing to join yet; the second puts them on the last
    // arrival. An open border has one turn, so points ahead of its first arrival stay.
    for (int turn = 0; turn <= isRing; ++turn)
      for (const int vertex : QORPolyCurveVertexIterator(curve)) {
        QORMathPoint position;
        curve.GetVertexPosition(vertex, position);
        if (std::abs(position.z - height) <= largestMiss)
          curve.GetMeshPoint(vertex, arrived);
        else if (arrived.triangle && (isRing || vertex != curve.GetLastVertex()))
          curve.SetMeshPoint(vertex, arrived);
      }
  }
}

std::vector<Line> GetLines(const QORPolyBody& body) {
  std::vector<Line> lines;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    Line& line = lines.emplace_back();
    for (const int vertex : QORPolyCurveVertexIterator(curve))
      curve.GetVertexPosition(vertex, line.emplace_back());
    // An SVG polyline does not close itself, so a ring repeats its first point at the end.
    if (curve.IsClosed()) line.push_back(QORMathPoint(line.front()));
  }
  return lines;
}

double GetLength(const QORPolyBody& body) {
  double length = 0;
  QORMathPoint first, last, middle;
  Check(QORPolyBodyLength().ComputeEdgesLength(body, length, first, last, middle), "measuring the border");
  return length;
}

void Draw(const Mesh& mesh, const std::vector<Line>& before, const std::vector<Line>& after,
          const std::string& fileName) {
  std::vector<Line> facing;
  for (const auto& [i, j, k] : mesh.triangles) {
    const QORMathPoint &a = mesh.points[i], &b = mesh.points[j], &c = mesh.points[k];
    // The view is along the y axis, so a triangle faces the viewer when its normal has a negative
    // y.
    if (((b - a) ^ (c - a)).y < 0) facing.push_back({a, b, c, a});
  }
  const auto [left, right] = std::ranges::minmax(mesh.points, {}, &QORMathPoint::x);
  const auto [bottom, top] = std::ranges::minmax(mesh.points, {}, &QORMathPoint::z);
  std::ostringstream svg;
  // In SVG y grows downwards, so z is negated: a mesh from z 0 to 10 gets a view box that begins
  // at -10 and is 10 high.
  svg << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='" << left.x << ' ' << -top.z << ' '
      << right.x - left.x << ' ' << top.z - bottom.z << "' fill='none' stroke-width='0.2%'>\n";
  const std::pair<const char*, const std::vector<Line>*> layers[] = {
      {"silver", &facing}, {"red", &before}, {"blue", &after}};
  for (const auto& [colour, lines] : layers)
    for (const Line& line : *lines) {
      svg << "<polyline stroke='" << colour << "' points='";
      for (const QORMathPoint& point : line) svg << point.x << ',' << -point.z << ' ';
      svg << "'/>\n";
    }
  svg << "</svg>\n";
  WriteText(fileName, svg.str());
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double height = arguments.Number(1);
  Mesh mesh = ReadMesh(arguments[0]);
  // MakeInput compares sides by their vertex numbers, so neighbouring triangles have to share the
  // numbers of their common points.
  JoinEqualPoints(mesh);
  // Strays are gathered to half of this miss, which leaves the other half for what the cut moves:
  // at a size of 100, that is 0.05 of 0.1.
  const double size = GetSize(mesh), largestMiss = 0.001 * size;
  QORZULOutput::SetOut(nullptr);  // the optimizer tells of its stages

  Stopwatch watch;
  const Body input = watch.Time([&] { return MakeInput(mesh, height, 0.04 * size); });
  QORPolyBodyMeshCurveOptimizer optimizer(GetTolerance({&mesh, 1}), nullptr);
  // The level alone counts: a taut border would slip off what sticks out. Half the gradient of a squared
  // distance leads right there, and a longer step might go on into faces without a slope.
  optimizer.SetTensionWeight(0);
  optimizer.SetCurvatureWeight(0);
  optimizer.SetStepSize(0.5);
  optimizer.SetMaxEdgeLength(0);  // or short borders would vanish
  Body result = watch.Time([&] { return optimizer.Run(*input, nullptr, nullptr, false); });
  if (!result) throw std::runtime_error("the border could not be optimised");
  // Cutting moves points by the resolution, to corners of the mesh and onto its bars.
  GatherStrayPoints(*result, height, largestMiss / 2);
  Check(watch.Time([&] { return optimizer.PostProc(result); }), "cutting the mesh");

  const std::vector<Line> before = GetLines(*input), after = GetLines(*result);
  // Without edges there is no point to test, and the loop below would pass.
  if (after.empty()) throw std::runtime_error("the border does not part the mesh");
  for (const Line& line : after)
    for (const QORMathPoint& point : line)
      if (std::abs(point.z - height) > largestMiss)
        throw std::runtime_error("the border does not reach that height everywhere");
  Draw(mesh, before, after, arguments[2]);
  std::printf("length %.6g before, %.6g after; %d faces\n", GetLength(*input), GetLength(*result),
              result->GetNbFaces());
  watch.Report(GetMesh(*result));
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
