// How whoever was called last is called once more: the way that the last call went.
import type { LiveBoat } from "../../../src/social/liveBoat.ts";
import type { CrewMemberView } from "../../../src/watch/crew/crewView.ts";
import type { AccountCalls } from "./accountCalls.ts";
import type { CallController } from "./callController.ts";
import type { FlotillaCallChannels } from "./flotillaCallChannels.ts";

export interface CallAgainHost {
  readonly controller: Pick<CallController, "current" | "startCall">;
  readonly accounts: Pick<AccountCalls, "accountOf" | "place">;
  readonly channels: Pick<FlotillaCallChannels, "reaches">;
  readonly members: () => readonly Pick<CrewMemberView, "id">[];
  readonly boats: () => readonly Pick<LiveBoat, "callToken">[];
}

/** `id`: a device, or the token by which a boat is rung. Null: there is no way to them now. */
export function callAgain(host: CallAgainHost, id: string): (() => void) | null {
  const { controller, accounts, channels, members, boats } = host;
  const account = accounts.accountOf(controller.current.callId);
  if (account !== null) return () => void accounts.place(account);
  const isThere =
    members().some((member) => member.id === id) ||
    boats().some(({ callToken }) => callToken === id) ||
    channels.reaches(id);
  return isThere ? () => void controller.startCall([id]) : null;
}
