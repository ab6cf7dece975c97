// The sound of this device's anchorings: when it is recorded, the last minutes of it, and what is kept of each anchoring.
import { AnchoringRecording } from "./anchoringRecording.ts";
import { type AudioTimeline, NO_SOUND, ringTimeline } from "./audioTimeline.ts";
import { DropAudioCapture } from "./dropAudioCapture.ts";
import { DropAudioStore } from "./dropAudioStore.ts";
import { RecordSoundSetting } from "./recordSoundSetting.ts";
import { whyNoSound } from "./whyNoSound.ts";

/** A browser opens the microphone again at none but these. */
const TOUCHES = ["pointerup", "keydown"] as const;

export class DropAudio {
  readonly setting = new RecordSoundSetting();
  readonly capture = new DropAudioCapture();
  readonly recording = new AnchoringRecording({ store: new DropAudioStore(), sound: () => this.capture.sound });

  constructor() {
    const { setting, capture } = this;
    setting.onRing.add(({ runs, isOn, mayStart }) => {
      capture.setEnabled(runs, isOn);
      if (mayStart) void capture.start();
    });
    for (const touch of TOUCHES) {
      window.addEventListener(touch, () => capture.resumeFromGesture(), { capture: true, passive: true });
    }
  }

  /** The last minutes. */
  recent(now: number): AudioTimeline {
    const { sound } = this.capture;
    return sound ? ringTimeline(sound.spans(now), sound) : NO_SOUND;
  }

  /** Why this device has no sound of a moment, in words. `kept`: that of the anchoring; null where the last minutes are meant. */
  whyNone(at: number, kept: AudioTimeline | null): string {
    const { setting, capture, recording } = this;
    const startedAt = kept?.spans[0]?.t0 ?? capture.status(Date.now()).startedAt;
    const isLost = kept !== null && recording.lostSound;
    return whyNoSound({ isOn: setting.isOn, runs: setting.ringRuns, startedAt, isLost }, at);
  }
}
