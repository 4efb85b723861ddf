// Where a surface is whole, the borders of its sheets cancel each other out: along each line as many of them
// run one way as the other. How far they are from that is measured as the *norm of a current*: for each two
// borders the length along which they lie side by side, above 0 where they run the same way, and less the
// farther they are apart. What two sheets have of it is their *strain*. Points need not agree for that, nor
// need it be known which two of several borders are to be joined.
//
// A sheet is turned if the strain with all others says so; a surface that is whole has none that could be
// lowered. Then each sheet joins the one that it fits best, and these groups are turned as the sheets were,
// until nothing fits any more. Each round at least halves the number of groups that have such a neighbour.

#include "SheetBalance.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "PolyDecimateGraph.h"
#include "QORPolyBarGraphSpatialPartitionOper.h"
#include "QORPolyBodyBarGraphFaceFlip.h"
#include "QORTolerance.h"

namespace Poly::Decimate {

namespace {

struct Strain {
  int a, b;           ///< groups, each named by its lowest bar; the lower one first
  double sum, gross;  ///< of what the borders contribute, and of its amounts
};

void AddUp(std::vector<Strain>& strains) {
  for (Strain& strain : strains)
    if (strain.b < strain.a) std::swap(strain.a, strain.b);
  std::ranges::stable_sort(strains, {}, [](const Strain& strain) { return std::pair(strain.a, strain.b); });
  std::size_t count = 0;
  for (const Strain& strain : strains) {
    if (strain.a == strain.b) continue;
    if (count == 0 || strains[count - 1].a != strain.a || strains[count - 1].b != strain.b) {
      strains[count++] = strain;
    } else {
      strains[count - 1].sum += strain.sum;
      strains[count - 1].gross += strain.gross;
    }
  }
  strains.resize(count);
}

/// Measures the strains between the borders of a graph.
class BorderStrains {
 public:
  BorderStrains(const Graph& graph, double tolerance) : _graph(graph) {
    const QORMathBox box = graph.GetBoundingBox();
    const double rounding = QORGetDefaultTolerance().GetRelativeFactor() *
                            ((box.GetLow() - QORMathPoint()).Norm() + box.GetDiagonal().Norm());
    _reach = std::max(tolerance, rounding);
  }

  std::vector<Strain> Find(const DisjointSets& sheets) const {
    std::vector<int> bars;
    double length = 0;
    for (const int bar : Bars(_graph))
      if (_graph.IsBoundaryBar(bar) && !_graph.IsWireBar(bar)) {
        bars.push_back(bar);
        length += _graph.GetPosition(_graph.Node0(bar)).DistanceTo(_graph.GetPosition(_graph.Node1(bar)));
      }
    if (bars.empty()) return {};
    const double width = std::max(2 * _reach, length / static_cast<double>(bars.size()));
    QORMathBox box = _graph.GetBoundingBox();
    box.Inflate(width);
    QORPolyBarGraphSpatialPartitionOper partition(box, width);
    partition.SetBarGraph(_graph);
    partition.AddNodesAndBars(0, Graph::AnyBar);
    std::vector<std::pair<int, int>> ends;  // nodes, each with a border that ends there
    for (const int bar : bars)
      for (const int node : {_graph.Node0(bar), _graph.Node1(bar)}) ends.emplace_back(node, bar);
    std::ranges::sort(ends);
    std::vector<Strain> strains;  // of bars, then of their sheets
    std::vector<int> near;
    for (std::size_t i = 0; i < ends.size(); ++i) {
      const auto [node, bar] = ends[i];
      if (i == 0 || ends[i - 1].first != node) near = partition.GetBarsNear(node, _reach);
      for (const int other : near) {
        if (sheets.Find(bar) == sheets.Find(other)) continue;
        const auto [low, high] = std::minmax(bar, other);
        if (const double strain = Measure(low, high); strain != 0)
          strains.push_back({low, high, strain, std::abs(strain)});
      }
    }
    const auto getBars = [](const Strain& strain) { return std::pair(strain.a, strain.b); };
    const auto isRepeated = [&](const Strain& a, const Strain& b) { return getBars(a) == getBars(b); };
    std::ranges::sort(strains, {}, getBars);
    strains.erase(std::unique(strains.begin(), strains.end(), isRepeated), strains.end());
    for (Strain& strain : strains) {
      strain.a = sheets.Find(strain.a);
      strain.b = sheets.Find(strain.b);
    }
    AddUp(strains);
    return strains;
  }

 private:
  /// The ends of a bar, with its triangle on the left of the way between them.
  std::pair<QORMathPoint, QORMathPoint> GetEnds(int bar) const {
    const int a = _graph.Node0(bar), b = _graph.Node1(bar);
    const bool isForward = _graph.GetAdjacentFace(a, bar) != 0;
    return {_graph.GetPosition(isForward ? a : b), _graph.GetPosition(isForward ? b : a)};
  }

