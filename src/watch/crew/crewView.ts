// What the page and the core read of the crew: the crew link's view of it.
import type { CrewInstrumentsView } from "../../crew/crewInstrumentStore.ts";
import type { CrewFix, CrewPosition } from "../../ops/boatPosition.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { CrewAis } from "../collision/coreCollision.ts";
import type { Session } from "./account/session.ts";

/** Ages are as of its `at`. */
export interface CrewView extends CrewInstrumentsView {
  readonly self: { readonly id: string; readonly trackShare: boolean };
  readonly crew: { readonly crewId: string } | null;
  /** All but this device. */
  readonly members: readonly CrewMemberView[];
  readonly ais: readonly CrewAis[];
  readonly call?: CallView | null;
  /** The sign-in that the link uses; absent where the page keeps it fresh. */
  readonly session?: Session | null;
  /** The lineage of the sign-in that the server refused. */
  readonly sessionRefused?: string | null;
}

export interface CrewMemberView extends CrewPosition {
  readonly alarmSources?: AlarmSources;
  readonly trackShare: boolean;
  readonly fix: (CrewFix & { readonly ageMs: number }) | null;
}

/** The call with another device of the crew. */
export interface CallView {
  readonly id: string;
  readonly phase: "dialing" | "ringing" | "answered" | "ended";
}
