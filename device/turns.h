// Who has a graphics device. One back end at a time draws there, and keeps until then what the device lends: who wants
// it next sends the other away first. Back ends and their parts know the device only through `Turn`, so none can forget
// it.
#pragma once

#include <vector>

#include "platform/gpu/gpu.h"

namespace device {

class Player {
 public:
  // Another one is to have the device, which is still this one's here: what was drawn goes into the picture, and what
  // has to wait for more is put aside. What the device lent until the frame's end is taken back, unless the answer is
  // true: then it stays until this one comes back.
  virtual bool leave() = 0;
  // Its turn has come again. It may be amid a draw: what it had worked out for that must stay as it is.
  virtual void comeBack() = 0;

 protected:
  ~Player() = default;
};

class Turns {
 public:
  explicit Turns(gpu::Device& device) : device_(device) {}
  Turns(const Turns&) = delete;
  Turns& operator=(const Turns&) = delete;

  gpu::Device& of(Player& player) {
    if (player_ != &player) change(player);
    return device_;
  }
  bool isOf(const Player& player) const { return player_ == &player; }
  // The frame of one that has the device is over.
  void endFrame() { keepers_.empty() ? device_.endFrame() : device_.flush(); }
  // It goes for good.
  void forget(Player& player) {
    if (player_ == &player) player_ = nullptr;
    std::erase(keepers_, &player);
  }

 private:
  void change(Player& player) {
    if (player_ && player_->leave()) keepers_.push_back(player_);
    player_ = &player;
    std::erase(keepers_, &player);
    player.comeBack();
  }

  gpu::Device& device_;
  Player* player_ = nullptr;
  std::vector<Player*> keepers_;  // of what was lent to them
};

// The way to the device for a player and its parts: who goes it has the turn.
class Turn {
 public:
  Turn(Turns& turns, Player& player) : turns_(turns), player_(player) {}
  gpu::Device& operator*() const { return turns_.of(player_); }
  gpu::Device* operator->() const { return &**this; }
  bool isNow() const { return turns_.isOf(player_); }
  void endFrame() const { turns_.of(player_), turns_.endFrame(); }
  void forget() const { turns_.forget(player_); }

 private:
  Turns& turns_;
  Player& player_;
};

}  // namespace device
