#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORPolyBodyCellContactOptions;
class QORPolyCellContactTriangleOverlap;

namespace PolyOverlay {
struct ContactRecord;
}

namespace PolyOverlay::CellContact {

/// Takes the intersection of two triangles into the overlay, as points between tips, and tells the collector
/// which part of each triangle touches which cell.
class IntersectionReader {
 public:
  IntersectionReader(QORPolyBodyOverlay& overlay, const QORPolyBodyCellContactOptions& options,
                     QORPolyCellContactTriangleOverlap& collector)
      : _overlay(overlay), _options(options), _collector(collector) {}

  HRESULT Read(const ContactRecord& intersection);

 private:
  /// One of the two triangles. Bar k runs between the tips k and k+1.
  struct Side {
    QORPolyOverlayTriangle* triangle = nullptr;
    QORPolyOverlayTip* corners[3] = {};
    QORPolyOverlayBar* bars[3] = {};
    bool hasEdges = false;                         ///< a bar lies on an edge of the body
    QORPolyOverlayElement* common = nullptr;       ///< the smallest element that holds all points
    std::vector<QORPolyOverlayTip*> tips;          ///< by id, each once
    std::vector<QORPolyCopoint*> pointsOnBars[3];  ///< for the bars on edges
  };

  HRESULT SetTriangle(const ContactRecord& intersection, int side);
  void AddCopoint(QORPolyCopoint* copoint, Side& side) const;
  void AddContactsOfBars(int side);

  QORPolyBodyOverlay& _overlay;
  const QORPolyBodyCellContactOptions& _options;
  QORPolyCellContactTriangleOverlap& _collector;
  Side _sides[2];
};

}  // namespace PolyOverlay::CellContact
