#pragma once
#include <Arbor/vExtIDrawable.h>
#include <Bedrock/KelReports.h>
#include <Bedrock/KelSystem.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vVertexStream.h>
#include <OndixBase/vNERenderEngine.h>

#include <string>
#include <vector>

// What the tests of buffer factories share.

// isSharing: whether streams can lie in the engine's shared buffers.
inline void StartEngine(bool isSharing) {
    KelPutEnv(isSharing ? "RurDisableSharing=0" : "RurDisableSharing=1");
    vResourceManager::CreateInstance();
    vNERenderEngine::CreateInstance();
    vNERenderEngine::GetInstance()->Init();
}

// The failed checks since the last call, each by its expression, or by its message when that is all there is.
inline std::vector<std::string> TakeChecks() {
    std::vector<std::string> checks;
    for (const KelReport& report : KelReports::GetAll()) {
        if (report.kind == KelReport::Kind::Check) {
            checks.push_back(report.text.empty() ? report.message : report.text);
        }
    }
    KelReports::Clear();
    return checks;
}
using Checks = std::vector<std::string>;

// "name:format@stream+offset" of each attribute; "none" without a declaration.
inline std::string DescribeLayout(const vVertexDeclaration* declaration) {
    if (!declaration) {
        return "none";
    }
    std::string text;
    for (uint32_t i = 0; i < declaration->GetAttributeCount(); ++i) {
        const vVertexDeclaration::Attribute& attribute = declaration->GetAttribute(i);
        text += (i == 0 ? "" : " ") + attribute.m_Name + ':' + std::to_string(attribute.m_Format) + '@' +
                std::to_string(attribute.m_Stream) + '+' + std::to_string(attribute.m_Offset);
    }
    return text;
}

inline vIDrawInfoStream::VBDesc MakeDesc(std::vector<vIDrawInfoStream::VBDesc::Attribute> attributes,
                                         uint32_t vertexCount = 3) {
    vIDrawInfoStream::VBDesc desc;
    desc.m_attribs = std::move(attributes);
    desc.vertexCount = vertexCount;
    return desc;
}
