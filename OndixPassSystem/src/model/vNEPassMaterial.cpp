/*
 * Writes the passes that run a material's shaders: fullscreen draws, compute shaders and ray
 * tracing. A concrete Serialize writes its action and own members, then hands over to
 * vNEMaterialPass, which adds material, parameters and inputs and passes on to vNEFilteredPass.
 * The parameters are walked with Visit, which calls a function with the key and the typed value,
 * so the type decides what happens to each. ResolveEyeNames must come before Serialize, because it
 * also moves shader options out of the parameters to where they are printed.
 */
#include "model/vNEPassMaterial.h"

#include <functional>
#include <type_traits>

#include "model/vNEPassSystemJSONWriter.h"

namespace {

// Prints those parameters that shaders take, each as an object of the array that is open.
class vParameterPrinter {
public:
    using vKey = KelRurParameters::Key;
    using vWriter = vNEPassSystemJSONWriter;

    // Keeps a reference to the writer, which must outlive the printer, but its own copy of the
    // data source's name, whose characters are handed out with each parameter that is not
    // constant.
    vParameterPrinter(vWriter& writer, const std::string& dataSourceName)
        : m_Writer(writer), m_DataSourceName(dataSourceName) {}

    void operator()(const vKey& key, float value) { _Print(key, "Float", &vWriter::AddFloatValue, value); }
    void operator()(const vKey& key, const std::array<float, 2>& value) {
        _Print(key, "Float2", &vWriter::AddFloat2Value, value);
    }
    // Three floats that are keyed as a position are skipped and leave no object in the array.
    void operator()(const vKey& key, const std::array<float, 3>& value) {
        if (key.m_Type != KelRurParameters::ePosition) {
            _Print(key, "Float3", &vWriter::AddFloat3Value, value);
        }
    }
    void operator()(const vKey& key, const std::array<float, 4>& value) {
        _Print(key, "Float4", &vWriter::AddFloat4Value, value);
    }
    void operator()(const vKey& key, int32_t value) { _Print(key, "Int", &vWriter::AddIntValue, value); }
    void operator()(const vKey& key, bool value) { _Print(key, "Bool", &vWriter::AddBoolValue, value); }
    void operator()(const vKey& key, const KelString& name) {
        _Print(key, "Texture", &vWriter::AddNamedTextureValue, name.c_str());
    }
    void operator()(const vKey& key, const IRurTexturePtr& texture) {
        _Print(key, "Texture", &vWriter::AddTextureValue, texture);
    }
    // Nothing to print: enabled options have become shader options of the pass in ResolveEyeNames,
    // and matrices are left out of the text. The empty overloads are still needed, since the
    // visitor must accept each type it is called with.
    void operator()(const vKey&, const KelRurParameters::ShaderOption&) {}
    void operator()(const vKey&, const Kel4x4Matrix&) {}

private:
    // The writer's functions for values take the same arguments, so one body serves them all
    // through a member pointer. The source decides how a value is treated: a parameter set with
    // s_Constant passes a null source, one set through SetLiveValue passes m_DataSourceName
    // together with its own name, under which it can be refreshed. A key of type eTexture gets the
    // source even when it is marked constant.
    template <typename TAdd, typename T>
    void _Print(const vKey& key, const char* type, TAdd add, const T& value) {
        // No text can hold a texture that has no name.
        const bool constant =
            key.m_Attribute == KelRurParameters::s_Constant && key.m_Type != KelRurParameters::eTexture;
        // Keeps the object open until the function returns, so name, type and value end up in the
        // same one.
        const auto parameter = m_Writer.BeginInlineObject();
        m_Writer.AddString("Name", key.m_Name.c_str());
        m_Writer.AddString("Type", type);
        std::invoke(add, m_Writer, value, constant ? nullptr : m_DataSourceName.c_str(), key.m_Name.c_str());
    }

    vWriter& m_Writer;
    const std::string m_DataSourceName;
};

}  // namespace

void vNEMaterialPass::ResolveEyeNames() {
    for (std::string& input : m_Inputs) {
        ResolveEyeName(input);
    }
    m_Parameters.Visit([this]<typename T>(const KelRurParameters::Key& key, const T& value) {
        if constexpr (std::is_same_v<T, KelRurParameters::ShaderOption>) {
            // A disabled option is passed over, which leaves an option of that name set directly
            // on the pass untouched; an enabled one replaces it. The value is cut to 16 bits, so
            // 65537 would arrive as 1.
            if (value.m_Enabled) {
                SetShaderOption(key.m_Name.c_str(), static_cast<uint16_t>(value.m_Value));
            }
        }
    });
    vNEFilteredPass::ResolveEyeNames();
}

