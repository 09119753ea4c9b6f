#include "factory/vNEWindowFrame.h"

void vNEWindowFrame::_GenerateWindowTechnique(vNEPassSystemFactory::vTechnique::EType, KelSupport&) {}

std::string vNEWindowFrame::_CopyToD3D11Texture(const std::string&, KelSupport&, const std::string&) {
    return {};
}

std::string vNEWindowFrame::_CopyToD3D11TextureSLI(const std::string&, KelSupport&, const std::string&) {
    return {};
}
