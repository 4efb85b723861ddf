#pragma once

#include "QORPolyBVHPPHullBuilderCommon.h"

/// Splits bodies into a given number of groups, of which some may stay empty.
class QOR_EXPORT QORPolyBodyBVHPPHullBuilderTool {
 public:
  using BodyList = QORPolyBVHPPHullBuilderCommon::BodyList;

  /// Deals the bodies out in turn.
  static std::vector<BodyList> GroupBodysSimple(const BodyList& bodies, int count);
  /// Deals the bodies out in turn, those with the most triangles first.
  static std::vector<BodyList> GroupBodysByTriangles(const BodyList& bodies, int count);
  /// Groups bodies that lie close together. The largest group comes first, and bodies without triangles are
  /// left out.
  static std::vector<BodyList> GroupBodys(const BodyList& bodies, int count);
};
