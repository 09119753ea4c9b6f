/*
 * Orders keys by m_Color alone; keys of one colour count as equal.
 */
#include "materials/vDirectMaterialKey.h"

bool vDirectMaterialKey::operator<(const vDirectMaterialKey& other) const {
    return m_Color < other.m_Color;
}
