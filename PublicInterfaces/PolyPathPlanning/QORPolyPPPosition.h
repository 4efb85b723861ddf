#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

class QORPolyPPCartesianProduct;
class QORPolyPPRRTNode;
class QORPolyPPTopologicalPoint;

/// One configuration of a configuration space: a point in each of its factors. It keeps its space alive.
class QOR_EXPORT QORPolyPPPosition : public QORPolyRefCounted {
 public:
  enum ConfigurationType {
    Ordinary = 0,
    IntermediateTarget = 1,    ///< planners aim at these one after the other
    IntermediatePosition = 2,  ///< planners are drawn towards these on the way to a target
    Invalid = 3,               ///< a segment that meets one has no test result
  };

  /// Makes a configuration whose coordinates are all 0.
  explicit QORPolyPPPosition(const QORPolyPPCartesianProduct& space);
  /// Makes a configuration from a point of each factor, in their order. Where one is missing or does not fit,
  /// the coordinates are 0.
  QORPolyPPPosition(const QORPolyPPCartesianProduct& space,
                    const std::vector<QORPolyPPTopologicalPoint>& points, ConfigurationType type = Ordinary);
  /// Copies the coordinates, the user id and the data, but not the place in a tree.
  QORPolyPPPosition(const QORPolyPPPosition& other);
  /// Makes the same configuration in another space of the same layout.
  QORPolyPPPosition(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& source);
  /// Copies coordinates, type, user id and data; the space stays.
  QORPolyPPPosition& operator=(const QORPolyPPPosition& other);

  const QORPolyPPCartesianProduct& GetSpace() const { return *_space; }
  /// Returns a coordinate. Those of all factors are counted in a row, from 0.
  double& operator[](int coordinate) { return _coordinates[coordinate]; }
  const double& operator[](int coordinate) const { return _coordinates[coordinate]; }
  /// Returns the coordinates of one factor, counted from 0.
  double* GetTopoPoint(int factor);
  const double* GetTopoPoint(int factor) const;
  unsigned Dimension() const;
  std::vector<double> toVector() const;
  bool IsInsideLimits() const;
  bool IsFinite() const;

  ConfigurationType GetType() const { return _type; }
  void SetType(ConfigurationType type) { _type = type; }
  /// Returns the tree node that took the configuration last, as long as that lives.
  QORPolyPPRRTNode* GetNode() const { return _node; }
  void SetNode(QORPolyPPRRTNode* node) { _node = node; }
  /// Forgets the node if it is still this one.
  void ClearNode(QORPolyPPRRTNode* node) { _node.compare_exchange_strong(node, nullptr); }

  std::uint64_t GetUserId() const { return _userId; }
  void SetUserId(std::uint64_t id) { _userId = id; }
  const zul::SharedPtr<QORPolyRefCounted>& GetUserData() const { return _userData; }
  void SetUserData(zul::SharedPtr<QORPolyRefCounted> data) { _userData = std::move(data); }

  /// Returns the coordinates in a form like "[1.000000,2.500000]".
  std::string toJson() const;
  /// Prints a line like "(1.000000, 2.500000)" on the standard output.
  void Print() const;

 private:
  ~QORPolyPPPosition() override;
  std::string Join(const char* open, const char* separator, const char* close) const;

  zul::SharedPtr<const QORPolyPPCartesianProduct> _space;
  static constexpr int InlineDimension = 7;  ///< enough for a free body
  double* _coordinates;                      ///< one of the next two
  double _inline[InlineDimension] = {};
  std::unique_ptr<double[]> _wide;  ///< for more than InlineDimension coordinates
  ConfigurationType _type = Ordinary;
  std::atomic<QORPolyPPRRTNode*> _node = nullptr;
  std::uint64_t _userId = 0;
  zul::SharedPtr<QORPolyRefCounted> _userData;
};

using QORPolyPPPositionPtr = zul::SharedPtr<QORPolyPPPosition>;
