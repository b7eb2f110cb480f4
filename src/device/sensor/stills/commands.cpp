// The commands that both modules with stills answer alike, and the faces that they find.
#include "device/sensor/modulecommands.h"
#include "device/sensor/stills/stillmodule.h"
#include "oslib/calendar.h"

// Applications pass these records by size, so their layout has to stay. The list is 32 bytes and
// one face of 72, which ListFaces relies on.
static_assert(sizeof(VxFace) == 72 && sizeof(VxFaceList) == 104);

namespace sensor::stills {

Link &StillModule::AwakeLink()
{
    Require(IsPowered(), error::standby);
    return GetLink();
}

// ---- Faces

void StillModule::RefreshFaces()
{
    // By default the MCB1172 has no limit for the number of faces: it then finds as many as it can.
    const size_t max = now.faces.max || offers.standard.faces.max ? now.faces.max : traits.maxFaces;
    // The old faces go first: if the module is in standby or the reading fails, none are left that
    // could pass for current ones, and the next call of FoundFaces tries again.
    faces.reset();
    // Called for its check alone; the link that it returns isn't needed here.
    AwakeLink();
    const VxTime time = oslib::DateAndTime(oslib::FileTime(std::chrono::system_clock::now()));
    faces = {ReadFaces(max), oslib::Clock::now()};
    for (VxFace &face : faces->found) face.time = time;
}

// The reference points into the cache, so it is good only until the next RefreshFaces.
const std::vector<VxFace> &StillModule::FoundFaces()
{
    Require(now.faces.on, error::unspecified);
    const auto oldest = oslib::Clock::now() - std::chrono::milliseconds(traits.faceAge);
    // With a faceAge of 500, a list that is 600 ms old is read anew, unless it is held. Holding
    // doesn't help where there is no list yet: the first one is read in any case.
    if (!faces || (faces->time < oldest && !now.faces.held)) RefreshFaces();
    return faces->found;
}

// The handlers behind the command tables. Being nested, it may use the private members of
// StillModule. The templates take a pointer to a member of the face search, so that one handler
// serves several settings; changes go through Adjust and are never assigned to `now` directly.
struct StillModule::Commands {
    using Self = StillModule;
    using Search = ModuleSettings::FaceSearch;

    template <uint32_t value> static uint32_t Constant(Self &) { return value; }
    template <auto member> static uint32_t Get(Self &self) { return self.now.faces.*member; }
    template <auto member> static void Set(Self &self, uint32_t value)
    {
        self.Adjust(self.now.faces.*member, value);
    }
    template <auto member, bool on> static void Switch(Self &self)
    {
        self.Adjust(self.now.faces.*member, on);
    }

    static void ListFaces(Self &self, VxFaceList &list, uint32_t size)
    {
        Require(list.record_size == sizeof(VxFace));
        const std::vector<VxFace> &found = self.FoundFaces();
        // `size` is that of the whole record and must be at least sizeof list, or the subtraction
        // wraps. One face is part of the list itself: 248 bytes are 104 and two more faces, so
        // there is room for 3.
        const size_t room = 1 + (size - sizeof list) / sizeof(VxFace);
        // This is how many were found, not how many are copied. With 5 found, a capacity of 4 and
        // room for 3, the application gets 3 faces and a count of 5, and can tell that some are
        // missing.
        list.count = static_cast<uint32_t>(found.size());
        std::copy_n(found.begin(), std::min<size_t>({found.size(), list.capacity, room}), +list.faces);
    }

    static void ListZoomFactors(Self &, std::span<double> list)
    {
        Require(list.size() == ZoomFactors().size());
        std::ranges::copy(ZoomFactors(), list.begin());
    }

