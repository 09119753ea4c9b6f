#pragma once
#include <Arbor/KelIShader.h>
#include <Kiln/vEffect.h>
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>
#include <Spindle/KelString.h>

#include <array>
#include <string>
#include <vector>

class KelPixelImage;
class vMaterial;

// An effect of the engine's own format as the host sees it: a file name that becomes a renderer material, and
// the material's values as a numbered list. Parameter 0 is the technique. The host or the compute manager
// owns it.
class ONDIXBASE_API vZEFXEffect : public KelIShader {
public:
    vZEFXEffect();
    ~vZEFXEffect() override;
    vZEFXEffect& operator=(const vZEFXEffect&) = delete;

    // Empty until the effect is generated.
    ONK::vSmartPtr<vMaterial> GetvMaterial() const { return m_Material; }
    // That of any shader of the host, maybe null. Empty for shaders that aren't the engine's.
    static ONK::vSmartPtr<vMaterial> GetvMaterial(KelIShader* shader);

    bool IsTransparent() override { return m_Transparent; }
    bool IsAlphaTestEnabled() override;
    bool ContainsSparseTexture() override { return m_ContainsSparseTexture; }
    KelIShader* Copy() override;
    const char* GetPathName() override { return m_PathName.c_str(); }
    const char* GetFileName() override { return m_FileName.c_str(); }
    int GetImplementation() override { return 3; }

    // Makes the folder of the name known to the resource manager and generates the effect.
    int setFileName(const char* name) override;
    // Loads the effect and makes its material, once. May be tried again when it fails.
    bool Generate() override;
    bool Generated() override { return m_Generated; }

    int getParameter(const char* name) override;
    int getNumParameters() override { return static_cast<int>(m_Parameters.size()); }
    KelShaderParameterType getParameterType(int index) override;
    const char* getParameterName(int index) override;
    int getParameterFloatMinMaxStep(int index, float& minimum, float& maximum, float& step, const char*,
                                    const char*) override;

    int getParameterFloat(int index, float& value) override;
    int setParameterFloat(int index, float value) override;
    int getParameterFloat2(int index, float& x, float& y) override;
    int setParameterFloat2(int index, float x, float y) override;
    int getParameterFloat3(int index, float& x, float& y, float& z) override;
    int setParameterFloat3(int index, float x, float y, float z) override;
    int getParameterColor(int index, float& red, float& green, float& blue, float& alpha) override;
    int setParameterColor(int index, float red, float green, float blue, float alpha) override;
    int getParameterMatrix(int index, float matrix[16]) override;
    int setParameterMatrix(int index, const float matrix[16]) override;
    // Names of textures.
    int getParameterString(int index, KelString& text) override;
    int setParameterString(int index, const char* text, int option) override;
    int SetParameterTexture(int index, IRurTexturePtr texture) override;

    int BuildFromShaderAbstraction(KelShaderAbstraction& abstraction) override;
    int BuildShaderAbstraction(KelShaderAbstraction& abstraction) override;
    // 0 when the effect inherits one of the engine's, else 1.
    int GetInheritedEffectName(KelString& name) override;

    // -1 for what doesn't exist.
    int GetNumberOfTechniques() override;
    int GetTechniqueName(int index, KelUnicodeString& name) override;
    int GetTechniqueIndex(const KelUnicodeString& name) override;

private:
    struct Parameter {
        std::string m_Name;
        KelShaderParameterType m_Type = KelShaderParameterType::Float;
        std::array<float, 3> m_Range = {};  // minimum, maximum, step
    };

    vZEFXEffect(const vZEFXEffect& other);

    void AddParameter(const std::string& name, KelShaderParameterType type,
                      const std::array<float, 3>& range = {});
    void _AddDeclaredParameters(const vEffect& effect);
    // Makes a texture of that name from the image.
    void _SetTexture(int index, const KelPixelImage* image, const char* name);
    // The name under which the material knows the parameter; null when there is nothing to set or to read.
    const char* _GetValueName(int index);

    ONK::vSmartPtr<vMaterial> m_Material;
    std::vector<Parameter> m_Parameters;
    KelString m_FileName;
    KelString m_PathName;
    bool m_Generated = false;
    bool m_Transparent = false;
    bool m_NotFoundReported = false;
    bool m_ContainsSparseTexture = false;
};
