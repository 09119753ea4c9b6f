#pragma once
#include <Arbor/CustomPassDesc.h>
#include <Arbor/KelRurAnnotation.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <cstdint>
#include <memory>
#include <new>
#include <vector>

class KelRurClipVolOctreeDataComputer;
class vTextureResource;

// What only few nodes have. Each property is a record of its own type and id; nodes own theirs through their
// vDirectPropertyList.

struct vDirectTextureMatrix {
    static constexpr uint32_t kId = 0;

    ONK::vTMatrix44<float> m_Matrix;
};

// Takes a slot of the viewpoint's light-probe records for as long as it lives.
struct vDirectIBL {
    static constexpr uint32_t kId = 1;

    vDirectIBL();
    ~vDirectIBL();
    vDirectIBL(const vDirectIBL&) = delete;
    vDirectIBL& operator=(const vDirectIBL&) = delete;

    ONK::vTMatrix44<double> m_Correction;  // placement of the correction shape
    ONK::vTMatrix44<float> m_LocalTransform;
    ONK::vSmartPtr<vTextureResource> m_FirstTexture;
    ONK::vSmartPtr<vTextureResource> m_SecondTexture;
    ONK::vTVec3<double> m_Origin;
    std::array<float, 3> m_CorrectionSizes = {};
    float m_CorrectionShapeValue = 0;
    std::array<float, 2> m_Factors = {1, 1};
    uint32_t m_CorrectionShapeType = 0;  // 0: none
    const uint32_t m_Slot;
};

struct vDirectLightMap {
    static constexpr uint32_t kId = 2;

    ONK::vSmartPtr<vTextureResource> m_Texture;
    bool m_Flag = false;
};

// Material ids of the geometry.
struct vDirectGeometryIds {
    static constexpr uint32_t kId = 3;

    std::vector<uint32_t> m_Ids;
};

// Address of a decal item of the host, or what else the material's mapping names.
struct vDirectMapping {
    static constexpr uint32_t kId = 4;

    uint64_t m_Value = 0;
};

// Two matrices of the host's pool, one after the other: that of a linked occurrence and the own one.
struct vDirectMatrixIds {
    static constexpr uint32_t kId = 6;

    uint32_t m_First = 0;
    uint32_t m_Second = 0;
};

struct vDirectLayerPriority {
    static constexpr uint32_t kId = 7;

    uint16_t m_Priority = 0;
    bool m_Flag = false;
};

struct vDirectRenderOverrides {
    static constexpr uint32_t kId = 8;
    enum EFlag : uint32_t {
        eCastsShadow = 1,
        eReceivesShadows = 2,
        eCastsReflection = 4,
        eReceivesReflections = 8,
        eFlag4 = 16,
        eFlag5 = 32
    };

    uint32_t m_LightChannels = 0xFFFFFFFF;
    uint32_t m_Flags = 0;
};

// Clipping shapes of one kind. The list ends at the end mark, or when it is full.
template <uint32_t Count, uint32_t EndMark>
struct vDirectClipIds {
    static constexpr uint32_t kCount = Count;
    static constexpr uint32_t kEnd = EndMark;

    vDirectClipIds() {
        m_Ids.fill(EndMark);
        m_Flags.fill(1);
    }
    bool operator==(const vDirectClipIds&) const = default;

    std::array<uint32_t, Count> m_Ids;
    std::array<uint16_t, Count> m_Kinds = {};  // GetKindBit of the draws that it clips
    std::array<uint8_t, Count> m_Flags;        // uncut draws are spared
    uint8_t m_Any = 0;                         // planes: whether their cuts are capped
};
struct vDirectClipPlanes : vDirectClipIds<6, 0xFFFFFFFF> {
    static constexpr uint32_t kId = 9;
};
struct vDirectClipSpheres : vDirectClipIds<6, 0xFFFFFFFF> {
    static constexpr uint32_t kId = 10;
};
struct vDirectClipCurves : vDirectClipIds<8, 0> {
    static constexpr uint32_t kId = 11;
};

struct vDirectClipVolume {
    static constexpr uint32_t kId = 12;

    void* m_VolumeData = nullptr;  // its address names the volume
    KelRurClipVolOctreeDataComputer* m_Computer = nullptr;
    uint32_t m_VolumeId = 0;
    uint32_t m_Value = 0;
    uint16_t m_Kinds = 0;
    uint8_t m_DistanceMode = 0;  // 1 triangles, 2 signed distances
    bool m_Debug = false;
    bool m_Flag = false;
};

struct vDirectCustomPassFilters {
    static constexpr uint32_t kId = 13;

    std::vector<CustomPassFilter> m_Filters;
};

struct vDirectAnnotation {
    static constexpr uint32_t kId = 14;

    KelRurAnnotationValue m_Value;
    uint32_t m_MaterialId = 0;
};

// Of a node with levels of detail: the scale of its world matrix when they were built.
struct vDirectDetailScale {
    static constexpr uint32_t kId = 15;

    double m_Scale = 1;
};

// The properties that a node has: a mask of them and a chain of records. Main thread.
class vDirectPropertyList {
public:
    static constexpr uint32_t kMatrixId = 5;  // held in the list itself

    vDirectPropertyList() = default;
    ~vDirectPropertyList() { Clear(); }
    vDirectPropertyList(const vDirectPropertyList&) = delete;
    vDirectPropertyList& operator=(const vDirectPropertyList&) = delete;

    bool Has(uint32_t id) const { return (m_Mask >> id & 1) != 0; }

    // Null without such a property.
    template <class Property>
    Property* Get() const {
        return static_cast<Property*>(_Get(Property::kId));
    }
    // Only for a property that the node doesn't have yet.
    template <class Property>
    Property& Set(std::unique_ptr<Property> property) {
        if (!_Set(Property::kId, property.get())) {
            throw std::bad_alloc();
        }
        return *property.release();
    }
    // The property, made when the node doesn't have it yet.
    template <class Property>
    Property& GetOrCreate() {
        Property* const property = Get<Property>();
        return property != nullptr ? *property : Set(std::make_unique<Property>());
    }
    // The same; null when there is no memory for it.
    template <class Property>
    Property* TryGetOrCreate() {
        if (Property* const property = Get<Property>()) {
            return property;
        }
        std::unique_ptr<Property> property(new (std::nothrow) Property);
        return property && _Set(Property::kId, property.get()) ? property.release() : nullptr;
    }
    // False when there was none.
    template <class Property>
    bool Remove() {
        return _Remove(Property::kId);
    }

    // A node has one matrix id, or two, or none: either call takes the other form away.
    void SetMatrixId(uint32_t id);
    void SetMatrixIdPair(const vDirectMatrixIds& ids);
    const uint32_t* GetMatrixId() const { return Has(kMatrixId) ? &m_MatrixId : nullptr; }

    void Clear();

private:
    struct Entry {
        Entry* m_Next;
        uint32_t m_Id;
        void* m_Value;
    };

    void* _Get(uint32_t id) const;
    // False, with nothing done, without memory.
    bool _Set(uint32_t id, void* value);
    bool _Remove(uint32_t id);
    static void DestroyValue(const Entry& entry);

    uint32_t m_Mask = 0;
    uint32_t m_MatrixId = 0xFFFFFFFF;
    Entry* m_Head = nullptr;
};
