// The demo's scene in a window of SDL, for a host to begin with. The left button turns and selects, several
// parts with Ctrl; the others pan, and the wheel zooms to the pointer. F shows everything again, P writes a
// picture twice as large. A copy takes the sources of OndixSamples in CMakeLists.txt along, and needs SDL 2.
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/l_KelSupport.h>
#include <OndixBase/Driver.h>
#include <Plinth/KelGraphicWindow.h>
#include <SDL.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <string>
#include <string_view>
#include <utility>

#include "Faces.h"
#include "LargerPicture.h"
#include "Navigation.h"
#include "Picture.h"
#include "Scene.h"

namespace {

class Viewer {
public:
    Viewer(int width, int height)
        : m_Screen(SDL_CreateWindow("F: show all, P: print", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                                    width, height, SDL_WINDOW_RESIZABLE)),
          m_Renderer(SDL_CreateRenderer(m_Screen, -1, 0)),
          m_Window(KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(width, height, 0))) {
        m_Scene.ShowIn(*m_Window);
        l_KelSupportSettings& settings = m_Window->GetLetter()->m_Settings;
        settings.m_HighlightRendering[1].m_OutlineOn = 1;
        settings.m_HighlightRendering[1].m_OutlineColor = {0, 200, 255, 255};
        settings.m_StaticQuality.m_SupersamplingMode = 1;      // smooth edges while the view rests
        settings.m_DynamicQuality.m_PostAntiAliasingMode = 1;  // and quick ones while it moves
        // A frame in which nothing but highlights has changed draws them over the last picture. Lines that
        // follow the pointer belong into the viewpoint's GetOnTopRepList: those of AddRep stand still until
        // GetLetter()->ClearUpToDateFlags. The comment on m_SpritesActivated lists what else needs that call.
        settings.m_StayReadyForSprite = 1;
        settings.m_SpritesActivated = true;
        KelVisualizationScheduler::SetNewFrameFunction(
            [](::list<KelGraphicWindow>& windows) { Driver_NotifyNewFrame(&windows); });
        m_Window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, width, height})));
        m_Window->Expose();
        _Resize(width, height);
        m_Navigation.ShowAll();
    }
    ~Viewer() {
        SDL_DestroyRenderer(m_Renderer);  // with its texture
        SDL_DestroyWindow(m_Screen);
    }
    Viewer(const Viewer&) = delete;
    Viewer& operator=(const Viewer&) = delete;

    // Until the window is closed.
    void Run() {
        SDL_Event event = {};
        while (event.type != SDL_QUIT) {
            Show();
            // Pictures of a moving view are quick ones. After a rest of 150 ms a smooth one follows.
            if (SDL_WaitEventTimeout(&event, m_IsMoving ? 150 : -1) == 0) {
                m_IsMoving = false;
                m_IsChanged = true;
                continue;
            }
            // All that came while the picture was drawn are shown at once.
            while (Handle(event) && SDL_PollEvent(&event) != 0) {
            }
        }
    }

    // False when the window is to be closed.
    bool Handle(const SDL_Event& event) {
        switch (event.type) {
            case SDL_QUIT:
                return false;
            case SDL_WINDOWEVENT:
                if (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED) {
                    _Resize(event.window.data1, event.window.data2);
                }
                m_HasPointer = m_HasPointer && event.window.event != SDL_WINDOWEVENT_LEAVE;
                break;
            case SDL_KEYDOWN:
                if (event.key.keysym.sym == SDLK_f) {
                    m_Navigation.ShowAll();
                } else if (event.key.keysym.sym == SDLK_p) {
                    _Print();
                }
                break;
            case SDL_MOUSEBUTTONDOWN:
                Show();  // the pointer may have moved since
                m_IsPressed = true;
                break;
            case SDL_MOUSEMOTION:
                _Move({event.motion.x + 0.5, m_Height - event.motion.y - 0.5}, event.motion.state);
                break;
            case SDL_MOUSEBUTTONUP:
                if (event.button.button == SDL_BUTTON_LEFT && !m_IsDragged) {
                    _Select((SDL_GetModState() & KMOD_CTRL) != 0);
                }
                m_IsPressed = m_IsDragged = false;
                break;
            case SDL_MOUSEWHEEL:
                m_Navigation.Zoom(m_Pointer, std::pow(1.15, event.wheel.preciseY));
                m_IsMoving = true;
                break;
        }
        m_IsChanged = m_IsChanged || event.type != SDL_MOUSEMOTION || m_IsDragged;
        return true;
    }

    void Show() {
        if (m_IsChanged) {
            _Draw();
        }
        if (m_IsPressed) {
            return;
        }
        KelRep* const part = _FindPart();
        if (part != m_Part) {
            m_Part = part;
            ::list<KelRep>& marked = m_Scene.GetViewpoint().GetPrehighlightRepList();
            marked.Clear();
            if (part != nullptr) {
                marked.Append(part);
            }
            _Draw();
        }
    }

