#pragma once

#include "PolySet.h"
#include "QORResult.h"

class QORPolyBodyBarGraph;

/// Joins the pieces of a body bar graph where they have exactly the same positions. The snapper runs the same
/// stages around its own. Each stage answers S_FALSE when it has found nothing to do.
class QORPolyBodyBarGraphStitcher {
 public:
  /// Which face bars become edge bars.
  struct MakeEdgeBarParameter {
    double angle = -1;            ///< those bent by at least this, in radians; none when it is below 0
    bool mergedNodeBars = false;  ///< those that stitching has closed
  };

  /// With `flip`, a sheet is turned over when it meets others that face the other way, also across a crack
  /// that is narrower than the tolerance.
  explicit QORPolyBodyBarGraphStitcher(bool flip = false, double tolerance = 0)
      : _flip(flip), _tolerance(tolerance) {}

  /// All stages. `insideFaces`: boundaries of one face are joined too, whatever their data. `notFullEdges`: a
  /// new edge that does not part two faces goes again. `differentNormals`: nodes within a face are joined
  /// although their normals differ, and get the mean. S_FALSE, and no change, with several frames.
  HRESULT Run(QORPolyBodyBarGraph& graph, bool flip, bool insideFaces, const MakeEdgeBarParameter& edgeBars,
              bool notFullEdges, bool differentNormals);

  /// Joins the nodes of one face that have equal data, then the bars between the same nodes, then lays wires
  /// onto the face bars along which they run.
  HRESULT StitchFaceAndWireBars(QORPolyBodyBarGraph& graph) const;
  /// Adds the bars that it has made edge bars to the set.
  static HRESULT MakeEdgeBars(QORPolyBodyBarGraph& graph, const MakeEdgeBarParameter& parameter,
                              QORSetOfInt& bars);
  static HRESULT RemoveInnerEdgeBars(QORPolyBodyBarGraph& graph, const QORSetOfInt& bars);
  static HRESULT MakeFaceManifolds(QORPolyBodyBarGraph& graph);
  /// The three stages above, in the order in which they belong together.
  static HRESULT SplitFacesAtEdgeBars(QORPolyBodyBarGraph& graph, const MakeEdgeBarParameter& parameter,
                                      bool notFullEdges);
  /// Joins boundary nodes of different faces, adds their boundary bars to the set, and then joins each bar of
  /// the set to its twin.
  HRESULT StitchManifolds(QORPolyBodyBarGraph& graph, QORSetOfInt& bars) const;
  /// With `flip`, turns over the closed shells that look inwards, each with all that lies in it.
  void TurnOutwards(QORPolyBodyBarGraph& graph) const;
  static HRESULT MakeEdgeManifolds(QORPolyBodyBarGraph& graph);

 private:
  HRESULT MergeEqualNodes(QORPolyBodyBarGraph& graph) const;
  HRESULT MergeBarPairs(QORPolyBodyBarGraph& graph, const QORSetOfInt& bars) const;

  bool _flip, _insideFaces = false, _differentNormals = false;
  double _tolerance;
};
