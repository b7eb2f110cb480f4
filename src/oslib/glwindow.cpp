// EGL and OpenGL come through libepoxy, which is loaded with the first window: that takes a millisecond, and
// programs without windows shouldn't pay for it.
#include "oslib/glwindow.h"
#include "oslib/perprocess.h"
#include "oslib/sharedlibrary.h"
#include "oslib/x11.h"
#include <dlfcn.h>
#include <epoxy/egl.h>
#include <epoxy/gl.h>
#include <mutex>
#include <utility>
#include <vector>

namespace oslib {
namespace {

using Failure = GlWindow::Failure;

// Numbers of EGL_EXT_platform_xcb, which is younger than the headers of libepoxy.
constexpr EGLint xcbPlatform = 0x31DC, xcbScreen = 0x31DE;

// libepoxy exports pointers to the functions of EGL and OpenGL. An Entry holds one of them, and is called
// like the function, under its name.
template <class Function> struct Entry {
    const Function *pointer;
    operator Function() const { return *pointer; }
};

// clang-format off
#define ENTRY_POINTS(X) \
    X(eglBindAPI) X(eglChooseConfig) X(eglCreateContext) X(eglCreatePlatformWindowSurfaceEXT) \
    X(eglDestroyContext) X(eglDestroySurface) X(eglGetConfigAttrib) X(eglGetError) \
    X(eglGetPlatformDisplayEXT) X(eglInitialize) X(eglMakeCurrent) X(eglReleaseThread) \
    X(eglSwapBuffers) X(eglSwapInterval) X(glBegin) X(glBindTexture) X(glBlendFunc) X(glClear) \
    X(glClearColor) X(glDisable) X(glEnable) X(glEnd) X(glFinish) X(glGenTextures) X(glGetIntegerv) \
    X(glGetString) X(glLoadIdentity) X(glOrtho) X(glTexCoord2i) X(glTexImage2D) X(glTexParameteri) \
    X(glTexSubImage2D) X(glVertex2i) X(glViewport)
// clang-format on
#define DECLARE(name) Entry<decltype(::name)> name;
ENTRY_POINTS(DECLARE)

// Looks for all that will be called: libepoxy ends the process when a called function is missing.
bool LoadDriver()
{
    SharedLibrary epoxy("libepoxy.so.0");
    const auto hasEgl = reinterpret_cast<decltype(&epoxy_has_egl)>(epoxy.Find("epoxy_has_egl"));
    const auto has =
        reinterpret_cast<decltype(&epoxy_has_egl_extension)>(epoxy.Find("epoxy_has_egl_extension"));
#define FIND(name) &&(name.pointer = static_cast<decltype(name.pointer)>(epoxy.Find("epoxy_" #name)))
    if (!(hasEgl && has ENTRY_POINTS(FIND))) return false;
    epoxy.Keep();
    return hasEgl() && has(EGL_NO_DISPLAY, "EGL_EXT_platform_xcb") &&
           (::dlopen("libGL.so.1", RTLD_LAZY) || ::dlopen("libOpenGL.so.0", RTLD_LAZY));
}

void Check(bool done, const char *step)
{
    if (!done) throw Failure{step, eglGetError()};
}

struct Driver {
    x11::Connection server;
    EGLDisplay display = EGL_NO_DISPLAY;
    const Driver *former = nullptr; // of the last X server; kept, so that it doesn't count as leaked
};

struct Drivers {
    std::mutex mutex;
    const Driver *current = nullptr;
};

// The process has one EGL display, and never ends it, as OpenGL's drivers leak memory with each start. Only
// another X server gets a new one.
const Driver &GetDriver()
{
    auto &[mutex, current] = PerProcess([] { return new Drivers; });
    std::lock_guard lock(mutex);
    if (current && current->server.Answers()) return *current;

    static bool loaded = false; // what it lacked, such as descriptors, may be there next time
    if (!loaded && !(loaded = LoadDriver())) throw Failure{"loading EGL and OpenGL", 0};
    auto driver = std::make_unique<Driver>();
    const EGLint screen[] = {xcbScreen, driver->server.screenNumber, EGL_NONE};
    driver->display = eglGetPlatformDisplayEXT(xcbPlatform, driver->server, screen);
    driver->former = current;
    Check(eglInitialize(driver->display, nullptr, nullptr), "eglInitialize");
    return *(current = driver.release());
}

// Finds the config of the window's own visual: with any other, garbage may be drawn without an error. Visuals
// of depth 32 often have no config; then that of one with the same colour masks will do.
EGLConfig ConfigFor(EGLDisplay display, const x11::Connection &server, xcb_visualid_t visual)
{
    constexpr EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT,
                                 EGL_NONE};
    EGLint count = 0;
    eglChooseConfig(display, wanted, nullptr, 0, &count);
    std::vector<EGLConfig> configs(count);
    Check(eglChooseConfig(display, wanted, configs.data(), count, &count), "eglChooseConfig");

    EGLConfig alike = nullptr;
    for (EGLConfig config : configs) {
        EGLint id = 0;
        eglGetConfigAttrib(display, config, EGL_NATIVE_VISUAL_ID, &id);
        if (static_cast<xcb_visualid_t>(id) == visual) return config;
        if (!alike && server.MasksOf(id) == server.MasksOf(visual)) alike = config;
    }
    if (!alike) throw Failure{"finding the window's visual", static_cast<int>(visual)};
    return alike;
}

const char *Text(GLenum name)
{
    const GLubyte *text = glGetString(name);
    return text ? reinterpret_cast<const char *>(text) : "?";
}

} // namespace

