#pragma once
#include <Arbor/KelRep.h>

#include <cstdint>
#include <memory>
#include <vector>

class RurRawBuffer;
class vDrawInformation;
class vIDrawInfoStream;
class vIndexStream;
class vVertexStream;

// Copies geometry into the memory of a stream. The host gives streams strategies of its own; the engine has
// some for reps.
class vIDrawInfoDataStrategy {
public:
    virtual ~vIDrawInfoDataStrategy() = default;
    // Writes the bytes from `begin` to `end` behind `base`. `slot` tells which memory of a vertex stream is
    // meant, 0 for indices.
    virtual bool Copy(vIDrawInfoStream& stream, void* base, uint32_t begin, uint32_t end, uint32_t slot,
                      uint64_t extra) = 0;
};

// The host's view of one buffer of a rep's geometry. The engine's drawable streams implement it; they live by
// their references, which start at 0.
class vIDrawInfoStream {
public:
    // What one component of an attribute is.
    enum AttributeType : uint8_t {
        eFloat16 = 0,
        eFloat32 = 1,
        eFloat64 = 2,
        eInt8 = 3,
        eInt16 = 4,
        eInt32 = 5,
        eUInt8 = 6,
        eUInt16 = 7,
        eUInt32 = 8,
    };

    // What an attribute is for.
    enum AttributeRole : uint8_t {
        eNoRole = 0,    // indices
        ePosition = 1,  // three floats or doubles, which are rounded to floats
        eNormal = 2,
        // Seen when the assembly's SetFlags has bit 0, in place of any other colour, also of that for a
        // selection. Three or four floats or doubles from 0 to 1, or, in a primitive group, four bytes: three
        // bytes or words aren't drawn. The fourth one is the alpha, which only counts where the part's own
        // colour has one below 255 (vGfxAttrib::eAlphaCounts).
        eColor = 3,
        eTexCoord0 = 4,
        eTangent = 5,
        eBinormal = 6,
        eFixedSizeOriginAndLengthInMM = 7,
        eArrowXAxisAndXValue = 8,
        eArrowOriginAndYValue = 9,
        eTextScreenAndTextureCoord = 10,
        eTexCoord1 = 11,
    };

    struct Layout {
        uint8_t Role = eNoRole;
        uint8_t DataType = eFloat32;
        uint8_t ComponentCount = 0;
        uint8_t StreamIndex = 0;
        uint32_t Offset = 0;
        uint32_t Stride = 0;
        uint64_t Reserved = 0;
    };

    // Is told each attribute of a vertex stream, or the one layout of an index stream.
    class LayoutVisitor {
    public:
        virtual void Visit(const Layout& layout) = 0;
        virtual ~LayoutVisitor() = default;
    };

    // How the host wants a vertex buffer to be made.
    struct VBDesc {
        struct Attribute {
            uint8_t Role = eNoRole;
            uint8_t DataType = eFloat32;
            uint8_t ComponentCount = 0;
            uint8_t StreamIndex = 0;
            uint32_t Offset = 0;
            uint32_t Stride = 0;
            // Null, a RurRawBuffer for canonical reps, or a RawSource for primitive groups.
            void* ApplicationData = nullptr;
        };
        // Allocated with malloc; the factory that gets the description frees it.
        struct RawSource {
            RurRawBuffer* RawBuffer;
            const char* AttributeName;  // the renderer's
        };
        static constexpr uint32_t kNoBuffer = 0xFFFFFFFF;

        std::vector<Attribute> m_attribs;
        uint32_t vertexCount = 0;
        uint32_t primitiveKind = 0;
        uint8_t flag = 0;
        bool separatedTCBuffer = false;
        uint32_t bufferId = kNoBuffer;
        uint8_t unitVectorSetup = 0;
    };

    enum PrimitiveKind : uint32_t {
        eNoPrimitive = 0,
        eFaces = 1,
        eLines = 2,
        eMarkers = 3,
        eEdges = 5,
    };

    // Where the data of a stream comes from once it is needed.
    struct vLazyLoadingData {
        vLazyLoadingData() = default;
        explicit vLazyLoadingData(const KelRep& rep)
            : m_pRep(KelReference<KelRepWeakRef>::Adopt(rep.GetWeakRef())) {}

        KelReference<KelRepWeakRef> m_pRep;
        uint32_t m_PrimitiveKind = eNoPrimitive;
        bool m_Flag = false;
        bool m_StrategyFlag = false;  // given to vStrategyManager
        uint32_t m_Flags = 0;         // handed on to the strategies
        uint32_t m_TextureSetup = 0;
        uint32_t m_UnitVectorSetup = 0;
    };

    virtual ~vIDrawInfoStream();
    virtual void VisitLayout(LayoutVisitor& visitor) = 0;
    virtual uint32_t GetCount() = 0;
    virtual bool ReleaseData() = 0;
    virtual bool FillData() = 0;
    // Named and declared like those of ONK::vRefPtrObject, so that one override serves both bases.
    virtual void AddRef() const = 0;
    virtual void Release() const = 0;
    virtual void UnloadFromGPU() = 0;
    virtual vVertexStream* GetEngineVertexStream() = 0;
    virtual vIndexStream* GetEngineIndexStream() = 0;
    virtual vIDrawInfoDataStrategy* GetDataStrategy() { return m_Strategy.get(); }
    // Takes ownership. Not while a thread prepares the stream.
    virtual void SetDataStrategy(vIDrawInfoDataStrategy* strategy);
    // Fills a range of the caller's memory as the stream itself would be filled.
    virtual bool FillBuffer(void* memory, uint32_t begin, uint32_t end, uint32_t slot, uint64_t extra) = 0;
    virtual vDrawInformation* GetDrawInfo() { return m_DrawInfo; }
    virtual void SetDrawInfo(vDrawInformation* drawInfo) { m_DrawInfo = drawInfo; }

    void SetLazyLoadingData(const KelRep& rep, uint32_t primitiveKind, bool flag, bool strategyFlag,
                            uint32_t flags, uint32_t textureSetup, uint32_t unitVectorSetup);
    const vLazyLoadingData& GetLazyLoadingData() const { return m_LazyLoadingData; }

    // Bytes of one component; 0 for an unknown type.
    static uint32_t GetAttributeSize(uint8_t dataType);

protected:
    vIDrawInfoStream() = default;
    vIDrawInfoStream(const vIDrawInfoStream&) = delete;
    vIDrawInfoStream& operator=(const vIDrawInfoStream&) = delete;

    // Lets the strategy write the whole memory of one slot; false when it fails.
    bool FillVertexStream(void* memory, uint32_t slot, uint64_t byteSize, vIDrawInfoDataStrategy& strategy);

    vLazyLoadingData m_LazyLoadingData;
    std::unique_ptr<vIDrawInfoDataStrategy> m_Strategy;

private:
    vDrawInformation* m_DrawInfo = nullptr;
};
