/*
 * Turns a frame into JSON texts, one function for each kind of content. Each function makes its
 * own writer, opens a root object and lets the entries serialize themselves into it. Nesting
 * follows the C++ blocks: what BeginObject and BeginArray return is held in a local, and the
 * element ends when that local does. The text is therefore fetched only after the root's block has
 * ended.
 */
#include "factory/vNEPassSystemTexts.h"

#include "generation/vNEFrame.h"
#include "model/vNEPassSystemJSONWriter.h"
#include "model/vNEPassSystemUpdater.h"

namespace {

// Expects an array to be open around it. It adds one unnamed object for each entry, and nothing
// for an empty range.
void WriteEntries(vNEPassSystemJSONWriter& writer, const auto& entries) {
    for (const auto& entry : entries) {
        const auto object = writer.BeginObject();
        entry.Serialize(writer);
    }
}

}  // namespace

std::string vNEPassSystemTexts::WritePasses(vNEFrame& frame) {
    vNEPassSystemJSONWriter writer(frame.m_Updater ? &frame.m_Updater->GetDataSources() : nullptr);
    {
        const auto root = writer.BeginObject();
        for (const vNEFramePasses::vGroup& group : frame.m_Passes.m_Groups) {
            const auto passes = writer.BeginArray(group.m_Name);
            for (const std::unique_ptr<vNEPass>& pass : group.m_Passes) {
                const auto object = writer.BeginObject();
                // Has to come before Serialize, or the pass would be written with incomplete
                // names.
                pass->ResolveEyeNames();
                pass->Serialize(writer);
            }
        }
    }
    return std::string(writer.GetText());
}

std::string vNEPassSystemTexts::WriteTextures(const vNEFrame& frame) {
    const vNEFrameResources& resources = frame.m_Resources;
    vNEPassSystemJSONWriter writer;
    {
        const auto root = writer.BeginObject();
        {
            const auto list = writer.BeginArray("Resources");
            resources.m_Pool.Serialize(writer);
            WriteEntries(writer, resources.m_TextureFiles);
            WriteEntries(writer, resources.m_Buffers);
            WriteEntries(writer, resources.m_UnorderedBuffers);
            WriteEntries(writer, resources.m_AccelerationStructures);
            WriteEntries(writer, resources.m_DLSSFeatures);
        }
        const auto slots = writer.BeginArray("PassSlots");
        // A slot is not stored with its parameter but follows from its position. If the first id
        // were 10, the third name would get slot 12, so reordering the names renumbers them.
        for (uint32_t slot = vNEFrameResources::s_FirstParameterId;
             const std::string& name : resources.m_ShaderParameters) {
            const auto object = writer.BeginObject();
            writer.AddString("Name", name);
            writer.AddInt("Slot", static_cast<int>(slot++));
        }
    }
    return std::string(writer.GetText());
}

std::string vNEPassSystemTexts::WriteCameras(const vNEFrame& frame) {
    vNEPassSystemJSONWriter writer;
    {
        const auto root = writer.BeginObject();
        // Without cameras the root object has no "Cameras" key at all, rather than an empty array.
        if (const auto& cameras = frame.m_Stacks.GetCameras(); !cameras.empty()) {
            const auto list = writer.BeginArray("Cameras");
            WriteEntries(writer, cameras);
        }
    }
    return std::string(writer.GetText());
}

std::string vNEPassSystemTexts::WriteFilters() {
    vNEPassSystemJSONWriter writer;
    {
        const auto root = writer.BeginObject();
        // The first stands for no filter.
        writer.AddStringArray("Filters", std::vector<std::string>(vNEFilter::m_typeStr.begin() + 1,
                                                                  vNEFilter::m_typeStr.end()));
    }
    return std::string(writer.GetText());
}
