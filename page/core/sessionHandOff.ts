// Who keeps the account's sign-in after a change: the page's own, the core's, or neither.
import { type Session, sessionLineage } from "../../src/watch/crew/account/session.ts";

export interface HandOffFacts {
  /** The core refreshes its session itself. */
  readonly coreRefreshes: boolean;
  readonly coreReady: boolean;
  readonly page: Session | null;
  readonly core: Session | null;
  /** The sign-in that the backend refused to the core, by its lineage. */
  readonly refused: string | null;
  /** The sign-ins that were signed out on this page. */
  readonly signedOut: ReadonlySet<string>;
}

/** Give the core the page's, which may be none; take the core's; sign out here; or leave both. */
export type HandOff = "hand-page" | "take-core" | "drop-page" | "none";

const lineage = (session: Session) => sessionLineage(session.accessToken);

export function sessionHandOff({ coreRefreshes, coreReady, page, core, refused, signedOut }: HandOffFacts): HandOff {
  if (!coreReady || page?.accessToken === core?.accessToken) return "none";
  if (!coreRefreshes) return "hand-page";
  if (page && core) return lineage(page) === lineage(core) ? "take-core" : "hand-page";
  if (page) return lineage(page) === refused ? "drop-page" : "hand-page";
  return core && signedOut.has(lineage(core)) ? "hand-page" : "take-core";
}
