#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;
class QORPolyBodyUnaryObserver;

/// Gives a body a thickness, cell by cell. The result has two *sheets*, copies of the body that are offset as
/// by `QORPolyBodyOffsetOperator`: the first along the normals, the second against them and turned over. Each
/// free edge gets a *border face* between its two copies, and these faces meet at *cap edges*. The result has
/// no volumes.
class QOR_EXPORT QORPolyBodyThicknessOperator {
 public:
  /// Hears on which sheet each triangle of the result lies, or over which bar of a free edge.
  class QOR_EXPORT AdvancedGeoObserver {
   public:
    virtual ~AdvancedGeoObserver() = default;

    virtual void BeginFace() {}
    /// The sign is +1 on the first sheet and -1 on the second.
    virtual void AddTriangle(int /*triangle*/, QORPolyFace* /*origin*/, int /*originTriangle*/,
                             int /*sheetSign*/) {}
    virtual void EndFace(QORPolyFace* /*face*/, QORPolyFace* /*origin*/) {}

    /// The edge is the operand's. Where that had none, it is one of a working copy and lives as long as the
    /// run.
    virtual void BeginBorderFace(QORPolyEdge* /*edge*/) {}
    /// One of the two triangles over the bar that starts at this vertex of the edge's curve. The codes tell
    /// how the bar's quad is cut. For the first and the second triangle they are, when the cut starts on the
    /// first sheet, (4, 2) and (0, 5), and else (3, 2) and (1, 5). Where the curve runs against the triangles
    /// of its face they are (5, 1) and (0, 4), and else (3, 1) and (2, 4).
    virtual void AddBorderTriangle(int /*triangle*/, QORPolyEdge* /*edge*/, int /*curveVertex*/,
                                   int /*code1*/, int /*code2*/) {}
    virtual void EndBorderFace(QORPolyFace* /*face*/, QORPolyEdge* /*edge*/) {}
  };

  /// Sets how far the first sheet lies from the body along the normals, and the second against them.
  void SetThicknessValues(double first, double second) { _first = first, _second = second; }
  void GetThicknessValues(double& first, double& second) const { first = _first, second = _second; }
  /// Sets another thickness for points whose faces all bound one volume each: outwards alone for a side above
  /// 0, inwards alone for one below. A side other than 0 switches the heterogeneous mode on.
  void SetVolumeThickness(int side, double thickness) { _volumeSide = side, _volumeThickness = thickness; }
  double GetVolThickness() const { return _volumeThickness; }
  /// If true, free edges also move outwards within their faces, by the thickness of their sheet.
  void SetOrthogonalBorderShift(bool shift) { _borderShift = shift; }
  /// If true, as by default, edges and vertices that `QORPolyBodyChecker` finds fault with are left out.
  void CleanInvalidityInput(bool clean) { _cleanInput = clean; }
  /// For bodies of several volumes: where three faces or more meet, those that bound one volume stay joined,
  /// and each of the others is thickened by itself. No face comes nearer than its thickness. Wires and free
  /// vertices are left out.
  void SetHeterogeneousMode(bool heterogeneous) { _heterogeneous = heterogeneous; }

  /// The next run adds its cells to this body; null: to a new one. Unless this is called, it adds them to the
  /// result of the run before.
  void SetOutputPolyBody(QORPolyBody* body) { _result = body; }
  zul::SharedPtr<QORPolyBody> GetResult() const { return _result; }

  /// The observer hears `Begins`, and the origins of all faces and of the sheets' vertices and edges. S_FALSE
  /// when the result is not closed; E_INVALIDARG for a thickness or a point that is not finite; E_FAIL when a
  /// free edge is a ring without vertices, unless the mode is heterogeneous. A failure adds nothing to the
  /// output.
  HRESULT Run(const QORPolyBody& body, QORPolyBodyUnaryObserver* observer = nullptr,
              AdvancedGeoObserver* advancedObserver = nullptr) {
    return Run(body, nullptr, observer, advancedObserver);
  }
  /// The same; the transformation, which may be null, moves the result.
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation,
              QORPolyBodyUnaryObserver* observer, AdvancedGeoObserver* advancedObserver);

 private:
  zul::SharedPtr<QORPolyBody> _result;
  bool _borderShift = false, _cleanInput = true, _heterogeneous = false;
  double _first = 0, _second = 0, _volumeThickness = 0;
  int _volumeSide = 0;
};
