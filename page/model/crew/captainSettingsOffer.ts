// Offers the captain's boat and anchoring settings to the other devices, and publishes this device's where it is captain.
import { chartAlarmOn, isGroundAlarmMode, sounderAlarmOn } from "../../../src/compute/depthAlarmSettings.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { type BoatParams, CAPTAIN_SETTING_KEYS, VESSEL_SETTING_KEYS } from "../../../src/settings/boatParams.ts";
import type { OwnCrewView } from "../../../src/watch/crew/crewView.ts";
import type { SettingValue } from "../../../src/watch/crew/document/crewDoc.ts";

export type CaptainKey = (typeof CAPTAIN_SETTING_KEYS)[number];
export type CaptainValues = { readonly [Key in CaptainKey]?: SettingValue };

export interface CaptainOffer {
  /** "change": the captain changed something meanwhile. */
  readonly reason: "differ" | "change";
  readonly keys: readonly CaptainKey[];
  readonly captain: CaptainValues;
  readonly mine: CaptainValues;
}

export interface CaptainOfferHost {
  readonly selfId: () => string;
  readonly params: () => BoatParams;
  readonly vesselId: () => string;
  /** The boat's figures will follow the crew's by themselves: they are no question. */
  readonly figuresWait?: () => boolean;
  readonly publish: (values: CaptainValues, vesselId: string) => void;
  /** Takes values over on this device. */
  readonly apply: (values: CaptainValues) => void;
  readonly show: (offer: CaptainOffer | null) => void;
  readonly kept: { readonly get: () => string | null; readonly set: (text: string) => void };
  readonly now?: () => number;
}

/** The captain's changes settle for so long before they are offered. */
export const SETTLE_MS = 20_000;
/** A choice to keep one's own value is good for so long. */
const KEPT_MS = 90 * 24 * 3600_000;

type Crew = Pick<OwnCrewView, "crewId" | "captainId" | "captainSettings">;

const valuesOf = (record: Readonly<Record<string, unknown>>): CaptainValues =>
  Object.fromEntries(CAPTAIN_SETTING_KEYS.flatMap((key) => (key in record ? [[key, record[key] ?? null]] : [])));

const differing = (a: CaptainValues, b: CaptainValues): CaptainKey[] =>
  CAPTAIN_SETTING_KEYS.filter((key) => (a[key] ?? null) !== (b[key] ?? null));

export class CaptainSettingsOffer {
  private readonly host: CaptainOfferHost;
  private readonly now: () => number;
  private crew: Crew | null = null;
  private seen: CaptainValues | null = null;
  /** The captain's values at the last answer: only what changed since is compared. */
  private baseline: CaptainValues | null = null;
  private changedAt = Number.NEGATIVE_INFINITY;
  private published = "";
  private timer: ReturnType<typeof setTimeout> | undefined;
  current: CaptainOffer | null = null;

  constructor(host: CaptainOfferHost) {
    this.host = host;
    this.now = host.now ?? Date.now;
  }

  crewChanged(crew: Crew | null): void {
    const isSame = crew?.crewId === this.crew?.crewId;
    this.crew = crew;
    if (!isSame || !crew) this.reset();
    if (!crew) return;
    if (crew.captainId === this.host.selfId()) {
      this.reset();
      this.paramsChanged();
      return;
    }
    const values = this.captainValues();
    if (!values || (this.seen && differing(this.seen, values).length === 0)) return;
    const isFirst = this.seen === null;
    this.seen = values;
    if (isFirst) this.offer("differ");
    else this.offerSettled(crew.captainSettings?.at ?? this.now());
  }

  /** This device's own settings are others now. */
  paramsChanged(): void {
    const { crew, host } = this;
    if (!crew || crew.captainId !== host.selfId()) return;
    const { captainSettings: record } = crew;
    const theirs = record?.values.vesselId;
    const vesselId = host.vesselId();
    // The crew sails another boat than the one that is in use here.
    if (vesselId === "" || (typeof theirs === "string" && theirs !== "" && theirs !== vesselId)) return;
    const mine = valuesOf({ ...host.params() });
    const isPublished = record?.by === host.selfId() && theirs === vesselId;
    if (isPublished && differing(valuesOf(record.values), mine).length === 0) return;
    // The core answers with another record; until then the same is not sent again.
    const text = JSON.stringify([crew.crewId, record?.at, vesselId, mine]);
    if (text !== this.published) host.publish(mine, vesselId);
    this.published = text;
  }

