// The boats of a flotilla with their people and devices, joined with what is known of each boat now.
import { cleanName, deviceName } from "../../../src/deviceNames.ts";
import { t } from "../../../src/i18n/index.ts";
import { compareNames } from "../../../src/i18n/nameOrder.ts";
import { boatLiveness, type LiveBoat } from "../../../src/social/liveBoat.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { BoatRegistry } from "../boats/boatRegistry.ts";
import type { Flotilla, FlotillaCrew, FlotillaDevice } from "./flotilla.ts";
import type { FlotillaService } from "./flotillaService.ts";

export interface FlotillaTree {
  readonly boats: readonly TreeBoat[];
}

export interface TreeBoat {
  readonly boatId: string;
  readonly boatName: string;
  /** This device is aboard her. */
  readonly isOwn: boolean;
  readonly live: boolean;
  /** "Live", or when she was last seen. */
  readonly line: string;
  /** Rings her; null for the own boat and for one that is not live. */
  readonly callToken: string | null;
  readonly people: readonly TreePerson[];
}

export interface TreePerson {
  /** Null: the devices that are signed in to no account. */
  readonly userId: string | null;
  readonly name: string;
  readonly devices: readonly TreeDevice[];
}

interface TreeDevice {
  readonly label: string;
  /** Null while the boat is not live. */
  readonly where: "aboard" | "ashore" | null;
}

export function flotillaTree(
  { boats }: Flotilla,
  known: readonly LiveBoat[],
  ownVessel: string | null,
  now: number,
): FlotillaTree {
  const registry = new Map(known.map((boat) => [boat.id, boat]));
  const rows = boats.map(({ vesselId, name, crew }): TreeBoat => {
    const boat = registry.get(vesselId);
    const { live, text } = boat ? boatLiveness(boat, now) : { live: false, text: t("social.boat.notSeen") };
    const isOwn = vesselId === ownVessel;
    return {
      ...{ boatId: vesselId, isOwn, live, line: text },
      boatName: (boat?.name ?? name).trim() || t("social.boat.unnamed"),
      callToken: isOwn || !live ? null : (boat?.callToken ?? null),
      people: peopleOf(crew, live),
    };
  });
  const byName = (a: TreeBoat, b: TreeBoat) =>
    compareNames(a.boatName, b.boatName) || (a.boatId < b.boatId ? -1 : Number(a.boatId > b.boatId));
  return { boats: rows.sort((a, b) => Number(b.isOwn) - Number(a.isOwn) || byName(a, b)) };
}

function peopleOf({ accounts, unsigned }: FlotillaCrew, isLive: boolean): TreePerson[] {
  const whereOf = ({ aboard }: FlotillaDevice): TreeDevice["where"] => (isLive ? (aboard ? "aboard" : "ashore") : null);
  const people = accounts.map(({ userId, name, devices }): TreePerson => {
    const named = devices.map((device) => cleanName(device.name)).find((text) => text !== "");
    return {
      userId,
      name: name ?? named ?? t("crewCore.name.sailor"),
      devices: devices.map((device) => ({ label: deviceName("", device.kind), where: whereOf(device) })),
    };
  });
  if (unsigned.length === 0) return people;
  const devices = unsigned.map((device) => ({
    label: deviceName(cleanName(device.name), device.kind),
    where: whereOf(device),
  }));
  return [...people, { userId: null, name: "", devices }];
}

export interface FlotillaBoatsParts {
  readonly service: Pick<FlotillaService, "list" | "subscribe">;
  readonly registry: Pick<BoatRegistry, "list" | "subscribe" | "vesselId">;
  /** Rings a live boat. */
  readonly ring: (callToken: string, boat: TreeBoat) => Promise<void>;
}

export class FlotillaBoatsModel {
  private readonly parts: FlotillaBoatsParts;

  constructor(parts: FlotillaBoatsParts) {
    this.parts = parts;
  }

  /** Null for one that the account is not in. */
  tree(flotilla: string): FlotillaTree | null {
    const { service, registry } = this.parts;
    const found = service.list.find(({ id }) => id === flotilla);
    return found ? flotillaTree(found, registry.list, registry.vesselId, Date.now()) : null;
  }

  /** Hears the present tree at once. */
  subscribe(flotilla: string, hear: (tree: FlotillaTree | null) => void): Release {
    const tell = () => hear(this.tree(flotilla));
    const ends = [this.parts.service.subscribe(tell), this.parts.registry.subscribe(tell)];
    return () => {
      for (const end of ends) end();
    };
  }

  /** Fails when she is not live any more, or the ring could not be started. */
  async call(boatId: string, flotilla: string): Promise<void> {
    const boat = this.tree(flotilla)?.boats.find((one) => one.boatId === boatId);
    if (!boat || boat.callToken === null) throw new Error("That boat is not live.");
    await this.parts.ring(boat.callToken, boat);
  }
}
