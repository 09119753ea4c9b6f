/*
 * Builds the JSON text of an effect from the name tables of vPhysicalMaterialNames, writes it into
 * an installation folder and registers that folder with the resource manager. The constructor does
 * all of it. _GetText walks the tables, gathers parameters, samplers and textures in three strings
 * and joins them at the end. Since the names come from the tables, a name added there reaches the
 * effect without a change here.
 */
#pragma once
#include <Kiln/vEffect.h>
#include <Kiln/vResourceLoaders.h>
#include <Kiln/vResourceManager.h>

#include <string>

#include "Installation.h"
#include "vPhysicalMaterialNames.h"

// The effect behind all physical materials, without shaders. The resource manager, which must exist, reads it
// from a file, so that it is there again after an engine stop. Lives as long as materials are created.
class PhysicalMaterialEffect {
public:
    PhysicalMaterialEffect() {
        auto& resources = *vResourceManager::GetInstance();
        // The registration of the type outlasts this object: a second instance finds it and adds
        // only its own file and path.
        if (!resources.IsTypeRegistered("PZEFX_1")) {
            // Static, so that the reference keeps the loader alive after the constructor is done;
            // the manager is handed the bare pointer.
            static const ONK::vRefPtr<vEffectXMLLoader> s_Loader = new vEffectXMLLoader;
            resources.RegisterLoader("PZEFX_1", s_Loader.Get());
            resources.RegisterExtension("PZEFX_1", ".xml");
        }
        m_Installation.Write("pzefx1/PhysicalMaterial.xml", _GetText());
        resources.RegisterPath("PZEFX_1", (m_Installation.GetPath() + "/resources/graphic/pzefx1/").c_str());
    }

private:
    // What an effect's file lists, each item with a comma before it but the first.
    struct Lists {
        // The value goes into the text as it is and has to be valid JSON by itself, such as 0 or
        // [0, 0, 0]. The type is written as the number of its enumerator, and the name isn't
        // escaped.
        void AddParameter(const std::string& name, vEffectParameter::Type type, const char* value) {
            m_Parameters += (m_Parameters.empty() ? "" : ",") + std::string(R"({"Name": ")") + name +
                            R"(", "Type": )" + std::to_string(type) + R"(, "Value": )" + value + "}";
        }
        void AddSampler(const std::string& name) {
            m_Samplers += (m_Samplers.empty() ? "" : ",") + std::string(R"({"Name": ")") + name +
                          R"(", "BorderColor": [0, 0, 0, 1], "WrapU": 0, "WrapV": 0, "WrapW": 0})";
        }
        void AddTexture(const std::string& name) {
            m_Textures += (m_Textures.empty() ? "\"" : ",\"") + name + "\"";
        }

        std::string m_Parameters;
        std::string m_Samplers;
        std::string m_Textures;
    };

    static constexpr const char* kIdentity = "[1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,0,1]";

    // Counts on the enumerators that can have a texture being the first of their type, from 0 to
    // m_TexturedCount - 1. A name x gives the texture x, the sampler xSampler and the matrix
    // xUvTransform.
    template <class Type>
    static void _AddTextured(Lists& lists) {
        for (int i = 0; i < vPhysicalMaterialNames::kTable<Type>.m_TexturedCount; ++i) {
            const std::string name = vPhysicalMaterialNames::GetName(static_cast<Type>(i));
            lists.AddTexture(name);
            lists.AddSampler(name + "Sampler");
            lists.AddParameter(name + "UvTransform", vEffectParameter::eMatrix, kIdentity);
        }
    }

    static std::string _GetText() {
        using Float = VPM::ParameterFloat::Type;
        using Float3 = VPM::ParameterFloat3::Type;
        Lists lists;
        for (const char* name : vPhysicalMaterialNames::kTable<Float>.m_Names) {
            lists.AddParameter(name, vEffectParameter::eFloat, "0");
            // Only floats that can have a texture get the two further parameters; the loop over
            // Float3 below adds them for each name.
            if (vPhysicalMaterialNames::IsTextured(vPhysicalMaterialNames::Parse<Float>(name))) {
                lists.AddParameter(std::string("m_") + name, vEffectParameter::eFloat, "1");
                lists.AddParameter(std::string("a_") + name, vEffectParameter::eFloat, "0");
            }
        }
        for (const char* name : vPhysicalMaterialNames::kTable<Float3>.m_Names) {
            lists.AddParameter(name, vEffectParameter::eFloat3, "[0, 0, 0]");
            lists.AddParameter(std::string("m_") + name, vEffectParameter::eFloat3, "[1, 1, 1]");
            lists.AddParameter(std::string("a_") + name, vEffectParameter::eFloat3, "[0, 0, 0]");
        }
        _AddTextured<Float>(lists);
        _AddTextured<Float3>(lists);
        // Maps have no value parameter, so their names enter the lists only here.
        _AddTextured<VPM::ParameterMap::Type>(lists);
        lists.AddParameter("DiffuseAlphaMultiplier", vEffectParameter::eFloat, "1");
        lists.AddParameter("normalMapBinormalScale", vEffectParameter::eFloat, "1");
        lists.AddParameter("world2Object", vEffectParameter::eMatrix, kIdentity);
        lists.AddParameter("uvTransformation", vEffectParameter::eMatrix, kIdentity);
        lists.AddTexture("flakesMap");
        lists.AddSampler("mapsSampler");
        // No list ends with a comma, so each fits between its brackets, and an empty one would
        // still give a valid [].
        return R"({"Techniques": ["Main"], "Parameters": [)" + lists.m_Parameters + R"(], "Samplers": [)" +
               lists.m_Samplers + R"(], "Textures": [)" + lists.m_Textures + "]}";
    }

    Installation m_Installation;
};
