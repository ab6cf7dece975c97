// Asks once in each crew whether this device's own alarms go off, where the captain's device watches by the same ones.

/** The alarms that each device has for itself; the anchor's is the crew's. */
export type OwnAlarm = "grounding" | "sounder" | "weather";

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
  /** The crew for which the question is settled; empty for none. */
  readonly asked: { readonly get: () => string; readonly set: (crewId: string) => void };
}

export class JoinAlarmsOffer {
  private readonly host: JoinAlarmsHost;
  private crewId: string | null = null;
  current: readonly OwnAlarm[] | null = null;

  constructor(host: JoinAlarmsHost) {
    this.host = host;
  }

  /** @param crewId null without a crew */
  check(crewId: string | null): void {
    const { host } = this;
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
    if (off) this.host.turnOff(alarms);
  }

  private withdraw(): void {
    if (!this.current) return;
    this.current = null;
    this.host.show(null);
  }
}
