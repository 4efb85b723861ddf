#pragma once

#include <algorithm>
#include <vector>

#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

/// Base of the observers of one kind of operator:
///
///     class MyObserver : public QORPolyObserver<MyObserver> {};
///
/// Observers can be linked to a chain, in which each holds the next one; what an operator tells one of them
/// it tells those behind it as well. An observer is in one chain at most, but may be registered with any
/// number of operators.
template <class Observer>
class QORPolyObserver : public QORPolyRefCounted {
 public:
  class List;

  /// Links an observer to the end of the chain that begins at `head`, or makes it the head, with a reference
  /// that the owner of that pointer has to release. E_INVALIDARG for null and for one that is linked already.
  static HRESULT Register(Observer*& head, Observer* observer) {
    if (!observer || observer->_previous) return E_INVALIDARG;
    Observer **link = &head, *last = nullptr;
    for (; *link; link = &last->_next) last = *link;
    if (observer->IsAlreadyRegistered(last)) return E_INVALIDARG;  // that would close a circle
    observer->AddRef();
    observer->_previous = last;
    *link = observer;
    return S_OK;
  }
  /// Takes it out and releases it; nothing happens when it is not in that chain.
  static void Unregister(Observer*& head, const Observer* observer) {
    Observer** link = &head;
    while (*link && *link != observer) link = &(*link)->_next;
    Observer* const found = *link;
    if (!found) return;
    *link = std::exchange(found->_next, nullptr);
    if (*link) (*link)->_previous = found->_previous;
    found->_previous = nullptr;
    found->Release();
  }
  /// Whether it is this one or one behind it.
  bool IsAlreadyRegistered(const Observer* observer) const {
    for (const QORPolyObserver* member = this; member; member = member->_next)
      if (member == observer) return true;
    return false;
  }
  Observer* Next() const { return _next; }
  Observer* Prev() const { return _previous; }

 protected:
  QORPolyObserver() = default;
  /// A copy is in no chain, and what is assigned to stays in its own.
  QORPolyObserver(const QORPolyObserver&) : QORPolyRefCounted() {}
  QORPolyObserver& operator=(const QORPolyObserver&) { return *this; }
  ~QORPolyObserver() override {
    while (_next && _next->GetRefCount() == 1) Unregister(_next, _next);
    if (!_next) return;
    _next->_previous = nullptr;
    _next->Release();
  }

 private:
  Observer *_previous = nullptr, *_next = nullptr;
};

/// The observers of one operator, in the order of their registration. It holds a reference on each; a copy
/// holds its own.
template <class Observer>
class QORPolyObserver<Observer>::List {
 public:
  /// E_INVALIDARG for null and for one that is there already.
  HRESULT Register(Observer* observer) {
    if (!observer || IsAlreadyRegistered(observer)) return E_INVALIDARG;
    _observers.emplace_back(observer);
    return S_OK;
  }
  void Unregister(const Observer* observer) {
    std::erase_if(_observers, [=](const auto& held) { return held == observer; });
  }
  bool IsAlreadyRegistered(const Observer* observer) const {
    return std::ranges::any_of(_observers,
                               [=](const auto& held) { return held->IsAlreadyRegistered(observer); });
  }
  bool IsEmpty() const { return _observers.empty(); }

  /// Calls `event(observer)` once for those that are registered now, whatever they do to the list on the way.
  /// One that nobody else holds any more when its turn comes is left out.
  template <class Event>
  void Tell(const Event& event) const {
    std::vector<zul::SharedPtr<Observer>> present;
    for (const auto& head : _observers)
      for (Observer* member = head.get(); member; member = member->Next())
        if (std::find(present.begin(), present.end(), member) == present.end()) present.emplace_back(member);
    for (auto& observer : present) {
      if (observer->GetRefCount() > 1) event(*observer);
      observer.Reset();
    }
  }

 private:
  std::vector<zul::SharedPtr<Observer>> _observers;
};