  answer(taken: readonly CaptainKey[]): void {
    const { current: offer, crew, host } = this;
    if (!offer || !crew) return;
    this.withdraw();
    this.baseline = offer.captain;
    const kept = this.readKept();
    const keys = offer.keys.filter((key) => taken.includes(key));
    for (const key of offer.keys) {
      if (keys.includes(key)) kept.delete(keptKey(crew, key));
      else kept.set(keptKey(crew, key), { value: offer.captain[key] ?? null, at: this.now() });
    }
    host.kept.set(JSON.stringify(Object.fromEntries(kept)));
    if (keys.length > 0) host.apply(Object.fromEntries(keys.map((key) => [key, offer.captain[key]])));
  }

  /** The user has just chosen this device's own value: the captain's present one is not offered over it. */
  keepMine(crew: Crew, key: CaptainKey): void {
    const kept = this.readKept();
    kept.set(keptKey(crew, key), { value: crew.captainSettings?.values[key] ?? null, at: this.now() });
    this.host.kept.set(JSON.stringify(Object.fromEntries(kept)));
  }

  private reset(): void {
    clearTimeout(this.timer);
    this.withdraw();
    this.seen = null;
    this.baseline = null;
    this.changedAt = Number.NEGATIVE_INFINITY;
  }

  private withdraw(): void {
    if (!this.current) return;
    this.current = null;
    this.host.show(null);
  }

  /** A burst of changes is one offer. */
  private offerSettled(writtenAt: number): void {
    clearTimeout(this.timer);
    this.withdraw();
    const now = this.now();
    const sinceMs = now - this.changedAt < SETTLE_MS ? 0 : Math.max(0, now - writtenAt);
    this.changedAt = now;
    const waitMs = SETTLE_MS - sinceMs;
    if (waitMs <= 0) this.offer("change");
    else this.timer = setTimeout(() => this.offer("change"), waitMs);
  }

  private captainValues(): CaptainValues | null {
    const { captainSettings, captainId } = this.crew ?? {};
    return captainSettings && captainSettings.by === captainId ? valuesOf(captainSettings.values) : null;
  }

  private offer(reason: CaptainOffer["reason"]): void {
    const { crew, baseline, host } = this;
    const captain = this.captainValues();
    if (!crew || !captain) return;
    const mine = valuesOf({ ...host.params() });
    const kept = this.readKept();
    const following: readonly CaptainKey[] = host.figuresWait?.() ? VESSEL_SETTING_KEYS : [];
    const keys = differing(captain, mine).filter(
      (key) =>
        key in captain &&
        !following.includes(key) &&
        !(key === "groundAlarmMode" && endsAlarm(captain, host.params())) &&
        (baseline === null || captain[key] !== baseline[key]) &&
        kept.get(keptKey(crew, key))?.value !== captain[key],
    );
    if (keys.length === 0) {
      this.baseline = captain;
      return;
    }
    this.current = { reason, keys, captain, mine };
    host.show(this.current);
  }

  private readKept(): Map<string, { readonly value: unknown; readonly at: number }> {
    const stored = parseJson(this.host.kept.get());
    const now = this.now();
    const rows = Object.entries(isRecord(stored) ? stored : {});
    return new Map(
      rows.flatMap(([key, row]) => {
        if (!isRecord(row) || !isFiniteNumber(row.at) || row.at > now || now - row.at > KEPT_MS) return [];
        return [[key, { value: row.value, at: row.at }] as const];
      }),
    );
  }
}

/** An alarm of this device's own is ended by another question alone, which knows whether the captain's device watches. */
function endsAlarm({ groundAlarmMode }: CaptainValues, mine: BoatParams): boolean {
  const theirs = { groundAlarmMode: isGroundAlarmMode(groundAlarmMode) ? groundAlarmMode : "off" } as const;
  return [chartAlarmOn, sounderAlarmOn].some((isOn) => isOn(mine) && !isOn(theirs));
}

const keptKey = ({ crewId, captainId }: Crew, key: CaptainKey): string => [crewId, captainId, key].join("|");
