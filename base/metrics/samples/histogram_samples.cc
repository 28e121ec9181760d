/*
 * Maintains the counts and totals of a histogram's samples, merges them with other sets, and draws
 * them as text. Each merge adjusts the sum and the redundant count in the metadata, and then
 * passes an iterator over the buckets to `AddSubtractImpl`. As long as the samples fit, one atomic
 * word can hold a single bucket and its count; once that word is disabled, it accepts no more
 * samples. The text output iterates twice, first for the column width and scale, then for the
 * lines.
 */
#include "base/metrics/samples/histogram_samples.h"

#include <algorithm>
#include <cmath>

#include "base/metrics/storage/pickle.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/strings/stringprintf.h"

namespace base {
namespace {

// Reads one bucket ahead, starting in the constructor, so that `Done` and `Get` are valid at once.
// A failed read is the only end marker. The pickle isn't owned and must outlive the iterator.
class PickleSampleCountIterator final : public SampleCountIterator {
 public:
  explicit PickleSampleCountIterator(PickleIterator* pickle) : pickle_(pickle) { Next(); }

  bool Done() const override { return is_done_; }
  void Next() override {
    is_done_ = !(pickle_->ReadInt(&min_) && pickle_->ReadInt64(&max_) && pickle_->ReadInt(&count_));
  }
  void Get(int32_t* min, int64_t* max, int32_t* count) override {
    *min = min_;
    *max = max_;
    *count = count_;
  }

