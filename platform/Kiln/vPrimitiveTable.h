#pragma once
#include <Kiln/vPrimitive.h>
#include <OndixKernel/vPointers.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// What a shared primitive draws.
struct vPrimitiveKey {
    uint64_t m_Assembly = 0;
    uint64_t m_Range = 0;     // count << 32 | first
    uint64_t m_Topology = 0;  // hash of the texture-coordinate binding << 32 | topology code
    uint64_t m_Instances = 0;

    bool operator==(const vPrimitiveKey&) const = default;
};

struct vPrimitiveKeyHash {
    size_t operator()(const vPrimitiveKey& key) const;
};

// The shared primitives of one vertex assembly. They live as long as somebody holds it.
class vPrimitiveAssembly : public ONK::vRefPtrObject {
public:
    explicit vPrimitiveAssembly(uint64_t key) : m_Key(key) {}

private:
    friend class vPrimitiveTable;
    void _Destroy() override;

    const uint64_t m_Key;
    std::unordered_map<vPrimitiveKey, std::unique_ptr<vPrimitive>, vPrimitiveKeyHash> m_Primitives;
};

struct vPrimitiveAssemblyHash {
    size_t operator()(const ONK::vRefPtr<vPrimitiveAssembly>& assembly) const {
        return std::hash<const void*>()(assembly.Get());
    }
};
using vPrimitiveAssemblySet = std::unordered_set<ONK::vRefPtr<vPrimitiveAssembly>, vPrimitiveAssemblyHash>;

// Shares primitives in the whole process. From any thread.
class vPrimitiveTable {
public:
    struct QueryResult {
        ONK::vRefPtr<vPrimitiveAssembly> m_Assembly;
        vPrimitive* m_Primitive = nullptr;
        bool m_Created = false;  // the caller has to fill it in
    };

    static vPrimitiveTable* GetInstance();

    // Equal keys give the same primitive as long as its assembly is held.
    QueryResult AddPrimitive(const vPrimitiveKey& key);
    // Null when nobody added it. Valid as long as its assembly is held.
    vPrimitive* FindPrimitive(uint64_t assembly, uint64_t range, uint64_t topology, uint64_t instances);

    // Lives until the pool is emptied. Null when memory runs out.
    vPrimitive* CreateVolatilePrimitive();
    void EmptyVolatilePool();

private:
    friend class vPrimitiveAssembly;
    vPrimitiveTable() = default;
    void _Forget(vPrimitiveAssembly* assembly);

    std::mutex m_Mutex;
    std::unordered_map<uint64_t, vPrimitiveAssembly*> m_Assemblies;  // held by their users alone
    std::vector<std::unique_ptr<vPrimitive>> m_VolatilePrimitives;
};
