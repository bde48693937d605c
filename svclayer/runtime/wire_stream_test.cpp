// The bytes of every encoding, and what a stream does with too little room or data.
#include <functional>
#include <random>

#include "svclayer/runtime/conversions.h"
#include "svclayer/runtime/testing/fixture.h"

namespace svclayer {
namespace {

using Stream = STRM_Stream;
using WireStream = RuntimeTest;

struct Encoding {
  std::string hex;
  std::function<void(Stream*)> put;
  std::function<bool(Stream*)> getsSame;
};

template <typename T, typename Put>
Encoding encoding(const char* hex, Put put, void (*get)(Stream*, T*),
                  std::type_identity_t<T> value) {
  const auto write = [=](Stream* stream) {
    if constexpr (std::is_class_v<T>)
      put(stream, &value);
    else
      put(stream, value);
  };
  return {hex, write, [=](Stream* stream) {
            T read{};
            get(stream, &read);
            if constexpr (std::is_same_v<T, STRM_Timestamp>)
              return read.year == value.year && read.second == value.second &&
                     read.fraction == value.fraction;
            else
              return std::memcmp(&read, &value, sizeof read) == 0;
          }};
}

std::vector<Encoding> encodings() {
  static const uint8_t kDecimal[] = {3, 1, 0x12, 0x5D};
  return {
      encoding("FE", STRM_PutInt8, STRM_GetInt8, -2),
      encoding("01 02", STRM_PutInt16, STRM_GetInt16, 258),
      encoding("FF FF FF FE", STRM_PutFullInt32, STRM_GetFullInt32WithUFCheck, -2),
      encoding("7F", STRM_PutInt32, STRM_GetInt32, 127),
      encoding("81", STRM_PutInt32, STRM_GetInt32, -127),
      encoding("80 00 00 00 80", STRM_PutInt32, STRM_GetInt32, 128),
      encoding("80 FF FF FF 80", STRM_PutInt32, STRM_GetInt32, -128),
      encoding("FE", STRM_PutUInt32, STRM_GetUInt32, 254),
      encoding("FF 00 00 00 FF", STRM_PutUInt32, STRM_GetUInt32, 255),
      encoding("FF 00 00 01 2C", STRM_PutPaddedUInt16, STRM_GetPaddedUInt16, 300),
      encoding("80 FF FF FE D4", STRM_PutPaddedInt16, STRM_GetPaddedInt16, -300),
      encoding("3F C0 00 00", STRM_PutReal, STRM_GetReal, 1.5),
      encoding("BF F8 00 00 00 00 00 00", STRM_PutDouble, STRM_GetDouble, -1.5),
      encoding("07 D9 08 0E", STRM_PutDate, STRM_GetDate, {2009, 8, 14}),
      encoding("0D 05 09", STRM_PutTime, STRM_GetTime, {13, 5, 9}),
      encoding("07 D9 08 0E 0D 05 09 1D CD 65 00", STRM_PutTimestamp, STRM_GetTimestamp,
               {2009, 8, 14, 13, 5, 9, 500000000}),
      encoding("00 00 00 07 02 01 61 62 63", STRM_PutXID, STRM_GetXID, {7, 2, 1, "abc"}),
      {"03 01 12 5D", [](Stream* s) { STRM_PutBCD(s, kDecimal); },
       [](Stream* s) {
         uint8_t read[kMaxBcdSize] = {};
         int32_t size = -1;
         STRM_GetBCD(s, read, &size);
         return size == 4 && std::memcmp(read, kDecimal, 4) == 0;
       }},
      {"00 00 00 02 61 62", [](Stream* s) { STRM_PutASCIIString(s, "ab"); },
       [](Stream* s) {
         char read[2] = "";
         STRM_GetASCIIStringWithUFCheck(s, read, 1);
         return std::string_view(read) == "a";
       }},
      {"00 00 00 03 61 00 62", [](Stream* s) { STRM_PutBinary(s, "a\0b", 3); },
       [](Stream* s) {
         char read[] = "???";
         int32_t size = 2;
         STRM_GetBinaryWithUFCheck(s, read, &size);
         return size == 2 && std::memcmp(read, "a\0?", 3) == 0;
       }},
      {"03 41 42 43", [](Stream* s) { STRM_PutStringByCharSize(s, "ABC", -1); },
       [](Stream* s) {
         char read[4] = "";
         STRM_GetCipherString(s, read, 3, SCRYP_sCode_Decrypt, kNoLimit);
         return std::string_view(read) == "ABC";
       }},
      {"04 41 00 42 00", [](Stream* s) { STRM_PutU2String(s, u"AB", -1); },
       [](Stream* s) {
         char16_t read[3] = u"";
         s->charWidth = 2;
         STRM_GetStringByCharSize(s, read, 4);
         return std::u16string_view(read) == u"AB";
       }},
      {"43 6F 72 76 61 6E 74 69 73", STRM_PutASCIICorvantis,
       [](Stream* s) {
         STRM_GetASCIICorvantis(s);
         return s->error == 0;
       }},
  };
}

TEST_F(WireStream, EveryValueHasItsBytesAndTravelsWholeOrNotAtAll) {
  for (const auto& [hex, put, getsSame] : encodings()) {
    SCOPED_TRACE(hex);
    const std::string bytes = bytesOfHex(hex);
    const auto out = writer();
    put(out.get());
    EXPECT_EQ(written(out), bytes);
    const auto in = reader(bytes);
    EXPECT_TRUE(getsSame(in.get()));
    EXPECT_EQ(in->remaining() + in->error, 0u);

    for (size_t size = 0; size < bytes.size(); ++size) {
      const auto cut = reader(bytes.substr(0, size));
      EXPECT_FALSE(getsSame(cut.get()));
      EXPECT_EQ(cut->error, Stream::kUnderflow);
      EXPECT_EQ(cut->position, 0u);
      if (size == 0) continue;
      const auto full = writer(size, 0);
      put(full.get());
      EXPECT_EQ(full->error, Stream::kOverflow);
      EXPECT_EQ(full->position, 0u);
    }
  }
}

TEST_F(WireStream, RandomPayloadsAndSkipsNeverLeadOutside) {
  const std::vector all = encodings();
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    std::string payload(random() % 40, 0);
    for (char& byte : payload) byte = random() % 3 ? random() % 6 : random();
    const auto in = reader(payload);
    for (int i = 0; i < 6; ++i) {
      if (random() % 4 == 0) STRM_SkipBytes(in.get(), static_cast<int>(random() % 40) - 20);
      const uint64_t before = in->position;
      all[random() % all.size()].getsSame(in.get());
      ASSERT_TRUE(in->position == before ||
                  (before < in->position && in->position <= payload.size()));
    }
  }
}

TEST_F(WireStream, ALengthBeyondThePayloadIsAnErrorEvenWhenPeeked) {
  for (const auto peek : {STRM_GetStringLength, STRM_GetBinaryLength, STRM_SkipString}) {
    const auto in = reader(bytesOfHex("FF 7F FF FF FF 00"));
    EXPECT_EQ(peek(in.get()), 0u);
    EXPECT_EQ(in->error, Stream::kUnderflow);
    EXPECT_EQ(in->position, 0u);
  }
  auto overstated = makeBuffer(buffers, 3);
  overstated->length = 100;
  const auto in = makeStream();
  STRM_SetGetMode(in.get(), overstated.release());
  EXPECT_FALSE(in->take(4));
}

TEST_F(WireStream, TheFirstErrorSticksUntilARollback) {
  const auto out = writer(4, 0);
  STRM_PutInt8(out.get(), 1);
  STRM_Commit(out.get());
  STRM_PutInt8(out.get(), 2);
  STRM_PutFullInt32(out.get(), 3);
  STRM_PutU2String(out.get(), u"ab", 3);
  STRM_PutInt8(out.get(), 4);
  STRM_Commit(out.get());
  EXPECT_EQ(out->error, Stream::kOverflow);
  STRM_Rollback(out.get());
  STRM_PutInt8(out.get(), 5);
  EXPECT_EQ(written(out), "\1\5");
  STRM_PutAtInt32(out.get(), 0, 1);
  EXPECT_EQ(out->error, Stream::kOverflow);
}

TEST_F(WireStream, RefusesBadValues) {
  const auto errorOf = [](Owned<Stream> stream, auto operation) {
    operation(stream.get());
    EXPECT_EQ(stream->position, 0u);
    return stream->error;
  };
  STRM_XID xid{1, 1, 0};
  uint8_t bytes[4];
  int32_t size = 2;
  EXPECT_EQ(errorOf(writer(), [&](Stream* s) { STRM_PutXID(s, &xid); }), Stream::kBadValue);
  EXPECT_EQ(errorOf(reader(bytesOfHex("00 00 00 01 41 01") + std::string(66, 'x')),
                    [&](Stream* s) { STRM_GetXID(s, &xid); }),
            Stream::kBadValue);
  EXPECT_EQ(errorOf(reader("Lumenforgx"), STRM_GetASCIILumenforge), Stream::kBadValue);
  EXPECT_EQ(
      errorOf(reader(bytesOfHex("03 01 12 5D")), [&](Stream* s) { STRM_GetBCD(s, bytes, &size); }),
      Stream::kBadLength);
  EXPECT_EQ(errorOf(writer(), [](Stream* s) { STRM_PutU2String(s, u"ab", 3); }),
            Stream::kBadLength);
}

TEST_F(WireStream, ACopyGoesOnFromTheSamePlaceInABufferOfItsOwn) {
  auto in = reader("\1\2\3");
  in->getSigned();
  Owned<Stream> copy;
  ASSERT_EQ(STRM_Copy(in.get(), into(copy)), 0);
  in.reset();
  EXPECT_EQ(copy->getFixed<int16_t>(), 0x0203);
}

TEST_F(WireStream, APrefixCountsTheBytesThatTheConversionReallyGave) {
  for (const char* remote : {"UTF-16LE", "UTF-16", "UTF-32BE", "GB18030", "UTF-8"}) {
    const auto handle = between("UTF-8", remote);
    // Lengths on both sides of the long prefix, converted in place and through the scratch area.
    for (const char* unit : {"a", "€", "😀"}) {
      for (std::string text; text.size() < 420; text += unit) {
        for (const uint32_t room : {1, 4000}) {
          const auto out = writer(room);
          STRM_SetTransliterator(out.get(), handle.get());
          out->putString(text);
          const auto in = reader(written(out));
          STRM_CopyXlateSettings(in.get(), out.get());
          ASSERT_EQ(in->getString(), text) << remote;
          ASSERT_EQ(in->remaining(), 0u);
        }
      }
    }
  }
}

TEST_F(WireStream, AnyStringFitsTheRoomThatItsLengthAnnounced) {
  std::mt19937 random(5);
  for (const auto& [local, remote] : {std::pair("UTF-8", "UTF-16LE"),
                                      {"UTF-8", "UTF-32BE"},
                                      {"UTF-16LE", "UTF-8"},
                                      {"UTF-8", "Shift_JIS"}}) {
    const auto handle = between(local, remote);
    for (int round = 0; round < 500; ++round) {
      std::string wire(1 + round % 8, static_cast<char>(round % 8));
      for (size_t i = 1; i < wire.size(); ++i) wire[i] = static_cast<char>(random());
      const auto in = reader(wire);
      STRM_SetTransliterator(in.get(), handle.get());
      const uint32_t announced = STRM_GetStringLength(in.get());
      char text[64];
      uint32_t size = kNoLimit;
      STRM_GetPString(in.get(), text, &size);
      ASSERT_LE(size, announced) << remote;
    }
  }
}

TEST_F(WireStream, AScrambledStringStaysInTheRemoteCodePage) {
  const auto handle = between("UTF-8", "UTF-32LE");
  const auto out = writer(150);
  STRM_SetTransliterator(out.get(), handle.get());
  STRM_PutCipherString(out.get(), "0123456789", SCRYP_sCode_Encrypt, 100);
  const std::string bytes = written(out);
  EXPECT_THAT(bytes,
              testing::AllOf(testing::StartsWith(bytesOfHex("65 00")), testing::SizeIs(102)));
  char32_t text[25] = {};
  STRM_GetCipherString(reader(bytes).get(), reinterpret_cast<char*>(text), 99, SCRYP_sCode_Decrypt,
                       100);
  EXPECT_EQ(std::u32string(text), U"0123456789");

  const auto in = reader(bytes);
  STRM_GetCipherString(in.get(), reinterpret_cast<char*>(text), 99, SCRYP_sCode_Decrypt, 200);
  EXPECT_EQ(in->error, Stream::kBadLength);
  STRM_PutCipherString(out.get(), "x", SCRYP_sCode_Encrypt, 100);
  EXPECT_EQ(out->error, Stream::kOverflow);
  EXPECT_EQ(written(out), bytes);
}

}  // namespace
}  // namespace svclayer
