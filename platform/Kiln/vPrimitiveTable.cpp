/*
 * Lets equal keys share one primitive. A map leads from the assembly key to an assembly, whose own
 * map holds the primitives; the table has only plain pointers to assemblies, and an ending one
 * takes itself out through _Forget. Volatile primitives belong to the table until the pool is
 * emptied. One mutex guards both.
 */
#include <Kiln/vPrimitiveTable.h>

#include <new>

size_t vPrimitiveKeyHash::operator()(const vPrimitiveKey& key) const {
    uint64_t hash = 0;
    for (const uint64_t value : {key.m_Assembly, key.m_Range, key.m_Topology, key.m_Instances}) {
        // The product carries only upwards, so the fold below it brings the upper half down.
        // Otherwise ranges that differ just in their count, which lies in bits 32 and up, would
        // agree in their low bits.
        hash = (hash ^ value) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    }
    return hash;
}

void vPrimitiveAssembly::_Destroy() {
    vPrimitiveTable::GetInstance()->_Forget(this);
}

vPrimitiveTable* vPrimitiveTable::GetInstance() {
    // Never deleted, so assemblies that end while the process exits still find it.
    static vPrimitiveTable* const s_Instance = new vPrimitiveTable;
    return s_Instance;
}

vPrimitiveTable::QueryResult vPrimitiveTable::AddPrimitive(const vPrimitiveKey& key) {
    QueryResult result;
    const std::lock_guard lock(m_Mutex);
    // A new key gives a null pointer here, which goes the same way as an ending assembly: the slot
    // is overwritten.
    vPrimitiveAssembly*& assembly = m_Assemblies[key.m_Assembly];
    // One that is ending on another thread gets a successor.
    if (assembly && assembly->TryAddRef()) {
        result.m_Assembly = assembly;
        // Gives back the reference of TryAddRef; the result holds its own by now.
        assembly->Release();
    } else {
        assembly = new vPrimitiveAssembly(key.m_Assembly);
        result.m_Assembly = assembly;
    }
    std::unique_ptr<vPrimitive>& primitive = assembly->m_Primitives[key];
    if (!primitive) {
        primitive = std::make_unique<vPrimitive>();
        result.m_Created = true;
    }
    result.m_Primitive = primitive.get();
    return result;
}

vPrimitive* vPrimitiveTable::FindPrimitive(uint64_t assembly, uint64_t range, uint64_t topology,
                                           uint64_t instances) {
    const std::lock_guard lock(m_Mutex);
    const auto found = m_Assemblies.find(assembly);
    if (found == m_Assemblies.end()) {
        return nullptr;
    }
    const auto& primitives = found->second->m_Primitives;
    const auto primitive = primitives.find({assembly, range, topology, instances});
    return primitive != primitives.end() ? primitive->second.get() : nullptr;
}

void vPrimitiveTable::_Forget(vPrimitiveAssembly* assembly) {
    const std::lock_guard lock(m_Mutex);
    const auto found = m_Assemblies.find(assembly->m_Key);
    // The slot may already belong to a successor from AddPrimitive, which must stay.
    if (found != m_Assemblies.end() && found->second == assembly) {
        m_Assemblies.erase(found);
    }
}

vPrimitive* vPrimitiveTable::CreateVolatilePrimitive() {
    std::unique_ptr<vPrimitive> primitive(new (std::nothrow) vPrimitive);
    if (!primitive) {
        return nullptr;
    }
    const std::lock_guard lock(m_Mutex);
    m_VolatilePrimitives.push_back(std::move(primitive));
    // The vector moves only the owning pointers when it grows, so this address stays valid.
    return m_VolatilePrimitives.back().get();
}

void vPrimitiveTable::EmptyVolatilePool() {
    // Declared before the lock and therefore destroyed after it: the primitives end while the
    // mutex is free again.
    std::vector<std::unique_ptr<vPrimitive>> ended;
    const std::lock_guard lock(m_Mutex);
    ended.swap(m_VolatilePrimitives);
}
