/*
 * Lays out a flow diagram: boxes at fixed places, with connectors that a router leads around them,
 * written as SVG. Run first gives the router all boxes, then two ports and a connector per
 * connection, and computes the routes once. After that it fetches each route by its number, and
 * DrawConnector turns it into a path that jumps over the lines it crosses. Units and connections
 * are known to the router only by their place in the tables, counted from 1.
 */
#include <cmath>
#include <cstdio>
#include <memory>
#include <sstream>
#include <vector>

#include "Program.h"
#include "QORPoly2DOrthogonalRouting.h"
#include "QORPoly2DRoutingConnector.h"
#include "QORPoly2DRoutingConnectorIntersections.h"

namespace {

constexpr char Help[] = R"(routing PICTURE.svg

Draws the flow diagram of a small plant: the boxes are given, the connectors between them are
routed.)";

using Routing = QORPoly2DRouting;

struct Unit {
  const char* name;
  double x, y;  ///< centre
};
// The order matters, as Connections refers to the places in this table: Feed is 1, Mixer 2. A unit
// put in between shifts the numbers of those after it.
constexpr Unit Units[] = {
    {"Feed", 40, 210},       {"Mixer", 150, 210},  {"Reactor", 260, 210}, {"Column", 370, 210},
    {"Dryer", 480, 210},     {"Solvent", 40, 120}, {"Pump", 150, 120},    {"Cooler", 260, 120},
    {"Condenser", 370, 120}, {"Filter", 480, 120}, {"Boiler", 95, 30},    {"Control", 260, 30},
    {"Product", 480, 30},
};
constexpr double HalfWidth = 32, HalfHeight = 17, Width = 520, Height = 250;

struct Connection {
  const char* color;
  unsigned from, to;  ///< numbers of units, from 1
};
constexpr const char *Flow = "#1f4e79", *Steam = "#b5482a", *Signal = "#6b7f3a";
constexpr Connection Connections[] = {
    {Flow, 1, 2},   {Flow, 2, 3},     {Flow, 3, 4},    {Flow, 4, 5},    {Flow, 6, 7},   {Flow, 7, 2},
    {Flow, 4, 9},   {Flow, 9, 8},     {Flow, 8, 6},    {Flow, 5, 10},   {Flow, 10, 13}, {Steam, 11, 3},
    {Steam, 11, 5}, {Signal, 12, 10}, {Signal, 12, 3}, {Signal, 12, 7},
};

/// The connector's line; where it runs across another one it jumps over it.
void DrawConnector(std::ostream& out, QORPoly2DRoutingConnector& connector, const char* color) {
  constexpr double Jump = 2.2;
  // The diagram counts y upwards, SVG downwards: a point at y = 210 is written as 40.
  const auto write = [&](QORMathPoint2D point) { out << point.x << ' ' << Height - point.y << ' '; };
  out << "<path fill='none' stroke='" << color << "' stroke-width='1.4' marker-end='url(#arrow)' d='M";
  write(connector.GetPoint(0));
  for (int segment = 0; segment < connector.GetNbSegments(); ++segment) {
    const QORMathPoint2D start = connector.GetPoint(segment), end = connector.GetPoint(segment + 1);
    const double step = end.x > start.x ? Jump : -Jump;
    QORPoly2DRoutingConnectorIntersections* crossings = connector.GetIntersections(segment);
    // Only level segments jump. The upright line at the same crossing runs straight on, so there
    // is one arc and not two.
    if (crossings && !crossings->IsVertical())
      for (crossings->Begin(); !crossings->End(); crossings->Next()) {
        const QORMathPoint2D at = crossings->GetPoint();
        // This close to a corner the arc would reach beyond the end of the segment, so the line
        // crosses without a jump.
        if (std::min(std::abs(at.x - start.x), std::abs(at.x - end.x)) < Jump) continue;
        // Running right over a crossing at x = 100, the line stops at 97.8 and a half circle of
        // radius 2.2 leads to 102.2. The flag `step > 0` turns the arc with the direction, so that
        // it bulges upwards either way.
        out << 'L', write({at.x - step, at.y});
        out << 'A' << Jump << ' ' << Jump << " 0 0 " << (step > 0) << ' ', write({at.x + step, at.y});
      }
    // Upright segments have crossings to release as well, so this stands outside the branch above.
    if (crossings) crossings->Release();
    out << 'L', write(end);
  }
  out << "'/>\n";
}

