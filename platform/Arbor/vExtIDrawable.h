#pragma once
#include <Arbor/vIDrawInfoStream.h>
#include <Arbor/vIDrawable.h>

#include <atomic>
#include <cstdint>

class KelRep;
class KelUnicodeString;
class vIVertexAssembly;

// What every maker of GPU-ready geometry has in common.
class vIDrawable::BufferFactory {
public:
    // What a factory supports. Only the factory itself switches them on; the host reads them.
    enum FactoryPropertyOption : uint32_t {
        eOption0 = 0,
        eOption1 = 1,  // normals may come compressed
        eOption2 = 2,
        eOption3 = 3,
    };

    // What a factory remembers of a rep, for the next factory of the same rep. Lives by its references, which
    // start at 0.
    class Memento {
    public:
        Memento() = default;
        Memento(const Memento&) = delete;
        Memento& operator=(const Memento&) = delete;
        virtual ~Memento() = default;

        void AddRef() { m_References.fetch_add(1, std::memory_order_relaxed); }
        void Release() {
            if (m_References.fetch_sub(1, std::memory_order_acq_rel) == 1) {
                delete this;
            }
        }

    private:
        std::atomic<int> m_References{0};
    };
};

// The drawable side that the engine extends.
class vExtIDrawable {
public:
    // Makes the buffers of one rep and puts them together. The host gets it from KelIBufferFactory, drives it
    // from one thread and deletes it; what it made lives by its references.
    class VisuBufferFactory : public vIDrawable::BufferFactory {
    public:
        VisuBufferFactory() = default;
        VisuBufferFactory(const VisuBufferFactory&) = delete;
        VisuBufferFactory& operator=(const VisuBufferFactory&) = delete;

        virtual ~VisuBufferFactory() = default;
        virtual bool GetFactoryOption(FactoryPropertyOption option) const {
            return ((m_Options >> option) & 1) != 0;
        }
        virtual void Initialize(KelRep* rep, Memento* memento) = 0;
        virtual Memento* GetMemento() = 0;
        virtual vIVertexAssembly* CreateVertexAssembly() = 0;
        virtual vIDrawInfoStream* CreateVertexBuffer(const vIDrawInfoStream::VBDesc& desc) = 0;
        virtual vIDrawInfoStream* CreateTextureBuffer(const vIDrawInfoStream::VBDesc& desc,
                                                      const KelUnicodeString& setName) = 0;
        virtual vIDrawInfoStream* CreateIndexBuffer(uint32_t size, uint32_t indexType,
                                                    void* applicationData) = 0;
        virtual void SetVertexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) = 0;
        virtual void SetIndexBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) = 0;
        virtual void AddTextureBuffer(vIVertexAssembly* assembly, vIDrawInfoStream* stream) = 0;
        // To be called for meshes and primitive groups once the assembly has all its buffers: only now is it
        // known how the vertices lie, and without it nothing is drawn. Canonical reps have no need of it.
        virtual vIVertexAssembly* GetVertexAssembly(uint32_t index) = 0;

    protected:
        void SetFactoryOption(FactoryPropertyOption option) { m_Options |= 1u << option; }

    private:
        uint32_t m_Options = 0;
    };
};
