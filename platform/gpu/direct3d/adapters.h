// The driver's device behind an adapter.
#pragma once

#include "platform/gpu/direct3d/com.h"
#include "platform/gpu/gpu.h"

namespace gpu {

// Whether it draws on the processor.
bool isSoftware(const DXGI_ADAPTER_DESC1& adapter);
// Null when the system has no such adapter now, or its driver makes none.
Ref<ID3D11Device> deviceOf(const Adapter& adapter);
// Of cards that show something.
Listing listAdapters();

}  // namespace gpu
