#pragma once

#include <map>
#include <vector>

#include "QORPolyBodyThicknessOperator.h"

namespace Poly::HWO {

/// Remembers from where in a body each triangle of its thickened shell comes.
class ShellOriginObserver final : public QORPolyBodyThicknessOperator::AdvancedGeoObserver {
 public:
  /// The place in the body under a triangle of the shell.
  struct Origin {
    QORPolyCell* cell = nullptr;  ///< a face, or the free edge over which the triangle stands; null: unknown
    int number = 0;     ///< of the face's triangle, or of the vertex of the edge's curve where the bar starts
    int codes[2] = {};  ///< the sign of the sheet and 0, or the codes of `AddBorderTriangle`
  };

  /// The origins name cells of this body. The thickened one may be a copy of it.
  explicit ShellOriginObserver(const QORPolyBody& source) : _source(source) {}

  Origin GetOrigin(const QORPolyCell* shellFace, int triangle) const;

  void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle, int sheetSign) override {
    Add(triangle, origin, {nullptr, originTriangle, {sheetSign, 0}});
  }
  void AddBorderTriangle(int triangle, QORPolyEdge* edge, int curveVertex, int code1, int code2) override {
    Add(triangle, edge, {nullptr, curveVertex, {code1, code2}});
  }
  void EndFace(QORPolyFace* face, QORPolyFace*) override { _origins[face] = std::exchange(_current, {}); }
  void EndBorderFace(QORPolyFace* face, QORPolyEdge*) override {
    _origins[face] = std::exchange(_current, {});
  }

 private:
  void Add(int triangle, const QORPolyCell* cell, Origin origin);

  const QORPolyBody& _source;
  std::vector<Origin> _current;                                ///< by triangle of the face that is being told
  std::map<const QORPolyCell*, std::vector<Origin>> _origins;  ///< by face of the shell, then by triangle
};

}  // namespace Poly::HWO
