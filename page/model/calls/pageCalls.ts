// The calls of this page, with all that they need of it.
import { isUuid } from "../../../src/watch/chat/chatThreads.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { openLiveTopic } from "../../backend/liveTopics.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { profileCards } from "../account/profileCards.ts";
import type { BoatRegistry } from "../boats/boatRegistry.ts";
import { AccountCalls } from "./accountCalls.ts";
import { CallAudio } from "./callAudio.ts";
import { CallController } from "./callController.ts";
import { CallWays } from "./callWays.ts";
import { coreCalls } from "./coreCalls.ts";
import { FlotillaCallChannels } from "./flotillaCallChannels.ts";
import { fetchCallRelayServers } from "./iceServers.ts";

export interface PageCalls {
  /** `startCall` with the ids of crew members, or with a boat's call token, calls them. */
  readonly controller: CallController;
  /** `place` calls an account. */
  readonly accounts: AccountCalls;
  /** Between boats of the flotillas that it is told of. */
  readonly channels: FlotillaCallChannels;
}

/**
 * Ties the parts together in the order in which they need each other: the controller first, then
 * the accounts and the channels that hand it what they hear. The core's state is read anew at each
 * question, since the crew may come or change after this ran.
 */
export function openCalls(core: CoreHandle, boats: Pick<BoatRegistry, "list" | "ringTokens">): PageCalls {
  const ways = new CallWays();
  const self = () => core.watchState?.crew?.self;
  const nameOf = (id: string): string => {
    if (isUuid(id)) return profileCards.card(id)?.name ?? "";
    const boat = boats.list.find(({ callToken }) => callToken === id);
    const member = core.watchState?.crew?.members.find((one) => one.id === id);
    // The boat's own name goes first, then the member's, then what a device called itself in a
    // signal. `channels` is declared further down, so this must not be reached before it is made.
    return boat?.name ?? member?.name ?? channels.nameOf(id);
  };
  const controller = new CallController({
    ...{ core: coreCalls(core), send: ways.send, nameOf },
    audio: new CallAudio((command) => core.command(command), nativeHost !== null),
    selfId: () => self()?.id ?? "",
    selfName: () => self()?.name ?? "",
    // The session is looked up at each request, so a later sign-in counts. Without one the token
    // is null and the request fails before anything is sent.
    iceServers: (signal) => fetchCallRelayServers(backendClient.session?.access_token ?? null, signal),
  });
  const accounts = new AccountCalls({ core, controller, client: backendClient });
  ways.add(accounts);
  const channels = new FlotillaCallChannels({
    ...{ open: openLiveTopic, ringTokens: () => boats.ringTokens(), selfId: () => self()?.id ?? "" },
    onMessage: (from, signal) => controller.handleMessage(from, signal),
  });
  // It takes whatever id it is asked about, accounts included, so it is added after their way.
  // Sending on it fails while no flotilla's channel is open.
  ways.add({ takes: () => true, send: (to, signal) => channels.send(to, signal) });
  return { controller, accounts, channels };
}
