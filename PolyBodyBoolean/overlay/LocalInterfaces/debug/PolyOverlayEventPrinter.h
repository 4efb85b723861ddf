/*
 * Turns observer callbacks into numbered trace lines. Each callback hands a label and its subject
 * to one shared path, which counts the event first and then, if the level allows, writes the label
 * and number and leaves a print function to finish the line. One counter runs through all kinds of
 * event, so the numbers give their overall order.
 */
#pragma once

#include <iostream>

#include "PolyOverlayElementObserver.h"
#include "PolyOverlayPrinters.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

/// Numbers the element events of an overlay, and at a debug level above 1 prints them on the standard output.
class EventPrinter final : public ElementObserver {
 public:
  explicit EventPrinter(int level) : _level(level) {}

  void AddCell(QORPolyOverlayCell* cell) override { Report("AddCell ", cell); }
  void RemoveCell(QORPolyOverlayCell* cell) override { Report("RemoveCell ", cell); }
  void AddTip(QORPolyOverlayTip* tip) override { Report("AddTip ", tip); }
  void RemoveTip(QORPolyOverlayTip* tip) override { Report("RemoveTip ", tip); }
  void AddBar(QORPolyOverlayBar* bar) override { Report("AddBar ", bar); }
  void RemoveBar(QORPolyOverlayBar* bar) override { Report("RemoveBar ", bar); }
  void AddTriangle(QORPolyOverlayTriangle* triangle) override { Report("AddTriangle ", triangle); }
  void RemoveTriangle(QORPolyOverlayTriangle* triangle) override { Report("RemoveTriangle ", triangle); }
  void AddPoint(QORPolyOverlayPoint* point) override { Report("AddPoint ", point); }
  void RemovePoint(QORPolyOverlayPoint* point) override { Report("RemovePoint ", point); }
  void AddSegment(QORPolyOverlaySegment* segment) override { Report("AddSegment ", segment); }
  void RemoveSegment(QORPolyOverlaySegment* segment) override { Report("RemoveSegment ", segment); }
  void AddPatch(QORPolyOverlayPatch* patch) override { Report("AddPatch ", patch); }
  void RemovePatch(QORPolyOverlayPatch* patch) override { Report("RemovePatch ", patch); }
  void ReactUpdatePoint(QORPolyOverlayPoint* point) override { Report("React UpdatePoint ", point); }
  // Does not go through Report, because the line needs both the side and the support it is to move
  // to.
  void PrepareUpdatePoint(QORPolyCopoint* side, QORPolyOverlayElement* newSupport) override {
    if (Announce("Prepare UpdatePoint ")) PrintCopointMove(std::cout, side, newSupport);
  }
  void UpdateSegment(QORPolyOverlaySegment* segment) override { Report("UpdateSegment ", segment); }

 private:
  /// Counts the event. Returns true, after it has begun the line, if events are printed.
  bool Announce(const char* event) {
    // Counts before the level is tested, so an event's number does not depend on whether events
    // are printed. The first cell added to a new overlay as its first event gives "AddCell 1: ".
    ++_nbEvents;
    if (_level > 1) std::cout << event << _nbEvents << ": ";
    return _level > 1;
  }
  // Overload resolution picks the Print for the subject's base class, so a new kind of subject
  // must convert to one of those.
  template <class Subject>
  void Report(const char* event, const Subject* subject) {
    if (Announce(event)) Print(std::cout, subject);
  }

  int _level;
  unsigned _nbEvents = 0;
};

}  // namespace PolyOverlay
