#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <set>
#include <sstream>
#include <stdexcept>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORMathBox.h"
#include "QORPolyBodyMeshCurveOptimizer.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyMeshCurve.h"
#include "QORZULOutput.h"

namespace {

constexpr char Help[] = R"(borders MESH HEIGHT PICTURE.svg

Takes the ragged border between the triangles of a mesh that lie above a height and those below it,
moves it to that level, and cuts the mesh into faces along it. HEIGHT is a z in the unit of the file.

The picture shows the mesh from the front, with the border before in red and after in blue.)";

using Line = std::vector<QORMathPoint>;

/// Chains of points of the mesh, with the upper triangles on their left. A closed one ends with its first
/// point.
std::vector<std::vector<int>> FindBorders(const Mesh& mesh, double height) {
  std::set<std::pair<int, int>> bars[2];
  for (const auto& [a, b, c] : mesh.triangles)
    bars[mesh.points[a].z + mesh.points[b].z + mesh.points[c].z > 3 * height].insert(
        {{a, b}, {b, c}, {c, a}});
  std::multimap<int, int> next;
  std::map<int, int> surplus;  // of the bars that leave a point over those that arrive
  for (const auto& [from, to] : bars[1])
    if (bars[0].contains({to, from})) next.emplace(from, to), ++surplus[from], --surplus[to];

  std::vector<std::vector<int>> chains;
  const auto follow = [&](int start) {
    std::vector<int>& chain = chains.emplace_back(1, start);
    for (auto bar = next.find(start); bar != next.end(); bar = next.find(chain.back())) {
      chain.push_back(bar->second);
      next.erase(bar);
    }
  };
  for (const auto& [point, count] : surplus)
    for (int i = 0; i < count; ++i) follow(point);
  while (!next.empty()) follow(next.begin()->first);
  return chains;
}

/// Neighbours on the border have to be close: once moved, they are joined by the shortest way, and that
/// between distant ones may run round the other side of a bore.
zul::SharedPtr<QORPolyBody> MakeInput(const Mesh& mesh, double height, double largestGap) {
  const auto body = QORPolyBody::NewNative(false);
  QORIPolyMesh* const surface = body->MakeFace(ToPolyMesh(mesh).get())->GetMesh();
  const auto level = zul::MakeShared<QORPolyMathSurface>();
  level->kind = QORPolyMathSurface::Plane;
  level->origin = {0, 0, height};
  level->direction = {0, 0, 1};
  for (const std::vector<int>& chain : FindBorders(mesh, height)) {
    const bool isClosed = chain.front() == chain.back();
    const auto curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(surface));
    for (std::size_t i = 1; i < chain.size(); ++i) {
      const int from = chain[i - 1], to = chain[i];
      const double nbPieces = std::ceil(mesh.points[from].DistanceTo(mesh.points[to]) / largestGap);
      curve->AppendVertex(QORPolyMeshPointDef(from + 1));
      for (int k = 1; k < nbPieces; ++k)
        curve->AppendVertex(QORPolyMeshPointDef(from + 1, to + 1, 1 - k / nbPieces, k / nbPieces));
    }
    if (!isClosed) curve->AppendVertex(QORPolyMeshPointDef(chain.back() + 1));
    curve->SetClosed(isClosed);
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->surface = level;
    curve->AddLayer(support.get());
    isClosed ? body->MakeEdge(curve.get())
             : body->MakeEdge(curve.get(), body->MakeVertex(), body->MakeVertex());
  }
  return body;
}

