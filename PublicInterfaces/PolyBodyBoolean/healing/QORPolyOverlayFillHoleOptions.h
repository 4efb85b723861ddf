#pragma once

#include <optional>
#include <vector>

#include "QORExport.h"

/// How the holes of an overlay are found and filled. No setter checks its value.
class QOR_EXPORT QORPolyOverlayFillHoleOptions {
 public:
  enum Method : int {
    Planar = 0,  ///< triangulates the border as it is seen in a fitted plane; refuses one that crosses itself
                 ///< there
    Robust =
        1  ///< takes any border and looks for the fill of least area; the time grows fast with its length
  };

  /// The methods that are tried on each hole, until one fills it. By default `Planar` alone.
  const std::vector<Method>& GetMethodOrder() const { return _methodOrder; }
  /// Makes this the only method.
  void SetActifMethod(Method method) { _methodOrder.assign(1, method); }

  /// Changes nothing: the borders of an overlay's holes have no normals.
  bool RobustUseNormal() const { return _robustMethodMode; }
  void SetRobustMethodMode(bool useNormals) { _robustMethodMode = useNormals; }
  /// The robust method refuses holes with so many bars or more. Below 1 there is no limit.
  int GetRobustMaxNumberOfBorderBars() const { return _robustMethodLimit; }
  void SetRobustMethodLimit(int nbBars) { _robustMethodLimit = nbBars; }

  /// A border that does not close may be closed by a short path over the surface. On by default.
  bool IsLocalClosureAllowed() const { return _localClosure; }
  void AllowLocalClosure(bool on) { _localClosure = on; }
  /// Holes whose border is so long or longer stay open. Below 0 there is no limit.
  double GetMaxLength() const { return _maxLength; }
  void SetMaxLength(double length) { _maxLength = length; }
  /// Fills of this area or more are dropped. Below 0 there is no limit.
  double GetMaxArea() const { return _maxArea; }
  void SetMaxArea(double area) { _maxArea = area; }
  /// Holes inside a solid stay open, except in the contact mode `ContactExactConformity`.
  bool DoFillOutsideBorderOnly() const { return _fillOutsideBorderOnly; }
  void SetFillOutsideBorderOnly(bool on) { _fillOutsideBorderOnly = on; }
  /// A cycle is a hole only if more than this share of its length is free border. As long as none is set,
  /// those with more than 0.3 are closed first, and then what is still open, however little of it is free.
  double GetPurBorderRatio() const { return _purBorderRatio.value_or(0.3); }
  bool HasOwnPurBorderRatio() const { return _purBorderRatio.has_value(); }
  void SetPurBorderRatio(double ratio) { _purBorderRatio = ratio; }

 private:
  friend class QORPolyBodyRepair;

  /// Appends the method unless it is in the list.
  void SetOrderAndActifMethodPriv(Method method);

  std::vector<Method> _methodOrder{Planar};
  bool _robustMethodMode = true;
  int _robustMethodLimit = -1;
  bool _localClosure = true;
  double _maxLength = -1;
  double _maxArea = -1;
  bool _fillOutsideBorderOnly = false;
  std::optional<double> _purBorderRatio;
};
