#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "Answer.h"
#include "PolyDescendPairs.h"
#include "PolyFittedPair.h"
#include "PolyHubLeaves.h"
#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterferenceDecoratedCanonic.h"
#include "QORPolyInterferenceDecoratedMesh.h"

class QORIPolyInterfBuilder;

/// Descends two decorated trees at once and hands a builder the pairs of bodies, faces, leaves and triangles
/// whose boxes meet. Of two nodes the larger one is split, so the order depends on the trees alone. Below the
/// bodies, their fitted boxes are a second test.
///
/// A builder that needs accurate normals gets the triangles of two bodies only after all of them are known,
/// since the normal of a vertex depends on which faces touch there. Those that meet an analytic surface come
/// last then.
class QORPolyInterfBVHDescent {
 public:
  using Answer = Poly::Interferences::Answer;

  /// Makes the two known to each other. The builder is not owned.
  void SetBuilder(QORIPolyInterfBuilder& builder);

  /// Leads the builder through the two trees at their current positions, as often as it asks for. S_FALSE
  /// when it wants the run to end, which is no failure. The boxes of the roots are only tested when the
  /// builder's tolerance is clearly below the one that they are known to meet within.
  HRESULT Run(QORPolyInterfDecoratedTree& first, QORPolyInterfDecoratedTree& second, double knownTolerance);

  /// For the builder: how far apart the boxes of nodes may be, from the next pass on.
  void SetBVTolerance(double tolerance) { _bvTolerance = tolerance; }
  /// How far apart triangles may be, at once. Pairs beyond that can be left out.
  void SetTriangleBoxTolerance(double tolerance) { _triangleTolerance = tolerance; }

  /// Pairs of nodes that were compared, also by the builder itself.
  std::int64_t GetNbTests() const { return _nbTests; }
  void CountTests(std::int64_t count) { _nbTests += count; }

 private:
  using Node = QORBVHNodeConst;
  using Surface = QORPolyInterferenceDecoratedSurface;
  using Mesh = QORPolyInterferenceDecoratedMesh;
  using Canonic = QORPolyInterferenceDecoratedCanonic;
  using Triangle = QORPolyInterfDecoratedTriangle;
  using TrianglePair = std::array<Triangle*, 2>;
  struct CanonicPair {
    Triangle* triangle;
    Canonic* canonic;
    bool isCanonicFirst;
  };

  Answer RunPass(bool checksRoots);
  bool ContinueDescent(const Node& first, const Node& second);
  /// Splits one of the two, which is not one that has to stay, and goes on with the pairs that meet.
  template <bool Registers, class Descend>
  Answer Split(const Node& first, bool firstStays, const Node& second, bool secondStays,
               const Descend& descend);

  Answer DescentToPolyBody(const Node& first, const Node& second);
  Answer GetPBPBInterferences();
  Answer DescentToSurface(const Node& first, const Node& second);
  Answer DescentDirectlyToSurface(const Node& first, const Node& second);
  Answer ComputeSurfaceSurfaceInterferences(Surface& first, Surface& second);
  Answer ClashSurfaces(Surface& first, Surface& second);
  Answer ClashMeshMesh(Mesh& first, Mesh& second);
  Answer ClashMeshCanonic(Mesh& mesh, Canonic& canonic, bool isCanonicFirst);
  /// The same for the pairs that the fitted boxes have left.
  Answer ClashCandidates(Mesh& first, Mesh& second);
  void LookForHub(int side, Mesh& mesh);
  Answer Offer(Triangle& first, Triangle& second);
  Answer Process(const TrianglePair& pair);
  Answer Process(const CanonicPair& pair);

  Answer ComputeAccurateNormalsInterferences();
  /// Hands over pairs that had to wait, surface by surface.
  template <class Pair>
  Answer Replay(const std::vector<Pair>& pairs);
  void ComputeVerticesNormals(int side);

  QORIPolyInterfBuilder* _builder = nullptr;
  QORPolyInterfDecoratedTree* _trees[2] = {};
  QORPolyInterfDecoratedPolyBody* _bodies[2] = {};
  double _bvTolerance = 0.0, _triangleTolerance = 0.0;
  std::optional<Poly::BoxOverlap> _overlap;              ///< of the current pass
  std::optional<Poly::Clashes::PolyFittedPair> _fitted;  ///< of the current bodies, where they have one
  std::vector<Poly::Clashes::PolyFittedPair::Candidate> _near;  ///< in the current leaves

  Poly::HubLeaves _hubs[2];  ///< of the current bodies, where leaves meet wholly
  std::int64_t _nbTests = 0;
  HRESULT _failure = S_OK;

  std::vector<Triangle*> _candidates;
  bool _defersPairs = false;
  std::vector<TrianglePair> _deferred;
  std::vector<CanonicPair> _deferredCanonics;
};
