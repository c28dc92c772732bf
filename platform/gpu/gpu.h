// Graphics devices as the device back ends see them. A draw carries its whole state: nothing stays bound between draws.
// The driver is loaded at run time. One thread at a time may use a device, any thread; two devices may work at once.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace gpu {

struct Adapter {
  std::string name, driver;
  std::string driverVersion;                                     // four numbers on Windows
  uint32_t vendor = 0, device = 0, subsystem = 0, revision = 0;  // PCI; the last two on Windows alone
  uint64_t memory = 0;                                           // bytes of its own
  bool software = false, conformant = false;                     // what the driver claims
  int32_t level = 9;       // 11: four colour targets that blend apart; 9: one. May be lowered
  int32_t depthBits = 32;  // 24 where the driver has no more. May be lowered
  // As Direct3D tells them: levels of 10.0 to 11.1 are 100 to 111, 9 below, and may be lowered; and Direct3D's own
  // version, where it is there, is "11.0" to "11.2".
  int32_t featureLevel = 0, shaderModel = 0;
  std::string runtime;
  int32_t largestTexture = 0;      // texels across and down
  std::vector<uint32_t> monitors;  // that it shows, by the system's handles; on Windows alone
  std::array<uint8_t, 16> id{};    // finds it again, in a child process too
};
// The fastest first. No driver is loaded on a machine without a device file of a GPU, unless software ones are wanted.
std::vector<Adapter> adapters(bool software = false);
// What the system tells of all cards, also of those that cannot paint.
struct Listing {
  std::vector<Adapter> adapters;
  bool failed = false, lacksSome = false;  // it told nothing, or not of each
};

// Why a device is lost, by Direct3D's numbers. It may have others.
enum class Loss : uint32_t {
  None,
  Removed = 0x887A0005,
  Hung = 0x887A0006,
  Reset = 0x887A0007,
  DriverError = 0x887A0020,
  OutOfMemory = 0x8007000E
};

enum class Format : uint8_t {
  None,
  R8,
  RGBA8,
  RGBA16,
  BGRA8,
  R32U,
  RG32U,
  R32F,
  RG32F,
  RGB32F,  // of vertices only
  RGBA32F,
  DepthStencil  // a float from 0 to 1, and 8 bits
};

struct Area {
  int32_t x = 0, y = 0, width = 0, height = 0;
  bool operator==(const Area&) const = default;
};

struct TextureInfo {
  Format format = Format::RGBA8;
  int32_t width = 0, height = 0, levels = 1, slices = 0;  // slices: 0 for a plain texture, else an array
  bool target = false;
};
class Texture;
using TextureRef = std::shared_ptr<Texture>;  // may go while draws use it, and may outlive its device
const TextureInfo& infoOf(const Texture& texture);

struct Part {  // of a texture
  int32_t level = 0, slice = 0;
  bool operator==(const Part&) const = default;
};

// `variant` is specialisation constant 0 of the code: one blob serves a family. The code lives as long as the program.
struct Shader {
  const char* name = "";
  std::span<const uint32_t> code{};
  uint32_t variant = 0;
};

struct Element {
  uint8_t location = 0, offset = 0;
  Format format = Format::None;
};
// What a vertex holds. Shader inputs that it lacks read as zeros. Lives as long as the program.
struct Layout {
  uint32_t stride = 0;
  std::span<const Element> elements{};
};

// Memory lent by Device::room. Write it through `data`, once: reading it is slow.
struct Slice {
  std::byte* data = nullptr;
  uint32_t buffer = 0, offset = 0, size = 0;
  bool operator==(const Slice&) const = default;
};
enum class Until : uint8_t { Flush, FrameEnd };

struct Sampler {
  bool magnify = false, minify = false, levels = false;  // mixes the nearest texels, and the nearest levels
  bool wrapU = false, wrapV = false;                     // else the border goes on
  uint8_t anisotropy = 1;                                // up to 16, when all three are mixed
  bool operator==(const Sampler&) const = default;
};
struct Bound {
  const Texture* texture = nullptr;
  Sampler sampler{};
  bool operator==(const Bound&) const = default;
};

enum class Compare : uint8_t { Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };
enum class StencilOp : uint8_t { Keep, Zero, Replace, Increment, Decrement };  // counting wraps
struct Face {
  Compare compare = Compare::Always;
  StencilOp fail = StencilOp::Keep, depthFail = StencilOp::Keep, pass = StencilOp::Keep;
  bool operator==(const Face&) const = default;
};
struct DepthStencil {
  bool test = false, write = false, stencil = false;
  // The raster moves corners a little: steep faces go back by what may bring them before others that they touch.
  bool yields = false;
  Compare compare = Compare::GreaterEqual;
  Face front{}, back{};  // the front is clockwise on the screen
  uint8_t readMask = 0xFF, writeMask = 0xFF, reference = 0;
  bool operator==(const DepthStencil&) const = default;
};

// Of target 0; the others are always replaced. NoColour writes none of them.
enum class Blend : uint8_t { Off, NoColour, Add, Over, Multiply, Largest };

struct Target {
  Texture* texture = nullptr;
  int32_t slice = 0;
  bool operator==(const Target&) const = default;
};
// Of one size. A shader writes output i to colours[i]; outputs without a target are dropped.
struct Targets {
  std::array<Target, 4> colours{};
  Texture* depth = nullptr;
  bool operator==(const Targets&) const = default;
};

