// What the crew's screens tell once: what others did, and why a command given here cannot be carried out.
import type { CrewStepContext } from "../../context.ts";
import type { CrewCommandType } from "../crewCommand.ts";
import type { NoticeBody } from "../crewView.ts";
import { randomId } from "../randomId.ts";
import type { LinkState } from "./linkState.ts";

const NOTICES_KEPT = 16;

type Noticing = Pick<LinkState, "notices" | "viewDirty">;

export function notice(link: Noticing, c: CrewStepContext, body: NoticeBody): void {
  link.notices = [...link.notices, { id: randomId(c), ...body }].slice(-NOTICES_KEPT);
  link.viewDirty = true;
}

/** A command that cannot be carried out is never dropped without a word. `why`: in words. */
export function refuse(link: Noticing, c: CrewStepContext, command: CrewCommandType, why: string): void {
  notice(link, c, { kind: "refused", command, why });
  c.log("crew-refused", { command, why });
}
