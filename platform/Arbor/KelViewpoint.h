#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelVersion.h>
#include <Arbor/list.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Bedrock/KelCallbacks.h>

#include <array>
#include <cstdint>
#include <set>
#include <string>
#include <vector>

class KelDisplayListPool;
class KelRep;
class KelSceneGraph;
struct KelPooledDisplayList;

// How a projection is described to the pass system. Any value but the conic one counts as not conic.
enum KelProjectionType : uint32_t { eKelProjectionConic = 1 };

// A rectangle of a support in pixels, y up.
struct KelViewportRectangle {
    float m_X = 0.0f;
    float m_Y = 0.0f;
    float m_Width = 0.0f;
    float m_Height = 0.0f;
};

// A camera of a support with its reps and display lists. Owned by count, ends on the main thread; copies,
// also by value, are cameras of their own that share the reps and start without callbacks and display lists.
// Every list of reps ends at its first null.
class KelViewpoint : public KelBaseUnknown {
public:
    // How many samples a pixel the viewpoint gets.
    enum RurAAMode : uint32_t {
        eSupportFactor = 0,
        eSupportFactorAtLeast4 = 1,  // 4 when the support's factor is below 2
        eOneSample = 2               // any other value too
    };
    enum AlgoText { eAlgoTextures = 0, eAlgoPass = 1, eAlgoCameras = 2 };

    KelViewpoint();
    KelViewpoint(const KelViewpoint& other);
    KelViewpoint& operator=(const KelViewpoint& other);
    ~KelViewpoint() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    static constexpr KelCallbackEvent VIEWPOINT_MODIFIED = "VIEWPOINT_MODIFIED";
    static constexpr KelCallbackEvent VIEWPOINT_ALGO_MODIFIED = "VIEWPOINT_ALGO_MODIFIED";

    virtual bool Is3D() const = 0;
    virtual bool IsV3DViewpoint() const { return m_V3DViewpoint; }
    virtual bool IsMainDialogViewpoint() const { return m_MainDialogViewpoint; }
    virtual int GetPriority() const { return m_Priority; }
    // 0 for 2D viewpoints.
    virtual uint32_t GetProjectionType() const { return 0; }
    virtual float GetNearPlane() const = 0;
    virtual Kel4x4Matrix ComputeProjectionMatrix(float width, float height, float ratioWH) const = 0;
    // Length in the model of one millimetre on the support.
    virtual float GetFixedSizeScale(float width, float height, float mmInSupportUnit,
                                    float ratioWH) const = 0;
    // Both are of the same kind, with one reference for the caller. The full clone shares the reps, the other
    // has none.
    virtual KelViewpoint* FullClone() const = 0;
    virtual KelViewpoint* Clone() const = 0;

    int GetPLMViewMode() const { return m_PLMViewMode; }
    void SetPLMViewMode(int mode) { m_PLMViewMode = mode; }
    int IsShowSpace() const { return m_ShowSpace; }
    void SetShowSpace(int show) { m_ShowSpace = show; }
    RurAAMode GetAAMode() const { return m_AAMode; }
    void SetAAMode(RurAAMode mode) { m_AAMode = mode; }
    // Texts that describe the passes in place of those that are generated; empty by default. With one of them
    // set none is generated, so the others are needed, too.
    const char* GetAlgo(int text) const;
    void SetAlgo(int text, const char* value);
    int GetSpriteUpToDateFlag() const { return m_SpriteUpToDate; }
    void SetSpriteUpToDateFlag(int upToDate) { m_SpriteUpToDate = upToDate; }

    // Setters of the camera tell of each change; between the outermost pair they are told at its end, once,
    // when asked for.
    void BeginModification() { ++m_Modifications; }
    void EndModification(int notify = 1);

