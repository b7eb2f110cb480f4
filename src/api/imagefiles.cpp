// Image files.
#include "api/images.h"
#include "device/capture/files/imagefile.h"

static_assert(sizeof(VxImageFile) == 64);

namespace {

using namespace api;

using imagefile::Type;
using Path = std::filesystem::path;

int LastImage(CDevice &camera)
{
    const int id = camera.images.GetProgress().last;
    Require(id != 0, error::noActiveImage);
    return id;
}

// There is no dialog to ask for a missing name, so the call fails as if one had been cancelled.
void CheckName(const Path &path, KEM_RETURN_CODE cancelled) { Require(!path.empty(), cancelled); }

Path NameOf(const char *name) { return name ? name : ""; }
Path NameOf(const char16_t *name) { return name ? name : u""; }

void SaveImage(CDevice &camera, int id, const Path &path, uint32_t type, uint32_t quality)
{
    Require(type <= VX_FILE_PNG || type == VX_FILE_RAW);
    const ImageLock lock(camera.images, id);
    CheckName(path, error::aborted);
    std::error_code unknown;
    Require(is_directory(absolute(path).parent_path(), unknown), error::pathNotFound);
    const Image image = camera.images.Find(id).value();
    Require(!image.own || image.frame.colorMode, error::noActiveImage); // nothing has come in this size yet
    imagefile::Save(image, static_cast<Type>(type), path, quality);
}

// Reads a file into an image memory of its own size.
void LoadNewImage(CDevice &camera, const Path &path, uint32_t type, char **memory, int32_t *id)
{
    *memory = nullptr;
    *id = -1;
    const auto picture = imagefile::Load(path, static_cast<Type>(type));
    const Image image = camera.images.Allocate(picture.width, picture.height, picture.bitsPerPixel);
    picture.CopyTo(*camera.images.Use(image.id));
    *memory = reinterpret_cast<char *>(image.pixels);
    *id = image.id;
}

void Load(CDevice &camera, VxImageFile &file)
{
    const Path path = NameOf(file.name);
    CheckName(path, error::unspecified);
    std::error_code unknown;
    Require(exists(path, unknown), error::pathNotFound);
    if (file.memory && file.id) return LoadNewImage(camera, path, file.type, file.memory, file.id);
    const int id = LastImage(camera);
    const auto picture = imagefile::Load(path, camera.images.Find(id).value());
    picture.CopyTo(*camera.images.Use(id));
}

void Save(CDevice &camera, VxImageFile &file)
{
    int id = 0;
    if (file.memory && file.id) {
        const auto image = camera.images.FindByAddress(*file.memory);
        Require(image.has_value(), error::unspecified);
        Require(image->id == *file.id);
        id = image->id;
    } else {
        id = LastImage(camera);
    }
    if (file.type != VX_FILE_JPEG && file.type != VX_FILE_PNG) file.quality = 0;
    SaveImage(camera, id, NameOf(file.name), file.type, file.quality);
}

constexpr Command imageFile[] = {Row<Load>(VX_IMAGE_FILE_LOAD), Row<Save>(VX_IMAGE_FILE_SAVE)};

} // namespace

int vx_ImageFile(uint32_t handle, uint32_t command, VxImageFile *file, uint32_t size)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { RunCommand(imageFile, {}, camera, command, file, size); });
}

int vx_LoadImageMem(uint32_t handle, const char *name, char **memory, int32_t *id)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        Require(memory && id);
        CheckName(NameOf(name), error::unspecified);
        LoadNewImage(camera, NameOf(name), VX_FILE_BMP, memory, id);
    });
}

int vx_SaveImageEx(uint32_t handle, const char *name, uint32_t type, uint32_t quality)
{
    return Call(__func__, handle,
                [=](CDevice &camera) { SaveImage(camera, LastImage(camera), NameOf(name), type, quality); });
}

int vx_SaveImageMemEx(uint32_t handle, const char *name, char *memory, int32_t id, uint32_t type,
                      uint32_t quality)
{
    return Call(__func__, handle, [=](CDevice &camera) {
        SaveImage(camera, ImageOf(camera, memory, id).id, NameOf(name), type, quality);
    });
}
