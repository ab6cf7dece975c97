// The user's own changes of profile and contacts: shown at once, and kept on the device until the account has them.

import { backoffMs } from "../../../src/backoff.ts";
import { type Contacts, parseContacts } from "../../../src/contacts.ts";
import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord, parseJson, recordOf } from "../../../src/json.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { notTaken } from "../../backend/backendCall.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { runWithDeadline } from "../../backend/pageRequests.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import type { StandingOutcome } from "../outcome.ts";
import type { AccountStore } from "./accountStore.ts";

export type ProfileField = "display_name" | "bio";

/** Only what was changed. */
export interface ProfileEdit {
  readonly profile?: { readonly [Name in ProfileField]?: string };
  readonly contacts?: Contacts;
}

interface Stash {
  readonly account: string;
  readonly edit: ProfileEdit;
}

export interface ProfileEditsOptions {
  readonly account: AccountStore;
  readonly client: Pick<BackendClient, "rpc" | "update">;
  readonly texts: DeviceTexts;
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
  /** Where the device has no room for it, the page holds it. */
  private unkept: string | null = null;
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
    return this.isWaiting && this.stash?.edit[part] !== undefined;
  }

  waitsForField(name: ProfileField): boolean {
    return this.isWaiting && this.stash?.edit.profile?.[name] !== undefined;
  }

  /** Answers when it was sent, was refused, or has to wait. */
  async edit({ profile, contacts }: ProfileEdit): Promise<StandingOutcome> {
    const account = this.options.account.snapshot.user?.id;
    if (account === undefined) return { ok: false, message: t("account.error.signInFirst") };
    const held = this.stash;
    const before = held?.account === account ? held.edit : {};
    const edit = {
      ...before,
      ...(profile && { profile: { ...before.profile, ...profile } }),
      ...(contacts && { contacts }),
    };
    this.keep({ account, edit });
    this.refusal = null;
    this.show();
    await this.push();
    const { refusal } = this;
    // Whoever edits tells it.
    this.tell(this.isWaiting, null);
    if (refusal) return { ok: false, message: () => refusalWords(refusal) };
    // What waits is told for as long as it does.
    return { ok: true, ...(!this.isWaiting && { message: t("account.profile.saved") }) };
  }

  /** One at a time: an edit made meanwhile goes right after. */
  push(): Promise<void> {
    this.pushing = this.pushing.then(() => this.pushNow()).catch((error) => console.warn("profile: not sent", error));
    return this.pushing;
  }

  private async pushNow(): Promise<void> {
    const { account, online } = this.options;
    const stash = this.stash;
    if (!stash || stash.account !== account.snapshot.user?.id) return;
    if (!online()) return this.tell(true, this.refusal);
    const error = await this.send(stash);
    if (stash.account !== account.snapshot.user?.id) return;
    if (error && (PASSING.has(error.status) || error.status >= 500)) {
      this.pushLater();
      return this.tell(true, this.refusal);
    }
    this.fails = 0;
    const isSame = JSON.stringify(this.stash) === JSON.stringify(stash);
    if (isSame) this.drop();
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
  private async send({ account, edit }: Stash): Promise<BackendError | null> {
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
    this.show();
    if (account === this.bound) return;
    this.bound = account;
    this.tell(false, null);
    if (account !== null) void this.push();
  }

  /** Lays the edit over what the account's rows say. */
  private show(): void {
    const { account } = this.options;
    const { user, profile, contacts } = account.snapshot;
    const stash = this.stash;
    if (!user || stash?.account !== user.id) return;
    const { edit } = stash;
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

  private get stash(): Stash | null {
    const value = parseJson(this.unkept ?? this.options.texts.getItem(KEY));
    if (!isRecord(value) || typeof value.account !== "string") return null;
    const { profile, contacts } = recordOf(value.edit);
    const name = asText(recordOf(profile).display_name);
    const bio = asText(recordOf(profile).bio);
    const fields = { ...(name !== null && { display_name: name }), ...(bio !== null && { bio }) };
    return {
      account: value.account,
      edit: {
        ...(Object.keys(fields).length > 0 && { profile: fields }),
        ...(isRecord(contacts) && { contacts: parseContacts(contacts) }),
      },
    };
  }

  private keep(stash: Stash): void {
    const { texts } = this.options;
    const text = JSON.stringify(stash);
    texts.setItem(KEY, text);
    this.unkept = texts.getItem(KEY) === text ? null : text;
  }

  private drop(): void {
    this.unkept = null;
    this.options.texts.removeItem(KEY);
  }
}

function refusalWords({ hint, message }: BackendError): string {
  for (const [refusal, key] of REFUSED_NAMES) if (refusal === hint) return t(key);
  return message || t("social.error.refusedPlain");
}
