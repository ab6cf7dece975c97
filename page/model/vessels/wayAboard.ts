// How this device comes aboard a vessel that it keeps in its list.

export interface VesselFacts {
  /** Another account's. */
  readonly isOthers: boolean;
  /** The name of another device of this account that is aboard her, which may be empty; null: none is. */
  readonly ownDevice: string | null;
  /** The name of somebody else who is aboard. */
  readonly person: string | null;
}

/** "begin": with a crew of its own. "ask": `who` lets it in. "invite": somebody aboard has to invite it, and hears no question. */
export type WayAboard = { readonly way: "begin" | "invite" } | { readonly way: "ask"; readonly who: string };

/** Devices aboard answer their own account and her owner alone. Of another's boat nobody begins a second crew. */
export function wayAboard({ isOthers, ownDevice, person }: VesselFacts): WayAboard {
  const who = ownDevice ?? (isOthers ? null : person);
  return who === null ? { way: isOthers ? "invite" : "begin" } : { way: "ask", who };
}
