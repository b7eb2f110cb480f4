// The one place that knows all families of sensors.
#include "device/sensor/aptina/aptina.h"
#include "device/sensor/ccd/icx.h"
#include "device/sensor/ccd/t3sensor.h"
#include "device/sensor/cmosis/cmosis.h"
#include "device/sensor/e2v/e2v.h"
#include "device/sensor/fx4/fx4.h"
#include "device/sensor/imx/imx.h"
#include "device/sensor/micron/micron.h"
#include "device/sensor/mt9p111/mt9p111.h"
#include "device/sensor/multicast.h"
#include "device/sensor/multiio.h"
#include "device/sensor/national/national.h"
#include "device/sensor/ov5640/ov5640.h"
#include "device/sensor/python/python.h"
#include "device/sensor/stills/stillmodule.h"
#include "device/sensor/talvo/talvo.h"

namespace sensor {

// Asks each family in turn and takes the first sensor that one of them makes. A family must return
// null for a foreign id, or those after it are not asked. If none takes the id, the call fails.
std::unique_ptr<ProgrammedSensor> MakeSensor(uint16_t id, Board &board)
{
    // The list needs one common type, so a new maker must have the same signature as these.
    for (const auto make : {MakeMicron, MakeImx, MakePython, MakeCmosis, MakeAptina, MakeE2v, MakeOv5640,
                            MakeMt9p111, MakeMcb1172, MakeFcbMa130, MakeNational9628, MakeNational9648,
                            MakeFx4, MakeT3, MakeIcx, MakeMultiIoBoard, MakeTalvo, MakeMulticast})
        if (auto sensor = make(id, board)) return sensor;
    Fail(error::invalidParameter);
}

} // namespace sensor
