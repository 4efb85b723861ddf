#pragma once

#include "PolyOverlayKeySet.h"

namespace PolyOverlay {

/// Hears what is done with a WatchedKeySet.
template <class Key>
class KeySetListener {
 public:
  virtual ~KeySetListener() = default;
  /// `Contains` has answered true.
  virtual void OnFound(const Key& key) = 0;
  /// A key that is new and not null has entered.
  virtual void OnInserted(const Key& key) = 0;
  /// The key is not in the set any more, whether or not it was before.
  virtual void OnRemoved(const Key& key) = 0;
};

/// A set of tip or triangle keys that tells a listener of its use.
template <class Key>
class WatchedKeySet {
 public:
  /// The listener is not owned and may be null.
  explicit WatchedKeySet(KeySetListener<Key>* listener = nullptr) : _listener(listener) {}
  /// Takes the listener and the keys of `other`; nothing is reported.
  WatchedKeySet(WatchedKeySet&& other) : _keys(other._keys), _listener(other._listener) {
    other._keys.RemoveAll();
  }

  HRESULT Insert(Key key) {
    const HRESULT code = _keys.Insert(key);
    if (_listener && code == S_OK && !key.IsNull()) _listener->OnInserted(key);
    return code;
  }
  bool Contains(Key key) const {
    const bool found = _keys.Contains(key);
    if (_listener && found) _listener->OnFound(key);
    return found;
  }
  HRESULT Remove(Key key) {
    const HRESULT code = _keys.Remove(key);
    if (_listener) _listener->OnRemoved(key);
    return code;
  }
  void Clear() {
    if (_listener)
      for (const Key key : _keys) _listener->OnRemoved(key);
    _keys.RemoveAll();
  }

  /// The keys themselves; the listener hears nothing of what is read here.
  const KeySet<Key>& GetKeys() const { return _keys; }

 private:
  KeySet<Key> _keys;
  KeySetListener<Key>* _listener;
};

}  // namespace PolyOverlay