class Samples;  // counts the pixels that passed, over all draws that name it

// Triangles. In shaders: constants are bindings 0 to 4, records binding 5, textures 6 to 21; y points up.
struct Draw {
  const Shader *vertex = nullptr, *pixel = nullptr;  // no pixel shader: depth and stencil alone
  const Layout* layout = nullptr;                    // none: the shader reads records by gl_VertexIndex
  Slice vertices{}, indices{};                       // 16-bit indices; without them the vertices in order
  uint32_t count = 0;                                // of indices, or of vertices
  std::array<Slice, 5> constants{};
  Slice records{};
  std::array<Bound, 16> textures{};
  Targets targets{};
  Area viewport{};
  std::array<float, 2> depths{0, 1};  // what depths of 0 and 1 become
  std::optional<Area> scissor{};
  DepthStencil depth{};
  Blend blend = Blend::Off;
  Samples* samples = nullptr;
  uint64_t pixels = 0;  // about how many its triangles cover, all together
};

// What the GPU did while it was counted. Geometry, hull, domain and compute shaders do not occur.
struct Work {
  uint64_t vertices, primitives, vertexRuns, geometryRuns, geometryPrimitives, rasterIn, rasterOut, pixelRuns, hullRuns,
      domainRuns, computeRuns;
};

// What was drawn since the device was made.
struct Drawn {
  uint64_t draws = 0, primitives = 0, vertexBytes = 0, indexBytes = 0;
};
struct Totals {
  Drawn all, sampled;    // the second: with Samples
  uint64_t screens = 0;  // draws of one triangle without a layout, over a whole viewport
  uint64_t flushes = 0;
  uint64_t refusals = 0;  // of draws, and of memory for them: something is missing in the picture
};

enum class Call : uint8_t { Texture, Shader, Memory, Submit, Read };

// A call that fails returns false or nothing, and changes nothing. Once the device is lost, every call fails.
class Device {
 public:
  // Serves what the adapter's level promises and no more. Null when the driver makes none.
  static std::unique_ptr<Device> create(const Adapter& adapter);
  ~Device();
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  TextureRef texture(const TextureInfo& info);  // its pixels are undefined
  bool owns(const Texture& texture) const;      // else it is of another device, which may be gone
  // For constants, records, vertices and indices of draws; without data when there is none.
  Slice room(size_t bytes, Until until = Until::Flush);

  // Rows lie `pitch` bytes apart. Of a depth texture, the depth as floats; it cannot be written.
  bool write(Texture& to, const Area& area, const void* pixels, size_t pitch, Part part = {});
  bool read(Texture& from, const Area& area, void* pixels, size_t pitch, Part part = {});  // waits for the draws
  // Between textures of one format; depth goes with its stencil.
  bool copy(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area, Part toPart = {}, Part fromPart = {});

  // Shows a picture (BGRA8) in a window of the system, without a way through memory. It is that area of the texture,
  // and as large as the window's inside. `waits` for the screen, once for all windows that are shown by turns. False
  // where the window has another size or no such way: then read the pixels and draw them there. That is always allowed,
  // and the way for parts of a picture, beside which a host may have drawn.
  bool present(Texture& texture, const Area& picture, uintptr_t window, bool waits = true);
  void forget(uintptr_t window);  // which shows no more pictures

  // Colours as the target's format has them: the bits of floats, or whole numbers. Further targets stay as they are.
  bool clear(const Targets& targets, const Area& area, std::span<const std::array<uint32_t, 4>> colours,
             std::optional<float> depth = {}, std::optional<uint8_t> stencil = {});
  bool draw(const Draw& draw);
  // Makes a shader, or all that such a draw needs, ahead of its first use. May flush.
  bool prepare(const Shader& shader);
  bool prepare(const Draw& draw);

  void flush();     // hands over what was drawn
  void endFrame();  // and takes back the memory that was lent until then
  bool finish();    // flushes and waits
  // Flushes once so many triangles wait, or as many pixels as take their time: the driver takes a GPU that works at one
  // portion for too long for a hung one.
  void flushPortion();
  void setPortion(uint32_t triangles);
  uint32_t portion() const;
  uint64_t portionPixels() const;

  std::shared_ptr<Samples> samples();
  std::optional<uint64_t> count(const Samples& samples);  // none until the GPU is through
  uint32_t mark();                                        // a point in time, of the last 1,024
  // None until the GPU has told all: both times, and the rate of their clock.
  struct Told {
    bool from = false, to = false, rate = false;
  };
  std::optional<double> milliseconds(uint32_t from, uint32_t to, Told* told = nullptr);
  bool startWork();  // begins to count anew; false when the driver cannot
  void endWork();
  std::optional<Work> work();

  Totals totals() const;

  Loss loss() const;
  int32_t failure() const;  // the system's code for why the last texture or shader was not made; 0 for other reasons

  // For tests.
  void lose(Loss reason);
  void fail(Call call, int32_t after = 0, std::string_view shader = {});  // once, after so many good ones
  void limitMemory(uint64_t bytes);
  void stallQueries(bool on);
  void patternMemory(bool on);  // new memory holds a pattern

  struct Impl;

 private:
  explicit Device(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

// For tests: sees each device before its first use. One that it loses counts as not made.
void onCreate(std::function<void(Device&)> call);

}  // namespace gpu
