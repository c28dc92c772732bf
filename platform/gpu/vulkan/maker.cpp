#include "platform/gpu/vulkan/maker.h"

#include <algorithm>

#include "platform/gpu/vulkan/textures.h"

namespace gpu {
namespace {

struct Factors {
  VkBlendFactor from, to, fromAlpha, toAlpha;
};
constexpr VkBlendFactor one = VK_BLEND_FACTOR_ONE, zero = VK_BLEND_FACTOR_ZERO, alpha = VK_BLEND_FACTOR_SRC_ALPHA,
                        rest = VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA;
// By Blend. An opaque picture stays opaque.
constexpr Factors factors[] = {{one, zero, one, zero},
                               {one, zero, one, zero},
                               {one, one, one, one},
                               {alpha, rest, one, rest},
                               {zero, VK_BLEND_FACTOR_SRC_COLOR, zero, one},
                               {one, one, one, one}};

constexpr VkDynamicState dynamicStates[] = {VK_DYNAMIC_STATE_VIEWPORT,           VK_DYNAMIC_STATE_SCISSOR,
                                            VK_DYNAMIC_STATE_DEPTH_TEST_ENABLE,  VK_DYNAMIC_STATE_DEPTH_WRITE_ENABLE,
                                            VK_DYNAMIC_STATE_DEPTH_COMPARE_OP,   VK_DYNAMIC_STATE_STENCIL_TEST_ENABLE,
                                            VK_DYNAMIC_STATE_STENCIL_OP,         VK_DYNAMIC_STATE_STENCIL_COMPARE_MASK,
                                            VK_DYNAMIC_STATE_STENCIL_WRITE_MASK, VK_DYNAMIC_STATE_STENCIL_REFERENCE,
                                            VK_DYNAMIC_STATE_DEPTH_BIAS_ENABLE,  VK_DYNAMIC_STATE_DEPTH_BIAS};

constexpr VkSpecializationMapEntry variantEntry{0, 0, sizeof(uint32_t)};

}  // namespace

bool Maker::start() {
  std::array<VkDescriptorSetLayoutBinding, bindingCount> all{};
  for (uint32_t i = 0; i < bindingCount; ++i)
    all[i] = {i,
              i < constantCount    ? VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER
              : i == recordBinding ? VK_DESCRIPTOR_TYPE_STORAGE_BUFFER
                                   : VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER,
              1, VK_SHADER_STAGE_VERTEX_BIT | VK_SHADER_STAGE_FRAGMENT_BIT, nullptr};
  const VkDescriptorSetLayoutCreateInfo set{.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
                                            .flags = VK_DESCRIPTOR_SET_LAYOUT_CREATE_PUSH_DESCRIPTOR_BIT_KHR,
                                            .bindingCount = bindingCount,
                                            .pBindings = all.data()};
  if (!core_.good(core_.vk.CreateDescriptorSetLayout(core_.device, &set, nullptr, &bindings_))) return false;
  const VkPipelineLayoutCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO, .setLayoutCount = 1, .pSetLayouts = &bindings_};
  return core_.good(core_.vk.CreatePipelineLayout(core_.device, &info, nullptr, &layout_));
}

void Maker::end() {
  for (auto& [code, module] : modules_) core_.vk.DestroyShaderModule(core_.device, module.handle, nullptr);
  core_.vk.DestroyPipelineLayout(core_.device, layout_, nullptr);
  core_.vk.DestroyDescriptorSetLayout(core_.device, bindings_, nullptr);
}

const Maker::Module* Maker::module(const Shader& shader) {
  if (shader.code.empty()) return nullptr;
  const std::lock_guard hold(lock_);
  Module& made = modules_[shader.code.data()];
  if (made.handle) return &made;
  made.interface = readInterface(shader.code);
  const VkShaderModuleCreateInfo info{.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
                                      .codeSize = shader.code.size_bytes(),
                                      .pCode = shader.code.data()};
  const VkResult result = core_.vk.CreateShaderModule(core_.device, &info, nullptr, &made.handle);
  if (result) core_.failure = result;
  return result ? nullptr : &made;
}

