// What the publisher of the boat's place is told of the crew, and what it hands back.
import { personName, sortCrewDevices } from "../../../deviceNames.ts";
import type { CrewStepContext } from "../../context.ts";
import type { BoatFacts, PublishControl } from "../../core/crewContracts.ts";
import { sessionAccount } from "../account/session.ts";
import { activeMembers, crewCaptainId, crewVessel } from "../document/crewRoles.ts";
import { crewOf, type Link } from "./linkState.ts";
import type { ServerReaders } from "./linkTick.ts";

/**
 * Consent is this device's own setting and is told with or without a crew.
 */
export function controlFacts(link: Pick<Link, "replica" | "leaving" | "vault">): BoatFacts {
  const consent = link.vault.self.trackShare;
  const doc = crewOf(link)?.doc;
  // No crew gives an empty vessel and a null crew id, and `devices` is left out altogether.
  if (!doc) return { vessel: "", crewId: null, consent, optedOut: [] };
  // Devices and `optedOut` both come from this list, so a removed member is in neither. Only an
  // explicit false opts out; a member without the setting does not.
  const active = activeMembers(doc);
  const devices = active.map(({ id, name, deviceKind }) => ({
    ...{ id, name: personName(name.v), kind: deviceKind?.v ?? "" },
  }));
  return {
    vessel: crewVessel(doc)?.edit.id ?? "",
    devices: sortCrewDevices(devices, crewCaptainId(doc)),
    crewId: doc.crewId,
    consent,
    optedOut: active.filter(({ trackShare }) => trackShare?.v === false).map(({ id }) => id),
  };
}

/** Only the word on this crew's vessel, for the account that is signed in. */
export function applyControl(
  link: Pick<Link, "replica" | "leaving" | "transport" | "hearBoat"> & Pick<ServerReaders, "answerer">,
  c: CrewStepContext,
  { account, vessel, data }: PublishControl,
): void {
  const replica = crewOf(link);
  // The word may arrive after the account has changed, so it is held against the session of this
  // moment.
  if (!replica || !data || account !== sessionAccount(link.transport.server.session)) return;
  // The crew may also have changed its vessel meanwhile; word on another one is dropped.
  if (vessel !== crewVessel(replica.doc)?.edit.id) return;
  link.hearBoat(c, { vessel, account }, data);
  link.answerer.step(c, replica, null, data.requests);
}
