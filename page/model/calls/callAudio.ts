// What is heard of a call, and what a phone's own call service learns of it.
import type { CallMediaCommand } from "../../../src/watch/calls/callsCommand.ts";

export type HeardCall = Omit<Extract<CallMediaCommand, { readonly op: "start" }>, "type" | "op" | "speaker">;

export class CallAudio {
  private readonly tell: (command: CallMediaCommand) => void;
  /** The device has an ear piece and a speaker, and its host changes between them. */
  private readonly hasSpeakers: boolean;
  private readonly voices = new Map<string, HTMLAudioElement>();
  private isOn = false;
  private isSpeakerOn = false;
  private isHeld = false;

  constructor(tell: (command: CallMediaCommand) => void, hasSpeakers: boolean) {
    this.tell = tell;
    this.hasSpeakers = hasSpeakers;
  }

  /** Null where there is nothing to choose. */
  get speaker(): boolean | null {
    return this.hasSpeakers ? this.isSpeakerOn : null;
  }

  get held(): boolean {
    return this.isOn && this.isHeld;
  }

  start(call: HeardCall): void {
    if (this.isOn) return;
    this.isOn = true;
    this.tell({ type: "call.media", op: "start", ...call, speaker: this.isSpeakerOn });
  }

  setSpeaker(on: boolean): void {
    this.isSpeakerOn = on;
    if (this.isOn) this.tell({ type: "call.media", op: "speaker", on });
  }

  /** An alarm is heard over everything: until it ends nobody speaks into it. */
  hold(on: boolean): void {
    this.isHeld = on;
    for (const voice of this.voices.values()) voice.muted = on;
  }

  play(id: string, stream: MediaStream): void {
    const voice = this.voices.get(id) ?? new Audio();
    this.voices.set(id, voice);
    voice.muted = this.isHeld;
    if (voice.srcObject === stream) return;
    voice.srcObject = stream;
    voice.play().catch(() => {
      // The browser wants a touch first.
      const again = () => void voice.play().catch(() => {});
      addEventListener("pointerdown", again, { once: true, capture: true });
    });
  }

  drop(id: string): void {
    const voice = this.voices.get(id);
    this.voices.delete(id);
    if (!voice) return;
    voice.pause();
    voice.srcObject = null;
  }

  stop(): void {
    for (const id of [...this.voices.keys()]) this.drop(id);
    if (this.isOn) this.tell({ type: "call.media", op: "stop" });
    this.isOn = false;
    this.isSpeakerOn = false;
  }
}
