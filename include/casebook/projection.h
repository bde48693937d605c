// Another source's cases through a different choice and order of columns.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "casebook/case_iterator.h"

#pragma GCC visibility push(default)

// Copies a case from a parent's layout into a projected one and back, adjacent cells in one piece.
// Cells that the mapping doesn't name are never written.
class ObsProjector {
 public:
  // Entry s is the projected cell to which the parent's cell s goes, or -1.
  void FromTargetIndexes(std::size_t length, const int* targetIndex);
  // Entry t is the parent's cell from which the projected cell t comes, or negative. If two name
  // the same cell, only the later gets it. Returns `length`.
  std::size_t FromSourceIndexes(std::size_t length, const int* sourceIndex);
  // The cells of these variables of `source`, in this order; one may be listed several times.
  // Returns the number of projected cells.
  std::size_t FromSourceIndexes(std::size_t length, const unsigned* sourceIndex,
                                const DORV_DataSource& source);

  void Copy(const OBS* from, OBS* to) const;
  void InverseCopy(const OBS* from, OBS* to) const;

 private:
  friend class DORV_CProjection;
  friend class DORV_CProjectionIterator;

  struct Segment {
    std::size_t source;
    std::size_t target;
    std::size_t cells;
  };

  void add(Segment next);
  void addVariable(const DORV_DataSource& source, int variable, std::size_t target);
  [[nodiscard]] std::size_t endOfLastSegment() const;
  [[nodiscard]] bool fits(const DORV_DataSource& parent, const DORV_DataSource& projected) const;

  std::vector<Segment> segments_;
};

// Reads the cases of a source's parent: straight into its own area, or through a projector. If the
// source has no parent, there are no cases.
class PassThroughIter : public DORV_InputCaseIterator {
 public:
  // `projector` may be null; it is not owned, and must outlive the iterator.
  PassThroughIter(const DORV_DataSource& source, OBS* area,
                  const ObsProjector* projector = nullptr);
  ~PassThroughIter() override;

  [[nodiscard]] int IsSeekOK() override;
  int Seek(std::int64_t row) override;
  [[nodiscard]] std::int64_t Tell() const override;

 protected:
  // With `separateAreas` the parent's iterator has an area of its own, whatever the projector.
  PassThroughIter(const DORV_DataSource& source, OBS* area, const ObsProjector* projector,
                  bool separateAreas);

  int Next() override;
  [[nodiscard]] DORV_InputCaseIterator* inner() const { return inner_.get(); }

 private:
  const ObsProjector* projector_;
  OBS* area_;
  std::unique_ptr<DORV_InputCaseIterator> inner_;
  const OBS* innerArea_ = nullptr;
  std::vector<OBS> appended_;  // what each case has at its end, beyond what is read
  OBS* appendedArea_ = nullptr;
};

// `source` becomes the parent, and must outlive the projection.
class DORV_CProjection : public DORV_DataSource {
 public:
  // Has the parent's dictionary, but moves the cells: `targetIndex` gives for each variable the
  // cell at which its value starts, or -1. The caller arranges the dictionary to match.
  DORV_CProjection(const DORV_DataSource& source, const int* targetIndex);
  // Has exactly these variables, in this order.
  DORV_CProjection(const DORV_DataSource& source, const unsigned* variables, unsigned count);
  DORV_CProjection(const DORV_CProjection&) = default;

  [[nodiscard]] DORV_InputCaseIterator* MakeIterator(OBS* area) const override;
  [[nodiscard]] std::int64_t RowCount() const override;

 private:
  friend class DORV_CProjectionIterator;

  ObsProjector projector_;
};

// Unlike its base, it passes its error monitor on to the parent's iterator.
class DORV_CProjectionIterator : public PassThroughIter {
 public:
  DORV_CProjectionIterator(const DORV_CProjection& projection, OBS* area);
};

#pragma GCC visibility pop
