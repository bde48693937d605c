// The tree in which long-lived objects are registered as typed nodes, so that they find each other
// and are freed together. A child has a slot number in its parent, always the lowest one free. A
// node made with a lock may have children added, freed and looked for by several threads.
#pragma once

#include "svclayer/runtime/api.h"

struct CNTXT_Context;

// `found` ends a walk at this node. Returning kFailed ends it with that result.
using CNTXT_CallBack = uint32_t (*)(CNTXT_Context* node, int32_t event, void* argument, bool* found,
                                    ERRLIB_ErrorStack* stack);

namespace svclayer {

// Types run from 0 to 40; the others are named by those who create them.
enum ContextType : uint32_t {
  kRootContext = 1,
  kBufferManagerContext = 27,
  kMechanismContext = 38,
  kMechanismTableContext = 39,
  kAnyContext = 41,
};
enum ContextEvent : int32_t { kFreeEvent, kVisitEvent };
enum FreeMode : uint32_t { kFreeIfChildless, kFreeSubtree, kDetachChildren };
enum WalkMode : uint32_t {
  kWalkSelf,
  kWalkChildren,
  kWalkDescendantsBottomUp,
  kWalkDescendantsTopDown,
  kWalkParent,
  kWalkAncestorsFromRoot,
  kWalkAncestorsFromParent,
};

}  // namespace svclayer

SVCLAYER_API uint32_t CNTXT_Init(CNTXT_Context** root, uint32_t withLock, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CNTXT_Exit(CNTXT_Context* root, bool recursive, ERRLIB_ErrorStack* stack);
// `slot` may be null.
SVCLAYER_API uint32_t CNTXT_New(CNTXT_Context* parent, uint32_t type, void* userData,
                                uint32_t withLock, CNTXT_Context** node, uint32_t* slot,
                                ERRLIB_ErrorStack* stack);
// Calls the free callback of the node's type first, and returns what that returned.
SVCLAYER_API uint32_t CNTXT_Free(CNTXT_Context* node, uint32_t freeMode, ERRLIB_ErrorStack* stack);
// Install callbacks before other threads use the tree.
SVCLAYER_API uint32_t CNTXT_InstallCallBack(CNTXT_Context* root, uint32_t type, int32_t event,
                                            CNTXT_CallBack function, void* argument,
                                            ERRLIB_ErrorStack* stack);

SVCLAYER_API uint32_t CNTXT_GetParent(CNTXT_Context* node, CNTXT_Context** parent,
                                      ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CNTXT_GetRoot(CNTXT_Context** root, CNTXT_Context* node,
                                    ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CNTXT_GetContext(CNTXT_Context* parent, uint32_t type, uint32_t slot,
                                       CNTXT_Context** node, ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CNTXT_GetContextType(CNTXT_Context* node, uint32_t* type,
                                           ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CNTXT_GetUserData(CNTXT_Context* node, void** userData,
                                        ERRLIB_ErrorStack* stack);
// The number of a node's live children.
SVCLAYER_API uint32_t CNTXT_CountAllInstances(CNTXT_Context* parent, uint32_t* count,
                                              ERRLIB_ErrorStack* stack);

// These three fail with message 7 when they find nothing.
// Steps to the next sibling of the same type.
SVCLAYER_API uint32_t CNTXT_GetNextCntxtType(CNTXT_Context** node, ERRLIB_ErrorStack* stack);
// `node` and `userData` may be null.
SVCLAYER_API uint32_t CNTXT_LookForChildCntxtType(CNTXT_Context* parent, uint32_t type,
                                                  CNTXT_Context** node, void** userData,
                                                  ERRLIB_ErrorStack* stack);
SVCLAYER_API uint32_t CNTXT_LookForCntxtType(CNTXT_Context* start, uint32_t type, uint32_t walkMode,
                                             CNTXT_Context** node, ERRLIB_ErrorStack* stack);

// Visits the nodes of `type`; without a visitor, through the visit callback of each node's type.
// `found` (may be null) receives the node at which the visitor stopped, else null.
SVCLAYER_API uint32_t CNTXT_Traverse(CNTXT_Context* start, uint32_t type, uint32_t walkMode,
                                     CNTXT_CallBack visitor, void* argument, CNTXT_Context** found,
                                     ERRLIB_ErrorStack* stack);
