// The security layer with a mechanism in a library, and the ciphers.
#include <random>

#include "svclayer/runtime/testing/fixture.h"
#include "svclayer/runtime/tls.h"

namespace svclayer {
namespace {

class Security : public RuntimeTest {
 protected:
  Security() {
    const char *library = "libcounting_mechanism.so", *init = "CVGSS_Counting_Init";
    const VGSS_MechRow rows[] = {
        {"Three", "counting", "3", VGSS_LOAD_LIBRARY, nullptr, library, init},
        {"Five", "COUNTING", "5", VGSS_LOAD_LIBRARY, nullptr, library, init},
        {"Lost", "lost", nullptr, VGSS_LOAD_LIBRARY, nullptr, library, "nothing"},
        {"Shy", "shy", nullptr, VGSS_BUILT_IN,
         [](IVGSS*, uint32_t*) -> uint32_t { return VGSS_S_UNAUTHORIZED; }}};
    VGSS_MechTable_Create(root, rows, std::size(rows), into(table), errors);
  }
  uint32_t create(const char* name, Owned<VGSS_Context>& context) {
    return VGSS_Create(table.get(), name, into(context), &minor);
  }

  Owned<VGSS_MechTable> table;
  Owned<VGSS_Context> client, server;
  uint32_t minor, length = 0;
  void* token = nullptr;
};

TEST_F(Security, AMechanismIsLoadedOnceAndNegotiatesFromBothSides) {
  IVGSS *first, *second;
  ASSERT_EQ(VGSS_GetMechanism(table.get(), "three", &first, nullptr, &minor), VGSS_S_COMPLETE);
  const void* initCalls = first->privateData;
  ASSERT_EQ(create("FIVE", client), VGSS_S_COMPLETE);
  ASSERT_EQ(create("five", server), VGSS_S_COMPLETE);
  VGSS_GetMechanism(table.get(), "five", &second, nullptr, &minor);
  EXPECT_TRUE(second == first && second->privateData == initCalls);

  char user[32];
  std::vector<uint32_t> statuses;
  Owned<void> received;
  uint32_t receivedLength = 0;
  for (int turn = 0; turn < 6; ++turn) {
    EXPECT_EQ(VGSS_InquireContext(server.get(), user, sizeof user, VGSS_USER_NAME, &minor),
              VGSS_S_BAD_STATUS);
    statuses.push_back(turn % 2 == 0
                           ? VGSS_InitContext(client.get(), "me", nullptr, 0, receivedLength,
                                              received.get(), &length, &token, &minor)
                           : VGSS_AcceptContext(server.get(), "", receivedLength, received.get(),
                                                &length, &token, &minor));
    const auto out = writer();
    VGSS_WrapToStream(client.get(), out.get(), token, length, &minor);
    ASSERT_EQ(VGSS_UnwrapFromStream(server.get(), reader(written(out)).get(), into(received),
                                    &receivedLength, &minor),
              VGSS_S_COMPLETE);
  }
  EXPECT_THAT(statuses, testing::ElementsAre(1, 1, 1, 1, 0, 0));
  ASSERT_EQ(VGSS_InquireContext(server.get(), user, sizeof user, VGSS_USER_NAME, &minor),
            VGSS_S_COMPLETE);
  EXPECT_STREQ(user, "VGSS_DEFAULT_PRINCIPAL");
}

TEST_F(Security, FailuresHaveTheirStatusAndText) {
  EXPECT_EQ(create("Four", server), VGSS_S_BAD_MECH);
  EXPECT_EQ(create("Lost", server), VGSS_S_LOAD_FAILED);
  EXPECT_EQ(create("Shy", server), VGSS_S_UNAUTHORIZED);
  ASSERT_EQ(create("Three", server), VGSS_S_COMPLETE);
  EXPECT_EQ(VGSS_UnwrapFromStream(server.get(), reader("\x7F\xFF\xFF\xFF.").get(), &token, &length,
                                  &minor),
            VGSS_S_DEFECTIVE_TOKEN);
  EXPECT_FALSE(token);
  EXPECT_EQ(VGSS_AcceptContext(server.get(), "", 1, "7", &length, &token, &minor),
            VGSS_S_DEFECTIVE_TOKEN);
  EXPECT_EQ(VGSS_AcceptContext(server.get(), "", 1, "2", &length, &token, &minor),
            VGSS_S_NO_CONTEXT);

  const std::pair<uint32_t, std::u16string> kTexts[] = {
      {0, u""},
      {VGSS_S_BAD_MECH, u"An unsupported mechanism was requested."},
      {VGSS_S_FAILURE, u"A generic error occurred. Minor VGGS state is 42."},
      {VGSS_S_BAD_VERSION, u"VGSS module version mismatch."},
      {0x123456, u"VGSS module returned an unknown major status code."}};
  for (const auto& [status, expected] : kTexts) {
    char16_t text[99];
    VGSS_DisplayStatus(server.get(), messages.get(), "", status, 42, text, sizeof text);
    EXPECT_EQ(text, expected);
  }
}

// A mechanism that wraps a token as a string, and lends the unwrapped one until it is given back.
uint32_t initWrapping(IVGSS* mechanism, uint32_t*) {
  mechanism->CreateContext = [](auto...) -> uint32_t { return VGSS_S_COMPLETE; };
  mechanism->Wrap = [](IVGSS*, auto, STRM_Stream* stream, const void* data, uint32_t length,
                       uint32_t*) -> uint32_t {
    stream->putRawString({static_cast<const char*>(data), length});
    return VGSS_S_COMPLETE;
  };
  mechanism->Unwrap = [](IVGSS* self, auto, STRM_Stream* stream, void** data, uint32_t* length,
                         uint32_t*) -> uint32_t {
    const std::string token(stream->getRawString());
    self->privateData = *data = MMFLAT_StrDup(token.c_str());
    *length = token.size();
    return VGSS_S_COMPLETE;
  };
  mechanism->FreeBuffer = [](IVGSS* self, auto, void* data, uint32_t*) -> uint32_t {
    MMFLAT_Free(data);
    self->privateData = nullptr;
    return VGSS_S_COMPLETE;
  };
  return VGSS_S_COMPLETE;
}

TEST_F(Security, AMechanismMayWrapItsTokensItself) {
  const VGSS_MechRow row{"Own", "own", nullptr, VGSS_BUILT_IN, initWrapping};
  VGSS_MechTable_Create(root, &row, 1, into(table), errors);
  ASSERT_EQ(create("Own", server), VGSS_S_COMPLETE);
  const auto out = writer();
  ASSERT_EQ(VGSS_WrapToStream(server.get(), out.get(), "abc", 3, &minor), VGSS_S_COMPLETE);
  EXPECT_EQ(written(out), "\3abc");
  Owned<char> received;
  ASSERT_EQ(VGSS_UnwrapFromStream(server.get(), reader("\3abc").get(), &token, &length, &minor),
            VGSS_S_COMPLETE);
  received.reset(static_cast<char*>(token));
  EXPECT_EQ(std::string_view(received.get(), length), "abc");
  EXPECT_EQ(VGSS_UnwrapFromStream(server.get(), reader("\4abc").get(), &token, &length, &minor),
            VGSS_S_DEFECTIVE_TOKEN);
  IVGSS* mechanism;
  VGSS_GetMechanism(table.get(), "Own", &mechanism, nullptr, &minor);
  EXPECT_FALSE(mechanism->privateData) << "a lent token was not given back";
}

using Ciphers = RuntimeTest;

TEST_F(Ciphers, ByteSwapIsUndoneByTheSameSeedOnly) {
  const auto apply = [&](auto operation, const char* seed, const std::string& bytes) {
    Owned<ByteSwap_Context> context;
    ByteSwap_CreateContext(reinterpret_cast<const uint8_t*>(seed), into(context), errors);
    const auto target = makeBuffer(buffers, 1);
    EXPECT_EQ(operation(context.get(), target.get(), reader(bytes)->buffer, errors), kOk);
    return std::string(target->data, target->data + target->length);
  };
  const std::string hidden = apply(ByteSwap_EncryptData, "ab", "some text");
  EXPECT_NE(hidden, "some text");
  EXPECT_EQ(apply(ByteSwap_DecryptData, "ab", hidden), "some text");
  EXPECT_NE(apply(ByteSwap_DecryptData, "ac", hidden), "some text");
}

TEST_F(Ciphers, AScrambledTextNeedsItsWholeBlockAndTheSameKeyTable) {
  const auto decrypt = [&](std::vector<uint8_t> block) {
    std::string text(400, 0);
    uint32_t length;
    return SCRYP_sCode_Decrypt(block.data(), block.size(), text.data(), text.size(), &length,
                               errors) == kOk
               ? text.substr(0, length)
               : takeErrors();
  };
  for (const size_t length : {0, 254, 255, 300}) {
    const std::string text(length, 't');
    std::vector<uint8_t> block(length + (length < 255 ? 2 : 6));
    SCRYP_sCode_Encrypt(text.data(), length, block.data(), block.size() - 1, errors);
    EXPECT_EQ(takeErrors(), "15/4");
    ASSERT_EQ(SCRYP_sCode_Encrypt(text.data(), length, block.data(), block.size(), errors), kOk);
    EXPECT_EQ(decrypt(block), text);
    for (size_t size = 0; size < block.size(); ++size)
      ASSERT_EQ(decrypt({block.begin(), block.begin() + size}), "15/3");
    if (length == 0) continue;
    SCRYP_SetKeyTable(std::vector<uint8_t>(SCRYP_KEY_TABLE_SIZE, 7).data());
    EXPECT_NE(decrypt(block), text);
    SCRYP_SetKeyTable(nullptr);
  }
}

TEST_F(Ciphers, Base64) {
  const auto decode = [&](std::string_view text) {
    Owned<uint8_t> data;
    uint32_t length;
    const uint32_t result = BASE64_Decode(text.data(), text.size(), into(data), &length, errors);
    return result == kOk ? std::string(data.get(), data.get() + length) : takeErrors();
  };
  for (const auto& [plain, encoded] : {std::pair<std::string, const char*>{"", ""},
                                       {"f", "Zg=="},
                                       {"fo", "Zm8="},
                                       {"foo\xFB\xFF", "Zm9v+/8="}}) {
    Owned<char> text;
    uint32_t length;
    BASE64_Encode(plain.data(), plain.size(), into(text), &length, errors);
    EXPECT_STREQ(text.get(), encoded);
    EXPECT_EQ(decode(encoded), plain);
  }
  EXPECT_EQ(decode(" Zm\r\n9v\tYg"), "foob");
  for (const char* bad : {"Z", "Zg=", "Z===", "Zg==Zg==", "Zm9*", "===="})
    EXPECT_EQ(decode(bad), "89/2") << bad;

  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    std::string text(random() % 12, 0);
    for (char& byte : text) byte = "Az09+/= \xFF"[random() % 10];
    const std::string result = decode(text);
    ASSERT_TRUE(result == "89/2" || result.size() <= text.size() * 3 / 4);
  }
}

TEST_F(Ciphers, DesAndTlsRefuse) {
  DES_Context* context;
  const uint8_t key[8] = {};
  EXPECT_EQ(
      DES_CreateContext(DES_SINGLE, DES_MODE_CBC, DES_PAD_TO_BLOCKS, key, key, &context, errors),
      kFailed);
  EXPECT_EQ(CVSSL_Init(errors), kFailed);
  EXPECT_EQ(takeErrors(), "71/1 85/1");
}

}  // namespace
}  // namespace svclayer
