// The thread that brings each frame from the driver's slot into an image of the application, and wakes the
// threads that wait for the frame. It holds no lock while it converts or while code of the application runs.
#pragma once
#include "device/capture/cameraimages.h"
#include "device/capture/control.h"
#include "device/capture/facts.h"
#include "device/capture/parking.h"
#include "device/capture/pool.h"
#include "device/capture/queue.h"
#include "device/renderer/engine.h"
#include "oslib/time.h"

namespace CapEng {

// A function of the application that sees each raw frame before it is converted, and may change it.
struct ImageCallback {
    decltype(VxCallback::function) function = nullptr;
    void *context = nullptr;
};

class FrameThread {
public:
    // What the frames are and what they are to become. Everything here changes only under a Rest.
    struct Delivery {
        renderer::ImageDescriptor conversion; // without the buffers
        size_t offset = 0;                    // of the first sample in a slot
        size_t imageBytes = 0;                // without the trailer
        bool toOwnImage = false;              // of the library, in place of the ring
        bool exclusive = false;      // a long operation takes the frames, and nobody else hears of them
        bool namesPixelType = false; // each frame names its own, which may be a substitute
        bool trailer = false, sequencerTrailer = false;
        uint32_t trustedFlags = 0; // mask for the trailer's renderer::conversionflags
        uint32_t linesBelow = 0;   // that the board adds to those of the picture
        ImageCallback callback;
    };

    FrameThread(CaptureControl &control, CImgMemPool &pool, ImageStore &images, renderer::CEngine &engine,
                ImageQueue &queue, CameraImages &cameraImages, CaptureEvents &events, FrameRepairer *repairer)
        : control(control), pool(pool), images(images), engine(engine), queue(queue),
          cameraImages(cameraImages), events(events), repairer(repairer)
    {
    }
    ~FrameThread() { Stop(); }

    void Start();
    void Stop() noexcept;

    // While an object of this class lives, the frame thread stands still between two frames. On the frame
    // thread itself, as in a callback, it does nothing after AwaitRest, and else fails: accessDenied.
    class Rest {
    public:
        explicit Rest(FrameThread &frames, bool awaited = false); // awaited: after AwaitRest
        ~Rest()
        {
            if (reclaiming) frames.parking.Release();
        }
        Rest(const Rest &) = delete;

    private:
        FrameThread &frames;
        std::unique_lock<std::mutex> reclaiming;
    };
    // To be called before the first step that can't be taken back. In a callback it fails with accessDenied
    // unless the thread rests soon: two cameras whose callbacks call each other would wait for ever.
    // Afterwards a Rest may wait without limit, as a callback that begins later fails here itself.
    void AwaitRest();
    bool IsThisThread() const { return std::this_thread::get_id() == threadId; }
    Delivery delivery;

    // A driver may want all its slots back before it takes a new configuration: between ReclaimSlots and
    // Resume the thread stands still and touches none.
    void ReclaimSlots();
    void Resume();

    // Frames that have come but were not delivered, while the driver makes no new ones. Discard gives them
    // back, but those of software triggers are delivered; call it after AwaitRest. The frame thread itself
    // may call both, too.
    bool HasUndelivered();
    void Discard();
    void BeginRequest(); // forgets how the last request ended
    // The result of the first frame of a request; timeout when the time ran out or the camera went.
    KEM_RETURN_CODE WaitFor(uint32_t request, std::optional<std::chrono::milliseconds> limit);
    void EndWait();          // ends WaitFor with success, though no frame has come
    void Interrupt(bool on); // while on, waits end as if their time had run out: the camera went
    // While the sum is above 0, waits end as if their time had run out.
    void AddWaitBan(int count);
    bool HasWaitBan() const;
    bool WaitUntilResting(std::chrono::milliseconds limit) { return parking.WaitUntilResting(limit); }

    // The next frame that goes to the screen goes into the ring, too. Returns the request's number, for the
    // wait. A wait that fails withdraws it.
    uint32_t AskToSteal(uint32_t colorMode);
    KEM_RETURN_CODE WaitForStolen(uint32_t request, std::chrono::milliseconds limit);

    void ExpectTriggered(int more); // frames that a software trigger starts
    // While the driver makes no new frames, after AwaitRest: those that haven't come are no longer expected.
    void CutOffTriggered();
    bool TakeCutOff(); // whether there were any since the last call

    // What the application has had of its frames, and what it still waits for. A long operation puts it
    // aside, and so brings the application neither frames nor losses.
    struct Account {
        uint32_t arrived = 0;                  // request of the last frame that came, good or bad
        int triggered = 0;                     // frames started by software triggers and not delivered yet
        bool cutOff = false;                   // such a frame, before it came
        oslib::Clock::time_point late = {};    // then those that haven't come are forgotten
        std::optional<uint32_t> stealing = {}; // the colour mode of the frame to steal
        VxCaptureErrors errors{};

