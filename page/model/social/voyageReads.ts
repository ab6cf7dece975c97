// Where people sailed: read when somebody's page is looked at, and kept on the device for when there is no connection.
import { recordOf } from "../../../src/json.ts";
import { LatestRead } from "../../../src/latestRead.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { type PersonVoyages, parsePersonVoyages } from "../../../src/social/personVoyages.ts";
import type { KvStore } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend, isNoList } from "../../backend/backendCall.ts";
import { accountStore } from "../account/accountStore.ts";
import { blocksChanged } from "../account/blockedPeople.ts";
import { onOtherAccount } from "../account/otherAccount.ts";
import { peopleKept } from "../account/profileCards.ts";

export interface VoyageReadsParts {
  readonly call: CallBackend;
  readonly account: () => string | null;
  readonly kv: Pick<KvStore, "get" | "put" | "delete">;
}

/** Null: the person shows them to friends and crew only. */
type Voyages = PersonVoyages | null;

export class VoyageReads {
  private readonly parts: VoyageReadsParts;
  private readonly listeners = new Listeners<void>();
  private people = new Map<string, LatestRead<Voyages>>();

  constructor(parts: VoyageReadsParts) {
    this.parts = parts;
  }

  /** What was read stays when a later read fails: `failure` tells of that. */
  of(person: string): LatestRead<Voyages> {
    const held = this.people.get(person) ?? new LatestRead<Voyages>(() => this.listeners.tell());
    this.people.set(person, held);
    return held;
  }

  async read(person: string): Promise<void> {
    const { call, account: accountNow, kv } = this.parts;
    const account = accountNow();
    if (account === null) return;
    const held = this.of(person);
    // Also when this account is the one that is signed in again: others may have been asked for it in between.
    const counts = () => account === accountNow() && this.people.get(person) === held;
    const key = `${account} voyages ${person}`;
    const isKnown = () => held.state === "ready";
    if (!isKnown()) {
      const { boats, trips, readAtMs } = recordOf(await kv.get(key).catch(() => null));
      if (!isKnown() && isFiniteNumber(readAtMs)) held.set(parsePersonVoyages(boats, trips, readAtMs));
    }
    if (!counts()) return;
    await held.read(async () => {
      const [boats, trips] = await Promise.all([
        call("person_boats", { p_user: person }),
        call("person_trips", { p_user: person }),
      ]);
      const problem = boats.problem ?? trips.problem;
      if (problem) throw problem;
      if (isNoList(boats.data)) throw new Error("not a list");
      if (!counts()) throw new Error("asked for another account");
      const readAtMs = Date.now();
      const voyages = parsePersonVoyages(boats.data ?? null, trips.data ?? null, readAtMs);
      const kept = voyages ? kv.put(key, { boats: boats.data, trips: trips.data, readAtMs }) : kv.delete(key);
      await kept.catch((error) => console.warn("voyages not kept:", error));
      return voyages;
    });
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  forget(): void {
    this.people = new Map();
    this.listeners.tell();
  }
}

export const voyageReads = new VoyageReads({
  ...{ call: callBackend, kv: peopleKept },
  account: () => accountStore.snapshot.user?.id ?? null,
});

onOtherAccount(() => voyageReads.forget());
blocksChanged.add(() => voyageReads.forget());
