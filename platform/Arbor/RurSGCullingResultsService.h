#pragma once
#include <Arbor/KelRep.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <memory>

// Which reps of a scene are seen, and how large. Filled by whoever draws the scene, read by the host between
// frames.
class RurSGCullingResultsService {
public:
    // Zero bytes are an empty one.
    class CullingResult {
    public:
        CullingResult() = default;
        CullingResult(const CullingResult& other) : m_Size(other.m_Size) { SetRepWeakRef(other.m_Rep); }
        CullingResult& operator=(const CullingResult& other) {
            SetRepWeakRef(other.m_Rep);
            m_Size = other.m_Size;
            return *this;
        }
        ~CullingResult() { SetRepWeakRef(nullptr); }

        // Counts the reference.
        void SetRepWeakRef(KelRepWeakRef* rep) {
            if (rep != nullptr) {
                rep->AddRef();
            }
            if (m_Rep != nullptr) {
                m_Rep->Release();
            }
            m_Rep = rep;
        }
        KelRepWeakRef* GetRepWeakRef() const { return m_Rep; }

    private:
        KelRepWeakRef* m_Rep = nullptr;

    public:
        float m_Size = 0.0f;  // 0: not seen

    private:
        uint32_t m_Reserved = 0;
    };
    static_assert(sizeof(CullingResult) == 16);

    virtual ~RurSGCullingResultsService() = default;
    virtual HRESULT GetResults(CullingResult*& results) = 0;
    // 1: the results have changed.
    virtual uint8_t GetState() = 0;
    virtual HRESULT SetState(uint8_t state) = 0;
};

// Where a support keeps the service of its scene, which may end earlier.
class RurSGCullingServicesHandler {
public:
    RurSGCullingResultsService* GetCullingResultsService() const { return m_Service.get(); }
    // Owns it from then on.
    void SetCullingResultsService(RurSGCullingResultsService* service) { m_Service.reset(service); }

private:
    std::unique_ptr<RurSGCullingResultsService> m_Service;
};