    // The part of the support that the viewpoint draws to; 0 x 0: all of it. What reaches beyond the support
    // is cut off. A further view has no background of its own: a 2D view before it, in the same place and
    // with a filled rectangle, gives it one.
    void GetGLViewport(int& x, int& y, int& width, int& height) const;
    void SetGLViewport(int x, int y, int width, int height) { m_GLViewport = {x, y, width, height}; }
    // What GetViewport answers without a GL viewport: the whole support, or a rectangle given by its centre
    // and half size. The viewpoint isn't drawn elsewhere by it.
    void CreateViewport(float width, float height, float mmInSupportUnit, float ratioWH);
    void CreateViewportFrom(float x, float y, float halfWidth, float halfHeight, float supportWidth,
                            float supportHeight, float mmInSupportUnit, float ratioWH);
    KelViewportRectangle GetViewport() const;
    // Width of a pixel over its height.
    float GetRatioWH() const { return m_PixelRatio; }
    void SetRatioWH(float ratio) { m_PixelRatio = ratio; }

    // The root of the scene and, for 3D viewpoints, further roots. Null past the end.
    KelRep* GetRootRep(uint32_t index = 0) const { return m_RootReps[index]; }
    // The way in for a scene: the engine retains what lies below the first root and looks at its changes
    // only. It is there before the viewpoint is first drawn, and what comes later goes below it. Further
    // roots are drawn as the reps of AddRep. Keeps a reference.
    //
    // What moves before a large scene, as a tool, a robot or a dragged part, belongs into a further viewpoint
    // with the same camera: with m_StayReadyForSprite and m_SpritesActivated a picture takes 2 to 9 ms then,
    // in place of 400. It lies over the scene's glass and marks.
    void AddRootRep(KelRep* rep);
    KelSceneGraph* GetSceneGraph() const { return m_SceneGraph; }
    void SetSceneGraph(KelSceneGraph* graph) { m_SceneGraph = graph; }

    // These lists only borrow their reps: take one out before it ends, or the next draw crashes.
    ::list<KelRep>& GetRepList() { return m_RepLists[eReps]; }
    // Shown as the support's letter says in m_Settings.m_HighlightRendering[0], and not at all while that is
    // off; in the main 3D view only. Switched on or off after the first frame, that needs the support's
    // SetUpdatePassAlgoFlag(1). Each rep has an outline of its own, an assembly one around all of it; more
    // than 200 reps share one. One place of a shared rep is named by a KelVizBasePathElementRep. A part that
    // is hidden or taken out of the scene stays marked. Marks are seen through what lies before them; a
    // KelColorMap with eShowFirstState of the part's RurSGAttributesFeature colours only what is seen of it,
    // but takes a whole frame.
    ::list<KelRep>& GetHighlightRepList() { return m_RepLists[eHighlight]; }
    ::list<KelRep>& GetPrehighlightRepList() { return m_RepLists[ePrehighlight]; }
    // Drawn after all others, and also while m_SpritesActivated keeps the rest: the place for lines that
    // follow the pointer. Supersampling doesn't smooth them, and surfaces aren't lit. Parts hide them, except
    // elements of a type that lies over everything, such as eDLDialog. To lay a manipulator made of meshes
    // over the parts, put it into a further viewpoint with the same camera and
    // SetAAMode(eSupportFactorAtLeast4): it then has depths of its own.
    ::list<KelRep>& GetOnTopRepList() { return m_RepLists[eOnTop]; }
    // Drawn as the ordinary ones, and with their elements of the types eDLFurtive and eDLFurtive2.
    ::list<KelRep>& GetFurtiveRepList() { return m_RepLists[eFurtive]; }
    // Drawn as the ordinary ones.
    ::list<KelRep>& GetDialogRepList() { return m_RepLists[eDialog]; }
    const ::list<KelRep>& GetRepList() const { return m_RepLists[eReps]; }
    // Adds to the ordinary list and keeps a reference. The way in for what is drawn anew in each frame, as
    // help lines are: all reps of the lists draw themselves, meshes too. While m_SpritesActivated is on,
    // changes wait for the letter's ClearUpToDateFlags.
    void AddRep(KelRep* rep);
    void RemoveRep(KelRep* rep);  // a root stays
    // Whether the rep is where a scene begins, for this viewpoint or, in a clone without reps, for its
    // source.
    bool IsTop(const KelRep& rep) const { return m_RootReps.Contains(&rep) || m_SourceRoots.contains(&rep); }

