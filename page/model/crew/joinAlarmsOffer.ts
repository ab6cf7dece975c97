// Asks once in each crew whether this device's own alarms go off, where the captain's device watches by the same ones.
// They come back when that no longer does.

/** The alarms that each device has for itself; the anchor's is the crew's. */
export type OwnAlarm = "grounding" | "sounder" | "weather";

/** A captain's phone that is started anew, or out of reach for a moment, is back by then. */
export const LOST_MS = 5 * 60_000;

export interface JoinAlarmsHost {
  /** Null while nobody knows. */
  readonly captainId: () => string | null;
  readonly selfId: () => string;
  /** Those that are on here. */
  readonly on: () => readonly OwnAlarm[];
  /** Whether the captain's device is heard and watches by the same alarm. */
  readonly captainWatches: (alarm: OwnAlarm) => boolean;
  /** Another question is on the screen. */
  readonly busy: () => boolean;
  readonly show: (alarms: readonly OwnAlarm[] | null) => void;
  readonly turnOff: (alarms: readonly OwnAlarm[]) => void;
  /** The captain's device no longer watches by these: they go on again here, and the user is told. */
  readonly turnOn: (alarms: readonly OwnAlarm[]) => void;
  /** Whether there is anything to watch now. */
  readonly isNeeded: (alarm: OwnAlarm) => boolean;
  /** Those that went off here since the captain's device watches. */
  readonly left: { readonly get: () => readonly OwnAlarm[]; readonly set: (alarms: readonly OwnAlarm[]) => void };
  /** The crew for which the question is settled; empty for none. */
  readonly asked: { readonly get: () => string; readonly set: (crewId: string) => void };
}

export class JoinAlarmsOffer {
  private readonly host: JoinAlarmsHost;
  private crewId: string | null = null;
  current: readonly OwnAlarm[] | null = null;
  private lostTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(host: JoinAlarmsHost) {
    this.host = host;
  }

  /** @param crewId null without a crew */
  check(crewId: string | null): void {
    const { host } = this;
    this.judgeLeft();
    if (crewId !== this.crewId) {
      this.withdraw();
      if (crewId === null) host.asked.set("");
      this.crewId = crewId;
    }
    if (this.current && !this.current.every((alarm) => host.captainWatches(alarm))) {
      // Nobody may be talked out of the only watch by a question that has stood for a while.
      this.withdraw();
      host.asked.set("");
    }
    if (crewId === null || host.asked.get() === crewId || this.current) return;
    const captain = host.captainId();
    if (captain === null) return;
    const on = host.on();
    if (captain === host.selfId() || on.length === 0) {
      host.asked.set(crewId);
      return;
    }
    const alarms = on.filter((alarm) => host.captainWatches(alarm));
    // While the captain's device watches by none of them, this one may be the only watch: a later view asks.
    if (alarms.length === 0 || host.busy()) return;
    host.asked.set(crewId);
    this.current = alarms;
    host.show(alarms);
  }

  answer(off: boolean): void {
    const alarms = this.current;
    if (!alarms) return;
    this.withdraw();
    if (!off) return;
    this.host.left.set(alarms);
    this.host.turnOff(alarms);
  }

  private get lost(): readonly OwnAlarm[] {
    const { left, isNeeded, captainWatches } = this.host;
    return left.get().filter((alarm) => isNeeded(alarm) && !captainWatches(alarm));
  }

  private judgeLeft(): void {
    if (this.lost.length === 0) {
      clearTimeout(this.lostTimer);
      this.lostTimer = undefined;
    } else this.lostTimer ??= setTimeout(() => this.takeBack(), LOST_MS);
  }

  private takeBack(): void {
    this.lostTimer = undefined;
    const { host, lost } = this;
    host.left.set(host.left.get().filter((alarm) => !lost.includes(alarm)));
    // The user may have turned one on by hand.
    const off = lost.filter((alarm) => !host.on().includes(alarm));
    if (off.length > 0) host.turnOn(off);
  }

  private withdraw(): void {
    if (!this.current) return;
    this.current = null;
    this.host.show(null);
  }
}
