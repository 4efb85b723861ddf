#pragma once

#include <map>

#include "FPOffsetDirections.h"
#include "QORPolyExactArithmetic.h"

namespace Poly::FPOffset {

/// Two vertices, the smaller one first.
using Bar = std::pair<int, int>;
inline Bar MakeBar(int a, int b) { return {std::min(a, b), std::max(a, b)}; }

/// The triangles of a block by their sorted corners, each with how often it stands in that orientation.
class Block {
 public:
  void Add(Corners corners, int count) {
    const int parity = Sort(corners);
    if ((_counts[corners] += parity * count) == 0) _counts.erase(corners);
  }
  /// How often it stands as these corners run; below 0 when it runs the other way.
  int Count(Corners corners) const {
    const int parity = Sort(corners);
    const auto found = _counts.find(corners);
    return found == _counts.end() ? 0 : parity * found->second;
  }
  /// Each as it runs, and as often as it stands.
  std::vector<Corners> GetTriangles() const;
  const std::map<Corners, int>& GetCounts() const { return _counts; }
  bool IsEmpty() const { return _counts.empty(); }

 private:
  std::map<Corners, int> _counts;
};

/// The arc around a split vertex, the *node*, between two of its offset vertices. All blocks that end there
/// leave out the triangle between the three and follow the arc; the node adds what does not cancel of these
/// caps.
struct NodeArc {
  int count = 0;              ///< how often the triangle (node, first, second) has been left out
  bool isDegenerate = false;  ///< the chord runs through the node
  std::vector<int> points;    ///< the vertices between the two, from the first on
};
using NodeArcs = std::map<Bar, NodeArc>;

/// Adds the blocks to the mesh: closed sets of triangles, of which those that two blocks would have in
/// opposite orientations are never made. Throws `ExceptionHR`.
class BlockSupplier {
 public:
  BlockSupplier(const Operand& operand, const Options& options, double shake, BlockMesh& mesh);

  void Run();

 private:
  class BarBlockBuilder;
  class SAGSubdivider;

  /// Whether the triangle and its offset bound a convex body with three sides.
  bool IsPrism(int triangle) const;
  void AddTriangleBlocks();
  void AddPrism(int triangle);
  Block MakeTriangleHull(int triangle);
  void JoinHulls(std::map<int, Block>& hulls);
  void AddNodeBlock(int node);

  /// The convex hull of vertices of the mesh; empty when they lie in one plane.
  Block MakeHull(const std::vector<int>& vertices) const;
  /// The wall from the bar (a, b) up to (x, y), so many times, folded outwards.
  void AddRibbonQuad(int a, int b, int x, int y, int count, Block& block) const;
  void WriteBlock(const Block& block, const QORPolyCell* source);
  /// +1 when the triangle runs from a to b, else -1.
  int GetOrientation(int triangle, int a, int b) const;

  /// A new arc is cut until it meets the sag.
  NodeArc& GetOrAddArc(int node, Bar ends);
  void RoundArc(int node, Bar ends, NodeArc& arc);
  /// Returns an offset vertex of the node that lies on the arc between two others, or 0.
  int FindOffsetVertexOn(int node, Bar ends) const;
  /// Rounds the block around a node (b is 0) or a bar. Its ends take the points of their arcs.
  /// Returns false when the hull has folded on the way; the block then has its border, but is not round.
  bool RoundBlock(Block& block, int a, int b, const QORPolyCell* source);

  const Operand& _operand;
  BlockMesh& _mesh;
  const ThreadMode _mode;
  const int _side;
  const double _offset, _sag;
  /// Switches all rounding: where an arc or a block comes nearer than this to its node or bar, it lies more
  /// than the sag inside, and gets a point at the full distance. With 0 all bevels would stay flat.
  const double _leastSquareRadius;
  const QORPolyExactArithmetic _exact{QORPolyExactArithmetic::Floating};
  FPOffsetDirections _directions;

  std::vector<char> _isPrism;     ///< by triangle
  std::vector<Bar> _ribbonBars;   ///< those at a split vertex
  std::vector<Bar> _twistedBars;  ///< the others, where prisms do not close each other
  std::map<int, NodeArcs> _arcs;  ///< by node
};

/// Closes the prisms at bars with a split end by walls, and fills the wedge between them where the bar is
/// convex.
class BlockSupplier::BarBlockBuilder {
 public:
  explicit BarBlockBuilder(BlockSupplier& supplier) : _supplier(supplier), _mesh(supplier._mesh) {}

  void Build();

 private:
  void BuildRibbonBar(Bar bar);
  /// At the edge of a blade the offset vertices of an end lie on nearly opposite sides. The arc between them
  /// may lean far towards the other end, or go around the bar on the wrong side, and would leave a pit. Such
  /// an end gets one more offset vertex, straight ahead.
  void AddRidge();
  /// Returns the zero vector if the bar is not the edge of a blade.
  QORMathVector GetAheadOfBlade() const;
  void AddTwistedRibbon(Bar bar);
  /// Starts a bar: finds its triangles, their offset vertices, and the walls that the prisms among them need.
  void CollectRibbonEdges(Bar bar);
  bool NeedsBlock() const;
  /// Rounds the block between the arcs of its ends, and hands its caps over to the nodes. Returns false, with
  /// nothing changed, when it would twist between them.
  bool RoundBetweenArcs();
  /// Rounds the block with its caps on. Being closed, it stays convex.
  void RoundClosed();
  /// Takes the caps out of the block and notes them in `_caps`, unless the arcs interfere.
  bool CaptureEndArcs();
  /// Takes the flanks of the block out, to be walls that may cancel those of the prisms.
  void MoveBaseQuads();
  void WriteWithRibbons();

  BlockSupplier& _supplier;
  BlockMesh& _mesh;

  // Of one bar.
  std::array<int, 2> _ends{};
  QORRawCollint _triangles;
  std::array<std::vector<int>, 2> _sides;           ///< the offset vertices of each end, ascending
  std::map<std::pair<int, int>, int> _ribbonEdges;  ///< walls by their offset vertex at each end
  Block _block;
  bool _hasRidge = false;                       ///< an end has an offset vertex straight ahead
  std::vector<std::pair<NodeArc*, int>> _caps;  ///< those taken out, by their arcs, with their counts
};

}  // namespace Poly::FPOffset
