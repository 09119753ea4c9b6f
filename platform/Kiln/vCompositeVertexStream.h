#pragma once
#include <Kiln/vVertexStream.h>

#include <cstdint>
#include <vector>

// Several vertex streams drawn as one: the streams of its declaration are those of the parts, in their order.
// The parts hold the data and may belong to many composites.
class vCompositeVertexStream : public vVertexStream {
public:
    // Null without a declaration.
    static vCompositeVertexStream* CreateInstance(uint32_t count, vVertexDeclaration* declaration);

    void AddStream(vVertexStream* stream);

    uint64_t GetObjectSizeInBytes() override;

protected:
    bool _Prepare() override;
    void _Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers, uint32_t& count) override;
    uint64_t _GetSizeInBytes() override;

private:
    vCompositeVertexStream() = default;

    std::vector<ONK::vRefPtr<vVertexStream>> m_Parts;
};
