// Chooses the matrix that corrects a picture's colours: one of the sensor's three or the application's own,
// weakened by a factor, with a saturation.
#pragma once
#include "device/renderer/tables.h"
#include "vexo.h"
#include <cstdint>
#include <span>

namespace renderer {

class ColorCorrection {
public:
    // Takes the sensor's matrices, and the VX_COLOR_CORRECTION_... modes that it offers. The first time it
    // also chooses the one that the sensor recommends. A chosen mode that is no longer offered, once the host
    // of a watched camera sends grey, is off until it is offered again.
    void SetPresets(uint32_t modes, std::span<const Matrix, 3> matrices, uint32_t recommends);
    uint32_t GetSupported() const { return supported; } // 0: the camera has no colours to correct
    uint32_t GetRecommended() const { return recommended & supported; }

    // The mode says whether the parameter is a factor (one number) or the application's own matrix (nine). A
    // matrix that comes with VX_COLOR_CORRECTION_OFF is kept for later. Fails with unspecified for a mode
    // that isn't offered.
    void SetMode(uint32_t mode, const double *parameter = nullptr);
    uint32_t GetMode() const
    {
        const uint32_t mode = settings.mode & supported;
        return mode | (mode && settings.factor != 1 ? VX_COLOR_CORRECTION_WITH_FACTOR : 0);
    }
    double GetFactor() const { return settings.factor; }
    void SetSaturation(double u, double v); // 0 to 2; 1: as it is
    double GetSaturationU() const { return settings.saturationU; }
    double GetSaturationV() const { return settings.saturationV; }

    struct Settings {
        uint32_t mode = 0; // without the bits for a factor or a matrix
        Matrix ownMatrix = identity;
        double factor = 1, saturationU = 1, saturationV = 1;
        bool operator==(const Settings &) const = default;
    };
    const Settings &GetSettings() const { return settings; }
    void Apply(const Settings &next);

    Matrix MatrixOf(uint32_t mode) const; // without factor and saturation
    Matrix Current() const;

private:
    uint32_t supported = 0, recommended = 0;
    Matrix presets[3] = {identity, identity, identity};
    Settings settings;
};

} // namespace renderer
