#include "materials/vNEMaterialPool.h"

#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>

#include <deque>
#include <map>
#include <new>
#include <span>
#include <unordered_map>

#include "vNEKeyOrder.h"

namespace {

using Matrix = vNEMaterialPool::Matrix;

// Free materials of an effect that are kept. A document with a colour for each part leaves many more than
// the next one needs.
constexpr size_t kMostFree = 1024;

struct MatrixOrder {
    bool operator()(const Matrix& a, const Matrix& b) const {
        return vNECompareKeyValues(std::span(a.Data(), 16), std::span(b.Data(), 16)) < 0;
    }
};

struct Pool {
    // All that are in use or free. Each keeps its effect alive, so that no address in m_Free can get another
    // meaning.
    std::unordered_map<const vMaterial*, ONK::vSmartPtr<vMaterial>> m_Materials;
    std::map<const vEffect*, std::deque<ONK::vSmartPtr<vMaterial>>> m_Free;
    std::map<Matrix, uint32_t, MatrixOrder> m_Matrices;  // with their reference counts
};

constinit Pool* s_Pool = nullptr;
// Load-time objects of the host may draw before the engine is started.
[[maybe_unused]] const int32_t s_CreatedAtLoad = vNEMaterialPool::Create();

}  // namespace

int32_t vNEMaterialPool::Create() {
    if (s_Pool == nullptr) {
        s_Pool = new (std::nothrow) Pool;
    }
    return s_Pool != nullptr ? 0 : 1;
}

void vNEMaterialPool::Destroy() {
    Purge();
    delete s_Pool;
    s_Pool = nullptr;
}

int32_t vNEMaterialPool::Purge() {
    if (s_Pool == nullptr) {
        return 1;
    }
    *s_Pool = {};
    return 0;
}

vMaterial* vNEMaterialPool::AcquireMaterial(vEffect* effect) {
    if (s_Pool == nullptr) {
        return nullptr;
    }
    if (const auto found = s_Pool->m_Free.find(effect);
        found != s_Pool->m_Free.end() && !found->second.empty()) {
        vMaterial* material = found->second.front().Get();
        found->second.pop_front();
        return material;
    }
    vMaterial* material = vMaterial::CreateInstance(effect);
    if (material != nullptr) {
        s_Pool->m_Materials.emplace(material, material);
    }
    return material;
}

void vNEMaterialPool::ReleaseMaterial(vMaterial* material) {
    // Looked up before it is touched: a material from before a purge may be gone.
    if (s_Pool == nullptr || !s_Pool->m_Materials.contains(material)) {
        return;
    }
    material->Reset();
    auto& free = s_Pool->m_Free[material->GetEffect()];
    if (free.size() < kMostFree) {
        free.emplace_back(material);
    } else {
        s_Pool->m_Materials.erase(material);
    }
}

const Matrix* vNEMaterialPool::AcquireMatrix(const Matrix& matrix) {
    return s_Pool != nullptr ? &s_Pool->m_Matrices.try_emplace(matrix, 0).first->first : nullptr;
}

void vNEMaterialPool::AddRefMatrix(const Matrix* matrix) {
    if (s_Pool == nullptr || matrix == nullptr) {
        return;
    }
    if (const auto found = s_Pool->m_Matrices.find(*matrix); found != s_Pool->m_Matrices.end()) {
        ++found->second;
    }
}

void vNEMaterialPool::ReleaseMatrix(const Matrix* matrix) {
    if (s_Pool == nullptr || matrix == nullptr) {
        return;
    }
    const auto found = s_Pool->m_Matrices.find(*matrix);
    // A copy that nobody has referenced yet stays for the one who acquired it.
    if (found != s_Pool->m_Matrices.end() && found->second > 0 && --found->second == 0) {
        s_Pool->m_Matrices.erase(found);
    }
}
