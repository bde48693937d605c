// Starting, stopping and asking the services of a model, on this machine. A tool that works on the
// file calls these itself; a manager calls them for the verb Management.
//
// The functions return 0, or 1 after recording why.
#pragma once

#include <span>

#include "svclayer/config/data_model.h"
#include "svclayer/events/event.h"

// The way to the process of one service.
struct EventQueue;

// Fails when the service doesn't run.
SVCLAYER_API int EventQueue_AttachFromEntity(EventQueue** queue, const BREMDM_Handle* model,
                                             const BRADM_Entity* service,
                                             ERRLIB_ErrorStack* errors);
SVCLAYER_API int EventQueue_AttachAgent(EventQueue** queue, const BREMDM_Handle* model,
                                        ERRLIB_ErrorStack* errors);
SVCLAYER_API int EventQueue_Detach(EventQueue* queue, ERRLIB_ErrorStack* errors);
// Sends management events and waits for the result of each, for `milliseconds` but never more than
// five seconds.
SVCLAYER_API int EventQueue_SendEvents(EventQueue* queue, std::span<const BREV_Event> events,
                                       int32_t milliseconds, ERRLIB_ErrorStack* errors);

// Has the agent carry out a management event.
SVCLAYER_API int BRADM_Management_Agent(const BREMDM_Handle* model, const BREV_Event* event,
                                        ERRLIB_ErrorStack* errors);
// Has the service carry out a management event. A start takes the name from the event's attribute
// 20, if it has one. A stop also waits up to five seconds for the process to end, and
// kills one that doesn't answer.
SVCLAYER_API int BRADM_Management_Service(const BREMDM_Handle* model, const char* service,
                                          const BREV_Event* event, ERRLIB_ErrorStack* errors);
// Whether its process answers; one that hangs doesn't. The model may lack the service, which others
// may have deleted: then the answer is no, here and below.
SVCLAYER_API int BRADM_Management_ServicePing(const BREMDM_Handle* model, const char* service,
                                              bool* answers, ERRLIB_ErrorStack* errors);
// Whether it has a process.
SVCLAYER_API int BRADM_Management_IsServiceActive(const BREMDM_Handle* model, const char* service,
                                                  bool* isActive, ERRLIB_ErrorStack* errors);
// Starts a process on the model's file as last saved. Returns once it listens, or with its reason.
SVCLAYER_API int BRADM_Management_ServiceStart(const BREMDM_Handle* model, const char* service,
                                               ERRLIB_ErrorStack* errors);

// The rest is for libsvclayer.so itself, and throws AdminError.
namespace svclayer {

const BRADM_Entity& serviceNamed(const BREMDM_Handle& model, const std::string& name);
const BRADM_Entity& agentOf(const BREMDM_Handle& model);
void manageService(const BREMDM_Handle& model, const std::string& name, const BREV_Event& event);
bool pingService(const BREMDM_Handle& model, const std::string& name);
bool isServiceActive(const BREMDM_Handle& model, const std::string& name);
void startService(const BREMDM_Handle& model, const std::string& name);

}  // namespace svclayer