        void Add(uint32_t request, uint32_t frames); // that have come, good or bad
    };
    Account Exchange(const Account &next);
    void ForgetExpected(); // the frames that an ended capture hasn't brought

    // Whether a frame of this request or of a later one has come, good or bad.
    bool HasFrameSince(uint32_t start) const;
    double GetFramesPerSecond() const;
    VxCaptureErrors GetErrors() const;
    void ResetErrors();

    std::atomic<uint32_t> backlogLimit = 0; // frames that may wait before one is left out; 0: any
    // Off while a call waits for the first frame of its request, and gets the failure itself.
    std::atomic<bool> reportsErrors = true;

private:
    struct Outcome {
        KEM_RETURN_CODE code = error::none;
        uint8_t errorClass = 0; // also without a code: the frame was shown, but could not be stolen
        int image = 0;          // id of the image with the frame; negative: the checksum was wrong; 0: none
        bool ringComplete = false;
        std::optional<KEM_RETURN_CODE> stolen = {}; // how that went, if the frame was to be stolen
    };
    struct Times {
        uint64_t frameNumber = 0, deviceTime = 0, startUs = 0, endUs = 0;
    };

    void Run();
    void Handle(const CImgMemPool::Completion &completion);
    void Drop(const CImgMemPool::Completion &completion);
    KEM_RETURN_CODE FetchAll();
    void OnImageKept(const devicedriver::CompletionRecord &record);
    void OnFailure(const devicedriver::CompletionRecord &record);
    Outcome Deliver(const CImgMemPool::Completion &completion);
    Outcome Convert(const CImgMemPool::Slot &slot, const devicedriver::ImageInformation &information);
    void Fill(const CImgMemPool::Slot &slot, const devicedriver::ImageInformation &information, Image &image,
              uint32_t colorMode);
    std::optional<KEM_RETURN_CODE> Steal(const CImgMemPool::Slot &slot,
                                         const devicedriver::ImageInformation &information);
    renderer::ImageDescriptor ConversionOf(const CImgMemPool::Slot &slot,
                                           const devicedriver::ImageInformation &information,
                                           const Image &target) const;
    bool IsDamaged(const CImgMemPool::Slot &slot) const;
    void ReadTrailer(const CImgMemPool::Slot &slot, devicedriver::ImageInformation &information);
    void ReadArea(const CImgMemPool::Slot &slot, devicedriver::ImageInformation &information) const;
    uint32_t MissedBefore(const CImgMemPool::Slot &slot) const;
    void CallApplication(const CImgMemPool::Slot &slot, const devicedriver::ImageInformation &information,
                         const Image &target) const;
    void Arrive(uint32_t request, uint32_t frames = 1);
    void EndSteal(KEM_RETURN_CODE code);
    void Announce(const Outcome &outcome);
    void RaiseEvent(CaptureEvent event, uint32_t detail = 0);
    void OnFrameLost(uint32_t errorClass, uint32_t detail, bool here = false); // here: in the library itself
    void RecordCaptureError(uint32_t errorClass, uint32_t detail);
    void Publish(uint32_t request, KEM_RETURN_CODE code);

    CaptureControl &control;
    CImgMemPool &pool;
    ImageStore &images;
    renderer::CEngine &engine;
    ImageQueue &queue;
    CameraImages &cameraImages;
    CaptureEvents &events;
    FrameRepairer *const repairer; // may be null

    std::thread thread;
    std::atomic<std::thread::id> threadId; // none: it doesn't run
    std::atomic<bool> stopping = false;
    ParkingPlace parking;
    std::mutex reclaiming;               // held while changing what the thread works with
    std::atomic<bool> reclaimed = false; // the thread stands still because the driver wanted its slots back

    struct Counter {
        uint32_t last = 0;
        uint32_t Advance(uint32_t value);
    } missed, seconds;        // of the trailer
    uint32_t lastRefused = 0; // request whose refusal was reported

    mutable std::mutex mutex; // guards the rest
    std::condition_variable published;
    uint32_t request = 0; // number of the request whose first frame ended with the result
    KEM_RETURN_CODE result = error::none;
    bool waitEnded = false, interrupted = false;
    int waitBans = 0;
    Account account;
    uint32_t lastSteal = 0, servedSteal = 0, endedSteal = 0; // numbers of requests
    KEM_RETURN_CODE stolen = error::none;                    // how the ended one went
    Times previous, current;
};

} // namespace CapEng
