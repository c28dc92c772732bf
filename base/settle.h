// Draws may wait to be painted together with others. Whoever reads, writes or frees pixels or texels that they need
// calls settle() first; who frees vertices calls settleVertices(), after which most go on waiting.
#pragma once

// A back end that lets draws wait.
class Waiting {
 public:
  Waiting(const Waiting&) = delete;
  Waiting& operator=(const Waiting&) = delete;
  // Paints all that waits here.
  virtual void settle() = 0;
  // Paints what reads vertices of meshes where they lie.
  virtual void settleVertices() {}

 protected:
  Waiting() : next_(first_) { first_ = this; }
  ~Waiting() {
    Waiting** place = &first_;
    while (*place != this) place = &(*place)->next_;
    *place = next_;
  }
  // Something waits now.
  static void wait() { any_ = true; }

 private:
  friend void settle();
  friend void settleVertices();
  Waiting* next_;
  static inline Waiting* first_ = nullptr;
  static inline bool any_ = false;
};

// Paints all that waits.
inline void settle() {
  if (!Waiting::any_) return;
  Waiting::any_ = false;
  for (Waiting* w = Waiting::first_; w; w = w->next_) w->settle();
}

inline void settleVertices() {
  if (!Waiting::any_) return;
  for (Waiting* w = Waiting::first_; w; w = w->next_) w->settleVertices();
}
