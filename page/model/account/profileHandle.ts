// The name under which the account's profile link opens for anybody.
import { t } from "../../../src/i18n/index.ts";
import { asText } from "../../../src/json.ts";
import { LatestRead } from "../../../src/latestRead.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import type { Outcome } from "../outcome.ts";

/**
 * A small letter first, then 2 to 29 more characters, so 3 to 30 in all: "an" fails, "ann-sails"
 * passes.
 */
const HANDLE = /^[a-z][a-z0-9-]{2,29}$/;
const REFUSED = new Map([
  ["handle_taken", "account.profile.linkTaken"],
  ["handle_invalid", "account.profile.linkInvalid"],
] as const);

/**
 * Holds the name together with the account it was read for, because the signed-in account can
 * change at any time, also during a call.
 */
export class ProfileHandle {
  private readonly call: CallBackend;
  private readonly account: () => string | null;
  private readonly changes = new Listeners<void>();
  private readonly held = new LatestRead<string | null>(() => this.changes.tell());
  private readFor: string | null = null;

  constructor(account: () => string | null, call: CallBackend = callBackend) {
    this.account = account;
    this.call = call;
  }

  /** Null: none is chosen yet. Undefined: it was not read. */
  get value(): string | null | undefined {
    // Compared at each question, so a name read for the account before is hidden at once, without
    // waiting for a new read.
    return this.readFor === this.account() ? this.held.value : undefined;
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  async read(): Promise<void> {
    const account = this.account();
    // The same account keeps its name while it is read again.
    if (account !== this.readFor) this.held.forget();
    this.readFor = account;
    if (account === null) return;
    await this.held.read(async () => {
      const { data, problem } = await this.call("my_handle", {});
      if (problem) throw problem;
      // Empty text counts as no name chosen.
      return asText(data) || null;
    });
  }

  async set(handle: string): Promise<Outcome> {
    const account = this.account();
    if (account === null) return { ok: false, message: t("social.error.signInAgain") };
    if (!HANDLE.test(handle)) return { ok: false, message: t("account.profile.linkInvalid") };
    const { data, problem } = await this.call("set_handle", { p_handle: handle });
    if (problem) {
      const key = [...REFUSED].find(([hint]) => hint === problem.hint)?.[1];
      return { ok: false, message: key ? t(key) : problemWords(problem, t("account.profile.linkFailed")) };
    }
    // Whoever signed in meanwhile must not get this name shown as theirs; the outcome is still ok,
    // since the backend took it.
    if (account === this.account()) {
      this.readFor = account;
      // What the backend answers wins over what was typed.
      this.held.set(asText(data) || handle);
    }
    return { ok: true };
  }
}
