// What Vulkan gives to the files that both interfaces to graphics devices share. Direct3D's has classes of the same
// names: Core, Room, Texture, Textures, Maker, Queries, Recording.
#pragma once

#include "platform/gpu/vulkan/maker.h"
#include "platform/gpu/vulkan/room.h"
#include "platform/gpu/vulkan/textures.h"
