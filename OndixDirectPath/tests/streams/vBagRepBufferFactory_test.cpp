/*
 * Checks which buffers and assemblies a vBagRepBufferFactory accepts, which descriptions it
 * refuses and how it counts indices. What a factory has made is known through its memento, so
 * another factory can go on with it once Initialize() is given that memento. Refusals show up as
 * failed checks. TakeChecks() empties the list as it reads it, so each expectation covers what
 * happened since the one before.
 */
#include "streams/vBagRepBufferFactory.h"

#include <Arbor/vIVertexAssembly.h>
#include <Spindle/KelUnicodeString.h>
#include <gtest/gtest.h>

#include "FactoryTest.h"

namespace {

using Stream = vIDrawInfoStream;
using Memento = vIDrawable::BufferFactory::Memento;

TEST(vBagRepBufferFactory, GoesOnWithTheMementoOfAnEarlierFactory) {
    StartEngine(true);
    const Stream::VBDesc desc = MakeDesc({{Stream::eTexCoord0, Stream::eFloat32, 2}});
    KelReference<Memento> memento;
    KelReference<vIVertexAssembly> assembly;
    KelReference<Stream> vertices, texture;
    {
        vBagRepBufferFactory first;
        first.Initialize(nullptr, nullptr);
        // Without a memento to go on with, Initialize() provides one. The reference taken here
        // keeps it alive after the first factory is gone.
        memento = KelReference<Memento>(first.GetMemento());
        first.Initialize(nullptr, memento.Get());
        EXPECT_EQ(first.GetMemento(), memento.Get());
        assembly = KelReference<vIVertexAssembly>(first.CreateVertexAssembly());
        vertices = KelReference<Stream>(first.CreateVertexBuffer(desc));
        texture = KelReference<Stream>(first.CreateTextureBuffer(desc, "Set"));
    }
    vBagRepBufferFactory second;
    second.Initialize(nullptr, nullptr);
    EXPECT_NE(second.GetMemento(), memento.Get());
    // The second factory has a memento of its own at this point and doesn't know the buffer, so
    // the assembly stays without one.
    second.SetVertexBuffer(assembly.Get(), vertices.Get());
    EXPECT_EQ(assembly->GetVertexStream(), nullptr);
    EXPECT_EQ(TakeChecks(), Checks{"Bad Buffer"});

    second.Initialize(nullptr, memento.Get());
    second.SetVertexBuffer(assembly.Get(), vertices.Get());
    second.AddTextureBuffer(assembly.Get(), texture.Get());
    KelUnicodeString name;
    EXPECT_EQ(assembly->GetVertexStream(), vertices.Get());
    EXPECT_EQ(assembly->GetTextureStream(0, name), texture.Get());
    // The name given to CreateTextureBuffer() has travelled with the stream.
    EXPECT_EQ(name, KelUnicodeString("Set"));
    EXPECT_EQ(TakeChecks(), Checks());

    // A buffer without a set, and an assembly from nowhere.
    second.AddTextureBuffer(assembly.Get(), vertices.Get());
    second.SetIndexBuffer(nullptr, vertices.Get());
    EXPECT_EQ(TakeChecks(), (Checks{"Bad Buffer", "Bad Assembly"}));
}

TEST(vBagRepBufferFactory, MakesNothingOfADescriptionThatItCannotDeclare) {
    StartEngine(true);
    vBagRepBufferFactory factory;
    factory.Initialize(nullptr, nullptr);
    // Four components are within the range of 1 to 4, so it is the type eInt8 that has no
    // attribute format. No declaration comes of it, which fails the second check as well.
    const Stream::VBDesc desc = MakeDesc({{Stream::eTexCoord0, Stream::eInt8, 4}});
    const Checks refused = {
        "dataType != vAttribFormat::Count && curAttrib.ComponentCount >= 1 && curAttrib.ComponentCount <= 4",
        "decl"};
    EXPECT_EQ(factory.CreateVertexBuffer(desc), nullptr);
    EXPECT_EQ(TakeChecks(), refused);
    EXPECT_EQ(factory.CreateTextureBuffer(desc, "Set"), nullptr);
    EXPECT_EQ(TakeChecks(), refused);
}

TEST(vBagRepBufferFactory, CountsIndicesByTheirType) {
    StartEngine(true);
    vBagRepBufferFactory factory;
    factory.Initialize(nullptr, nullptr);
    // The 6000 is a size in bytes: 3000 indices take 2 bytes each, 1500 take 4, and the 1000 of
    // type 1 come from 6000 / 6.
    const struct {
        uint32_t m_Type, m_Count;
    } cases[] = {{3, 3000}, {4, 3000}, {5, 1500}, {6, 3000}, {7, 3000}, {8, 1500}, {1, 1000}};
    for (const auto& row : cases) {
        const KelReference<Stream> stream(factory.CreateIndexBuffer(6000, row.m_Type, nullptr));
        EXPECT_EQ(stream->GetCount(), row.m_Count) << row.m_Type;
    }
}

}  // namespace
