#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/RurGPGPUScheduler.h>
#include <Windows/HResult.h>

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <variant>

struct vPrepareContext;

// A compute program from a resource file, with its inputs by name. Jobs run it through the compute manager.
class RurComputeBaseProgram : public RurComputeProgram {
public:
    RurComputeBaseProgram() = default;
    ~RurComputeBaseProgram() override;
    RurComputeBaseProgram(const RurComputeBaseProgram&) = delete;
    RurComputeBaseProgram& operator=(const RurComputeBaseProgram&) = delete;

    HRESULT Create(const char* resourceName);

    void SetTexture(const char* name, IRurTexturePtr texture) { m_Inputs[name] = std::move(texture); }
    // An image view of the compute manager.
    void SetImage(const char* name, int32_t image) { m_Inputs[name] = image; }
    void SetFloat(const char* name, float value) { m_Inputs[name] = value; }
    void SetWorkGroups(uint32_t x, uint32_t y, uint32_t z) { m_WorkGroups = {x, y, z}; }

    void Prepare(void* prepareContext, void* data) override;
    void BeginCompute(void* prepareContext) override;
    void Compute(void* data) override;

private:
    void _PrepareProgram(vPrepareContext* context);

    int32_t m_Program = -1;
    std::map<std::string, std::variant<IRurTexturePtr, int32_t, float>> m_Inputs;
    std::array<uint32_t, 3> m_WorkGroups = {1, 1, 1};
};
