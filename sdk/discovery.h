// How cameras are found: each of the two producers has one system, and that has one interface.
#pragma once
#include "stream.h"
#include <list>
#include <thread>

namespace standin {

// The callbacks for one kind of event.
template <class Function> class Callbacks {
public:
    Handle Add(Function function, void *context)
    {
        Require(function && context, Code::invalidAddress, "There is no function to call, or no context");
        callbacks.push_back({reinterpret_cast<Handle>(added++), function, context});
        return callbacks.back().handle;
    }
    void Remove(Handle handle)
    {
        Require(callbacks.remove_if([=](const Callback &callback) { return callback.handle == handle; }),
                Code::invalidHandle, "There is no such callback");
    }
    // Calls them on another thread and waits, with the world's lock held. So a callback that calls the SDK
    // hangs, as it may with the real one.
    void Call(auto... arguments) const
    {
        for (const Callback &callback : callbacks)
            std::thread(callback.function, arguments..., callback.context).join();
    }

private:
    struct Callback {
        Handle handle; // counts from 0 in each list of callbacks
        Function function;
        void *context;
    };
    std::list<Callback> callbacks;
    uintptr_t added = 0;
};

struct Descriptor : Object {
    std::string id;
};

// A camera as it was found. It lives until an update reports that the camera is lost.
struct DeviceDescriptor : Descriptor {
    explicit DeviceDescriptor(std::shared_ptr<Camera> camera);
    int32_t AccessStatus() const;

    const std::shared_ptr<Camera> camera;
    const uint32_t life = camera->life;
    std::pair<int32_t, std::string> reported; // its access status and its name at the last update
    Callbacks<talvo::ChangedCallback> changed;
};

struct Events {
    Callbacks<talvo::FoundCallback> found;
    Callbacks<talvo::LostCallback> lost;
};

class Interface : public NodeMap, public Events, private Features {
public:
    explicit Interface(bool network);
    void Update();
    Features &GetFeatures() override { return *this; }
    bool Exists() const override { return network; }

private:
    Range RangeOf(const Feature &feature) override;
    void Refresh(const std::string &name) override;
    void Follow(const std::string &name) override;
    Camera *SelectedCamera();

    const bool network;
    std::list<DeviceDescriptor> devices;
};

struct InterfaceDescriptor : Descriptor {
    bool network = false;
};

struct System : Object, Events {
    explicit System(bool network) : network(network) {}
    void Update();

    const bool network;
    std::optional<InterfaceDescriptor> descriptor;
};

// A producer is also the descriptor of its system.
struct Producer : Object {
    static constexpr std::string_view paths[] = {"/stand-in/orvo_u3vgentl.cti",
                                                 "/stand-in/orvo_gevgentl.cti"};
    explicit Producer(std::string_view path);
    bool IsForNetwork() const { return path == paths[1]; }

    const std::string path;
};

// The cameras of simulation.ini. They keep what was stored in them as long as that file stays the same.
void ConnectCameras();

} // namespace standin