private:
    void _Resize(int width, int height) {
        m_IsMoving = true;
        m_Pointer.y += height - m_Height;  // it counts from the lower edge
        m_Width = width;
        m_Height = height;
        m_Navigation.SetSize(width, height);
        m_Window->ResizeWindow(width, height);
        SDL_DestroyTexture(m_Texture);
        m_Texture =
            SDL_CreateTexture(m_Renderer, SDL_PIXELFORMAT_RGBA32, SDL_TEXTUREACCESS_STREAMING, width, height);
        // The picture's alpha is 0 where the background is seen.
        SDL_SetTextureBlendMode(m_Texture, SDL_BLENDMODE_NONE);
    }

    void _Move(const KelMathPoint2D& pointer, uint32_t buttons) {
        const KelMathPoint2D way = pointer - m_Pointer;
        if (m_IsPressed && !m_IsDragged && way.Length() < 4) {
            return;  // so far it may be a click
        }
        m_IsDragged = m_IsPressed;
        m_IsMoving = m_IsMoving || m_IsDragged;
        if (m_IsDragged && (buttons & SDL_BUTTON_LMASK) != 0) {
            m_Navigation.Turn(way.x, way.y);
        } else if (m_IsDragged) {
            m_Navigation.Pan(m_Pointer, pointer);
        }
        m_Pointer = pointer;
        m_HasPointer = true;
    }

    void _Select(bool isOneOfSeveral) {
        ::list<KelRep>& selection = m_Scene.GetViewpoint().GetHighlightRepList();
        if (!isOneOfSeveral) {
            selection.Clear();
        }
        if (m_Part != nullptr && !selection.Remove(m_Part)) {
            selection.Append(m_Part);
        }
    }

    // Below the pointer; null when there is none.
    KelRep* _FindPart() {
        const auto [x, y] = m_Pointer;
        if (!m_HasPointer || x < 0 || y < 0 || x >= m_Width || y >= m_Height) {
            return nullptr;
        }
        const auto depth = KelReference<KelTexturePixelImage>::Adopt(m_Window->CaptureTexturePixelImage(
            static_cast<uint32_t>(x), static_cast<uint32_t>(y), 1, 1, nullptr, 0));
        const float value = *depth->GetFloatPixels();
        const Kel3DViewpoint& view = m_Scene.GetViewpoint();
        const KelViewportRectangle area = {0, 0, static_cast<float>(m_Width), static_cast<float>(m_Height)};
        const KelMathPoint point = view.UnprojectFromPixels({x, y, value}, area);
        m_Navigation.Grasp(value < 1 ? &point : nullptr);  // not the background
        return FindPart(view, area, {x, y, value}, m_Scene.GetParts(), m_Window->m_Settings);
    }

    void _Print() {
        ::list<KelRep>& marked = m_Scene.GetViewpoint().GetPrehighlightRepList();
        const ::list<KelRep> hovered = std::exchange(marked, {});  // belongs to the pointer alone
        std::string message = "The picture could not be written.";
        try {
            if (WritePicture("print.png", *DrawLarger(*m_Window, 2))) {
                message = std::filesystem::absolute("print.png");
            }
        } catch (const std::bad_alloc&) {  // it is too large
        }
        marked = hovered;
        std::puts(message.c_str());
        SDL_SetWindowTitle(m_Screen, message.c_str());
    }

    void _Draw() {
        m_IsChanged = false;
        m_Window->GetLetter()->m_Settings.m_DynamicMode = m_IsMoving;
        m_Window->Draw();
        do {
            KelVisualizationScheduler::GetInstance()->RunFrame();
        } while (m_Window->HasVolatileWork());  // a picture comes one frame late

        void* pixels = nullptr;
        int rowSize = 0;
        SDL_LockTexture(m_Texture, nullptr, &pixels, &rowSize);
        KelPixelImage picture(rowSize / 4, m_Height, RGBA_8BIT, pixels, KelPixelImage::BORROW);
        m_Window->CapturePixelImage(0, 0, static_cast<uint32_t>(m_Width), static_cast<uint32_t>(m_Height),
                                    &picture, 0);
        // It begins with its lowest row. SDL_RenderCopyEx could turn it, but takes long without a GPU.
        uint8_t* low = picture.GetPixels();
        for (uint8_t* high = low + (m_Height - 1) * rowSize; low < high; low += rowSize, high -= rowSize) {
            std::swap_ranges(low, low + rowSize, high);
        }
        SDL_UnlockTexture(m_Texture);
        SDL_RenderCopy(m_Renderer, m_Texture, nullptr, nullptr);
        SDL_RenderPresent(m_Renderer);
    }

    SDL_Window* const m_Screen;
    SDL_Renderer* const m_Renderer;
    SDL_Texture* m_Texture = nullptr;
    int m_Width = 0;
    int m_Height = 0;

    Scene m_Scene;
    Navigation m_Navigation{m_Scene.GetViewpoint()};
    const KelReference<KelGraphicWindow> m_Window;

    KelMathPoint2D m_Pointer;  // y up
    bool m_HasPointer = false;
    bool m_IsPressed = false;
    bool m_IsDragged = false;
    bool m_IsMoving = false;
    bool m_IsChanged = true;   // since the last picture
    KelRep* m_Part = nullptr;  // below the pointer
};

}  // namespace

int main(int /*argumentCount*/, char** /*arguments*/) {
#ifdef ONDIX_SAMPLE_INSTALLATION  // an installed library knows where its effects are
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
#endif
    // Where there is no screen, SDL may draw into memory.
    if (SDL_Init(SDL_INIT_VIDEO) != 0 || std::string_view(SDL_GetCurrentVideoDriver()) == "offscreen") {
        std::fputs("There is no screen for the window.\n", stderr);
        return EXIT_FAILURE;
    }
    Driver_InitializeRenderEngine();
    Viewer(960, 600).Run();
    SDL_Quit();
    return EXIT_SUCCESS;
}
