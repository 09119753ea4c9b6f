#include "materials/vNEMaterialPool.h"

#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>

#include <algorithm>
#include <deque>
#include <map>
#include <new>
#include <span>
#include <unordered_map>

#include "vNEKeyOrder.h"

namespace {

using Matrix = vNEMaterialPool::Matrix;

// Free materials of an effect that are kept beyond as many as are in use, which all change at once when a
// model gets other colours. A closed document leaves many more than the next one needs.
constexpr size_t kMostFree = 1024;

struct MatrixOrder {
    bool operator()(const Matrix& a, const Matrix& b) const {
        return vNECompareKeyValues(std::span(a.Data(), 16), std::span(b.Data(), 16)) < 0;
    }
};

struct EffectMaterials {
    std::deque<ONK::vSmartPtr<vMaterial>> m_Free;
    size_t m_UsedCount = 0;
};

struct Pool {
    // All that are in use or free. Each keeps its effect alive, so that no address in m_OfEffects can get
    // another meaning.
    std::unordered_map<const vMaterial*, ONK::vSmartPtr<vMaterial>> m_Materials;
    std::map<const vEffect*, EffectMaterials> m_OfEffects;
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
    auto& [free, usedCount] = s_Pool->m_OfEffects[effect];
    if (free.empty()) {
        vMaterial* const created = vMaterial::CreateInstance(effect);
        if (created == nullptr) {
            return nullptr;
        }
        s_Pool->m_Materials.emplace(created, created);
        free.emplace_back(created);
    }
    vMaterial* const material = free.front().Get();
    free.pop_front();
    ++usedCount;
    return material;
}

void vNEMaterialPool::ReleaseMaterial(vMaterial* material) {
    // Looked up before it is touched: a material from before a purge may be gone.
    if (s_Pool == nullptr || !s_Pool->m_Materials.contains(material)) {
        return;
    }
    material->Reset();
    auto& [free, usedCount] = s_Pool->m_OfEffects[material->GetEffect()];
    free.emplace_back(material);
    --usedCount;
    while (free.size() > std::max(kMostFree, usedCount)) {
        s_Pool->m_Materials.erase(free.back().Get());
        free.pop_back();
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
