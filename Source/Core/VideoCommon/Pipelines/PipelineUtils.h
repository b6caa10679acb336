#pragma once

#include "Common/Types.h"
#include "VideoCommon/Pipelines/PipelineUid.h"

struct XXH3_state_s;

/// The key of a pipeline that this backend and its driver can build, and that draws what `key`
/// asks for or comes closest to it. Reads the active settings, so on the video thread.
PipelineUid ApplyDriverBugs(const PipelineUid& key);
/// The same for an uber pipeline.
UberPipelineUid AdjustUberPipelineUid(const UberPipelineUid& key);

/// Adjusted so, and without what makes no difference to its pixel shader on this host.
PipelineUid FitToHost(APIType api, HostShaderFlags host, const PipelineUid& key);
UberPipelineUid FitToHost(APIType api, HostShaderFlags host, const UberPipelineUid& key);

/// Of the key's contents: of the vertex format's declaration, not of its address.
u64 PipelineKeyHash(const PipelineUid& key);
/// Feeds the same bytes into a hash of the caller's.
void AppendPipelineKey(const PipelineUid& key, XXH3_state_s* state);