Pipeline Maker::make(const DrawFamily& draw) {
  const Module* const vertex = module(draw.vertex);
  const Module* const pixel = module(draw.pixel);
  if (!vertex || (!draw.pixel.code.empty() && !pixel)) return {};
  const Interface reads = vertex->interface, writes = pixel ? pixel->interface : Interface();
  Pipeline made{.bindings = reads.bindings | writes.bindings,
                .wholeTextures = reads.wholeTextures | writes.wholeTextures,
                .arrayTextures = reads.arrayTextures | writes.arrayTextures};

  std::array<VkSpecializationInfo, 2> variants;
  std::array<VkPipelineShaderStageCreateInfo, 2> stages;
  uint32_t stageCount = 0;
  const auto addStage = [&](VkShaderStageFlagBits stage, const Module& module, const uint32_t& variant) {
    variants[stageCount] = {1, &variantEntry, sizeof variant, &variant};
    stages[stageCount] = {.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
                          .stage = stage,
                          .module = module.handle,
                          .pName = "main",
                          .pSpecializationInfo = &variants[stageCount]};
    ++stageCount;
  };
  addStage(VK_SHADER_STAGE_VERTEX_BIT, *vertex, draw.vertex.variant);
  if (pixel) addStage(VK_SHADER_STAGE_FRAGMENT_BIT, *pixel, draw.pixel.variant);

  // Inputs that the layout lacks come from a second buffer, of zeros.
  const std::span<const Element> elements = draw.layout ? draw.layout->elements : std::span<const Element>();
  std::array<VkVertexInputAttributeDescription, 32> inputs;
  uint32_t inputCount = 0;
  bool readsZeros = false;
  for (uint32_t i = 0; i < 32; ++i) {
    if (!(reads.inputs >> i & 1)) continue;
    const bool whole = reads.wholeInputs >> i & 1;
    const auto given = std::ranges::find(elements, i, &Element::location);
    if (given != elements.end()) {
      if (row(given->format).whole != whole || !row(given->format).vulkan) return {};
      inputs[inputCount++] = {i, 0, row(given->format).vulkan, given->offset};
      made.readsVertices = true;
    } else {
      inputs[inputCount++] = {i, 1, whole ? VK_FORMAT_R32G32B32A32_UINT : VK_FORMAT_R32G32B32A32_SFLOAT, 0};
      readsZeros = true;
    }
  }
  std::array<VkVertexInputBindingDescription, 2> buffers;
  uint32_t bufferCount = 0;
  if (made.readsVertices) buffers[bufferCount++] = {0, draw.layout->stride, VK_VERTEX_INPUT_RATE_VERTEX};
  if (readsZeros) buffers[bufferCount++] = {1, 0, VK_VERTEX_INPUT_RATE_VERTEX};
  const VkPipelineVertexInputStateCreateInfo input{.sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
                                                   .vertexBindingDescriptionCount = bufferCount,
                                                   .pVertexBindingDescriptions = buffers.data(),
                                                   .vertexAttributeDescriptionCount = inputCount,
                                                   .pVertexAttributeDescriptions = inputs.data()};

  const VkPipelineInputAssemblyStateCreateInfo assembly{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
      .topology = VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST};
  const VkPipelineViewportStateCreateInfo viewport{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO, .viewportCount = 1, .scissorCount = 1};
  const VkPipelineRasterizationStateCreateInfo raster{
      .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
      .frontFace = VK_FRONT_FACE_CLOCKWISE,
      .lineWidth = 1};
  const VkPipelineMultisampleStateCreateInfo samples{.sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
                                                     .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT};
  const VkPipelineDepthStencilStateCreateInfo depth{.sType =
                                                        VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO};

  std::array<VkFormat, 4> formats;
  std::array<VkPipelineColorBlendAttachmentState, 4> blends;
  const Factors& f = factors[size_t(draw.blend)];
  const VkBlendOp operation = draw.blend == Blend::Largest ? VK_BLEND_OP_MAX : VK_BLEND_OP_ADD;
  for (uint32_t i = 0; i < formats.size(); ++i) {
    formats[i] = row(draw.colours[i]).vulkan;
    const bool written = formats[i] && writes.outputs >> i & 1 && draw.blend != Blend::NoColour;
    blends[i] = {!i && draw.blend > Blend::NoColour,
                 f.from,
                 f.to,
                 operation,
                 f.fromAlpha,
                 f.toAlpha,
                 operation,
                 written ? 15u : 0u};
  }
  const VkPipelineColorBlendStateCreateInfo blend{.sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
                                                  .attachmentCount = core_.targetCount,
                                                  .pAttachments = blends.data()};
  const VkFormat depthFormat = draw.depth ? core_.depthFormat : VK_FORMAT_UNDEFINED;
  const VkPipelineRenderingCreateInfo rendering{.sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
                                                .colorAttachmentCount = core_.targetCount,
                                                .pColorAttachmentFormats = formats.data(),
                                                .depthAttachmentFormat = depthFormat,
                                                .stencilAttachmentFormat = depthFormat};
  const VkPipelineDynamicStateCreateInfo dynamic{.sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
                                                 .dynamicStateCount = std::size(dynamicStates),
                                                 .pDynamicStates = dynamicStates};
  const VkGraphicsPipelineCreateInfo info{.sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
                                          .pNext = &rendering,
                                          .stageCount = stageCount,
                                          .pStages = stages.data(),
                                          .pVertexInputState = &input,
                                          .pInputAssemblyState = &assembly,
                                          .pViewportState = &viewport,
                                          .pRasterizationState = &raster,
                                          .pMultisampleState = &samples,
                                          .pDepthStencilState = &depth,
                                          .pColorBlendState = &blend,
                                          .pDynamicState = &dynamic,
                                          .layout = layout_};
  if (core_.vk.CreateGraphicsPipelines(core_.device, nullptr, 1, &info, nullptr, &made.handle)) made.handle = nullptr;
  return made;
}

}  // namespace gpu