struct GlWindow::State {
    ~State()
    {
        if (!driver) return;
        eglMakeCurrent(driver->display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        if (context) eglDestroyContext(driver->display, context);
        if (surface) eglDestroySurface(driver->display, surface);
        eglReleaseThread();
        driver->server.Answers(); // by then the server has freed the window for its next GlWindow
    }

    x11::Connection watch; // hears the window's events, and nothing else
    xcb_window_t window = 0;
    const Driver *driver = nullptr;
    EGLSurface surface = EGL_NO_SURFACE;
    EGLContext context = EGL_NO_CONTEXT;
    GLuint textures[2] = {};
    Extent sizes[2]; // of the textures
    Extent drawn;    // the window's size when it was last drawn
    std::optional<bool> vsync;
};

GlWindow::GlWindow(uint32_t window) : state(std::make_unique<State>())
{
    State &s = *state;
    if (const int error = xcb_connection_has_error(s.watch))
        throw Failure{"connecting to the X server", error};
    const uint32_t events = XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(s.watch, s.window = window, XCB_CW_EVENT_MASK, &events);
    const auto attributes = x11::Own(
        xcb_get_window_attributes_reply(s.watch, xcb_get_window_attributes(s.watch, window), nullptr));
    if (!attributes || attributes->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
        throw Failure{"finding the window", XCB_WINDOW, true};

    s.driver = &GetDriver();
    const EGLDisplay display = s.driver->display;
    const EGLConfig config = ConfigFor(display, s.watch, attributes->visual);
    Check(eglBindAPI(EGL_OPENGL_API), "eglBindAPI");
    s.surface = eglCreatePlatformWindowSurfaceEXT(display, config, &s.window, nullptr);
    if (!s.surface) throw Failure{"eglCreatePlatformWindowSurface", eglGetError(), !Size()};
    Check(s.context = eglCreateContext(display, config, EGL_NO_CONTEXT, nullptr), "eglCreateContext");
    Check(eglMakeCurrent(display, s.surface, s.surface, s.context), "eglMakeCurrent");

    glClearColor(0, 0, 0, 1);
    glDisable(GL_DITHER);
    glEnable(GL_TEXTURE_2D);
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    glGenTextures(2, s.textures);
    // OpenGL's driver makes static objects when it draws for the first time. A process destroys its youngest
    // objects first, so an object that is made after this drawing can still stop all others in time.
    const uint32_t nothing[4] = {};
    for (const Layer layer : {Lower, Upper}) Load(layer, {2, 2}, nothing);
    const Box boxes[] = {{.size = {2, 2}}, {.size = {2, 2}}};
    Compose({4, 4}, {2, 2}, boxes);
    glFinish();
}

GlWindow::~GlWindow() = default;

std::string GlWindow::Description() const
{
    return state->watch.Description() + "; OpenGL of " + Text(GL_VENDOR) + ", " + Text(GL_RENDERER) + ", " +
           Text(GL_VERSION) + ", textures up to " + std::to_string(LargestTexture());
}

int GlWindow::LargestTexture() const
{
    GLint size = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &size);
    return size;
}

std::optional<Extent> GlWindow::Size()
{
    const x11::Connection &watch = state->watch;
    const auto size =
        x11::Own(xcb_get_geometry_reply(watch, xcb_get_geometry(watch, state->window), nullptr));
    return size ? std::optional(Extent{size->width, size->height}) : std::nullopt;
}

void GlWindow::Wait(const EventDescriptor &event, std::chrono::milliseconds time)
{
    const x11::Connection &watch = state->watch;
    state->driver->server.DropEvents(); // errors of drawing into a window that was gone
    if (watch.DropEvents()) return;
    event.Wait(xcb_connection_has_error(watch) ? -1 : xcb_get_file_descriptor(watch),
               time.count() ? static_cast<int>(time.count()) : -1);
    watch.DropEvents();
}

void GlWindow::Load(Layer layer, Extent size, const uint32_t *pixels)
{
    glBindTexture(GL_TEXTURE_2D, state->textures[layer]);
    if (std::exchange(state->sizes[layer], size) != size) {
        for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
            glTexParameteri(GL_TEXTURE_2D, filter, GL_NEAREST);
        for (const GLenum wrap : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
            glTexParameteri(GL_TEXTURE_2D, wrap, GL_CLAMP_TO_EDGE);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, size.width, size.height, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                     nullptr);
    }
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size.width, size.height, GL_BGRA, GL_UNSIGNED_BYTE, pixels);
}

void GlWindow::Compose(Extent window, Extent canvas, std::span<const Box> boxes)
{
    glViewport(0, 0, window.width, window.height);
    glLoadIdentity();
    glOrtho(0, canvas.width, canvas.height, 0, -1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glDisable(GL_BLEND);
    const GLuint *texture = state->textures;
    for (const Box &box : boxes) {
        glBindTexture(GL_TEXTURE_2D, *texture++);
        glBegin(GL_QUADS);
        for (const auto &[u, v] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
            glTexCoord2i(u, v);
            glVertex2i(box.x + u * box.size.width, box.y + v * box.size.height);
        }
        glEnd();
        glEnable(GL_BLEND);
    }
}

void GlWindow::Draw(Extent window, Extent canvas, std::span<const Box> boxes, bool vsync)
{
    State &s = *state;
    if (std::exchange(s.vsync, vsync) != vsync) eglSwapInterval(s.driver->display, vsync);
    // A driver may learn of the window's new size only when it swaps, so the first picture then is drawn
    // twice.
    for (int times = std::exchange(s.drawn, window) == window ? 1 : 2; times > 0; times--) {
        Compose(window, canvas, boxes);
        // Without a server, software drivers never come back from a swap. Drawing is what takes them long, so
        // it is done before we ask.
        glFinish();
        if (!s.driver->server.Answers()) return;
        eglSwapBuffers(s.driver->display, s.surface);
    }
}

} // namespace oslib