void Run(Arguments& arguments) {
  arguments.Expect(1, 1);
  QORPoly2DOrthogonalRouting router(QORMathBox2D({0, 0}, {Width, Height}), 1);
  // Neighbouring boxes in a full row are 46 apart. With 9 kept to either box, 28 remain, enough
  // for five upright lines at a distance of 7.
  router.SetMinimalDistanceBetweenConnectors(7);
  router.SetMinimalDistanceBetweenConnectorsAndBoxes(9);
  Routing::CornerLimits corners;
  corners.fill(4);  // No connector ends nearer to a corner.
  unsigned id = 0;
  for (const Unit& unit : Units)
    router.AddBox(
        ++id,
        QORMathBox2D({unit.x - HalfWidth, unit.y - HalfHeight}, {unit.x + HalfWidth, unit.y + HalfHeight}),
        corners);
  int port = 0;
  for (const Connection& c : Connections) {  // The router chooses the sides, and finds room on them.
    router.AddPort(++port, c.from, Routing::AnySide, Routing::Preferred, 0, 0, 0.5);
    router.AddPort(++port, c.to, Routing::AnySide, Routing::Preferred, 0, 0, 0.5);
    // Connection n has the ports 2n - 1 and 2n, so port / 2 is its number: the third one joins
    // ports 5 and 6. The drawing loop relies on this when it takes the colour from Connections[k -
    // 1].
    router.AddConnector(port / 2, port - 1, port);
  }
  Stopwatch watch;
  Check(watch.Time([&] { return router.Compute(Routing::SpacedConnectors); }), "routing");

  std::ostringstream out;
  // The arrow's tip is at the marker's origin, so it touches the end of the line. The white ground
  // comes before the other shapes because later ones cover earlier ones.
  out << "<svg xmlns='http://www.w3.org/2000/svg' width='1040' viewBox='0 0 " << Width << ' ' << Height
      << "'>\n"
      << "<marker id='arrow' orient='auto' markerUnits='userSpaceOnUse' overflow='visible'>"
         "<path fill='#234' d='M0 0L-5 2L-5 -2Z'/></marker>\n"
      << "<rect width='100%' height='100%' fill='white'/>\n";
  int drawn = 0;
  for (int k = 1; k <= port / 2; ++k) {
    QORPoly2DRoutingConnector* connector = nullptr;
    // A connector that cannot be fetched is left out, and the number printed at the end is then
    // smaller than that of the connections.
    if (FAILED(router.GetConnector(k, connector))) continue;
    DrawConnector(out, *connector, Connections[k - 1].color);
    connector->Release();
    ++drawn;
  }
  // Boxes follow the connectors and so cover any line beneath them. The 4 added to y lowers the
  // baseline, which puts the name at about the middle of its box.
  for (const Unit& unit : Units)
    out << "<rect x='" << unit.x - HalfWidth << "' y='" << Height - unit.y - HalfHeight << "' width='"
        << 2 * HalfWidth << "' height='" << 2 * HalfHeight
        << "' rx='3' fill='#f3f6fa' stroke='#234'/>\n<text x='" << unit.x << "' y='" << Height - unit.y + 4
        << "' font-family='sans-serif' font-size='11' text-anchor='middle'>" << unit.name << "</text>\n";
  out << "</svg>\n";
  WriteText(arguments[0], out.str());
  std::printf("%d connectors\n", drawn);
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
