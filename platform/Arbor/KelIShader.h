/*
 * Declares the interface through which a material's effect is asked about its look and its
 * parameters are read and set. It holds no data, and each method has a default body, so an
 * implementation overrides just what it supports. The price is that an override whose signature no
 * longer matches goes unnoticed unless it is marked as one: calls then reach the default here.
 */
#pragma once
#include <Arbor/IRurTexture.h>

#include <cstdint>

class KelShaderAbstraction;
class KelString;
class KelUnicodeString;

// Float3 is what effects of kind 6 declare; String names a texture.
enum class KelShaderParameterType : uint32_t { None, Float, Color, EffectKind6, String, Float2, Float3 };

// An effect with parameters that the host can set. Codes: 1 success, 0 failure. What an implementation
// doesn't override is refused.
class KelIShader {
public:
    // KelGraphicMaterial combines this with its own flag and its physical material, so false
    // doesn't yet mean opaque.
    virtual bool IsTransparent() { return false; }
    virtual KelIShader* Copy() { return nullptr; }
    virtual int Init() { return 0; }
    virtual int ReleaseShader() { return 0; }
    virtual const char* GetPathName() { return nullptr; }
    virtual const char* GetFileName() { return nullptr; }
    // Unlike the codes, a refusal is -1 here, as 0 could pass for an index.
    virtual int getParameter(const char*) { return -1; }
    virtual int getNumParameters() { return 0; }
    virtual KelShaderParameterType getParameterType(int) { return KelShaderParameterType::None; }
    virtual const char* getParameterName(int) { return nullptr; }
    // The default leaves the reference untouched, as do the other getters, so check the code
    // before using the value.
    virtual int getParameterFloat(int, float&) { return 0; }
    virtual int getParameterFloatMinMaxStep(int, int) { return 0; }
    // A class that overrides one of these two overloads hides the other from calls through its own
    // type; the same goes for setBuffer.
    virtual int getParameterFloatMinMaxStep(int, float&, float&, float&, const char*, const char*) {
        return 0;
    }
    virtual int setParameterFloat(int, float) { return 0; }
    virtual int getParameterFloat2(int, float&, float&) { return 0; }
    virtual int setParameterFloat2(int, float, float) { return 0; }
    virtual int getParameterFloat3(int, float&, float&, float&) { return 0; }
    virtual int setParameterFloat3(int, float, float, float) { return 0; }
    virtual int getParameterColor(int, float&, float&, float&, float&) { return 0; }
    virtual int setParameterColor(int, float, float, float, float) { return 0; }
    virtual int getParameterMatrix(int, float[16]) { return 0; }
    virtual int setParameterMatrix(int, const float[16]) { return 0; }
    virtual int getParameterString(int, KelString&) { return 0; }
    virtual int setParameterString(int, const char*, int) { return 0; }
    virtual int setFileName(const char*) { return 0; }
    virtual bool Generate() { return false; }
    virtual bool Generated() { return false; }
    virtual bool updateLightModel() { return true; }
    virtual int setBuffer(const char*) { return 0; }
    virtual int setBuffer(const char*, int) { return 0; }
    virtual const char* getBuffer() { return nullptr; }
    virtual int Stream() { return 0; }
    virtual int UnStream() { return 0; }
    virtual int HasAutomaticEnvironmentMap() { return 0; }
    virtual int setShaderManualEnvironmentMap() { return 0; }
    // 3: the engine's own class
    virtual int GetImplementation() { return 0; }
    virtual bool ContainsSparseTexture() { return false; }
    virtual int SetParameterTexture(int, IRurTexturePtr) { return 0; }
    virtual bool IsAlphaTestEnabled() { return false; }
    virtual int BuildFromShaderAbstraction(KelShaderAbstraction&) { return 0; }
    virtual int BuildShaderAbstraction(KelShaderAbstraction&) { return 0; }
    // Fits only objects made with new; an implementation that is allocated otherwise has to
    // override it. The object is gone afterwards.
    virtual void Destroy() { delete this; }
    virtual ~KelIShader() = default;
    // The code is reversed here: the default 1 is the refusal, so a test for nonzero would take a
    // missing name for a found one.
    virtual int GetInheritedEffectName(KelString&) { return 1; }  // 0: the name is there
    virtual int GetNumberOfTechniques() { return 0; }
    virtual int GetTechniqueName(int, KelUnicodeString&) { return 0; }
    virtual int GetTechniqueIndex(const KelUnicodeString&) { return -1; }
};
