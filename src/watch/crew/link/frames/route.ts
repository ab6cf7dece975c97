// Whom a frame is for, and how hard it is tried.
import type { FrameRoute } from "../../transport/routes.ts";
import type { ItemKind } from "../../wire/crewItem.ts";
import type { SendHow } from "../linkState.ts";

/** Kinds on which an alarm or a claim may depend: unless told otherwise they go at once, on every way. */
export const URGENT_KINDS: ReadonlySet<ItemKind> = new Set([
  "raise",
  "silence",
  "doc",
  "call",
  "lnk",
  "cam",
  "wire-table",
  "wire-want",
]);

export const GRID_ROUTE = { urgent: true, beat: true } as const satisfies FrameRoute;

/** Null for nobody: then nothing is sent. */
export function frameRoute(members: readonly string[], others: readonly string[]): FrameRoute | null {
  if (members.length === 0) return null;
  return members.length === others.length ? {} : { to: members };
}

/** Without any recipients in `how`: everybody, also those that have just stopped being members. */
export function routeOf(how: SendHow, urgentKind: boolean, others: readonly string[]): FrameRoute | null {
  const { to, only, grid, urgent = urgentKind } = how;
  const listed = to ? frameRoute(to, others) : {};
  const recipients = only === undefined ? listed : { to: [only] };
  return recipients && { ...recipients, ...(grid ? GRID_ROUTE : urgent && { urgent }) };
}

/** Names the frame that fills up for a route. An urgent one goes on every way, so all of them share one. */
export function routeKey({ to, urgent, beat }: FrameRoute): string {
  if (urgent) return beat ? "!~" : "!";
  return to ? [...to].sort().join(",") : "*";
}