    // Where new display lists come from; null: from the heap. Not owned.
    KelDisplayListPool* GetDisplayListPool() const { return m_DisplayListPool; }
    void SetDisplayListPool(KelDisplayListPool* pool) { m_DisplayListPool = pool; }
    ::list<KelPooledDisplayList>& GetFilledDisplayList() { return m_FilledDisplayLists; }
    // Takes the list over.
    void AddFilledDisplayList(KelPooledDisplayList* displayList) { m_FilledDisplayLists.Append(displayList); }
    // The list belongs to another viewpoint: the reset here leaves it alone.
    void DoNotResetFilledDisplayList(KelPooledDisplayList* displayList) { m_Shared.Append(displayList); }
    void ResetFilledDisplayList();

    // Set by the host side.
    bool m_V3DViewpoint = false;
    bool m_MainDialogViewpoint = false;
    int m_Priority = 0;

protected:
    enum RepList {
        eReps,
        eHighlight,
        ePrehighlight,
        eOnTop,
        eFurtive,
        eDialog,
        eMultiColorHighlight,
        eRepListCount
    };

    // A change of the camera while it lives.
    class CameraChange {
    public:
        explicit CameraChange(KelViewpoint& viewpoint) : m_Viewpoint(viewpoint) {
            m_Viewpoint.BeginModification();
        }
        ~CameraChange() { m_Viewpoint.EndModification(); }
        CameraChange(const CameraChange&) = delete;
        CameraChange& operator=(const CameraChange&) = delete;

    private:
        KelViewpoint& m_Viewpoint;
    };

    // Copies that only live for a calculation have no subscribers, and make no room for them.
    void _Publish(KelCallbackEvent event) const {
        if (KelCallbackManager* const callbacks = FindCallbackManager()) {
            callbacks->Dispatch(event);
        }
    }

    ::list<KelRep>& GetRepList(RepList which) { return m_RepLists[which]; }
    const ::list<KelRep>& GetRepList(RepList which) const { return m_RepLists[which]; }
    // Shares the other viewpoint's reps in place of the own ones.
    void ShareReps(const KelViewpoint& other);
    void RemoveAllReps();  // of a clone

private:
    friend class KelRurLightSourceManager;

    int m_PLMViewMode = -1;
    int m_ShowSpace = 1;
    RurAAMode m_AAMode = eSupportFactor;
    std::array<std::string, 3> m_Algos;
    int m_SpriteUpToDate = 0;
    int m_Modifications = 0;
    std::array<int, 4> m_GLViewport = {};
    KelViewportRectangle m_Viewport;
    float m_PixelRatio = 1.0f;
    ::list<KelRep> m_RootReps;
    KelSceneGraph* m_SceneGraph = nullptr;
    std::array<::list<KelRep>, eRepListCount> m_RepLists;
    // The lists may be changed by anybody, so the references are kept apart.
    std::vector<KelReference<KelRep>> m_HeldReps;
    std::set<const KelRep*> m_SourceRoots;  // only names
    // Lights name the viewpoint by it, as they may outlive it.
    const uint64_t m_Id = KelMakeVersion();
    // The m_Id whose lights it has: a copy those of its source, until lights name the copy itself.
    mutable uint64_t m_LitAs = m_Id;
    mutable bool m_HasOwnLights = false;
    KelDisplayListPool* m_DisplayListPool = nullptr;
    ::list<KelPooledDisplayList> m_FilledDisplayLists;
    ::list<KelPooledDisplayList> m_Shared;
};
