#pragma once

#include "QORPolyElement2D.h"

/// A straight bar of a planar graph, directed from its start to its end vertex.
///
/// A bar end is a number e = 2 * bar + side and leaves its vertex along the bar; e ^ 1 is the other end. The
/// ends around a vertex form a ring, counter-clockwise after a sweep. The loop that has its face on the left
/// of e goes on with prev(e ^ 1).
class QORPolyBar2D : public QORPolyElement2D {
 public:
  struct End {
    int vertex = 0;
    int next = 0, prev = 0;  ///< neighbours in the ring of the vertex
    int loop = 0;            ///< loop on the left of this end; 0: no face there
  };

  int multiplicity[2] = {0, 0};  ///< winding on the left minus winding on the right, for each operand
  End ends[2];                   ///< at the start and at the end vertex
};
