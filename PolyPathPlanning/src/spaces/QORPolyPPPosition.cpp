/*
 * Stores the coordinates of one configuration of a Cartesian product space in one flat array, in
 * which the space tells where each factor begins. Up to InlineDimension numbers lie inside the
 * object and more go to the heap, with _coordinates pointing to the array in use. A position keeps
 * the space it was built with: assignment brings over values, type and user data, but not the
 * space.
 */
#include "QORPolyPPPosition.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPReport.h"

QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPCartesianProduct& space)
    : _space(&space), _coordinates(_inline) {
  if (Dimension() <= InlineDimension) return;
  _wide = std::make_unique<double[]>(Dimension());
  _coordinates = _wide.get();
}

QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& source)
    : QORPolyPPPosition(space) {
  *this = source;
}

QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPCartesianProduct& space,
                                     const std::vector<QORPolyPPTopologicalPoint>& points,
                                     ConfigurationType type)
    : QORPolyPPPosition(space) {
  _type = type;
  const auto& factors = space.GetListOfTopoSpaces();
  // A point whose dimension differs from that of its factor is skipped, and so are points beyond
  // the last factor.
  for (size_t i = 0; i < factors.size() && i < points.size(); ++i)
    if (points[i].GetSpace().Dimension() == factors[i]->Dimension())
      std::copy_n(points[i].data(), factors[i]->Dimension(), GetTopoPoint(i));
}

// Copying member by member could leave _coordinates pointing into the other object, so a fresh
// array is set up first and then filled by assignment.
QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPPosition& other)
    : QORPolyPPPosition(other.GetSpace(), other) {}

QORPolyPPPosition::~QORPolyPPPosition() = default;

QORPolyPPPosition& QORPolyPPPosition::operator=(const QORPolyPPPosition& other) {
  if (this == &other) return *this;
  // Between spaces of 6 and 3 dimensions the first 3 coordinates are copied and the rest stay.
  std::copy_n(other._coordinates, std::min(Dimension(), other.Dimension()), _coordinates);
  _type = other._type;
  _userId = other._userId;
  _userData = other._userData;
  return *this;
}

double* QORPolyPPPosition::GetTopoPoint(int factor) { return _coordinates + _space->FirstCoordinate(factor); }
const double* QORPolyPPPosition::GetTopoPoint(int factor) const {
  return _coordinates + _space->FirstCoordinate(factor);
}

unsigned QORPolyPPPosition::Dimension() const { return _space->Dimension(); }

std::vector<double> QORPolyPPPosition::toVector() const { return {_coordinates, _coordinates + Dimension()}; }

bool QORPolyPPPosition::IsInsideLimits() const { return _space->IsInsideLimits(*this); }

bool QORPolyPPPosition::IsFinite() const {
  return std::all_of(_coordinates, _coordinates + Dimension(), [](double x) { return std::isfinite(x); });
}

std::string QORPolyPPPosition::Join(const char* open, const char* separator, const char* close) const {
  std::string text = open;
  for (unsigned i = 0; i < Dimension(); ++i)
    text.append(i ? separator : "").append(QORPolyPPReport::Fixed((*this)[i]));
  return text + close;
}

std::string QORPolyPPPosition::toJson() const { return Join("[", ",", "]"); }
void QORPolyPPPosition::Print() const { std::fputs(Join("(", ", ", ")\n").c_str(), stdout); }