    // The tables are static, so the span outlives the call.
    static std::span<const CommandOf<Self &>> Of(Group group)
    {
        // clang-format off
        static constexpr CommandOf<Self &> zoom[] = {
            Row<Constant<1>>(VX_ZOOM_GET_SUPPORTED),
            Row<ListZoomFactors>(VX_ZOOM_GET_LIST),
            Row(VX_ZOOM_GET_COUNT, [](Self &) { return uint32_t(ZoomFactors().size()); }),
            Row(VX_ZOOM_SET,       [](Self &self, double factor) { self.Adjust(self.now.zoom, factor); }),
            Row(VX_ZOOM_GET,       [](Self &self) { return self.now.zoom; }),
        };
        static constexpr CommandOf<Self &> stabilization[] = {
            Row<Constant<1>>(VX_STABILIZATION_GET_SUPPORTED),
            Row(VX_STABILIZATION_DISABLE, [](Self &self) { self.Adjust(self.now.stabilizes, false); }),
            Row(VX_STABILIZATION_ENABLE,  [](Self &self) { self.Adjust(self.now.stabilizes, true); }),
            Row(VX_STABILIZATION_GET,     [](Self &self) -> uint32_t { return self.now.stabilizes; }),
        };
        // The list and the count of faces both go through FoundFaces: they fail while the search
        // is off, and may read from the module. Between the two calls the faces can change, unless
        // they are held.
        static constexpr CommandOf<Self &> faces[] = {
            Row<Switch<&Search::on, false>>        (VX_FACE_DISABLE),
            Row<Switch<&Search::on, true>>         (VX_FACE_ENABLE),
            Row<Get<&Search::on>>                  (VX_FACE_GET_ENABLED),
            Row<Set<&Search::angle>>               (VX_FACE_SET_ANGLE),
            Row<Get<&Search::angle>>               (VX_FACE_GET_ANGLE),
            Row<Switch<&Search::anyPosture, true>> (VX_FACE_ENABLE_ANY_POSTURE),
            Row<Switch<&Search::anyPosture, false>>(VX_FACE_DISABLE_ANY_POSTURE),
            Row<Get<&Search::anyPosture>>          (VX_FACE_GET_ANY_POSTURE),
            Row<Set<&Search::max>>                 (VX_FACE_SET_COUNT_LIMIT),
            Row<Get<&Search::max>>                 (VX_FACE_GET_COUNT_LIMIT),
            Row<Set<&Search::size>>                (VX_FACE_SET_SIZE),
            Row<Get<&Search::size>>                (VX_FACE_GET_SIZE),
            Row<Constant<320>>                     (VX_FACE_GET_WIDTH),
            Row<Constant<240>>                     (VX_FACE_GET_HEIGHT),
            Row<ListFaces>                         (VX_FACE_GET_LIST),
            Row(VX_FACE_GET_COUNT,           [](Self &self) { return uint32_t(self.FoundFaces().size()); }),
            Row(VX_FACE_GET_COUNT_LIMIT_MAX, [](Self &self) { return uint32_t(self.traits.maxFaces); }),
        };
        // clang-format on
        if (group == Group::Zoom) return zoom;
        if (group == Group::ImageStabilization) return stabilization;
        if (group == Group::FaceDetection) return faces;
        return {};
    }
};

void StillModule::Command(Group group, uint32_t number, std::span<std::byte> record)
{
    // The module's own tables come first, and only what they don't answer goes on to the commands
    // shared with other modules.
    if (Run(Commands::Of(group), number, record)) return;
    if (group == Group::MultiIo || group == Group::ScenePreset) return Sensor::Command(group, number, record);
    const bool common = group == Group::Focus || group == Group::Sharpness || group == Group::Saturation;
    if (common && RunModuleCommand(*this, group, number, record)) return;
    const bool lacks = group == Group::Focus || group == Group::ImageStabilization ||
                       (group == Group::FaceDetection && number <= VX_FACE_RELEASE);
    // Known commands that the module lacks are told apart from numbers that mean nothing: a face
    // command up to VX_FACE_RELEASE is not supported, a higher one is an invalid parameter.
    Fail(lacks ? error::notSupported : error::invalidParameter);
}

} // namespace sensor::stills
