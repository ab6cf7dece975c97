// Who sounds the watch: this page, or the desktop's main process while it can.
import { noticeOf } from "../../src/coreHost/userRequests.ts";
import { SOUND_PRIORITY } from "../../src/sound/alarmSounds.ts";
import { DEADMAN } from "../../src/watch/present/deadman.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import type { AlarmAudio } from "../platform/alarmAudio.ts";
import type { CoreHandle, CoreStanding } from "./coreHandle.ts";
import type { ServiceBridge } from "./serviceBridge.ts";
import { isWatchMarked } from "./watchMark.ts";

type SoundedCore = Pick<CoreHandle, "where" | "onHost" | "onStanding" | "command">;

export class WatchSound {
  private readonly core: SoundedCore;
  private readonly audio: AlarmAudio;
  private readonly service: ServiceBridge | undefined;
  private last: CoreOutput | undefined;
  private isOurs: boolean;
  private toldAudible: boolean | undefined;
  private hasToldLost = false;
  private quiet: ReturnType<typeof setTimeout> | undefined;

  /** A phone's host sounds everything itself. `service`: on a desktop. */
  constructor(core: SoundedCore, audio: AlarmAudio, service: ServiceBridge | undefined) {
    this.core = core;
    this.audio = audio;
    this.service = service;
    this.isOurs = core.where === "page";
    core.onHost((output) => {
      this.last = output;
      if (this.isOurs) this.sound(output);
    });
    service?.onEvent("sound-fault", ({ on }) => this.setSoundFault(on === true));
    // On a desktop the main process sounds it.
    if (core.where !== "page") return;
    audio.onStateChange(() => this.tellAudible());
    core.onStanding(({ state }) => {
      this.tellLost(state);
      if (state !== "running") return;
      this.toldAudible = undefined;
      this.tellAudible();
    });
  }

  /** This page sounds the sirens. */
  get pageSounds(): boolean {
    return this.isOurs;
  }

  /** The main process cannot sound them, or can again. */
  setSoundFault(on: boolean): void {
    if (this.service === undefined || on === this.isOurs) return;
    this.isOurs = on;
    if (!on) this.audio.silence();
    else if (this.last !== undefined) this.present(this.last);
  }

  /** Lets the user hear a volume of the anchor siren. Answers whether it was played. */
  async playSirenSample(level: number, ms: number): Promise<boolean> {
    if (this.service === undefined) {
      this.audio.playSample(level, ms);
      if (this.core.where === "phone") this.tellPlayback(ms);
      return this.audio.running;
    }
    if (this.isOurs) return false;
    try {
      await this.service.call("alarm.sample", { level, ms });
      return true;
    } catch {
      return false;
    }
  }

  /** The phone rings for calls by itself. */
  private tellPlayback(ms: number): void {
    clearTimeout(this.quiet);
    this.core.command({ type: "sound.playback", priority: SOUND_PRIORITY.alarm });
    this.quiet = setTimeout(() => this.core.command({ type: "sound.playback", priority: -1 }), ms);
  }

  /** A siren that the browser holds back has not sounded yet. */
  private tellAudible(): void {
    const on = this.audio.running;
    if (on === this.toldAudible) return;
    this.toldAudible = on;
    this.core.command({ type: "anchor.audible", on });
  }

  /** A watch is set, and no core runs that could say it: this page does, once. */
  private tellLost(state: CoreStanding["state"]): void {
    if (state === "starting") return;
    const isLost = (state === "failed" || state === "silent-tab") && isWatchMarked();
    if (isLost && !this.hasToldLost) this.audio.playAlarm(DEADMAN.sound, 0);
    this.hasToldLost = isLost;
  }

  private sound(output: CoreOutput): void {
    this.present(output);
    for (const request of output.requests) {
      const notice = noticeOf(request, output.state.lastMonotonicMs);
      if (notice === undefined) continue;
      const { tone, words: text } = notice;
      const lang = typeof request.lang === "string" ? request.lang : "en";
      this.audio.playNotice(tone, text === undefined ? null : { text, lang });
    }
  }

  private present({ sound, state }: CoreOutput): void {
    this.audio.playAlarm(sound, state.lastMonotonicMs);
  }
}
