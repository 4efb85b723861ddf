#pragma once

#include <vector>

#include "QORPolyBody.h"
#include "QORPolyCellPoint.h"
#include "QORPolyDeviationMap.h"
#include "QORPolyDeviationObserver.h"

/// Tells after a run of a deviation on which face of the body each projection lies, and where: on a vertex of
/// its mesh, on a bar or inside a triangle.
///
/// The questions give S_FALSE for a point without distance and E_FAIL before the first run.
class QOR_EXPORT QORPolyDeviationCellPointObserver : public QORPolyDeviationObserver {
 public:
  virtual HRESULT GetPolyCellPoint(std::size_t point, QORPolyCellPoint& projection) const;
  virtual HRESULT GetPolyBody(std::size_t point, zul::SharedPtr<QORPolyBody>& body) const;
  /// Where the body stands in its tree; the placement of the run comes on top.
  virtual HRESULT GetPolyBodyPosition(std::size_t point, QORMathTransformation& position) const;

  /// Returns E_FAIL without points.
  HRESULT AfterInitialize(const QOR3DPointSetKDTree& points, QORPolyDeviationMap& map) override;
  HRESULT BeforeRun(const QORMathTransformation* placement) override;
  void Update(std::size_t point, std::size_t triangle, const QORBVHNodeConst& leaf) override;
  HRESULT Finish() override;

 private:
  HRESULT Locate(const QORMathPoint& projection, std::size_t triangle, const QORBVHNodeConst& leaf,
                 QORPolyCellPoint& at) const;
  HRESULT Check(std::size_t point) const;

  zul::SharedPtr<QORPolyDeviationMap> _map;
  std::vector<QORPolyCellPoint> _projections;  ///< by point
  zul::SharedPtr<QORPolyBody> _body;           ///< of all of them
  QORMathTransformation _position;
  HRESULT _result = S_OK;  ///< of the updates
};
