// What Direct3D gives to the files that both interfaces to graphics devices share. Vulkan's has classes of the same
// names: Core, Room, Texture, Textures, Maker, Queries, Recording.
#pragma once

#include "platform/gpu/direct3d/maker.h"
#include "platform/gpu/direct3d/room.h"
#include "platform/gpu/direct3d/textures.h"
