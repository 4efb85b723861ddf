#pragma once

#include <memory>

#include "QORPolyBodyCellContactFilter.h"
#include "QORSharedPtr.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

class QORPolyBodyOverlayDebug;

/// What a caller chooses before building a `QORPolyBodyCellContactOperator`, which copies it.
class QOR_EXPORT QORPolyBodyCellContactOptions {
 public:
  /// Kinds of cells, as bits.
  enum CellType : unsigned { Vertices = 0x1, Edges = 0x2, Faces = 0x4 };
  /// Kinds of contacts, as bits.
  enum ContactType : unsigned { Curves = 0x2, Overlaps = 0x4 };

  /// The configuration may be null.
  QORPolyBodyCellContactOptions(const QORTolerance& tolerance,
                                const zul::SharedPtr<QORSoftwareConfiguration>& configuration);
  QORPolyBodyCellContactOptions(const QORPolyBodyCellContactOptions&) = default;
  /// Leaves the filter and the debug object of this one as they are.
  QORPolyBodyCellContactOptions& operator=(const QORPolyBodyCellContactOptions& other);
  ~QORPolyBodyCellContactOptions() = default;

  /// Which cells may be in contact: `CellType` bits. By default faces only.
  void SetCellType(unsigned mask) { _cellType = mask; }
  bool IsAllowedCell(unsigned mask) const { return _cellType & mask; }
  /// The same by dimension, from 0 to 31.
  bool IsAllowedCellDim(unsigned dimension) const { return _cellType >> dimension & 1; }

  /// What is looked for: `ContactType` bits. By default overlaps only, which are always looked for; `Curves`
  /// adds the places where cells touch along a line.
  void SetContactType(unsigned mask) { _contactType = mask; }
  bool IsAllowedContact(unsigned mask) const { return _contactType & mask; }

  /// How far apart cells may be, beyond the resolution of the tolerance. 0 by default.
  void SetContactTolerance(double distance) { _additionalTolerance = distance; }
  /// The sum of both.
  double GetContactTolerance() const { return _resolution + _additionalTolerance; }
  const QORTolerance* GetGMTolerance() const { return &_tolerance; }

  void SetFilter(const QORPolyBodyCellContactFilter& filter) { _filter = filter; }
  const QORPolyBodyCellContactFilter& GetFilter() const { return _filter; }

  /// With +1 or -1 a face is touched only by what lies on it, or near it outside or inside the material; with
  /// 0, the default, by all.
  void SetOffsetVolumeSign(int sign) { _offsetVolumeSign = sign; }
  int GetOffsetSign() const { return _offsetVolumeSign; }

  zul::SharedPtr<QORSoftwareConfiguration> GetSoftwareConfiguration() const { return _configuration; }
  /// Travels with the options. The operator reports what the environment variable DebugQORPolyBodyOverlay
  /// asks for.
  void Set(std::shared_ptr<QORPolyBodyOverlayDebug> debug) { _debug = std::move(debug); }

 private:
  unsigned _cellType = Faces;
  unsigned _contactType = Overlaps;
  double _additionalTolerance = 0;
  QORTolerance _tolerance;
  double _resolution;
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
  std::shared_ptr<QORPolyBodyOverlayDebug> _debug;
  QORPolyBodyCellContactFilter _filter;
  int _offsetVolumeSign = 0;
};
