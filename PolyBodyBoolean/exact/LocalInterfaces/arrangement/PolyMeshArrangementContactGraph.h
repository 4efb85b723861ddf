/*
 * Owns the contacts and builds from them, once, an index that gives for a triangle the numbers of
 * its contacts, not copies.
 */
#pragma once

#include <vector>

#include "PolyIndexGraph.h"
#include "PolyMeshArrangementContact.h"

namespace Poly::MeshArrangement {

/// All contacts, and those of each triangle.
class ContactGraph {
 public:
  ContactGraph(std::vector<Contact> contacts, int nbTriangles)
      : _contacts(std::move(contacts)),
        _rows(IndexGraph::Build(static_cast<int>(_contacts.size()), nbTriangles,
                                [this](int i, const auto& name) {
                                  // Contact 5 between triangles 2 and 7 gets into rows 2 and 7.
                                  name(_contacts[i].first);
                                  name(_contacts[i].second);
                                })) {}

  int Size() const { return static_cast<int>(_contacts.size()); }
  const Contact& operator[](int contact) const { return _contacts[contact]; }
  std::span<const int> GetContacts(int triangle) const { return _rows[triangle]; }

 private:
  // Must stay declared before `_rows`, whose initializer already reads it.
  std::vector<Contact> _contacts;
  IndexGraph _rows;
};

}  // namespace Poly::MeshArrangement