 private:
  PickleIterator* const pickle_;
  int32_t min_ = 0;
  int64_t max_ = 0;
  int32_t count_ = 0;
  bool is_done_ = false;
};

}  // namespace

void SingleSampleIterator::Get(int32_t* min, int64_t* max, int32_t* count) {
  *min = min_;
  *max = max_;
  *count = count_;
}

bool SingleSampleIterator::GetBucketIndex(size_t* index) const {
  if (bucket_ == kUnknownBucket) return false;
  *index = bucket_;
  return true;
}

// The low 16 bits are the bucket and the high 16 bits the count: 0x00030005 is a count of 3 in
// bucket 5. A disabled word reads as empty.
AtomicSingleSample::Sample AtomicSingleSample::Unpack(uint32_t word) {
  if (word == kDisabled) return {};
  return {static_cast<uint16_t>(word), static_cast<uint16_t>(word >> 16)};
}

AtomicSingleSample::Sample AtomicSingleSample::Load() const { return Unpack(word_); }

AtomicSingleSample::Sample AtomicSingleSample::Extract() {
  // A plain exchange with 0 would enable a disabled word again. If the word changes in the
  // meantime, the failed exchange reloads it and the loop checks it anew.
  uint32_t word = word_;
  while (word != kDisabled && !word_.compare_exchange_weak(word, 0)) continue;
  return Unpack(word);
}

AtomicSingleSample::Sample AtomicSingleSample::ExtractAndDisable() {
  // A single exchange leaves no gap in which another thread could add a sample that is then lost.
  return Unpack(word_.exchange(kDisabled));
}

bool AtomicSingleSample::Accumulate(size_t bucket, int32_t count) {
  if (count == 0) return true;
  if (bucket > UINT16_MAX) return false;
  for (uint32_t word = word_;;) {
    const Sample held = Unpack(word);
    if (word == kDisabled || (word != 0 && held.bucket != bucket)) return false;
    // Computed in 64 bits, as `count` alone may be close to the limit of `int32_t`. A result
    // outside of 0 to 65535 is refused and leaves the word as it was.
    const int64_t new_count = int64_t{held.count} + count;
    if (new_count < 0 || new_count > UINT16_MAX) return false;
    const auto new_word = static_cast<uint32_t>(static_cast<size_t>(new_count) << 16 | bucket);
    // One pair of bucket and count has the same bits as `kDisabled`. Storing it would turn the
    // word off and drop the count.
    if (new_word == kDisabled) return false;
    if (word_.compare_exchange_weak(word, new_word)) return true;
  }
}

HistogramSamples::HistogramSamples(uint64_t id, Metadata* meta) : meta_(meta ? meta : &own_meta_) {
  // Metadata from an existing record already has an id, which is kept.
  if (meta_->id == 0) meta_->id = id;
}

bool HistogramSamples::Add(const HistogramSamples& other) {
  IncreaseSumAndCount(other.sum(), other.redundant_count());
  return AddSubtractImpl(other.Iterator().get(), ADD);
}

bool HistogramSamples::Subtract(const HistogramSamples& other) {
  meta_->sum -= other.sum();
  meta_->redundant_count -= other.redundant_count();
  return AddSubtractImpl(other.Iterator().get(), SUBTRACT);
}

bool HistogramSamples::Extract(HistogramSamples& other) {
  // Each total is read and zeroed in one step, so what another thread adds afterwards stays in
  // `other` for the next extraction.
  IncreaseSumAndCount(other.meta_->sum.exchange(0), other.meta_->redundant_count.exchange(0));
  return AddSubtractImpl(other.ExtractingIterator().get(), ADD);
}

bool HistogramSamples::AddFromPickle(PickleIterator* pickle) {
  int64_t sum;
  int32_t count;
  if (!pickle->ReadInt64(&sum) || !pickle->ReadInt(&count)) return false;
  IncreaseSumAndCount(sum, count);
  PickleSampleCountIterator buckets(pickle);
  return AddSubtractImpl(&buckets, ADD);
}

bool HistogramSamples::AccumulateSingleSample(int32_t value, int32_t count, size_t bucket) {
  // The totals may change only after the word has accepted the sample. On false nothing has
  // changed, so the caller can count the sample elsewhere.
  if (!single_sample().Accumulate(bucket, count)) return false;
  IncreaseSumAndCount(int64_t{value} * count, count);
  return true;
}

Value::Dict HistogramSamples::ToGraphDictImpl(std::string_view name, int32_t flags) const {
  return Value::Dict()
      .Set("name", name)
      .Set("header", GetAsciiHeader(name, flags))
      .Set("body", GetAsciiBody());
}

std::string HistogramSamples::GetAsciiHeader(std::string_view name, int32_t flags) const {
  return ComposeAsciiHeader(name, "", flags);
}

std::string HistogramSamples::GetAsciiBody() const {
  int32_t min, count;
  int64_t max;
  int32_t largest_sample = 0, largest_count = 0;
  for (const auto bucket = Iterator(); !bucket->Done(); bucket->Next()) {
    bucket->Get(&min, &max, &count);
    largest_sample = std::max(largest_sample, min);
    largest_count = std::max(largest_count, count);
  }
  const size_t column_width = GetSimpleAsciiBucketRange(largest_sample).size() + 2;
  const double scale = ScaleFor(largest_count);
  // Dividing a count by this gives a percentage: with 200 samples it is 2, so a count of 50 shows
  // as 25.0%.
  const double scaled_total = TotalCount() / 100.0;

  std::string body;
  for (const auto bucket = Iterator(); !bucket->Done(); bucket->Next()) {
    bucket->Get(&min, &max, &count);
    WriteAsciiLabel(min, column_width, &body);
    // Another thread may have increased the count since `largest_count` was found. `std::min` keeps
    // the bar from becoming longer than a line.
    WriteAsciiBucketGraph(std::min(count, largest_count) * scale, kLineLength, &body);
    WriteAsciiBucketValue(count, scaled_total, &body);
    body += '\n';
  }
  return body;
}

std::string HistogramSamples::ComposeAsciiHeader(std::string_view name, std::string_view details,
                                                 int32_t flags) const {
  std::string header = StrCat(
      {"Histogram: ", name, " recorded ", NumberToString(TotalCount()), " samples", details});
  if (flags != 0) AppendPrintf(&header, " (flags = 0x%x)", flags);
  return header;
}

std::string HistogramSamples::GetSimpleAsciiBucketRange(int32_t sample) {
  return NumberToString(sample);
}

void HistogramSamples::WriteAsciiLabel(int32_t sample, size_t column_width, std::string* output) {
  const std::string label = GetSimpleAsciiBucketRange(sample);
  *output += label;
  // A larger sample may have arrived since the width was computed. Without this check, the
  // unsigned subtraction would wrap around.
  if (label.size() < column_width) output->append(column_width - label.size(), ' ');
}

double HistogramSamples::ScaleFor(int32_t largest_count) {
  // Small counts aren't stretched, so they get one dash per sample. If the largest count is twice
  // `kLineLength`, the scale is 0.5.
  return largest_count <= kLineLength ? 1 : double{kLineLength} / largest_count;
}

void HistogramSamples::WriteAsciiBucketGraph(double scaled_count, int line_length,
                                             std::string* output) {
  const long length = std::max(std::lround(scaled_count), 0L);
  output->append(static_cast<size_t>(length), '-');
  *output += 'O';
  // Dashes, the 'O' and padding add up to `line_length` + 1 characters, which aligns the values
  // after the bars.
  if (length < line_length) output->append(static_cast<size_t>(line_length - length), ' ');
}

void HistogramSamples::WriteAsciiBucketValue(int32_t count, double scaled_total,
                                             std::string* output) {
  AppendPrintf(output, " (%d = %3.1f%%)", count, count / scaled_total);
}

}  // namespace base
