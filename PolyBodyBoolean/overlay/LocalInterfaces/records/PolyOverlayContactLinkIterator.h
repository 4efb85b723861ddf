#pragma once

namespace PolyOverlay {

/// Walks one of an element's lists of sides: `for (QORPolyCopoint* side : element->Points())`. The current
/// side must stay in the list until the walk has moved on; to remove contacts, collect them first.
template <class Side>
class ContactLinkIterator {
 public:
  explicit ContactLinkIterator(Side* first) : _side(first) {}

  Side* operator*() const { return _side; }
  ContactLinkIterator& operator++() {
    _side = static_cast<Side*>(_side->next);
    return *this;
  }
  bool operator==(const ContactLinkIterator&) const = default;

  ContactLinkIterator begin() const { return *this; }
  ContactLinkIterator end() const { return ContactLinkIterator(nullptr); }

 private:
  Side* _side;
};

}  // namespace PolyOverlay
