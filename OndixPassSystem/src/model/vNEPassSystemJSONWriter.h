#pragma once
#include <OndixKernel/vPointers.h>

#include <array>
#include <cassert>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

class IRurTexture;
struct KelRurColorf;
class vNEPassSystemDataSources;
using IRurTexturePtr = ONK::vSmartPtr<IRurTexture>;

// Prints one text of the pass system ("Pass", "Textures", "Cameras", "Filters") in document order. Lives on
// the stack of the function that builds the text.
//
//     vNEPassSystemJSONWriter writer;
//     {
//         auto root = writer.BeginObject();
//         auto passes = writer.BeginArray("Default");
//         auto pass = writer.BeginObject();
//         writer.AddString("Action", "Blit");
//     }
//     m_Text = writer.GetText();
//
// The writer places commas, line breaks and indentation itself: members of a block stand on lines of their
// own, those of an inline object on one line. Names and texts of the host are escaped.
class vNEPassSystemJSONWriter {
public:
    // An open object or array; it is closed when the scope ends.
    class [[nodiscard]] vScope {
    public:
        vScope(const vScope&) = delete;
        vScope& operator=(const vScope&) = delete;
        ~vScope() { m_Writer._End(*this); }

    private:
        friend class vNEPassSystemJSONWriter;
        vScope(vNEPassSystemJSONWriter& writer, char close, bool inlined);

        vNEPassSystemJSONWriter& m_Writer;
        const char m_Close;
        const bool m_Inline;
        const bool m_OuterInline;
    };

    // With a store, parameter values can be declared as data sources of it; without one they are all
    // printed.
    explicit vNEPassSystemJSONWriter(vNEPassSystemDataSources* dataSources = nullptr);

    // To be asked for when every scope has ended; valid until the next write.
    std::string_view GetText() const {
        assert(m_Depth == 0);
        return {m_Text.get(), m_Size};
    }

    // Without a key: the root, or an element of an array.
    vScope BeginObject(std::string_view key = {});
    vScope BeginInlineObject(std::string_view key = {});
    vScope BeginArray(std::string_view key);

    void AddString(std::string_view key, std::string_view value);
    // Unsigned values go through int too: those with bit 31 set print negative.
    void AddInt(std::string_view key, int value);
    void AddFloat(std::string_view key, float value);
    void AddBool(std::string_view key, bool value);
    void AddColor(std::string_view key, const KelRurColorf& value);
    // Both separators become "\".
    void AddPath(std::string_view key, std::string_view path);
    // Four lines of four values; nothing at all for null.
    void AddMatrix(std::string_view key, const float* matrix);

    // Arrays on one line. An empty one prints as [].
    void AddFloatArray(std::string_view key, std::span<const float> values);
    void AddFloatArray(std::string_view key, std::initializer_list<float> values);
    void AddFloat4Array(std::string_view key, std::span<const std::array<float, 4>> values);
    void AddIntArray(std::string_view key, std::span<const int> values);
    void AddIntArray(std::string_view key, std::initializer_list<int> values);
    void AddUIntArray(std::string_view key, std::span<const uint32_t> values);
    // Prints nothing at all, not even the key, when there is no text.
    void AddStringArray(std::string_view key, std::span<const std::string> values);
    // The same, but an empty one prints as [].
    void AddStringArrayOrEmpty(std::string_view key, std::span<const std::string> values);

    // The name under which a pass declares its parameters: the given one, else "DataSource" and a running
    // number.
    std::string MakeDataSourceName(std::string_view given);

    // The value of a material parameter, as the last member of the parameter's object: "Value", or with a
    // store and a set name "DataSource", the value then being stored under that name.
    void AddIntValue(int value, const char* set, std::string_view parameter);
    void AddBoolValue(bool value, const char* set, std::string_view parameter);
    void AddFloatValue(float value, const char* set, std::string_view parameter);
    void AddFloat2Value(const std::array<float, 2>& value, const char* set, std::string_view parameter);
    void AddFloat3Value(const std::array<float, 3>& value, const char* set, std::string_view parameter);
    void AddFloat4Value(const std::array<float, 4>& value, const char* set, std::string_view parameter);
    void AddColorValue(const KelRurColorf& value, const char* set, std::string_view parameter);
    // Nothing for a null texture.
    void AddTextureValue(const IRurTexturePtr& texture, const char* set, std::string_view parameter);
    void AddNamedTextureValue(const char* name, const char* set, std::string_view parameter);

    // The same formats for names: "%d", "%u", "%g" and "%p", whatever the locale.
    static void AppendInt(std::string& text, int value);
    static void AppendUInt(std::string& text, uint32_t value);
    static void AppendFloat(std::string& text, float value);
    static void AppendPointer(std::string& text, const void* value);

private:
    char* _Reserve(size_t size);
    void _Commit(const char* end);
    char* _BeginElement(size_t room);
    char* _BeginMember(std::string_view key, size_t room);
    void _EndMember(const char* end);
    void _End(const vScope& scope);
    void _AddEscapedString(std::string_view key, std::string_view value);
    std::optional<uint32_t> _DeclareDataSource(const char* set, std::string_view parameter);

    vNEPassSystemDataSources* m_DataSources;
    std::unique_ptr<char[]> m_Text;
    size_t m_Size = 0;
    size_t m_Capacity;
    uint32_t m_Depth = 0;
    uint32_t m_DataSourceCounter = 0;
    bool m_CommaDue = false;
    bool m_LineBreakPending = false;
    bool m_Inline = false;  // inside an inline object
};
