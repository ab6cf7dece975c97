// The watch state as changes and back: a bulky section travels only when it changed.
import { saysSame } from "../json.ts";
import type { DragView } from "./anchor/anchorView.ts";
import { joinChanges } from "./crew/account/accountInbox.ts";
import type { WatchState } from "./watchState.ts";

/** The sections sent only when they changed. Every other one is in every output in which the core has it. */
export const DELTA_SECTIONS = [
  "armed",
  "instruments",
  "instrumentSources",
  "localInstruments",
  "localAis",
  "crew",
  "crewHistory",
  "chat",
  "calls",
  "inbox",
  "service",
  "depth",
  "aboard",
  "presentation",
  "track",
  "trackFix",
  "swing",
  "lowBattery",
  "collision",
  "alarmSources",
  "weather",
] as const satisfies readonly (keyof WatchState)[];

type DeltaSection = (typeof DELTA_SECTIONS)[number];

/** A state of which sections may still be taken away. */
export type OpenState = { -readonly [Section in keyof WatchState]: WatchState[Section] };

export class WatchStateChanges {
  private readonly sent = new Map<DeltaSection, unknown>();

  /** The state without the sections that say the same as before. A view that was handed out is never changed. */
  take(state: WatchState): WatchState {
    const delta: Record<string, unknown> = {};
    for (const name in state) {
      const view = state[name as keyof WatchState];
      if (isDeltaSection(name) && view !== undefined) {
        const before = this.sent.get(name);
        this.sent.set(name, view);
        if (saysSame(before, view)) continue;
      }
      delta[name] = view;
    }
    return delta as unknown as WatchState;
  }
}

const DELTA_NAMES: ReadonlySet<string> = new Set(DELTA_SECTIONS);
const isDeltaSection = (name: string): name is DeltaSection => DELTA_NAMES.has(name);

/** One delta that stands for two that wait to be sent together. */
export function coalesceWatchState(pending: WatchState | undefined, newer: WatchState): WatchState {
  if (pending === undefined) return newer;
  const drag = newer.drag === undefined ? pending.drag : coalesceDrag(pending.drag, newer.drag);
  const inbox = pending.inbox && newer.inbox && joinChanges(pending.inbox, newer.inbox);
  return { ...pending, ...newer, ...(drag !== undefined && { drag }), ...(inbox && { inbox }) };
}

/** The whole state after a delta. What changed in the account is told with the delta that brings it, and not again. */
export function mergeWatchState(full: WatchState | undefined, delta: WatchState): WatchState {
  const told = delta.inbox ? undefined : full?.inbox;
  return { ...full, ...delta, ...(told && told.frames.length > 0 && { inbox: { ...told, frames: [] } }) };
}

/** The newer view, with the track that the older one brought while it is still the same watch, and all events. */
function coalesceDrag(older: DragView | undefined, newer: DragView): DragView {
  if (older === undefined) return newer;
  const sameWatch = older.boot === newer.boot && older.anchor?.time === newer.anchor?.time;
  const keepsTrack = sameWatch && newer.anchor !== null && newer.track === undefined;
  const events = [...(older.events ?? []), ...(newer.events ?? [])];
  return {
    ...newer,
    ...(keepsTrack && older.track !== undefined && { track: older.track }),
    ...(keepsTrack && newer.trackTail === undefined && older.trackTail && { trackTail: older.trackTail }),
    ...(events.length > 0 && { events }),
  };
}
