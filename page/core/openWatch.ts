// The watch as the page has it: its core, and what sounds and speaks for it here.
import { AlarmAudio } from "../platform/alarmAudio.ts";
import { Speaker } from "../platform/speaker.ts";
import type { CoreHandle } from "./coreHandle.ts";
import { tellBattery } from "./deviceBattery.ts";
import { openCore } from "./openCore.ts";
import type { ServiceBridge } from "./serviceBridge.ts";
import { SpeechBridge } from "./speechBridge.ts";
import { WatchSound } from "./watchSound.ts";

export interface PageWatch {
  readonly core: CoreHandle;
  /** On a desktop alone. */
  readonly service: ServiceBridge | undefined;
  readonly audio: AlarmAudio;
  readonly sound: WatchSound;
  readonly speaker: Speaker;
}

/** Once for each page. Alarms sound from then on, as soon as the user has touched the page. */
export function openWatch(): PageWatch {
  const { core, service } = openCore();
  const speaker = new Speaker();
  const audio = new AlarmAudio(speaker);
  const sound = new WatchSound(core, audio, service);
  // A phone's host speaks itself, also while no page is there.
  if (core.where !== "phone") new SpeechBridge(core, speaker);
  void tellBattery(core);
  return { core, service, audio, sound, speaker };
}
