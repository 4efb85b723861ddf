#pragma once

#include <vector>

#include "PolyMap.h"
#include "QORPolyBarGraph.h"

namespace Poly::Decimate {

/// Knows which faces meet along cracks and whether they face the same way, and chooses those to turn over. A
/// node stands for a face, a bar for two faces that meet.
class FaceOrientationGraph {
 public:
  /// A face beside a crack.
  struct Lip {
    int face;
    bool isOnLeft;  ///< of the direction in which both lips are walked
    int seedBar;    ///< a boundary bar of the face
  };

  /// Notes a crack of that length, and returns the bar of the pair.
  int AddFacePair(const Lip& a, const Lip& b, double length);
  /// Returns true if the two faces agree along some cracks and disagree along others, and neither are far
  /// longer.
  bool IsConflictingPair(int bar) const;
  /// Appends a seed bar of each face to turn; the first face of each connected set stays. S_FALSE when not
  /// all pairs can be made to agree.
  HRESULT DecideFaceFlips(std::vector<int>& seedBars) const;

 private:
  /// The lengths of the cracks along which two faces agree and disagree.
  struct Relation {
    double alike = 0, opposed = 0;
    bool IsOpposed() const { return opposed > alike; }
  };
  int GetNode(const Lip& lip);

  QORPolyBarGraph _graph;
  QORMapOfIntToInt _nodeOfFace;
  std::vector<int> _seedBars;        ///< of node n at n-1
  std::vector<Relation> _relations;  ///< of bar b at b-1
};

}  // namespace Poly::Decimate
