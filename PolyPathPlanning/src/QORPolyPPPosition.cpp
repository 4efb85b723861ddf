/*
 * Stores a configuration as one point per factor of its Cartesian product space. The space
 * translates a flat coordinate number into factor and dimension, and access by number, text output
 * included, goes through that. A position stays tied to the space it was made with; assignment
 * brings over values, type and user fields only.
 */
#include "QORPolyPPPosition.h"

#include <cstdio>

#include "QORPolyPPCartesianProduct.h"

// Only a pointer to the space is kept, so the space has to outlive the position.
QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPCartesianProduct& space) : _space(&space) {
  _points.reserve(space.GetListOfTopoSpaces().size());
  for (const auto& factor : space.GetListOfTopoSpaces()) _points.emplace_back(*factor);
}

QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPCartesianProduct& space,
                                     std::vector<QORPolyPPTopologicalPoint> points)
    : _space(&space), _points(std::move(points)) {}

// A member not named in this list gets its default value in the copy.
QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPPosition& other)
    : QORPolyRefCounted(other),
      _space(other._space),
      _points(other._points),
      _type(other._type),
      _userId(other._userId),
      _userData(other._userData) {}

QORPolyPPPosition::QORPolyPPPosition(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& source)
    : QORPolyPPPosition(space) {
  *this = source;
}

QORPolyPPPosition::~QORPolyPPPosition() = default;

// Between spaces of different size only the common leading factors are copied: from 2 factors into
// 3, the third point keeps its values.
QORPolyPPPosition& QORPolyPPPosition::operator=(const QORPolyPPPosition& other) {
  for (size_t i = 0; i < _points.size() && i < other._points.size(); ++i) _points[i] = other._points[i];
  _type = other._type;
  _userId = other._userId;
  _userData = other._userData;
  return *this;
}

double& QORPolyPPPosition::operator[](int coordinate) {
  return _points[_space->IdxSubSpace(coordinate)][_space->IdxDim(coordinate)];
}

const double& QORPolyPPPosition::operator[](int coordinate) const {
  return _points[_space->IdxSubSpace(coordinate)][_space->IdxDim(coordinate)];
}

unsigned QORPolyPPPosition::Dimension() const { return _space->Dimension(); }

std::vector<double> QORPolyPPPosition::toVector() const {
  std::vector<double> values(Dimension());
  for (size_t i = 0; i < values.size(); ++i) values[i] = (*this)[i];
  return values;
}

bool QORPolyPPPosition::IsInsideLimits() const { return _space->IsInsideLimits(*this); }

std::string QORPolyPPPosition::Join(const char* open, const char* separator, const char* close) const {
  std::string text = open;
  // %f writes up to 309 digits before the point; with sign, point, six decimals and terminator
  // that makes 318 characters.
  char number[400];  // enough for the largest double
  for (unsigned i = 0; i < Dimension(); ++i) {
    std::snprintf(number, sizeof number, "%f", (*this)[i]);
    text.append(i ? separator : "").append(number);
  }
  return text + close;
}

std::string QORPolyPPPosition::toJson() const { return Join("[", ",", "]"); }
void QORPolyPPPosition::Print() const { std::fputs(Join("(", ", ", ")\n").c_str(), stdout); }
