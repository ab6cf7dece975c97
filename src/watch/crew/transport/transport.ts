// The local network and the relay behind one door: which way each frame goes, and how each member was last heard.
import type { CrewStepContext } from "../../context.ts";
import type { ServerFacts } from "../../core/crewContracts.ts";
import type { CoreInput } from "../../input.ts";
import type { Backend, Session } from "../account/session.ts";
import type { InternetView } from "../crewView.ts";
import type { BridgedFrame, ChannelMessage, FrameRoute, HeardBy, MemberLink, OpenRoutes } from "./routes.ts";

export interface Transport {
  /** The host's inputs that `isTransportInput` names. */
  input(c: CrewStepContext, input: CoreInput): void;
  /** Once a step, after everything that was due. */
  route(c: CrewStepContext, routes: OpenRoutes): void;
  due(): number | null;

  put(c: CrewStepContext, channel: string, sealed: Uint8Array, route: FrameRoute): void;
  /** On every way, whoever is heard. */
  post(c: CrewStepContext, channel: string, message: ChannelMessage): void;
  /** A taken frame, for members that only this device reaches. */
  bridgeOffer(c: CrewStepContext, frame: BridgedFrame): void;
  bridgeTick(c: CrewStepContext): void;

  /** A frame of the member was taken. Answers how long it had been quiet; infinite for one never heard. */
  heard(c: CrewStepContext, member: string, by: HeardBy): number;
  /** A copy of a frame taken before came by another way. */
  credit(c: CrewStepContext, member: string, by: HeardBy): void;
  /** The member answered: the way to it works. */
  reached(c: CrewStepContext, member: string): void;
  /** Without a member: all. */
  forget(member?: string): void;
  heardNow(c: CrewStepContext, member: string): boolean;
  /** Until when it counts as heard, monotonic ms; null when it does not. */
  heardUntil(c: CrewStepContext, member: string): number | null;
  /** How many of them this device hears itself. */
  reach(c: CrewStepContext, members: readonly string[]): number;
  /** `strict`: a quiet member has no longer to be heard than another. */
  link(c: CrewStepContext, member: string, strict?: boolean): MemberLink;
  /** Some member may hear this device over the relay. */
  anyoneThere(m: number): boolean;
  setQuiet(members: ReadonlySet<string>, self: boolean): void;

  readonly reachable: boolean;
  readonly internet: InternetView;
  /** Why the relay cannot be used, in words. */
  readonly problem: string | null;

  readonly server: ServerFacts;
  /** The lineage of the sign-in that the backend refused. */
  readonly sessionRefused: string | null;
  /** Once after each change of the session. */
  takeSessionChange(): boolean;
  setSession(c: CrewStepContext, session: Session | null): void;
  setBackend(c: CrewStepContext, backend: Backend): void;
  /** Refreshes it if that is due. */
  refreshSession(c: CrewStepContext): void;
  /** Tries every way again now. */
  retry(c: CrewStepContext): void;

  wantBoat(c: CrewStepContext, vesselId: string | null): void;
  sendBoat(c: CrewStepContext, beat: object): boolean;
  setListening(c: CrewStepContext, presence: object | null): void;
  wantLive(c: CrewStepContext, hashes: readonly string[]): void;
  sendLive(c: CrewStepContext, message: object): void;
}
