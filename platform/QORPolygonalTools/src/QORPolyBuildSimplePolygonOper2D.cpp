/*
 * Makes a polygon from a closed chain of points: one vertex per point, one bar to the next, a
 * frozen sweep, then the winding number builder. The earlier result is dropped first and the new
 * one is stored last, so any early return leaves none.
 */
#include "QORPolyBuildSimplePolygonOper2D.h"

#include "PlaneSweep2D.h"
#include "QORPolyPolygonWNBuilder2D.h"

HRESULT QORPolyBuildSimplePolygonOper2D::Run(int count, const QORMathPoint2D* points,
                                             QORPolyPolygonObserver2D* observer) {
  _polygon.reset();
  if (count < 3) return S_FALSE;
  if (!points) return E_INVALIDARG;

  auto polygon = std::make_unique<QORPolyPolygon2D>();
  if (observer) polygon->RegisterObserver(observer);
  const QORPolyPolygonOverlayOptions2D options;
  QORPolyPolygonWNBuilder2D builder(options, *polygon);
  for (int point = 0; point < count; ++point) {
    QORPolyVertex2D* vertex = nullptr;
    if (const HRESULT code = builder.AddVertex(points[point], vertex); FAILED(code)) return code;
  }
  // Vertex numbers start at 1. With four points, start 4 leads to 4 % 4 + 1 = 1, which closes the
  // chain.
  for (int start = 1; start <= count; ++start) {
    QORPolyBar2D* bar = nullptr;
    const HRESULT code =
        builder.AddBar(polygon->GetVertex(start), polygon->GetVertex(start % count + 1), 1, bar);
    if (FAILED(code)) return code;
  }
  if (observer) polygon->UnregisterObserver(observer);

  // Any code but S_OK ends the run here, even a success code such as S_FALSE.
  if (const HRESULT code = SweepPlane(*polygon, options, SweepMode2D::Frozen)) return code;
  if (const HRESULT code = builder.Run(QORPolyPolygonWNBuilder2D::WindingRule()); FAILED(code)) return code;
  _polygon = std::move(polygon);
  return S_OK;
}
