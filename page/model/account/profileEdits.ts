// The user's own changes of profile and contacts: shown at once, and kept on the device until the account has them.

import { backoffMs } from "../../../src/backoff.ts";
import { type Contacts, parseContacts } from "../../../src/contacts.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord, parseJson, recordOf } from "../../../src/json.ts";
import type { KvStore } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { notTaken } from "../../backend/backendCall.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { runWithDeadline } from "../../backend/pageRequests.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import type { Alone } from "../../run/oneTab.ts";
import type { StandingOutcome } from "../outcome.ts";
import type { AccountStore } from "./accountStore.ts";

export type ProfileField = "display_name" | "bio";

/** Only what was changed. */
export interface ProfileEdit {
  readonly profile?: { readonly [Name in ProfileField]?: string };
  readonly contacts?: Contacts;
}

export interface ProfileEditsOptions {
  readonly account: AccountStore;
  readonly client: Pick<BackendClient, "rpc" | "update">;
  /** Each account's edit under its id. What stands there outlives a battery that dies. */
  readonly kv: Pick<KvStore, "get" | "put" | "delete">;
  /** Changes of all tabs go one after the other. */
  readonly alone: Alone;
  /** Where earlier versions kept it. */
  readonly texts: Pick<DeviceTexts, "getItem" | "removeItem">;
  readonly online: () => boolean;
  /** The first wait before the backend is asked again. */
  readonly retryMs?: number;
}

const KEY = "quillomarn:profile-edit";
const DEADLINE_MS = 12_000;
const RETRY_MS = 5000;
const MAX_RETRY_MS = 600_000;
/** Signing out does not wait longer. */
const LEAVE_MS = 5000;
/** What the same request may still meet with success. An expired sign-in throws no edit away. */
const PASSING = new Set([0, 401, 408, 429]);

const REFUSED_NAMES = new Map([
  ["name_link", "account.profile.nameLink"],
  ["name_phone", "account.profile.namePhone"],
] as const);

export class ProfileEdits {
  private readonly options: ProfileEditsOptions;
  private readonly listeners = new Listeners<void>();
  private pushing: Promise<void> = Promise.resolve();
  private bound: string | null = null;
  /** Of the account that is signed in. */
  private held: ProfileEdit = {};
  /** Where the device has no room for it, the page alone holds it. */
  private isKept = true;
  private fails = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;
  /** An edit goes to the account once there is a connection. */
  isWaiting = false;
  private refusal: BackendError | null = null;

  constructor(options: ProfileEditsOptions) {
    this.options = options;
    const { account } = options;
    // The last chance: what the account does not get now is lost with the sign-out.
    account.beforeAccountExit(() => runWithDeadline(LEAVE_MS, null, () => this.push()));
    account.afterAccountExit(() => this.drop());
    account.subscribe(() => this.accountChanged());
    this.accountChanged();
  }

