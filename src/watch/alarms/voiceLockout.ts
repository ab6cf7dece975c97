// Says an alarm's words once: not again while what is wrong lasts, nor for five minutes after.
import { voiceTag } from "../../i18n/index.ts";
import { isRecord } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { type AlarmSound, SPEECH_MAX_MS } from "../present/alarmSound.ts";
import { SPOKEN_KEYS, type SpokenKey, spoken } from "../present/alarmWords.ts";
import { type AlarmDecision, type AlarmFacts, spokenOn } from "../present/arbitrate.ts";

const VOICE_LOCKOUT_MS = 300_000;

/** Wall times, so that a restart changes nothing. */
interface Said {
  readonly at: number;
  /** When what was wrong was first seen gone; null while it is there. */
  readonly cleared: number | null;
}

export type VoiceSnapshot = { readonly [Key in SpokenKey]?: Said };

export class VoiceLockout {
  private readonly said = new Map<SpokenKey, Said>();

  /** The decision's sound, with its words where they may be said now, and whether the lockout changed. */
  voice(
    t: number,
    facts: AlarmFacts,
    { sound, spoken: key }: AlarmDecision,
  ): { sound: AlarmSound | null; changed: boolean } {
    const changed = this.age(t, new Set(spokenOn(facts)));
    // The siren says its own words within its cycle.
    if (key === null || sound === null || sound.cycle || this.said.has(key)) return { sound, changed };
    this.said.set(key, { at: t, cleared: null });
    const speech = { id: `${key}@${t}`, text: spoken(key), lang: voiceTag(), maxMs: SPEECH_MAX_MS };
    return { sound: { ...sound, speech }, changed: true };
  }

  private age(t: number, on: ReadonlySet<SpokenKey>): boolean {
    let changed = false;
    for (const [key, said] of this.said) {
      // The wall clock may have been set back.
      const at = Math.min(said.at, t);
      if (said.cleared !== null && t - said.cleared >= VOICE_LOCKOUT_MS && t - at >= VOICE_LOCKOUT_MS) {
        this.said.delete(key);
        changed = true;
        continue;
      }
      const cleared = on.has(key) ? null : Math.min(said.cleared ?? t, t);
      if (cleared !== said.cleared) changed = true;
      if (cleared !== said.cleared || at !== said.at) this.said.set(key, { at, cleared });
    }
    return changed;
  }

  snapshot(): VoiceSnapshot {
    return Object.fromEntries(this.said);
  }

  restore(stored: unknown): void {
    this.said.clear();
    if (!isRecord(stored)) return;
    for (const key of SPOKEN_KEYS) {
      const said = Object.hasOwn(stored, key) ? stored[key] : null;
      if (isRecord(said) && isFiniteNumber(said.at)) {
        this.said.set(key, { at: said.at, cleared: finiteOrNull(said.cleared) });
      }
    }
  }
}
