// Drives the microphone into the ring of the last minutes. Nothing here fails: what goes wrong is told in words.
import { t } from "../../../src/i18n/index.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { DropAudioRing, type RingSound } from "./dropAudioRing.ts";
import type { WebRingCapture } from "./ringCapture/webRingCapture.ts";

export const APP = { app: "Quillomarn" } as const;

/** Why there is no sound though it is wanted. "hidden": the page was not shown, and only a touch may start it again. */
export type CaptureFailure = "unsupported" | "no-mic" | "denied" | "no-memory" | "failed" | "hidden";

export interface CaptureStatus {
  readonly isEnabled: boolean;
  readonly isRunning: boolean;
  /** Wall ms of the oldest sound that is held; null without any. */
  readonly startedAt: number | null;
  readonly failure: CaptureFailure | null;
}

/** As it is: a voice call's filters would take the rattle of the chain away. */
const MICROPHONE: MediaTrackConstraints = {
  channelCount: 1,
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
};

export class DropAudioCapture {
  readonly changed = new Listeners<void>();
  private ring: DropAudioRing | null = null;
  private capture: WebRingCapture | null = null;
  private isEnabled = false;
  private isStarting = false;
  private failure: CaptureFailure | null = null;

  constructor() {
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "hidden") this.pageHidden();
    });
  }

  get isRunning(): boolean {
    return this.capture !== null || this.isStarting;
  }

  /** What was recorded; null before anything was. */
  get sound(): RingSound | null {
    return this.ring;
  }

  status(now: number): CaptureStatus {
    const { isEnabled, isRunning, failure, ring } = this;
    return { isEnabled, isRunning, failure, startedAt: ring?.spans(now)[0]?.t0 ?? null };
  }

  /** `holdsSound`: what was recorded stays for as long as the ring is. */
  setEnabled(on: boolean, holdsSound: boolean): void {
    this.failure = null;
    this.isEnabled = on;
    if (!on) {
      this.stop();
      if (!holdsSound) this.ring = null;
    }
    this.changed.tell();
  }

  async start(): Promise<void> {
    if (this.isRunning) return;
    if (!("AudioWorkletNode" in globalThis) || !navigator.mediaDevices) {
      this.fail("unsupported");
      return;
    }
    this.isStarting = true;
    this.changed.tell();
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: MICROPHONE });
      await this.record(stream);
    } catch (error) {
      this.failure = failureOf(error);
      const isRefused = this.failure === "denied" || this.failure === "no-mic";
      console.warn(isRefused ? "audio buffer: microphone refused" : "audio buffer: capture did not start", error);
    }
    this.isStarting = false;
    this.changed.tell();
  }

  private async record(stream: MediaStream): Promise<void> {
    const isWanted = () => this.isEnabled && document.visibilityState !== "hidden";
    const release = () => {
      for (const track of stream.getTracks()) track.stop();
    };
    let capture: WebRingCapture;
    try {
      const { WebRingCapture } = await import("./ringCapture/webRingCapture.ts");
      this.ring ??= new DropAudioRing();
      capture = new WebRingCapture(this.ring, () => this.ended(capture));
    } catch (error) {
      release();
      throw error;
    }
    if (!isWanted()) {
      release();
      return;
    }
    await capture.start(stream);
    // It was switched off, or the page hidden, while the microphone opened.
    if (!isWanted()) {
      capture.stop();
      return;
    }
    this.capture = capture;
    this.failure = null;
  }

  /** The user touched the page: that may open the microphone again, unless it was refused. */
  resumeFromGesture(): void {
    const mayTry = this.failure === null || this.failure === "hidden";
    if (this.isEnabled && !this.isRunning && mayTry) void this.start();
  }

  private ended(capture: WebRingCapture): void {
    if (this.capture !== capture) return;
    this.capture = null;
    this.changed.tell();
  }

  private pageHidden(): void {
    if (!this.isRunning) return;
    this.stop();
    this.fail("hidden");
  }

  private fail(failure: CaptureFailure): void {
    this.failure = failure;
    this.changed.tell();
  }

  private stop(): void {
    this.capture?.stop();
    this.capture = null;
  }
}

function failureOf(error: unknown): CaptureFailure {
  if (error instanceof RangeError) return "no-memory";
  const name = error instanceof DOMException ? error.name : "";
  if (name === "NotFoundError") return "no-mic";
  return name === "NotAllowedError" || name === "SecurityError" ? "denied" : "failed";
}

/** In full, where the user looks for the reason. */
export function captureFailureWords(failure: CaptureFailure): string {
  switch (failure) {
    case "unsupported":
      return t("ops.audio.notInBrowser");
    case "no-mic":
      return t("ops.audio.noMic");
    case "denied":
      return t("ops.audio.micDenied");
    case "no-memory":
      return t("ops.audio.noMemory");
    case "hidden":
      return t("ops.audio.stopsOffScreen", APP);
    case "failed":
      return t("ops.audio.couldNotStart");
  }
}