/// Points that climb or fall towards the level may end in a dent or under an overhang. They join the nearest
/// one before them that has arrived.
void GatherStrayPoints(const QORPolyBody& border, double height, double largestMiss) {
  for (const QORPolyEdge* const edge : border.GetEdges()) {
    auto& curve = dynamic_cast<QORPolyMeshCurve&>(*Poly::GetCurve(edge));
    QORPolyMeshPointDef arrived;
    for (int round = 0; round < 2; ++round)  // the first points may have to join the last one
      for (const int vertex : QORPolyCurveVertexIterator(curve)) {
        QORMathPoint position;
        curve.GetVertexPosition(vertex, position);
        if (std::abs(position.z - height) <= largestMiss)
          curve.GetMeshPoint(vertex, arrived);
        else if (arrived.triangle)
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
    if (curve.IsClosed()) line.push_back(QORMathPoint(line.front()));
  }
  return lines;
}

double GetLength(const std::vector<Line>& lines) {
  double length = 0;
  for (const Line& line : lines)
    for (std::size_t i = 1; i < line.size(); ++i) length += line[i].DistanceTo(line[i - 1]);
  return length;
}

std::string Draw(const Mesh& mesh, const std::vector<Line>& before, const std::vector<Line>& after) {
  const auto [left, right] = std::ranges::minmax(mesh.points, {}, &QORMathPoint::x);
  const auto [bottom, top] = std::ranges::minmax(mesh.points, {}, &QORMathPoint::z);
  const double width = right.x - left.x, height = top.z - bottom.z;
  std::ostringstream svg;
  svg << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='" << left.x << ' ' << -top.z << ' ' << width << ' '
      << height << "'>\n";
  const auto draw = [&](const std::vector<Line>& lines, const char* colour, double thickness) {
    svg << "<path fill='none' stroke='" << colour << "' stroke-width='" << thickness * std::max(width, height)
        << "' d='";
    for (const Line& line : lines)
      for (const QORMathPoint& point : line)
        svg << (&point == &line.front() ? "\nM" : " ") << point.x << ',' << -point.z;
    svg << "'/>\n";
  };
  std::vector<Line> facing;
  for (const auto& corners : mesh.triangles) {
    const QORMathPoint& a = mesh.points[corners[0]];
    const QORMathPoint& b = mesh.points[corners[1]];
    const QORMathPoint& c = mesh.points[corners[2]];
    if (((b - a) ^ (c - a)).y < 0) facing.push_back({a, b, c, a});
  }
  draw(facing, "silver", 0.0004);
  draw(before, "red", 0.001);
  draw(after, "blue", 0.002);
  svg << "</svg>\n";
  return svg.str();
}

void Run(Arguments& arguments) {
  arguments.Expect(3, 3);
  const double height = arguments.Number(1);
  Mesh mesh = ReadMesh(arguments[0]);
  JoinEqualPoints(mesh);
  QORMathBox box;
  for (const QORMathPoint& point : mesh.points) box.AddInside(point);
  const double size = box.GetDiagonal().Norm();
  constexpr double LargestGap = 0.02;  // of the size
  const auto input = MakeInput(mesh, height, LargestGap * size);
  if (input->GetNbEdges() == 0)
    throw std::runtime_error("no triangles above that height meet triangles below it");

  static std::ostream nowhere(nullptr);
  QORZULOutput::SetOut(&nowhere);
  QORPolyBodyMeshCurveOptimizer optimizer(GetTolerance({&mesh, 1}), nullptr);
  // The level alone counts: a taut border would slip off what sticks out. Half the gradient of a squared
  // distance leads right there, and a longer step might go on into faces without a slope.
  optimizer.SetTensionWeight(0);
  optimizer.SetCurvatureWeight(0);
  optimizer.SetStepSize(0.5);
  optimizer.SetMaxEdgeLength(0);  // or short borders would vanish
  Stopwatch watch;
  auto result = watch.Time([&] { return optimizer.Run(*input, nullptr, nullptr, false); });
  if (!result) throw std::runtime_error("the border could not be optimised");
  constexpr double LargestMiss = 0.001;  // of the size
  GatherStrayPoints(*result, height, LargestMiss * size);
  Check(watch.Time([&] { return optimizer.PostProc(result); }), "cutting the mesh");
  const std::vector<Line> before = GetLines(*input), after = GetLines(*result);
  if (after.empty()) throw std::runtime_error("the border does not part the mesh");
  for (const Line& line : after)
    for (const QORMathPoint& point : line)
      if (std::abs(point.z - height) > LargestMiss * size)
        throw std::runtime_error("the border does not reach that height everywhere");

  WriteText(arguments[2], Draw(mesh, before, after));
  std::printf("length %.6g before, %.6g after; %d faces\n", GetLength(before), GetLength(after),
              result->GetNbFaces());
  watch.Report(GetMesh(*result));
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
