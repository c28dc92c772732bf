// What the process keeps only as long as something refers to it.
#pragma once

// Forgets symbologies that the library made of the host's, and definitions that the host has deleted, once there are
// many and nothing uses them. Does nothing in a callback.
void trimResources() noexcept;
