/*
 * Holds the feature tables of a camera and of an interface, as rows of a kind, a name, a text with
 * the value and its range, and the selectors on which the value depends. AddCameraFeatures fits
 * the rows to one camera, by its sensor size, colour and board, and adds them table by table.
 * After that it corrects single values that a row can't express, so the rows have to be there
 * first. AddInterfaceFeatures adds the one table of an interface, which needs no camera.
 */
#include "table.h"
#include <algorithm>

namespace standin {
namespace {

using enum Kind;
using std::to_string;

// Builds the name from the chip's own name, the colour and the ceramic group. A colour chip of
// that group ends in LQJ-C, a monochrome one outside it in LLR-C.
std::string SensorName(const simulation::Imager &camera)
{
    const std::string chip(camera.model.type.name);
    // Five characters are compared, so the chips of this family share two names, and the colour
    // alone decides between them.
    if (chip.starts_with("MT9P0"))
        return camera.IsColor() ? "ON Semiconductor MT9P006STC" : "ON Semiconductor MT9P031STM";
    if (!chip.starts_with("IMX")) return chip;
    // Compares whole names and no prefixes: a new chip gets R-C unless it is added to this list.
    const bool ceramic = chip == "IMX174" || chip == "IMX178" || chip == "IMX249";
    return "Sony " + chip + (camera.IsColor() ? "LQ" : "LL") + (ceramic ? "J-C" : "R-C");
}

// Shared by rows that must offer the same choice. The address text starts at 0 and allows each
// value of 32 bits, as IPv4 addresses and masks need.
constexpr const char *edges = "RisingEdge, FallingEdge, LevelHigh, LevelLow", *address = "0 0 0xFFFFFFFF";

// clang-format off
std::vector<Row> Settings(const std::string &width, const std::string &height, bool color)
{
    // The numbers of a text stand in the order value, least, greatest, step: for a width of 1940,
    // the row of Width starts at 1940 and goes from 16 to 1940 in steps of 4. The offsets may go
    // up to the whole width and height, as their rows know nothing of the size that is set. Names
    // in the last braces are selectors: Gain has a value for each entry of GainSelector, and
    // ColorCorrectionMatrixValue one for each pair of entries of its two.
    return {
        {Integer,     "OffsetX",                  "0 0 " + width + " 2"},
        {Integer,     "OffsetY",                  "0 0 " + height + " 2"},
        {Integer,     "Width",                    "locked " + width + " 16 " + width + " 4"},
        {Integer,     "Height",                   "locked " + height + " 4 " + height + " 2"},
        {Integer,     "BinningHorizontal",        "locked 1 1 4"},
        {Integer,     "BinningVertical",          "locked 1 1 4"},
        {Integer,     "DecimationHorizontal",     "locked 1, 2, 3, 4"},
        {Integer,     "DecimationVertical",       "locked 1, 2, 3, 4"},
        {Enumeration, "PixelFormat",              color ? "locked BayerRG8, BayerRG10, BayerRG12"
                                                        : "locked Mono8, Mono10, Mono12"},
        {Boolean,     "ReverseX",                 "0"},
        {Boolean,     "ReverseY",                 "0"},
        {Enumeration, "TestPattern",              "Off, GreyHorizontalRamp, GreyDiagonalRampMoving, FPGAWhite, "
                                                  "FPGABlack, FPGAVerticalGrayscale, FPGAChessboard"},

        {Float,       "AcquisitionFrameRate",     "25 1 50"},
        {Float,       "ExposureTime",             "10000 20 1000000 1"},
        {Enumeration, "AcquisitionMode",          "locked Continuous, SingleFrame"},
        {Enumeration, "ExposureMode",             ""},
        {Enumeration, "ExposureAuto",             ""},
        {Enumeration, "SequencerMode",            ""},
        {Enumeration, "SensorOperationMode",      ""},

        {Float,       "Gain",                     "1 1 8", {"GainSelector"}},
        {Float,       "BlackLevel",               "0 0 31.875", {"BlackLevelSelector"}}, // of 255
        {Enumeration, "BlackLevelAuto",           "Off, Continuous, ContinuousWithOffset"},
        {Enumeration, "ColorCorrectionMode",      "Off, Auto"},
        {Enumeration, "ColorCorrectionMatrix",    "HQ, Custom0"},
        {Float,       "ColorCorrectionMatrixValue", "0 -4 4",
                                                  {"ColorCorrectionMatrix", "ColorCorrectionMatrixValueSelector"}},
        {Integer,     "LUTValue",                 "0 0 4095", {"LUTIndex"}},
        {Boolean,     "LUTEnable",                "0"},

        {Enumeration, "TriggerMode",              "Off, On", {"TriggerSelector"}},
        {Enumeration, "TriggerSource",            "Line0, Line2, Line3, Counter0Active", {"TriggerSelector"}},
        {Enumeration, "TriggerActivation",        edges, {"TriggerSelector"}},
        {Float,       "TriggerDelay",             "0 0 16000000 1", {"TriggerSelector"}},
        {Integer,     "TriggerDivider",           "1 1 64", {"TriggerSelector"}},
        {Enumeration, "CounterResetSource",       "Off, CounterTrigger, Counter1End", {"CounterSelector"}},
        {Enumeration, "CounterEventSource",       "Off, ExposureStart, ExposureTriggerMissed", {"CounterSelector"}},
        {Enumeration, "CounterTriggerSource",     "Off, Line0, Line2, Line3, AcquisitionStart", {"CounterSelector"}},
        {Enumeration, "CounterTriggerActivation", edges, {"CounterSelector"}},
        {Integer,     "CounterDuration",          "1 0 0xFFFFFFFF", {"CounterSelector"}},

        {Enumeration, "LineMode",                 "Input, Output", {"LineSelector"}},
        {Enumeration, "LineSource",               "Off, ExposureActive, FlashActive, UserOutput1, UserOutput2, "
                                                  "UserOutput3, PWM0, Counter0Active", {"LineSelector"}},
        {Boolean,     "LineInverter",             "0", {"LineSelector"}},
        {Float,       "LineNoiseFilterDuration",  "0 0 65535", {"LineSelector"}},
        {Boolean,     "UserOutputValue",          "0", {"UserOutputSelector"}},
        {Enumeration, "FlashReference",           "ExposureActive"},
        {Float,       "FlashStartDelay",          "0 0 1000000 1"},
        {Float,       "FlashDuration",            "0 0 1000000 1"},
        {Float,       "TimerDelay",               "0 0 1000000000 1"},
        {Float,       "TimerDuration",            "0 0 1000000000 1"},
        {Float,       "PWMFrequency",             "1000 1 10000"},
        {Integer,     "PWMDutyCycle",             "50 0 100"},
        {Enumeration, "PWMTriggerSource",         "Off, UserOutput0"},
        {Enumeration, "PWMTriggerActivation",     "LevelHigh, LevelLow"},
    };
}

// The selectors named in Settings stand here, apart from ColorCorrectionMatrix, which is a setting
// itself. The names have to match letter for letter, since the rows are tied together by text
// alone.
std::vector<Row> Controls(bool color)
{
    // A monochrome camera has AnalogAll and no other channel, so Gain has a single value there.
    // LUTIndex runs from 0 to 127 and LUTValue in Settings to 4095, which makes a table of 128
    // values of 12 bits. A file of the greatest FileSize, 512, takes eight accesses of the fixed
    // FileAccessLength, 64. I2CRegisterAddress ends at 0xFFFF, the most that the two bytes allowed
    // by I2CRegisterAddressLength can hold.
    return {
        {Enumeration, "GainSelector",             color ? "AnalogAll, AnalogRed, AnalogGreen, AnalogBlue" : "AnalogAll"},
        {Enumeration, "BlackLevelSelector",       "All"},
        {Enumeration, "ColorCorrectionMatrixValueSelector",
                                                  "Gain00, Gain01, Gain02, Gain10, Gain11, Gain12, Gain20, Gain21, Gain22"},
        {Enumeration, "LUTSelector",              "Raw"},
        {Integer,     "LUTIndex",                 "0 0 127"},
        {Enumeration, "TriggerSelector",          "ExposureStart"},
        {Enumeration, "CounterSelector",          "Counter0, Counter1"},
        {Integer,     "CounterValue",             "fixed 0", {"CounterSelector"}},
        {Command,     "CounterReset",             "1"},
        {Enumeration, "LineSelector",             "Line0, Line1, Line2, Line3"},
        {Boolean,     "LineStatus",               "fixed 0", {"LineSelector"}},
        {Integer,     "LineStatusAll",            "fixed 0"},
        {Enumeration, "UserOutputSelector",       "UserOutput0, UserOutput1, UserOutput2, UserOutput3"},
        {Enumeration, "PWMSelector",              "PWM0"},

        {Command,     "AcquisitionStart",         "1"},
        {Command,     "AcquisitionStop",          "1"},
        {Integer,     "TLParamsLocked",           "0 0 1"},
        {Integer,     "PayloadSize",              "fixed 0"},
        {Integer,     "DeviceLinkCalculatedThroughput", "fixed 0"},
        {Command,     "DeviceReset",              "1"},

        {Enumeration, "UserSetSelector",          "Default, UserSet0, UserSet1"},
        {Command,     "UserSetLoad",              "locked 1"},
        {Command,     "UserSetSave",              "1"},

        {Enumeration, "FileSelector",             "UserData1, UserData2"},
        {Enumeration, "FileOpenStatus",           "fixed Close, Read, Write"},
        {Enumeration, "FileOpenMode",             "Read, Write"},
        {Enumeration, "FileOperationSelector",    "Open, Close, Read, Write"},
        {Command,     "FileOperationExecute",     "1"},
        {Enumeration, "FileOperationStatus",      "fixed Success, Failure"},
        {Integer,     "FileSize",                 "fixed 0 0 512"},
        {Integer,     "FileAccessLength",         "fixed 64"},
        {Register,    "FileAccessBuffer",         "0"},

        {Enumeration, "I2COperationSelector",     "Read, Write"},
        {Integer,     "I2CDataLength",            "1 0 8"},
        {Integer,     "I2CData",                  "0"},
        {Integer,     "I2CAddress",               "0 0 255"},
        {Integer,     "I2CRegisterAddress",       "0 0 0xFFFF"},
        {Integer,     "I2CRegisterAddressLength", "1 0 2"},
        {Boolean,     "I2CAckPollingEnable",      "0"},
        {Command,     "I2COperationExecute",      "1"},
        {Enumeration, "I2COperationStatus",       "fixed Ready, Timeout, Error"},
    };
}

// Describes the camera from its sensor type and its settings. DeviceUserID starts as the camera's
// number but isn't marked as fixed, unlike the other rows that have a value. The network flag
// decides the prefix of the model name and the link speed.
std::vector<Row> Identity(const simulation::Imager &camera, bool network)
{
    // pixelSize counts hundredths, so its row appends an exponent instead of dividing: 345 becomes
    // 345e-2, which is 3.45. PixelColorFilter lists four patterns for a colour sensor, and
    // AddCameraFeatures later matches it to the pixel format.
    const formats::SensorType &type = camera.model.type;
    return {
        {Integer,     "SensorWidth",              "fixed " + to_string(type.width)},
        {Integer,     "SensorHeight",             "fixed " + to_string(type.height)},
        {Float,       "SensorPixelHeight",        "fixed " + to_string(type.pixelSize) + "e-2"},
        {Enumeration, "SensorShutterMode",        "fixed Global"},
        {Enumeration, "PixelColorFilter",         camera.IsColor() ? "fixed BayerRG, BayerGR, BayerGB, BayerBG" : "fixed None"},
        {String,      "SensorName",               "fixed " + SensorName(camera)},
        {Float,       "DeviceClockFrequency",     "fixed 74250000"},
        {String,      "DeviceUserID",             to_string(camera.settings.cameraId)},
        {String,      "DeviceModelName",          (network ? "fixed GV-" : "fixed U3-") + std::string(type.name) + '-' +
                                                  type.VariantOf(camera.settings.sensorId)},
        {String,      "DeviceVendorName",         "fixed ORVO stand-in"},
        {String,      "DeviceFamilyName",         "fixed DQ-RJ"},
        {String,      "DeviceFirmwareVersion",    "fixed 2.10.1"},
        {Float,       "DeviceTemperature",        "fixed 41.5"},
        {Integer,     "DeviceLinkSpeed",          network ? "fixed 125000000" : "fixed 500000000"},
        {Enumeration, "DeviceOpticalFilterType",  "fixed HQ"},

        {Boolean,     "CoupledBinning",           ""}, // one factor for both directions
        {Boolean,     "CoupledTimes",             ""}, // no frame rate for which the exposure is too long
        {Boolean,     "LoadsInPart",              ""}, // a file that is refused: all before its wrong line
        {Integer,     "StartDelay",               ""}, // ms from the start to the first frame
        {Integer,     "AddedBytes",               ""}, // to each frame, behind its image
        {Integer,     "Drop",                     ""}, // which frame from now is lost on its way
        {Integer,     "LogicBoardType",           ""},
        {Integer,     "LogicBoardFirehare",       ""},
        {Integer,     "ConnectorBoardType",       ""},
        {Integer,     "ConnectorBoardFirehare",   ""},
        {Integer,     "SensorBoard",              ""},
        {Integer,     "SensorBoardFirehare",      ""},
        {Integer,     "UsableOffsetX",            ""},
        {Integer,     "UsableOffsetY",            ""},
        {Integer,     "TransferQueueMaxBlockCount", ""},
        {Integer,     "TransferQueueCurrentBlockCount", ""},
    };
}

// Gives each camera of the network addresses of its own by adding its number to a common base.
// Number 1 ends in 2, the first of the interface's range, and 253 in 254, its last. Number 0 would
// repeat the addresses of the interface itself, and from 255 on the sum would leave the subnet of
// hostMask.
std::vector<Row> Addresses(size_t number)
{
    // The hardware address has the same base as the one written in hexadecimal in OfInterface, so
    // a change of one needs the other.
    return {
        {Integer,     "GevMACAddress",            "fixed " + to_string(0x02'00'00'E2'00'00 + number)},
        {Integer,     "GevDeviceIPAddress",       "fixed " + to_string(hostAddress + number)},
        {Integer,     "GevDeviceSubnetMask",      "fixed " + to_string(hostMask)},
        {Boolean,     "GevCurrentIPConfigurationDHCP", "0"},
        {Boolean,     "GevCurrentIPConfigurationPersistentIP", "0"},
        {Integer,     "GevPersistentIPAddress",   address},
        {Integer,     "GevPersistentSubnetMask",  address},
        {Integer,     "GevPersistentDefaultGateway", address},
    };
}

// Uses the same hostAddress and hostMask as Addresses, so that cameras and interface lie in one
// subnet. The rows of the selected camera start at 0, as there is none at first: DeviceCount is 0
// and DeviceSelector allows 0 alone.
std::vector<Row> OfInterface()
{
    return {
        {Integer,     "DeviceCount",              "fixed 0"},
        {Integer,     "DeviceSelector",           "0 0 0"},
        {String,      "DeviceSerialNumber",       "fixed 0"},

        {Integer,     "GevInterfaceSubnetIPAddress", "fixed " + to_string(hostAddress)},
        {Integer,     "GevInterfaceSubnetMask",   "fixed " + to_string(hostMask)},
        {Integer,     "GevInterfaceGateway",      "fixed 0"},
        {Integer,     "GevInterfaceMACAddress",   "fixed 0x020000E20000"},
        {Boolean,     "AdapterDHCPEnabled",       "fixed 0"},
        {Integer,     "AdapterAutoconfigIPRangeBegin", "fixed 192.168.10.2"},
        {Integer,     "AdapterAutoconfigIPRangeEnd", "fixed 192.168.10.254"},

        // Of the selected camera.
        {Integer,     "GevDeviceMACAddress",      "fixed 0"},
        {Integer,     "GevDeviceIPAddress",       "fixed 0"},
        {Integer,     "GevDeviceSubnetMask",      "fixed 0"},
        {Enumeration, "GevDeviceIPConfigurationStatus", "fixed LLA, DHCP, PersistentIP"},
        {Integer,     "DevicePersistentIPAddress", "fixed 0"},
        {Integer,     "DevicePersistentSubnetMask", "fixed 0"},
        {Integer,     "DevicePairedHostMACAddress", "fixed 0"},
        {Integer,     "DevicePairedHostIPAddress", "fixed 0"},
        {Integer,     "GevDeviceForceIPAddress",  address},
        {Integer,     "GevDeviceForceSubnetMask", address},
        {Integer,     "GevDeviceForceGateway",    address},
        {Command,     "GevDeviceForceIP",         "1"},
    };
}
// clang-format on

} // namespace

// The corrections at the end read and set features by name, so they have to stay behind the
// tables. Each of them looks first whether the feature is there, and those for the filter and the
// matrix leave a configured one as it is.
void AddCameraFeatures(Features &features, const simulation::Imager &camera, size_t number)
{
    const std::string &section = camera.settings.section;
    const formats::SensorType &type = camera.model.type;
    const bool network = camera.settings.boardType == networkBoard, color = camera.IsColor();
    // Clears the lowest bits so that the greatest size is a multiple of the step in its row: a
    // sensor of 1942 x 1217 offers 1940 x 1216.
    features.Add(Life::Setting, Settings(to_string(type.width & ~3), to_string(type.height & ~1), color),
                 section);
    features.Add(Life::Passing, Controls(color), section);
    features.Add(Life::Lasting, Identity(camera, network), section);
    if (network) features.Add(Life::Lasting, Addresses(number), section);

    // Takes the filter from the pixel format, so that the two agree. The first entry, BayerRG,
    // gives the length of 7 that all four patterns share: BayerRG12 is cut to BayerRG. A format
    // that isn't a Bayer one leaves the row's own value.
    if (const Feature *filter = features.Find("PixelColorFilter"); filter && !filter->isConfigured && color)
        if (const std::string &format = features.Get("PixelFormat").text; format.starts_with("Bayer"))
            features.Set(filter->name, {0, format.substr(0, filter->entries[0].size())});

    // Values that differ between the entries of a selector.
    if (const Feature *mode = features.Find("LineMode"); mode && std::ranges::count(mode->entries, "Output"))
        features.Set("LineMode", "Line1", {0, "Output"});
    // Makes both matrices the identity. A key joins the entries of the two selectors with a slash,
    // in the order in which the row names them, so the loops set HQ/Gain00, HQ/Gain11 and
    // HQ/Gain22, then the same three of Custom0. The other places keep the row's 0.
    for (const std::string matrix : {"HQ/Gain", "Custom0/Gain"})
        for (const char *diagonal : {"00", "11", "22"})
            if (const Feature *value = features.Find("ColorCorrectionMatrixValue");
                value && !value->isConfigured)
                features.Set(value->name, matrix + diagonal, {1});
}

void AddInterfaceFeatures(Features &features) { features.Add(Life::Passing, OfInterface()); }

} // namespace standin
