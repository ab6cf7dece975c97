// One change of the crew's document, as its writer sends it to the others.
import type { JsonRecord } from "../../../json.ts";
import type { SharedAnchor } from "../../anchor/sharedAnchor.ts";
import type { BoatTrack, TrackStart } from "./boatTrack.ts";
import type { CrewEpoch, MemberCellValues, MemberStatus } from "./crewDoc.ts";
import type { Hlc } from "./hlc.ts";

export interface CrewDocUpdate {
  readonly schema: 1;
  readonly op: {
    /** Writer, number and stamp in one text. */
    readonly id: string;
    /** The writer's member id. */
    readonly actor: string;
    /** One more than the writer's last. */
    readonly seq: number;
    readonly hlc: Hlc;
  };
  readonly patch: DocPatch;
}

export type DocPatch =
  | { readonly t: "track"; readonly track: BoatTrack }
  | ({ readonly t: "track-start" } & TrackStart)
  /** Null: the anchor is raised. */
  | { readonly t: "anchor"; readonly anchor: SharedAnchor | null }
  | { readonly t: "captain"; readonly id: string }
  | MemberPatch
  /** What is no setting is left out when the document takes it. */
  | { readonly t: "captain-settings"; readonly values: JsonRecord }
  | ({ readonly t: "epoch" } & CrewEpoch);

/** A cell that is absent stays as it is; one given as null is written. */
export type MemberPatch = {
  readonly t: "member";
  readonly id: string;
  readonly joinedAt?: Hlc;
  readonly invitedBy?: string;
  readonly name?: string;
  readonly status?: MemberStatus;
} & Partial<MemberCellValues>;