  double Measure(int bar, int other) const {
    // Tolerances are chosen generously. So what is much nearer has to count for more, else the far side of a
    // wall that is hardly thicker would have a say.
    constexpr double WidthOfCracks = 0.1;  // in tolerances
    const auto [a, b] = GetEnds(bar);
    const auto [c, d] = GetEnds(other);
    const QORMathVector along = (b - a).Normalized();
    const double length = (b - a) * along, from = (c - a) * along, to = (d - a) * along;
    const double first = std::clamp(from, 0.0, length), last = std::clamp(to, 0.0, length);
    if (first == last) return 0;
    const double middle = (first + last) / 2;
    const QORMathPoint beside = c + (d - c) * ((middle - from) / (to - from));
    const double distance = beside.DistanceTo(a + along * middle);
    return distance < _reach ? (last - first) / (1 + distance / (WidthOfCracks * _reach)) : 0;
  }

  const Graph& _graph;
  double _reach;
};

class SheetBalance {
 public:
  SheetBalance(const Graph& graph, double tolerance)
      : _sheets(GroupBarsBySheet(graph)),
        _groups(_sheets),
        _strains(BorderStrains(graph, tolerance).Find(_sheets)),
        _sizes(_sheets.Size()),
        _isTurned(_sheets.Size()) {
    graph.ForEachTriangle([&](const Graph::Triangle& triangle) { ++_sizes[_sheets.Find(triangle.bars[0])]; });
  }

  /// Returns a bar of each sheet that has to be turned.
  std::vector<int> Run() {
    do TurnGroups();
    while (JoinGroups());
    // A group may as well be turned as a whole.
    std::vector<int> surplus(_sheets.Size());  // triangles that are turned, less those that are not
    for (int sheet = 0; sheet < _sheets.Size(); ++sheet)
      surplus[_groups.Find(sheet)] += _isTurned[sheet] ? _sizes[sheet] : -_sizes[sheet];
    std::vector<int> turned;
    for (int sheet = 0; sheet < _sheets.Size(); ++sheet) {
      const int group = _groups.Find(sheet);
      const bool turnsOthers = surplus[group] != 0 ? surplus[group] > 0 : _isTurned[group];
      if (_sheets.Find(sheet) == sheet && _isTurned[sheet] != turnsOthers) turned.push_back(sheet);
    }
    return turned;
  }

 private:
  void TurnGroups() {
    // A solid as a whole has no strain, but for rounding.
    const double rounding = QORGetDefaultTolerance().GetRelativeFactor();
    struct Group {
      int size = 0;
      double gross = 0;
      std::vector<std::pair<int, double>> neighbours;
      int side = 1;  ///< -1 if it is turned
    };
    std::vector<Group> groups(_strains.empty() ? 0 : _sheets.Size());
    std::vector<int> order;
    for (const auto& [a, b, sum, gross] : _strains)
      for (const auto& [own, other] : {std::pair(a, b), std::pair(b, a)}) {
        if (groups[own].neighbours.empty()) order.push_back(own);
        groups[own].neighbours.emplace_back(other, sum);
        groups[own].gross += gross;
      }
    for (int sheet = 0; sheet < std::ssize(groups); ++sheet)
      groups[_groups.Find(sheet)].size += _sizes[sheet];
    std::ranges::sort(order, {}, [&](int group) { return std::pair(groups[group].size, -group); });
    for (const int number : order) {
      Group& group = groups[number];
      double strain = 0;
      for (const auto& [other, sum] : group.neighbours) strain += groups[other].side * sum;
      if (strain > rounding * group.gross) group.side = -1;
    }
    for (Strain& strain : _strains) strain.sum *= groups[strain.a].side * groups[strain.b].side;
    for (int sheet = 0; sheet < std::ssize(groups); ++sheet)
      if (groups[_groups.Find(sheet)].side < 0) _isTurned[sheet] = !_isTurned[sheet];
  }

  /// Returns false if no two groups fit.
  bool JoinGroups() {
    std::vector<std::pair<double, int>> best(_strains.empty() ? 0 : _sheets.Size());
    for (const auto& [a, b, sum, gross] : _strains) {
      best[a] = std::min(best[a], {sum, b});
      best[b] = std::min(best[b], {sum, a});
    }
    bool isJoined = false;
    for (int group = 0; group < std::ssize(best); ++group)
      if (best[group].first < 0) {
        _groups.Unite(group, best[group].second);
        isJoined = true;
      }
    for (Strain& strain : _strains) {
      strain.a = _groups.Find(strain.a);
      strain.b = _groups.Find(strain.b);
    }
    AddUp(_strains);
    return isJoined;
  }

  const DisjointSets _sheets;
  DisjointSets _groups;  ///< of the bars, too
  std::vector<Strain> _strains;
  std::vector<int> _sizes;      ///< triangles, by sheet
  std::vector<char> _isTurned;  ///< by sheet
};

}  // namespace

DisjointSets GroupBarsBySheet(const Graph& graph) {
  DisjointSets sheets(graph.GetMaxBarIndex() + 1);
  graph.ForEachTriangle([&](const Graph::Triangle& triangle) {
    sheets.Unite(triangle.bars[0], triangle.bars[1]);
    sheets.Unite(triangle.bars[0], triangle.bars[2]);
  });
  return sheets;
}

bool BalanceSheets(Graph& graph, double tolerance) {
  const std::vector<int> turned = SheetBalance(graph, tolerance).Run();
  for (const int bar : turned) QORPolyBodyBarGraphFaceFlip::Flip(graph, bar);
  return !turned.empty();
}

}  // namespace Poly::Decimate
