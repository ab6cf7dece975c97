// People as others see them: read when somebody is looked at, and kept on the device for when there is no connection.
import { type ProfileCard, parseProfileCard } from "../../../src/social/person.ts";
import { type KvStore, openKvStore } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import { type BackendClient, backendClient } from "../../backend/backendClient.ts";
import { photoStore } from "../photos/photoStore.ts";
import { type AccountStore, accountStore } from "./accountStore.ts";
import { blocksChanged } from "./blockedPeople.ts";

export interface ProfileCardsParts {
  readonly account: Pick<AccountStore, "snapshot" | "subscribe" | "afterAccountExit">;
  readonly client: Pick<BackendClient, "rpc">;
  readonly kv: KvStore;
}

export class ProfileCards {
  private readonly parts: ProfileCardsParts;
  private readonly listeners = new Listeners<void>();
  private readonly asked = new Set<string>();
  /** Null: the person shows the user nothing. */
  private cards = new Map<string, ProfileCard | null>();
  private account: string | null = null;

  constructor(parts: ProfileCardsParts) {
    this.parts = parts;
    const { account, kv } = parts;
    const take = () => {
      const now = account.snapshot.user?.id ?? null;
      if (now === this.account) return;
      this.account = now;
      this.forget();
    };
    account.subscribe(take);
    account.afterAccountExit(async () => {
      const left = this.account;
      const keys = await kv.keys();
      await kv.delete(...keys.filter((key) => key.startsWith(`${left} `)));
    });
    // Who was blocked is a stranger, and the other way round.
    blocksChanged.add(() => this.forget());
    take();
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** What is known now. The first question reads it; its answer is told to the listeners. */
  card(person: string): ProfileCard | null {
    if (this.account !== null && !this.asked.has(person)) {
      this.asked.add(person);
      const { cards } = this;
      void this.restore(person).then(() => {
        // Whoever signed in meanwhile did not ask.
        if (cards === this.cards) void this.read(person);
      });
    }
    return this.cards.get(person) ?? null;
  }

  /** The person shows the user nothing: there was a block, or the account is gone. */
  isNone(person: string): boolean {
    return this.cards.get(person) === null;
  }

  /** Null: the person shows the user nothing. "failed": nobody knows. */
  async read(person: string): Promise<ProfileCard | null | "failed"> {
    const { account } = this;
    if (account === null) return "failed";
    const { client, kv } = this.parts;
    const photosRead = person === account ? photoStore.reading(({ kind }) => kind === "person") : null;
    const { result, problem } = await labelledCall("profiles.card", (signal) =>
      client.rpc("profile_card", { p_user: person }, signal),
    );
    if (problem || !result || account !== this.account) return "failed";
    const card = parseProfileCard(result.data);
    // Nonsense says nothing of the person: what is known of them stays.
    if (!card && (result.data ?? null) !== null) return "failed";
    this.cards.set(person, card);
    photosRead?.();
    this.listeners.tell();
    const key = `${account} ${person}`;
    await (card ? kv.put(key, card) : kv.delete(key));
    return card;
  }

  private async restore(person: string): Promise<void> {
    const { account, cards } = this;
    const kept = await this.parts.kv.get(`${account} ${person}`).catch(() => null);
    if (account !== this.account || cards !== this.cards || cards.has(person) || !isKeptCard(kept)) return;
    cards.set(person, kept);
    this.listeners.tell();
  }

  private forget(): void {
    this.cards = new Map();
    this.asked.clear();
    this.listeners.tell();
  }
}

/** As this page kept it. */
const isKeptCard = (value: unknown): value is ProfileCard =>
  typeof value === "object" && value !== null && "id" in value && "photos" in value && Array.isArray(value.photos);

/** What the account was told of people. Keys begin with its id, and go with it. */
export const peopleKept = openKvStore("quillomarn-profiles", globalThis.indexedDB);

export const profileCards = new ProfileCards({
  ...{ account: accountStore, client: backendClient, kv: peopleKept },
});