  /** Why an edit that went to the account later was refused. */
  get problem(): string | null {
    return this.refusal && refusalWords(this.refusal);
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /** That part of an edit goes to the account once there is a connection. */
  waitsFor(part: keyof ProfileEdit): boolean {
    return this.isWaiting && this.isKept && this.held[part] !== undefined;
  }

  waitsForField(name: ProfileField): boolean {
    return this.isWaiting && this.isKept && this.held.profile?.[name] !== undefined;
  }

  /** Answers when it was sent, was refused, or has to wait. */
  async edit({ profile, contacts }: ProfileEdit): Promise<StandingOutcome> {
    const account = this.options.account.snapshot.user?.id;
    if (account === undefined) return { ok: false, message: t("account.error.signInFirst") };
    const over = (before: ProfileEdit): ProfileEdit => ({
      ...before,
      ...(profile && { profile: { ...before.profile, ...profile } }),
      ...(contacts && { contacts }),
    });
    this.held = over(this.held);
    this.refusal = null;
    this.show();
    await this.change(account, over);
    await this.push();
    const { refusal } = this;
    // Whoever edits tells it.
    this.tell(this.isWaiting, null);
    if (refusal) return { ok: false, message: () => refusalWords(refusal) };
    if (this.isWaiting && !this.isKept) return { ok: false, message: () => t("places.outbox.notKept") };
    // What waits is told for as long as it does.
    return { ok: true, ...(!this.isWaiting && { message: t("account.profile.saved") }) };
  }

  /** Gives up what waits of it: what the account has shows again. */
  async giveUp(part: keyof ProfileEdit): Promise<void> {
    const { account } = this.options;
    if (this.bound !== null) await this.change(this.bound, ({ [part]: _, ...rest }) => rest);
    this.tell(this.isWaiting && !isEmpty(this.held), null);
    await account.refreshProfile();
  }

  /** One at a time: an edit made meanwhile goes right after. */
  push(): Promise<void> {
    this.pushing = this.pushing.then(() => this.pushNow()).catch((error) => console.warn("profile: not sent", error));
    return this.pushing;
  }

  private async pushNow(): Promise<void> {
    const { account, online } = this.options;
    const user = account.snapshot.user?.id;
    if (user === undefined) return;
    // Another tab may have changed it, or sent it.
    await this.change(user, (kept) => kept);
    const edit = this.held;
    if (user !== account.snapshot.user?.id || isEmpty(edit)) return;
    if (!online()) return this.tell(true, this.refusal);
    const error = await this.send(user, edit);
    if (user !== account.snapshot.user?.id) return;
    if (error && (PASSING.has(error.status) || error.status >= 500)) {
      this.pushLater();
      return this.tell(true, this.refusal);
    }
    this.fails = 0;
    await this.change(user, (kept) => (JSON.stringify(kept) === JSON.stringify(edit) ? {} : kept));
    const isSame = isEmpty(this.held);
    this.tell(false, error);
    // What was refused is taken back.
    if (error) await account.refreshProfile();
    else if (!isSame) await this.pushNow();
  }

  /** No event tells that a backend in trouble is well again. */
  private pushLater(): void {
    this.fails += 1;
    clearTimeout(this.retry);
    const waitMs = backoffMs(this.fails, this.options.retryMs ?? RETRY_MS, MAX_RETRY_MS);
    this.retry = setTimeout(() => void this.push(), waitMs);
  }

  /** Answers why the account does not have it. */
  private async send(account: string, edit: ProfileEdit): Promise<BackendError | null> {
    const { client } = this.options;
    const ask = (call: () => Promise<BackendAnswer>) =>
      runWithDeadline(DEADLINE_MS, null, call).then((answer) => answer.error ?? notTaken(answer), BackendError.of);
    const { profile, contacts } = edit;
    if (profile) {
      const error = await ask(() => client.update("profiles", [["id", "eq", account]], profile));
      if (error) return error;
    }
    // The call names no account: it must still be the one that the edit is of.
    if (!contacts || this.options.account.snapshot.user?.id !== account) return null;
    return ask(() => client.rpc("set_my_contacts", { p_methods: contacts.methods, p_emergency: contacts.emergency }));
  }

  private accountChanged(): void {
    const account = this.options.account.snapshot.user?.id ?? null;
    if (account === this.bound) {
      this.show();
      return;
    }
    this.bound = account;
    this.held = {};
    this.isKept = true;
    this.tell(false, null);
    if (account !== null) void this.push();
  }

  /** Lays the edit over what the account's rows say. */
  private show(): void {
    const { account } = this.options;
    const { user, profile, contacts } = account.snapshot;
    const edit = this.held;
    if (!user || user.id !== this.bound) return;
    const { display_name = profile?.display_name, bio = profile?.bio } = edit.profile ?? {};
    const isShown = display_name === profile?.display_name && bio === profile?.bio;
    if (edit.profile && !isShown) account.setProfile(edit.profile);
    if (edit.contacts && JSON.stringify(edit.contacts) !== JSON.stringify(contacts)) account.setContacts(edit.contacts);
  }

  private tell(isWaiting: boolean, refusal: BackendError | null): void {
    this.isWaiting = isWaiting;
    this.refusal = refusal;
    this.listeners.tell();
  }

  /** Nobody changes it between the reading and the writing. Answers once the device keeps what stands then. */
  private async change(account: string, run: (kept: ProfileEdit) => ProfileEdit): Promise<void> {
    const { kv, alone } = this.options;
    await alone(async () => {
      const before = this.isKept ? await this.read(account) : this.held;
      const next = run(before);
      const isKept = next === before ? this.isKept : await (isEmpty(next) ? kv.delete(account) : kv.put(account, next));
      if (account !== this.bound) return;
      this.isKept = isKept;
      this.held = next;
      this.show();
    });
  }

  private async read(account: string): Promise<ProfileEdit> {
    const { kv, texts } = this.options;
    const { account: of, edit } = recordOf(parseJson(texts.getItem(KEY)));
    if (of === account && (await kv.put(account, edit))) texts.removeItem(KEY);
    return kv.get(account).then(parseEdit, () => this.held);
  }

  private async drop(): Promise<void> {
    const { bound } = this;
    if (bound !== null) await this.change(bound, () => ({}));
  }
}

const isEmpty = ({ profile, contacts }: ProfileEdit): boolean => profile === undefined && contacts === undefined;

function parseEdit(value: unknown): ProfileEdit {
  const { profile, contacts } = recordOf(value);
  const name = asText(recordOf(profile).display_name);
  const bio = asText(recordOf(profile).bio);
  const fields = { ...(name !== null && { display_name: name }), ...(bio !== null && { bio }) };
  return {
    ...(Object.keys(fields).length > 0 && { profile: fields }),
    ...(isRecord(contacts) && { contacts: parseContacts(contacts) }),
  };
}

function refusalWords({ hint, message }: BackendError): string {
  for (const [refusal, key] of REFUSED_NAMES) if (refusal === hint) return t(key);
  return message || t("social.error.refusedPlain");
}
