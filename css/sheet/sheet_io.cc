/*
 * Writes style sheets and import indexes as bytes and reads them back. Both share one frame: the
 * version, the length of the segment, then the text pool with its length, then the records. Each
 * store() gathers its fields in a StoredWriter and leaves the frame to join(); each load() has
 * load_version1() open the frame and then reads the fields in the order in which they were
 * written. If a load fails, the target is reset, so no half-read value gets out.
 */
#include "css/sheet/sheet_io.h"

#include <cstring>

#include "css/base/sheet_memory.h"
#include "css/base/stored.h"

namespace bo {

namespace {

// Both stored values are versioned: tag 0 has no body, tag 1 is the first version. Its body begins
// with the pool of all texts in it.
constexpr uint32_t kVersion1 = 1;

OwnedBytes join(const StoredWriter& body) {
  const std::string_view pool = body.pool.bytes();
  const std::string_view rest = body.bytes();
  // Covers all behind the segment's own length. A pool of 10 bytes and 20 bytes of records make 1
  // + 10 + 20 = 31, and the whole result takes 1 + 1 + 31 = 33.
  const uint64_t segment = varint_size(pool.size()) + pool.size() + rest.size();
  // A segment whose length doesn't fit in 32 bits is not written at all; the caller gets a result
  // without data.
  if (body.too_large() || segment > UINT32_MAX) return {};

  OwnedBytes result;
  result.size = 1 + varint_size(segment) + segment;
  result.data.reset(new uint8_t[result.size]);
  uint8_t* out = result.data.get();
  *out++ = kVersion1;
  out = put_varint(out, segment);
  out = put_varint(out, pool.size());
  // An empty pool may have a null pointer, which memcpy must not be given even for zero bytes.
  if (!pool.empty()) std::memcpy(out, pool.data(), pool.size());
  std::memcpy(out + pool.size(), rest.data(), rest.size());
  return result;
}

// read_body() is called for version 1 only, with the pool in place.
template <class F>
std::optional<Error> load_version1(const LentBytes& from, std::string_view record,
                                   size_t record_size, F&& read_body) {
  StoredReader in(from.bytes);
  uint32_t version;
  ReadStatus status = in.varint(version);
  if (status == ReadStatus::Ok) {
    status = in.segment([&] {
      // Another version is no error: the body is left unread and the caller's object stays as it
      // was passed in.
      if (version != kVersion1) return ReadStatus::Ok;
      std::string_view pool;
      const ReadStatus status = in.byte_run(pool);
      if (status == ReadStatus::Ended) {
        return detail::missing_element(in, 0, std::string(record), record_size);
      }
      if (status != ReadStatus::Ok) return status;
      // Must be in place before the body is read, since read_body() hands this buffer on to the
      // sheet.
      in.pool = StrBufferPtr(new StrBuffer(pool, from.release, from.user));
      return read_body(in);
    });
  }
  if (status == ReadStatus::Ok) return std::nullopt;
  // There is no pool yet if the reading failed before or at the pool itself.
  if (in.pool) in.pool->disarm();
  return status == ReadStatus::Ended ? Error{Error::Kind::SegmentEnded} : in.error();
}

// The elements of a record from `index` on, none of which may be missing.
template <class... Fields>
ReadStatus read_required(StoredReader& in, std::string_view record, size_t record_size,
                         size_t index, Fields&... fields) {
  ReadStatus status = ReadStatus::Ok;
  // Stops at the first failure, and the index tells which element it was. For a sheet the pool is
  // element 0 and the fields start at 1, so missing rules are reported as element 3 of 8.
  const auto read = [&](auto& field) {
    status = read_stored(in, field);
    if (status == ReadStatus::Ended) {
      status = detail::missing_element(in, index, std::string(record), record_size);
    }
    ++index;
    return status == ReadStatus::Ok;
  };
  (void)(read(fields) && ...);
  return status;
}

// For what older writers didn't store; a damaged one costs no more than itself.
template <class... Fields>
ReadStatus read_lenient(StoredReader& in, Fields&... fields) {
  const auto read = [&](auto& field) {
    // Unlike read_required(), this goes on after a failure: the field is emptied and the next one
    // is tried. Only nesting that is too deep fails the whole record.
    if (read_stored(in, field) != ReadStatus::Ok) field = {};
  };
  (read(fields), ...);
  return in.too_deep() ? ReadStatus::Failed : ReadStatus::Ok;
}

// A parent stands before its children: that also keeps whoever follows the parents from going in
// circles.
void drop_references_outside(StyleSheetV1& sheet) {
  const auto keep_below = [](Nullable<uint64_t>& index, size_t end) {
    if (index && *index >= end) index = {};
  };
  // The bound is the block's own index: block 2 may have parent 0 or 1, while a parent of 2 or
  // more is removed. The block itself stays and then counts as outermost.
  for (size_t i = 0; i < sheet.media.size(); ++i) keep_below(sheet.media[i].parent_index, i);
  for (Rule& rule : sheet.rules) keep_below(rule.media_index, sheet.media.size());
  for (Nullable<Media>& media : sheet.imports_media) {
    if (media) keep_below(media->parent_index, sheet.media.size());
  }
}

ReadStatus read_body(StoredReader& in, StyleSheetV1& sheet) {
  sheet.buf = in.pool;
  ReadStatus status = read_required(in, "struct StyleSheetV1", 8, 1, sheet.imports,
                                    sheet.imports_media, sheet.rules, sheet.media);
  if (status == ReadStatus::Ok) {
    status = read_lenient(in, sheet.version, sheet.font_face, sheet.keyframes);
  }
  // A missing or damaged version becomes an empty text, so that the field has a value after a
  // load.
  if (!sheet.version) sheet.version = StrRef();
  drop_references_outside(sheet);
  return status;
}

}  // namespace

StyleSheet empty_style_sheet() {
  StyleSheet sheet(StyleSheet::V1);
  sheet.get<StyleSheet::V1>().version = StrRef(kStoredVersion);
  return sheet;
}

// A pair without a segment of its own.
void ImportIndexEntry::write(StoredWriter& out) const {
  write_stored(out, path);
  write_stored(out, imports);
}

ReadStatus ImportIndexEntry::read(StoredReader& in) {
  // A missing path is passed up as Ended, whereas missing imports become an error about element 1
  // of 2.
  if (const ReadStatus status = read_stored(in, path); status != ReadStatus::Ok) return status;
  return read_required(in, "a tuple", 2, 1, imports);
}

ReadStatus SelectorFragment::read(StoredReader& in) {
  return in.segment([&] {
    const ReadStatus status =
        read_required(in, "struct SelectorFragment", 6, 0, tag_name, id, classes, relation);
    // A record that stops after the relation still loads, with both pseudo fields left at their
    // defaults.
    return status == ReadStatus::Ok ? read_lenient(in, pseudo_classes, pseudo_elements) : status;
  });
}

OwnedBytes store(const StyleSheet& sheet) {
  if (!sheet.is(StyleSheet::V1)) return store(empty_style_sheet());
  const StyleSheetV1& body = sheet.get<StyleSheet::V1>();
  StoredWriter out;
  // This order is the format: read_body() reads the fields in the same sequence. The version
  // written is the current one, whatever the sheet itself carries.
  write_stored(out, body.imports);
  write_stored(out, body.imports_media);
  write_stored(out, body.rules);
  write_stored(out, body.media);
  write_stored(out, StrRef(kStoredVersion));
  write_stored(out, body.font_face);
  write_stored(out, body.keyframes);
  return join(out);
}

OwnedBytes store(const Array<ImportIndexEntry>& index) {
  StoredWriter out;
  write_stored(out, index);
  return join(out);
}

std::optional<Error> load(const LentBytes& from, StyleSheet& sheet) {
  SheetMemory memory;
  std::optional<Error> error = load_version1(from, "struct StyleSheetV1", 8, [&](StoredReader& in) {
    // The sheet must be version 1 before its body can be fetched and filled.
    sheet = StyleSheet(StyleSheet::V1);
    return read_body(in, sheet.get<StyleSheet::V1>());
  });
  if (error) sheet = {};
  return error;
}

std::optional<Error> load(const LentBytes& from, Array<ImportIndexEntry>& index) {
  constexpr std::string_view kType = "struct StyleSheetImportIndexV1";
  std::optional<Error> error = load_version1(
      from, kType, 2, [&](StoredReader& in) { return read_required(in, kType, 2, 1, index); });
  if (error) index = {};
  return error;
}

}  // namespace bo
