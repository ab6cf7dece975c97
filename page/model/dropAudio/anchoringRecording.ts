// The record of one anchoring after the other: what was heard, where the boat was, and what the anchor was placed from. It
// stays on this device until a day after the anchor was raised.

import type { ArmedFrom } from "../../../src/anchoring/dropPlacement.ts";
import type { LatLon } from "../../../src/geo.ts";
import { isSamePlace } from "../../../src/watch/anchor/anchorCircle.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { timeId } from "../../run/timeId.ts";
import { type AudioTimeline, NO_SOUND, segmentTimeline } from "./audioTimeline.ts";
import { RING_RATE, type RingSound } from "./dropAudioRing.ts";
import type { DropAudioStore, DropSession } from "./dropAudioStore.ts";

const SEGMENT_MS = 60_000;
const KEPT_MS = 24 * 3600_000;
/** Nobody anchors for longer. */
const SOUND_MS = 3600_000;

interface Written {
  readonly of: RingSound | null;
  readonly sample: number;
  readonly segments: number;
}

const NOTHING_WRITTEN: Written = { of: null, sample: 0, segments: 0 };

export interface RecordingParts {
  readonly store: Pick<DropAudioStore, keyof DropAudioStore>;
  /** What the microphone has recorded; null while there is none. */
  readonly sound: () => RingSound | null;
}

export class AnchoringRecording {
  readonly changed = new Listeners<void>();
  private readonly parts: RecordingParts;
  /** Of the anchoring under way, or of the anchor that is down. */
  private current: DropSession | null = null;
  /** The others. */
  private past: readonly DropSession[] = [];
  private readonly loaded: Promise<void>;
  private writes: Promise<void> = Promise.resolve();
  private timer: ReturnType<typeof setInterval> | undefined;
  /** What of a ring is written: the next sample's number; and how many segments there are. */
  private written: Written = NOTHING_WRITTEN;
  /** The disk is full, or refuses: the anchoring goes on without its sound. */
  private isSoundLost = false;

  constructor(parts: RecordingParts) {
    this.parts = parts;
    this.loaded = this.load();
  }

  private async load(): Promise<void> {
    try {
      const ids = new Set([this.current?.id]);
      this.past = (await this.parts.store.sessions()).filter(({ id }) => !ids.has(id));
    } catch (error) {
      console.warn("anchorings on this device: not read", error);
    }
    this.dropOld(Date.now());
  }

  // The anchoring under way ------------------------------------------------------------------------------------------

  start(): void {
    this.release();
    const now = Date.now();
    this.written = NOTHING_WRITTEN;
    this.isSoundLost = false;
    this.timer = setInterval(() => this.writeSound(), SEGMENT_MS);
    this.keep({ id: timeId(), startedAt: now, stoppedAt: null, tapT: null, from: null, raisedAt: null });
  }

  noteTap(tapT: number): void {
    if (this.current) this.keep({ ...this.current, tapT });
  }

  /** The anchor was set from this, or lies elsewhere since. */
  noteSet(from: ArmedFrom): void {
    if (this.current && this.current.tapT !== null) this.keep({ ...this.current, from });
  }

  end(): void {
    if (!this.current || this.current.stoppedAt !== null) return;
    clearInterval(this.timer);
    this.writeSound();
    this.keep({ ...this.current, stoppedAt: Date.now() });
  }

  /** The anchor was raised, or none was set. */
  release(): void {
    this.end();
    const { current } = this;
    if (!current) return;
    this.current = null;
    if (current.from) {
      const raised = { ...current, raisedAt: Date.now() };
      this.past = [...this.past, raised];
      this.put(raised);
    } else this.forget(current);
    this.changed.tell();
  }

  /** The anchor that the watch holds may be one that was recorded before this page opened, or before it was raised. */
  async anchorIs(anchor: LatLon | null): Promise<void> {
    await this.loaded;
    if (this.current) return;
    const now = Date.now();
    const found = anchor && this.past.findLast(({ from }) => from !== null && isSamePlace(from.anchor, anchor));
    for (const session of this.past) {
      // It was raised while no page was open, or by another device.
      if (session === found || session.from === null || session.raisedAt !== null) continue;
      const raised = { ...session, raisedAt: now };
      this.past = this.past.map((one) => (one === session ? raised : one));
      this.put(raised);
    }
    if (!found) return;
    this.past = this.past.filter((one) => one !== found);
    this.keep({ ...found, stoppedAt: found.stoppedAt ?? now, raisedAt: null });
  }

  // What is known of it ------------------------------------------------------------------------------------------------

  get session(): DropSession | null {
    return this.current;
  }

  /** What the anchor that lies there was placed from. */
  placedFrom(anchor: LatLon | null): ArmedFrom | null {
    const from = this.current?.from ?? null;
    return from && anchor && isSamePlace(from.anchor, anchor) ? from : null;
  }

  /** Its sound could not be written. */
  get lostSound(): boolean {
    return this.isSoundLost;
  }

  async timeline(): Promise<AudioTimeline> {
    const { current, parts } = this;
    if (!current) return NO_SOUND;
    await this.writes;
    try {
      return segmentTimeline(await parts.store.segments(current.id));
    } catch (error) {
      console.warn("sound of the anchoring: not read", error);
      return NO_SOUND;
    }
  }

  /** To be called now and then: sound is not kept for longer than was said. */
  dropOld(now: number): void {
    for (const session of this.past) {
      const endedAt = session.from ? session.raisedAt : session.startedAt;
      if (endedAt === null || now - endedAt < KEPT_MS) continue;
      this.past = this.past.filter((one) => one !== session);
      this.forget(session);
    }
  }

  // The store ----------------------------------------------------------------------------------------------------------

  private keep(session: DropSession): void {
    this.current = session;
    this.put(session);
    this.changed.tell();
  }

  private put(session: DropSession): void {
    this.write("session", () => this.parts.store.putSession(session));
  }

  private forget({ id }: DropSession): void {
    this.write("deletion", () => this.parts.store.deleteSession(id));
  }

  /** One after the other; a failure holds up none of those after it. */
  private write(what: string, run: () => Promise<void>): void {
    this.writes = this.writes.then(run).catch((error) => console.warn(`anchoring on this device: ${what}`, error));
  }

  /** Writes what the ring has that is not written yet. */
  private writeSound(): void {
    const { current } = this;
    const sound = this.parts.sound();
    if (!current || !sound) return;
    // Sound that was switched off and on again comes in a new ring, whose samples count anew.
    if (sound !== this.written.of) this.written = { ...this.written, of: sound, sample: 0 };
    for (const { start, n, t0 } of sound.spans(Date.now())) {
      const before = Math.ceil(((current.startedAt - t0) * RING_RATE) / 1000);
      const from = Math.max(start, start + before, this.written.sample);
      const pcm = sound.pcm(from, start + n - from);
      const at = t0 + ((from - start) * 1000) / RING_RATE;
      // By time: a device that stutters gives a piece after each gap.
      if (!pcm || this.isSoundLost || at - current.startedAt >= SOUND_MS) continue;
      const i = this.written.segments;
      this.written = { of: sound, sample: from + pcm.length, segments: i + 1 };
      const segment = {
        ...{ sessionId: current.id, i, t0: at, t1: at + (pcm.length * 1000) / RING_RATE },
        blob: new Blob([pcm]),
      };
      this.write("sound", async () => {
        if (this.isSoundLost) return;
        await this.parts.store.putSegment(segment).catch((error) => {
          this.isSoundLost = true;
          throw error;
        });
      });
    }
  }
}
