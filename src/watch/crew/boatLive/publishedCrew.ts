// Who of the crew is aboard, and what the boat's server is told of them.
import type { InstrumentSelection } from "../../../crew/crewInstrumentStore.ts";
import type { OwnFix } from "../../../position/boatPosition.ts";
import type { CrewMemberView } from "../crewView.ts";

const ABOARD_FIX_MS = 120_000;
export const PUBLISHED_DEVICES_MAX = 12;
const TEXT_MAX = 32;

export interface AboardSelf {
  readonly id: string;
  readonly ashore: boolean;
  readonly trackShare: boolean;
  readonly fixAgeMs: number | null;
}

export interface PublishedDevice {
  readonly device: string;
  readonly name: string;
  readonly kind: string;
  readonly aboard: boolean;
}

/** A computer has no GPS, but hears the boat's on her own network. What the crew relays reaches it anywhere. */
export function aboardFixAgeMs(own: OwnFix | null, { snapshot, sources }: InstrumentSelection, t: number) {
  const heard = sources.position ? undefined : snapshot.position;
  const times = [own, heard].flatMap((fix) => (fix ? [fix.time] : []));
  return times.length > 0 ? t - Math.max(...times) : null;
}

const isFresh = (ageMs: number | null | undefined): boolean =>
  typeof ageMs === "number" && ageMs >= 0 && ageMs < ABOARD_FIX_MS;

/** The devices aboard with a fresh position that share their track, this one first. */
export function aboardIds(
  self: AboardSelf,
  members: readonly Pick<CrewMemberView, "id" | "trackShare" | "aboard" | "fix">[],
): string[] {
  const others = members.filter(
    ({ id, trackShare, aboard, fix }) => id !== self.id && trackShare && aboard?.ashore !== true && isFresh(fix?.ageMs),
  );
  const isAboard = self.id !== "" && !self.ashore && self.trackShare && isFresh(self.fixAgeMs);
  return [...(isAboard ? [self.id] : []), ...others.map(({ id }) => id)];
}

export const publishableCrew = (
  devices: readonly { readonly id: string; readonly name: string; readonly kind: string }[],
  aboard: readonly string[],
): PublishedDevice[] =>
  devices.slice(0, PUBLISHED_DEVICES_MAX).map(({ id, name, kind }) => ({
    ...{ device: id, name: cut(name), kind: cut(kind), aboard: aboard.includes(id) },
  }));

const cut = (text: string): string => text.trim().slice(0, TEXT_MAX).trim();
