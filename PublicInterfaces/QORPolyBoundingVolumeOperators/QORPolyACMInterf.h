/*
 * Gathers what is known of one collision in two equal sides, one for each object. A builder adds
 * triangles and group boxes by separate calls, and the `group` of a triangle is stored as given,
 * without being matched to a box. Readers take the counts first and then go from 1 up to them.
 */
#pragma once

#include <vector>

#include "QORPolyBoxf.h"
#include "QORPolyInterferenceImpl.h"

/// Two objects that collide, with the triangles around the places where they do, in groups with a box each.
class QOR_EXPORT QORPolyACMInterf : public QORPolyInterferenceImpl {
 public:
  static constexpr InterferenceType Type = ACM;
  struct Triangle {
    QORMathPoint corners[3];
    double area;
    bool isCrossing;  ///< it meets a triangle of the other object itself
    int group;
  };

  QORPolyACMInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : QORPolyInterferenceImpl(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Type; }
  // Each side changes places as a whole, so its triangles, boxes and area stay together. Pointers
  // handed out before remain usable but then belong to the other object.
  void SwapInterferingObjects() override {
    QORPolyInterferenceImpl::SwapInterferingObjects();
    std::swap(_first, _second);
  }

  void AddTriangleFirstObject(const Triangle& triangle) { _first.Add(triangle); }
  void AddTriangleSecondObject(const Triangle& triangle) { _second.Add(triangle); }
  void AddGroupFirstObject(const QORPolyBoxf& box) { _first.groups.push_back(box); }
  void AddGroupSecondObject(const QORPolyBoxf& box) { _second.groups.push_back(box); }

  unsigned NumberOfTrianglesFirstObject() const { return static_cast<unsigned>(_first.triangles.size()); }
  unsigned NumberOfTrianglesSecondObject() const { return static_cast<unsigned>(_second.triangles.size()); }
  int GetNbGroupsFirstObject() const { return static_cast<int>(_first.groups.size()); }
  int GetNbGroupsSecondObject() const { return static_cast<int>(_second.groups.size()); }
  // From 1. They stay the record's, and where they are until it gets another one.
  const Triangle* GetTriangleFirstObject(int i) const { return &_first.triangles[i - 1]; }
  // `i` has to lie between 1 and the count: of three triangles, number 3 is element 2.
  const Triangle* GetTriangleSecondObject(int i) const { return &_second.triangles[i - 1]; }
  const QORPolyBoxf* GetGroupFirstObject(int i) const { return &_first.groups[i - 1]; }
  const QORPolyBoxf* GetGroupSecondObject(int i) const { return &_second.groups[i - 1]; }
  /// Of all triangles together.
  double GetAreaFirstObject() const { return _first.area; }
  double GetAreaSecondObject() const { return _second.area; }

  void SetIsInclusionCollision(bool isInclusion) { _isInclusion = isInclusion; }
  bool IsInclusionCollision() const { return _isInclusion; }

 private:
  struct Side {
    std::vector<Triangle> triangles;
    std::vector<QORPolyBoxf> groups;
    double area = 0.0;

    void Add(const Triangle& triangle) {
      triangles.push_back(triangle);
      // The sum relies on the area that the triangle brings, not on its corners: areas 2 and 3
      // give 5. Triangles that bypass this method would be missing from it.
      area += triangle.area;
    }
  };
  Side _first, _second;
  // Describes the pair, not a side, so a swap leaves it alone.
  bool _isInclusion = false;
};
