#pragma once

#include <memory>

#include "CellTracks.h"
#include "RoutingGrid.h"

namespace Poly::Routing {

/// All connectors as one computation drew them. Connectors share it, so that they can answer for their
/// crossings and cells when their router has gone.
class RoutedDrawing {
 public:
  struct ConnectorSegment {
    double position;  ///< across its direction
    double from, to;
    unsigned connector;
  };
  struct Crossing {
    QORMathPoint2D point;
    unsigned connector;
  };

  RoutedDrawing(std::shared_ptr<const GridLines> lines, std::unique_ptr<const CellTracks> tracks)
      : lines(std::move(lines)), tracks(std::move(tracks)) {}

  void Add(unsigned connector, const std::vector<QORMathPoint2D>& points);
  void Close();
  /// Where other connectors meet the segment from a to b, in that direction.
  std::vector<Crossing> CrossingsOf(unsigned connector, QORMathPoint2D a, QORMathPoint2D b) const;

  const std::shared_ptr<const GridLines> lines;
  const std::unique_ptr<const CellTracks> tracks;  ///< null where connectors keep no order

 private:
  std::array<std::vector<ConnectorSegment>, 2> _segments;  ///< by axis, sorted by position
};

}  // namespace Poly::Routing
