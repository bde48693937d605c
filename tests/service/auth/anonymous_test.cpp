// The mechanism without proof.
#include "tests/service/auth/clients.h"

namespace support {
namespace {

using AnonymousLogon = testing::TestWithParam<Road>;
INSTANTIATE_TEST_SUITE_P(, AnonymousLogon, kBothRoads, testing::PrintToStringParamName());

TEST_P(AnonymousLogon, AdmitsEveryoneUnlessTheServiceAsksForMore) {
  EXPECT_EQ(logOn(GetParam(), Site(), ""), "ok");
  EXPECT_THAT(logOn(GetParam(), Site("ServiceAuthMethods=OSLogon(Uid,Pwd)"), ""),
              AllOf(StartsWith("refused"), HasSubstr("No credentials were supplied.")));
}

TEST(Anonymous, CompletesAtOnceAsAUserWhoHasNoAccount) {
  Peer service("anonymous");
  // What the token holds does not matter, and the step leaves an empty one because the service has
  // nothing to answer.
  std::string token = "anything";
  EXPECT_EQ(service.accept(token), VGSS_S_COMPLETE);
  EXPECT_EQ(token, "");
  EXPECT_EQ(service.userName(), "anonymous");
  // The size counts the terminating null, so 4 leaves room for three characters of the name.
  EXPECT_EQ(service.userName(4), "ano");
  uint32_t id;
  // Being admitted takes no account, but a user id and impersonation do, so both of these fail.
  EXPECT_EQ(VGSS_InquireContext(service, &id, sizeof id, VGSS_USER_ID, &service.minor),
            VGSS_S_FAILURE);
  EXPECT_EQ(VGSS_ImpersonateUser(service, &service.minor), VGSS_S_FAILURE);
}

}  // namespace
}  // namespace support
