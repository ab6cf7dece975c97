// The commands whose type begins "crew.", as a page sends them.
import type { BoatParams } from "../../settings/boatParams.ts";

export type CrewCommand =
  /** The account's session ends soon. */
  | { readonly type: "crew.refresh-session" }
  /** How far aft of the bow this device is when the anchor drops and when it is set, metres. */
  | {
      readonly type: "crew.from-bow";
      readonly fromBow: { readonly drop: number | null; readonly set: number | null };
    }
  /** An edit of the crew's boat. `at`: when it was made, ISO. */
  | {
      readonly type: "crew.vessel";
      readonly id: string;
      readonly name: string;
      readonly values: Partial<BoatParams>;
      readonly at?: string;
    };
