// The audio library's player pulls: it reads a stream when the device has room. An
// application pushes. Between them is a queue that the player reads as a stream without an
// end, waiting in the read when the application has nothing.
//
// The writer is held back by what is still to be heard, in the queue and in the device, so
// that what a guest writes now is heard soon.

#include "audio/stream.h"

#include <algorithm>
#include <deque>
#include <thread>

namespace audio {

namespace format = zoruduzo::format;

// What has been pushed and not yet been taken by the player.
class PcmQueue final : public format::Stream {
 public:
  PcmQueue(int64_t rate, int64_t channels) : channels_(channels), rate_(rate) {}

  void put(std::span<const float> frames, int64_t rate) {
    std::lock_guard lock(mu_);
    if (chunks_.empty() || chunks_.back().rate != rate) chunks_.push_back({rate});
    auto& samples = chunks_.back().samples;
    samples.insert(samples.end(), frames.begin(), frames.end());
    cond_.notify_all();
  }
  // The end of the sound, once all has been read.
  void finish() { set(eof_, true); }
  // Ends every read at once while it is on.
  void interrupt(bool on) { set(broken_, on); }

  nanoseconds held() {
    std::lock_guard lock(mu_);
    int64_t time = 0;
    for (const Chunk& c : chunks_)
      time += std::ssize(c.samples) / channels_ * 1'000'000'000 / c.rate;
    return nanoseconds(time);
  }

  format::Info info() override {
    std::lock_guard lock(mu_);
    return {.SampleRate = rate_, .Channels = channels_, .Bits = 32, .Codec = "pcm_f32"};
  }
  format::ReadResult Read(std::span<float> buf) override;
  Err SeekFrame(int64_t) override { return format::ErrNotSeekable; }

 private:
  struct Chunk {
    int64_t rate;
    std::deque<float> samples = {};
  };
  void set(bool& flag, bool to) {
    std::lock_guard lock(mu_);
    flag = to;
    cond_.notify_all();
  }

  const int64_t channels_;
  std::mutex mu_;
  std::condition_variable cond_;
  std::deque<Chunk> chunks_;  // one for each change of rate; none is empty
  int64_t rate_;              // that the player knows of
  bool eof_ = false, broken_ = false;
};

format::ReadResult PcmQueue::Read(std::span<float> buf) {
  std::unique_lock lock(mu_);
  cond_.wait(lock, [&] { return !chunks_.empty() || eof_ || broken_; });
  if (broken_ || chunks_.empty()) return {0, format::EndOfFile};
  Chunk& chunk = chunks_.front();
  if (rate_ != chunk.rate) {
    rate_ = chunk.rate;
    return {0, format::ErrChanged};
  }
  const int64_t frames = std::min(chunk.samples.size(), buf.size()) / channels_;
  const auto end = chunk.samples.begin() + frames * channels_;
  std::copy(chunk.samples.begin(), end, buf.begin());
  chunk.samples.erase(chunk.samples.begin(), end);
  if (chunk.samples.empty()) chunks_.pop_front();
  return {frames};
}

// ---- The stream ----

static constexpr base::ErrorValue kInvalid{"audio: invalid frames or rate"};
static bool goodrate(int64_t rate) { return rate >= 1000 && rate <= 768000; }

Result<std::shared_ptr<Stream>> NewStream(std::shared_ptr<zoruduzo::player::Output> out,
                                          StreamConfig cfg) {
  if (!out) return Err("audio: nil output");
  if (!goodrate(cfg.Rate) || cfg.Channels < 1 || cfg.Channels > 8 || cfg.Latency < nanoseconds(0))
    return Err("audio: invalid stream format");
  if (cfg.Latency == nanoseconds(0)) cfg.Latency = std::chrono::milliseconds(100);
  std::shared_ptr<Stream> stream(new Stream(std::move(out), cfg));
  if (Err err = stream->start()) return err;
  return stream;
}

Stream::Stream(std::shared_ptr<zoruduzo::player::Output> out, StreamConfig cfg)
    : out_(std::move(out)), cfg_(cfg), queue_(std::make_shared<PcmQueue>(cfg.Rate, cfg.Channels)) {}

Stream::~Stream() { Close(); }

Err Stream::start(bool suspended) {
  auto player = std::make_shared<Player>(out_);
  player->SetMode(zoruduzo::player::AsIs);
  Err err = player->Load(queue_);
  if (!err) err = player->Play(suspended);
  if (!err) player_ = std::move(player);
  return err;
}

Err Stream::err() {
  std::lock_guard lock(mu_);
  if (closed_) return ErrStreamClosed;
  if (!player_) return Err("audio: output is unavailable");
  if (player_->state() != zoruduzo::player::Stopped) return {};
  const Err err = player_->err();
  return err ? err : Err("audio: output stopped");
}

nanoseconds Stream::Buffered() {
  std::lock_guard lock(mu_);
  return queue_->held() + (player_ ? player_->Buffered() : nanoseconds(0));
}

Err Stream::Put(std::span<const float> frames, int64_t rate) {
  if (!goodrate(rate) || frames.size() % cfg_.Channels) return kInvalid;
  std::lock_guard lock(mu_);
  if (closed_) return ErrStreamClosed;
  if (!frames.empty()) queue_->put(frames, rate);
  return {};
}

Err Stream::Write(std::span<const float> frames, int64_t rate, nanoseconds poll, const Wait& wait) {
  if (frames.size() % cfg_.Channels) return Err("audio: partial frame");
  if (!goodrate(rate)) return kInvalid;
  while (!frames.empty()) {
    if (Err failed = err()) return failed;
    const int64_t room = (cfg_.Latency - Buffered()).count() * rate / 1'000'000'000;
    if (room <= 0) {
      if (Err failed = wait(poll)) return failed;
      continue;
    }
    const auto next = frames.first(std::min<size_t>(room * cfg_.Channels, frames.size()));
    if (Err failed = Put(next, rate)) return failed;
    frames = frames.subspan(next.size());
  }
  return {};
}

void Stream::Suspend() {
  std::lock_guard lock(mu_);
  if (player_) player_->Pause();
}

Err Stream::Resume() {
  std::lock_guard lock(mu_);
  if (closed_) return ErrStreamClosed;
  return player_ ? player_->Play() : Err("audio: output is unavailable");
}

Err Stream::Reopen(bool suspended) {
  std::lock_guard lock(mu_);
  if (closed_) return ErrStreamClosed;
  if (auto old = std::exchange(player_, nullptr)) {
    queue_->interrupt(true);
    old->Close();
    queue_->interrupt(false);
  }
  return start(suspended);
}

Err Stream::Drain(nanoseconds timeout, nanoseconds tail) {
  std::shared_ptr<Player> player;
  {
    std::lock_guard lock(mu_);
    if (std::exchange(closed_, true)) return {};
    player = player_;
  }
  queue_->finish();
  if (player && player->Wait(timeout)) std::this_thread::sleep_for(tail);
  return Close();
}

Err Stream::Close() {
  std::shared_ptr<Player> player;
  {
    std::lock_guard lock(mu_);
    closed_ = true;
    player = player_;
  }
  queue_->finish();
  return player ? player->Close() : Err();
}

}  // namespace audio
