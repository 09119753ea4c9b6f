#pragma once
#include <string>
#include <vector>

class vMaterial;

// A copy of the numbers that a physical material keeps in its renderer material, to carry them over to the
// next one.
class vPhysicalMaterialValues {
public:
    void Read(const vMaterial& material);
    void Write(vMaterial& material) const;

private:
    struct Value {
        std::string m_Name;
        std::vector<float> m_Numbers;  // 1, 3 or 16
    };
    std::vector<Value> m_Values;
};
