#pragma once

#include <iosfwd>
#include <vector>

#include "QORExport.h"
#include "QORUnicodeString.h"

/// The layers of doubles that a decimation treats as further coordinates, and their weights. The two lists
/// are filled independently, and belong together by position.
class QOR_EXPORT ConstraintLayerIdentifierWeight {
 public:
  /// The layer is computed by `QORPolyBodyCurvatureForDecimation`, with that exponent.
  void AddCurvatureConstraint(double weight, double exponent);
  void AddLayerConstraint(const QORUnicodeString& name);
  void AddWeightConstraint(double weight) { _weights.push_back(weight); }
  /// The exponent stays.
  void Clear();
  void ClearWeight() { _weights.clear(); }

  const std::vector<QORUnicodeString>& GetLayerId() const { return _layers; }
  const double* GetWeightData() const { return _weights.data(); }
  unsigned GetNbConstraint() const { return static_cast<unsigned>(_weights.size()); }
  bool HasConstraint() const { return !_weights.empty(); }
  bool HasCurvatureConstraint() const { return GetCurvatureConstraintWeight() > 0; }
  /// Not a number when there is none.
  double GetCurvatureConstraintWeight() const;
  double GetCurvatureConstraintExponent() const { return m_CurvatureConstrainExponent; }

 private:
  friend class QORPolyBodyJoinDecimateBuilderParameter;
  static constexpr unsigned None = 0xFFFFFFFF;

  void DumpConfig(std::ostream& out) const;

  std::vector<QORUnicodeString> _layers;
  std::vector<double> _weights;
  unsigned _curvatureIndex = None;
  double m_CurvatureConstrainExponent = 1;
};
