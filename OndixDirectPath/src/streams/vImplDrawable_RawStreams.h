/*
 * Lets the renderer's raw vertex and index streams serve as drawable streams. Filling comes down
 * to preparing the engine's stream, and the entry points for copying answer with null or false, so
 * no strategy takes part.
 */
#pragma once
#include <OndixBase/vRawIndexStream.h>
#include <OndixBase/vRawVertexStream.h>
#include <OndixKernel/vLog.h>

#include "streams/vDrawableStreams.h"

// The drawable streams over raw buffers of the host, which has their data already: there is nothing to copy
// or to give back.
template <class Drawable>
class vImplDrawable_RawStream : public Drawable {
public:
    bool ReleaseData() override {
        CheckFailure__("Not implemented");
        return false;
    }
    bool FillData() override {
        this->Prepare();
        return true;
    }
    // Names the engine's class explicitly, so whatever the drawable layer does on unloading is
    // passed over.
    void UnloadFromGPU() override { Drawable::EngineStream::UnloadFromGPU(); }
    vIDrawInfoDataStrategy* GetDataStrategy() override { return nullptr; }
    // False tells the caller that its memory was left untouched.
    bool FillBuffer(void*, uint32_t, uint32_t, uint32_t, uint64_t) override { return false; }
};

class vImplDrawable_RawIStream : public vImplDrawable_RawStream<vDrawableIndexStream<vRawIndexStream>> {
public:
    static vImplDrawable_RawIStream* CreateInstance() { return new vImplDrawable_RawIStream; }
    static void ReportMissingData() {
        ONK::LogOnce(4,
                     "An index buffer of raw geometry has no data: CreateIndexBuffer wants the raw buffer "
                     "that holds the indices");
    }
};

class vImplDrawable_RawVStream : public vImplDrawable_RawStream<vDrawableVertexStream<vRawVertexStream>> {
public:
    static vImplDrawable_RawVStream* CreateInstance() { return new vImplDrawable_RawVStream; }
};
