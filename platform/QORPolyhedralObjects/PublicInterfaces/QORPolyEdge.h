#pragma once

#include "PolyBodyInternals.h"
#include "QORPolyCell.h"

/// A line where faces meet, or a free wire. Each face beside it has a curve of its own along its surface; the
/// same curve vertex is the same point on all of them.
class QOR_EXPORT QORPolyEdge final : public QORPolyCell {
 public:
  struct Use {
    QORPolyFace* face;  ///< null: the curve of a free wire
    zul::SharedPtr<QORIPolyCurve> curve;
    int side;   ///< 0 ordinary, 3 the face lies on both sides
    int orbit;  ///< from 1; uses whose faces belong together around the edge have the same number
  };

  QORPolyVertex* GetStartVertex() const { return _start; }  ///< may be null
  QORPolyVertex* GetEndVertex() const { return _end; }
  std::span<const Use> GetUses() const { return _uses; }  ///< orbit after orbit, in each in order of adding
  int GetNbOrbits() const { return _uses.empty() ? 0 : _uses.back().orbit; }

 private:
  friend class Poly::Bodies::BodySurgery;
  friend class QORPolyBody;
  friend class QORPolyBodyCopier;
  using QORPolyCell::QORPolyCell;
  ~QORPolyEdge() = default;

  QORPolyVertex *_start = nullptr, *_end = nullptr;
  std::vector<Use> _uses;
};