void vNEMaterialPass::Serialize(vNEPassSystemJSONWriter& writer) {
    // Must precede the base call, which completes the name. A name chosen by the caller wins over
    // the material's.
    if (m_Name.empty()) {
        m_Name = m_MaterialName;
    }
    writer.AddString("MaterialName", m_MaterialName);
    if (!m_InstanceTechnique.empty()) {
        writer.AddString("InstanceTechnique", m_InstanceTechnique);
    }
    if (m_Parameters.GetParamNumber() != 0) {
        // The array stays open as long as this variable lives. The enclosing block ends it before
        // "Inputs" is written, which would otherwise land inside the array.
        const auto parameters = writer.BeginArray("MaterialParameters");
        m_Parameters.Visit(vParameterPrinter(writer, writer.MakeDataSourceName(m_DataSourceName)));
    }
    writer.AddStringArray("Inputs", m_Inputs);
    vNEFilteredPass::Serialize(writer);
}

void vNEMaterialPass::ListResources(std::vector<std::string>& names) const {
    names.insert(names.end(), m_Inputs.begin(), m_Inputs.end());
    m_Parameters.Visit([&names]<typename T>(const KelRurParameters::Key&, const T& value) {
        // Textures held by pointer have no name to report; the inputs and the named textures are
        // listed.
        if constexpr (std::is_same_v<T, KelString>) {
            names.push_back(value);
        }
    });
}

// Collects named textures and pointers alike, under attribute 0 instead of s_Constant. Numbers,
// matrices and options stay behind.
void vNEMaterialPass::GetTextureParameters(KelRurParameters& parameters) const {
    m_Parameters.Visit([&parameters]<typename T>(const KelRurParameters::Key& key, const T& value) {
        if constexpr (std::is_same_v<T, KelString> || std::is_same_v<T, IRurTexturePtr>) {
            parameters.SetParamTexture(key.m_Name, value, 0);
        }
    });
}

void vNEMaterialPass::SetTextureParameters(const KelRurParameters& parameters) {
    parameters.Visit([this]<typename T>(const KelRurParameters::Key& key, const T& value) {
        // Accepts names only, the form in which declared textures come back. Each is set under the
        // parameter name it was collected with, so the shader's side of the binding stays the
        // same.
        if constexpr (std::is_same_v<T, KelString>) {
            m_Parameters.SetParamTexture(key.m_Name, value, 0);
        }
    });
}

vNEPassRenderFullscreen::vNEPassRenderFullscreen(std::string name) : vNEPassAction(std::move(name)) {
    SetShaderOption("UseVertexStage", 1);
    SetShaderOption("UseFragmentStage", 1);
}

void vNEPassRenderFullscreen::Serialize(vNEPassSystemJSONWriter& writer) {
    m_PassStates.Serialize(writer);
    // The first match decides: a depth of field pass ignores its rectangles, and they are not
    // written. Otherwise two rectangles give "Render2DQuad" with a count of 2, and none gives
    // "RenderFullscreen".
    if (m_DOFBokehMode != 0) {
        writer.AddString("Action", "RenderDOFBokeh");
    } else if (!m_Coordinates.empty()) {
        writer.AddString("Action", "Render2DQuad");
        writer.AddFloat4Array("Coordinates", m_Coordinates);
        writer.AddInt("CoordinatesCount", static_cast<int>(m_Coordinates.size()));
    } else {
        writer.AddString("Action", "RenderFullscreen");
    }
    vNEMaterialPass::Serialize(writer);
}

// Adds the frame buffer's targets to what the material reads, since this pass draws into them.
void vNEPassRenderFullscreen::ListResources(std::vector<std::string>& names) const {
    m_FBO.CollectTargetNames(names);
    vNEMaterialPass::ListResources(names);
}

vNEPassComputeShader::vNEPassComputeShader() : vNEPassAction(std::string()) {
    SetShaderOption("UseComputeStage", 1);
}

void vNEPassComputeShader::Serialize(vNEPassSystemJSONWriter& writer) {
    // Unlike a fullscreen pass, this one always takes the material's name; a name set by the
    // caller is overwritten before the base completes it.
    m_Name = m_MaterialName;
    writer.AddString("Action", "ComputeShader");
    writer.AddFloatArray("GroupSize", m_GroupSize);
    writer.AddFloatArray("LocalSize", m_LocalSize);
    vNEMaterialPass::Serialize(writer);
}

vNEPassTraceRays::vNEPassTraceRays(std::string accelerationStructure, bool partialPrepare)
    : vNEPassAction("Trace Rays"),
      m_AccelerationStructure(std::move(accelerationStructure)),
      m_PartialPrepare(partialPrepare) {}

void vNEPassTraceRays::Serialize(vNEPassSystemJSONWriter& writer) {
    // Replaces the "Trace Rays" of the constructor, which therefore never reaches the text.
    m_Name = m_MaterialName;
    writer.AddString("Action", "TraceRays");
    writer.AddString("RaytraceOutput", m_RaytraceOutput);
    writer.AddString("AS", m_AccelerationStructure);
    writer.AddBool("PushMaterials", m_PushMaterials);
    writer.AddBool("PartialPrepare", m_PartialPrepare);
    writer.AddBool("Dump", m_Dump);
    vNEMaterialPass::Serialize(writer);
}
