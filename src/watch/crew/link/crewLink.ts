// Makes the crew link: its pieces and its folders. The only file that imports the folders beside it.
import { parseJson } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CrewParts, CrewSurroundings } from "../../core/crewContracts.ts";
import { AccountInbox } from "../account/accountInbox.ts";
import { isBackend, isPendingRefresh, isSession, type KeptAccount } from "../account/session.ts";
import { CameraShare } from "../camera/cameraShare.ts";
import type { CrewCommand } from "../crewCommand.ts";
import { forgetCrew } from "../document/crewRecord.ts";
import { memberOf } from "../document/crewRoles.ts";
import { Replica } from "../document/replica.ts";
import { HistoryRelay } from "../history/historyRelay.ts";
import { Vault } from "../identity/vault.ts";
import { NO_DEMAND } from "../instruments/crewDemand.ts";
import { InstrumentRelay } from "../instruments/instrumentRelay.ts";
import { CrewEnds } from "../joining/crewEnds.ts";
import { JoinAnswerer } from "../joining/joinAnswerer.ts";
import { Pairing, type PairingHost } from "../joining/pairing.ts";
import { CrewPeopleTeller } from "../joining/peopleTeller.ts";
import { CrewSeatReader } from "../joining/seatReader.ts";
import { randomId } from "../randomId.ts";
import { FrameChannel } from "../sealing/frameChannel.ts";
import { CREW_KV } from "../storeKeys.ts";
import { Transport } from "../transport/transport.ts";
import { WireTables } from "../wire/wireTables.ts";
import { buildView } from "./buildCrewView.ts";
import { callFolder } from "./calls/callFolder.ts";
import { intent } from "./commands/crewCommands.ts";
import { frameFolder } from "./frames/frameFolder.ts";
import { lifecycleFolder } from "./lifecycle/lifecycleFolder.ts";
import { linkParts } from "./linkParts.ts";
import { type FolderMakers, joinFolders, newLinkState } from "./linkState.ts";
import type { TickLink } from "./linkTick.ts";
import { paceFolder } from "./pace/paceFolder.ts";
import { pressFolder } from "./presses/pressFolder.ts";
import { sharingFolder } from "./sharing/sharingFolder.ts";
import { transportHooks } from "./transportHooks.ts";
import { writeFolder } from "./writes/writeFolder.ts";

/**
 * The maker of each folder, under the name its operations are grouped by. A maker such as
 * frameFolder is handed the link and gives back operations and hooks that work on that same link.
 */
const FOLDERS: FolderMakers = {
  frames: frameFolder,
  pace: paceFolder,
  writes: writeFolder,
  sharing: sharingFolder,
  calls: callFolder,
  presses: pressFolder,
  lifecycle: lifecycleFolder,
};

/**
 * Counted in bytes, not in characters: clockExchange.ts asks randomId for 6 and its test expects
 * an id of 12 characters.
 */
const START_ID_BYTES = 12;

/** Throws when the store does not answer: the core tries again later. */
export function startCrewLink(c: CrewStepContext, core: CrewSurroundings): CrewParts {
  // The pieces ask for the link, which is made of them: none does so before all are there.
  const linked = (): TickLink => link;
  const startId = randomId(c, START_ID_BYTES);
  const vault = new Vault(c);
  const { selfId } = vault;
  const inbox = new AccountInbox();
  // The transport is made before the link, so its hooks get the function and not the link itself.
  // The kept account is read from the store here, before anything is joined.
  const transport = new Transport(transportHooks(selfId, inbox, linked), keptAccount(c, core.sessionRefresh));
  const pairing = new Pairing(pairingHost(vault, linked));
  const pieces = {
    ...{ startId, core, clock: core.clock, vault, transport, pairing },
    channel: new FrameChannel(vault, new WireTables(c)),
    ends: new CrewEnds(c, transport),
    hist: new HistoryRelay(c),
    camera: new CameraShare(vault, (step, to, body) => linked().send(step, "cam", body, { only: to })),
  };
  // Until this assignment is done, calling `linked` throws a ReferenceError: the constructors
  // above and in this literal may keep the function but must not call it. Object.assign returns
  // the very object that joinFolders gave, so whoever already holds that object sees the three
  // added pieces as well.
  const link: TickLink = Object.assign(joinFolders(newLinkState(pieces, new InstrumentRelay(), NO_DEMAND), FOLDERS), {
    answerer: new JoinAnswerer(selfId, pairing, transport),
    seats: new CrewSeatReader(selfId, transport),
    people: new CrewPeopleTeller(selfId, transport, linked),
  });
  // Set before goOn, so that startCrew already finds this step's time on the link.
  link.lastM = c.m;
  goOn(link, c);
  const joined = {
    ...{ link, inbox },
    intent: (step: CrewStepContext, command: CrewCommand) => intent(link, step, command),
    buildView: (step: CrewStepContext) => buildView(link, step),
  };
  return linkParts(joined, c);
}

/** With the crew that was kept. */
function goOn(link: TickLink, c: CrewStepContext): void {
  // Without a kept replica the link simply stays without a crew. A replica that does not list this
  // device at all is gone on with: only the status "left" ends it here.
  const { selfId } = link.vault;
  const replica = Replica.load(c, selfId);
  if (!replica) return;
  if (memberOf(replica.doc, selfId)?.status.v === "left") {
    // Killed between saying so and forgetting the crew.
    forgetCrew(c);
    // The loaded replica is never put on the link, so this start ends up as if no crew had been
    // kept.
    return;
  }
  // startCrew is not handed the replica, so it has to be on the link first.
  link.replica = replica;
  link.startCrew(c, false);
}

/**
 * Each entry is judged by itself: one that fails its check becomes null and leaves the other two
 * as they are.
 */
function keptAccount(c: CrewStepContext, refreshes: boolean): KeptAccount {
  const kept = <T>(key: string, is: (value: unknown) => value is T): T | null => {
    const value = parseJson(c.kvGet(key));
    return is(value) ? value : null;
  };
  return {
    session: kept(CREW_KV.session, isSession),
    backend: kept(CREW_KV.backend, isBackend),
    pending: kept(CREW_KV.refresh, isPendingRefresh),
    refreshes,
  };
}

/**
 * Pairing is made before the link, so these functions ask for the link only when they are called.
 * Reading it while this object is built would throw.
 */
const pairingHost = (vault: Vault, linked: () => TickLink): PairingHost => ({
  selfId: vault.selfId,
  devicePub: vault.devicePub,
  // A getter, so that each reading gives the name the vault holds at that moment. A plain property
  // would keep the name from the start of the link.
  get selfName() {
    return vault.self.name;
  },
  deviceClock: (c) => linked().deviceClock(c),
  crewFor: (c, joiner, replace) => linked().crewFor(c, joiner, replace),
  takeCrew: (c, crew, inviter) => linked().takeCrew(c, crew, inviter),
  post: (c, channel, message) => linked().transport.post(c, channel, message),
});
