// The crew's devices, this one first: their names, places and how they are heard.
import type { Contacts } from "../../../src/contacts.ts";
import { crewDeviceNames, deviceName, personName } from "../../../src/deviceNames.ts";
import type { LatLon } from "../../../src/geo.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import type { CrewMemberView, CrewView, SelfView } from "../../../src/watch/crew/crewView.ts";

export interface RosterFix extends LatLon {
  /** Wall ms. */
  readonly time: number;
}

/** "connecting": never heard. "quiet": not lately. `heardAt`: wall ms. */
export interface MemberReach {
  readonly kind: "connecting" | "wifi" | "internet" | "quiet";
  readonly heardAt: number | null;
}

/** How long ago a moment was; wall ms. */
export const ageText = (sinceMs: number, now: number): string => durationText((now - sinceMs) / 1000);

export const isUp = ({ kind }: MemberReach): boolean => kind === "wifi" || kind === "internet";

export class CrewRoster {
  readonly selfId: string;
  readonly ids: readonly string[];
  readonly captain: string | null;
  private readonly view: CrewView;
  private readonly ownFix: () => RosterFix | null;
  private readonly names: ReadonlyMap<string, string>;
  private readonly members: ReadonlyMap<string, CrewMemberView>;

  constructor(view: CrewView, ownFix: () => RosterFix | null = () => null) {
    const { self, members, crew } = view;
    this.view = view;
    this.ownFix = ownFix;
    this.selfId = self.id;
    this.ids = [self.id, ...members.map(({ id }) => id)];
    this.captain = crew?.captainId ?? null;
    this.names = crewDeviceNames([self, ...members], self.id);
    this.members = new Map(members.map((member) => [member.id, member]));
  }

  /** Nothing for this device. */
  member(id: string): CrewMemberView | undefined {
    return this.members.get(id);
  }

  has(id: string): boolean {
    return this.names.has(id);
  }

  /** The name of the person who has the device. */
  person(id: string): string {
    return personName(this.one(id)?.name);
  }

  /** The device's own name, else one for its kind. */
  device(id: string): string {
    const one = this.one(id);
    return deviceName(one?.label, one?.kind);
  }

  /** What the crew calls the device: no two are alike. */
  named(id: string): string {
    return this.names.get(id) ?? "";
  }

  label(id: string): string {
    return this.one(id)?.label.trim() ?? "";
  }

  contacts(id: string): Contacts | null {
    return this.one(id)?.contacts ?? null;
  }

  account(id: string): string | null {
    return this.one(id)?.account ?? null;
  }

  fix(id: string): RosterFix | null {
    if (id === this.selfId) return this.ownFix();
    const fix = this.member(id)?.fix;
    return fix ? { lat: fix.lat, lon: fix.lon, time: this.view.at - fix.ageMs } : null;
  }

  /** Device and person say so: this device's own verdict is the page's. */
  ashore(id: string): boolean {
    return this.member(id)?.aboard?.ashore === true;
  }

  /** Null for a device that does not watch the crew's anchor, and for this one. */
  anchor(id: string): { readonly on: boolean; readonly tied: boolean } | null {
    const alarm = this.member(id)?.alarm;
    return alarm ? { on: alarm.off !== true, tied: this.view.crew?.anchor?.tied !== undefined } : null;
  }

  link(id: string): MemberReach {
    const { path = null, quietMs = null, live = false } = this.member(id) ?? {};
    if (path === null || quietMs === null) return { kind: "connecting", heardAt: null };
    const heardAt = this.view.at - quietMs;
    return { kind: live ? (path === "lan" ? "wifi" : "internet") : "quiet", heardAt };
  }

  private one(id: string): SelfView | CrewMemberView | undefined {
    return id === this.selfId ? this.view.self : this.member(id);
  }
}
