// The page's one record of who is signed in.
import type { Contacts } from "../../../src/contacts.ts";
import { t } from "../../../src/i18n/index.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { notTaken } from "../../backend/backendCall.ts";
import { type BackendClient, backendClient, type SessionNews } from "../../backend/backendClient.ts";
import type { BackendSession } from "../../backend/backendSession.ts";
import type { Outcome } from "../outcome.ts";
import { AccountExit, deleteUploadedLogs } from "./accountExit.ts";
import { AccountRead } from "./accountRead.ts";
import {
  type AccountProfile,
  type AccountState,
  askedDeletion,
  forgetSavedAccount,
  keepSavedAccount,
  readSavedAccount,
  SIGNED_OUT,
  savedAccountId,
} from "./accountState.ts";
import { friendlyError, type SignUpOutcome, signUpWithInvite } from "./signUp.ts";

/** The page goes on without an answer about the session after this. */
const READY_MS = 8000;

export type CreateOutcome = Pick<SignUpOutcome, "kind"> & { readonly message?: string };

export class AccountStore extends AccountExit {
  private readonly client: BackendClient;
  private readonly listeners = new Listeners<AccountState>();
  private readonly rows: AccountRead;
  private state: AccountState = SIGNED_OUT;
  /**
   * True just while the client signs out, so that applyNoSession can tell a wanted end of the
   * session from a lost one.
   */
  private signingOut = false;
  /**
   * Has to stand above `ready`: fields are set in order, and the promise puts its own resolve here
   * at once. Below it, this empty function would replace that, and `ready` would never resolve.
   */
  private resolveReady = () => {};
  /** The first answer about the session is known, or has been waited for long enough. */
  readonly ready = new Promise<void>((resolve) => {
    this.resolveReady = resolve;
  });
  /** Whether `developer` was read for this account, now or earlier. */
  developerKnown = false;

  constructor(client: BackendClient) {
    super();
    this.client = client;
    this.rows = new AccountRead(client, {
      // Asked before and after each read, so rows that arrive after a change of account are
      // dropped.
      isCurrent: (userId) => this.state.user?.id === userId,
      take: (userId, rows) => {
        // A read that brought nothing newer neither wakes the listeners nor writes to the device.
        if (Object.keys(rows).length === 0) return;
        this.set(rows);
        // Saves the whole state after the merge. `rows` may hold only some fields, and saving
        // those alone would lose the rest of the copy.
        keepSavedAccount(userId, this.state);
      },
      flagsKnown: () => {
        this.developerKnown = true;
      },
    });
    // A stored session is shown before the constructor ends, without waiting for the backend. News
    // that later brings the same access token is passed over in `hear`.
    const stored = client.storedSession();
    if (stored) {
      this.applySession(stored, false);
      this.resolveReady();
    }
    client.onSession((news) => this.hear(news));
    // Harmless when the answer came first: a promise keeps its first resolution.
    setTimeout(() => this.resolveReady(), READY_MS);
    const back = () => {
      if (document.visibilityState === "hidden") return;
      // The session comes first: if it is gone, the state has no user, and the retry after it ends
      // without asking the backend.
      this.noticeSessionGone();
      this.retryAccountNow();
    };
    addEventListener("online", back);
    document.addEventListener("visibilitychange", back);
  }

  get snapshot(): AccountState {
    return this.state;
  }

  /**
   * Whose plans, marks and tracks this device shows: also while a sign-in has merely ended, or they would vanish under
   * way. Until somebody signs out, or another one in.
   */
  get ownerId(): string | null {
    return this.state.user?.id ?? savedAccountId();
  }

  /** Hears every change. */
  subscribe(hear: (state: AccountState) => void): Release {
    return this.listeners.add(hear);
  }

  async signInWithEmail(email: string, password: string): Promise<Outcome> {
    return this.attempt(() => this.client.signIn(email, password));
  }

  async signInWithLink(token: string): Promise<Outcome> {
    return this.attempt(() => this.client.signInWithLink(token));
  }

  /** An outcome of another kind than those of a sign-up carries the words to show. */
  async createAccount(email: string, password: string, inviteKey: string): Promise<CreateOutcome> {
    // Leaves out the query and the fragment of the page's address.
    const emailRedirectTo = location.origin + location.pathname;
    const outcome = await signUpWithInvite(this.client, { email, password, inviteKey, emailRedirectTo });
    return outcome.kind === "error" ? { kind: "error", message: friendlyError(outcome.error) } : outcome;
  }

  async signOut({ skipAccountExitHooks = false } = {}): Promise<Outcome> {
    // Awaited while the session still holds, so the hooks can still act for the account.
    // deleteAccount has run them itself and skips them here.
    if (!skipAccountExitHooks) await this.runBefore();
    this.signingOut = true;
    try {
      // The state is not cleared here: the client's news does that through `hear` and
      // applyNoSession, which also runs the hooks for afterwards.
      await this.client.signOut();
      return { ok: true };
    } catch (error) {
      console.warn("sign-out:", error);
      // Runs also when the hooks before were skipped, because deleteAccount had run them by then.
      void this.runFailed();
      return { ok: false, message: t("account.signOutFailed") };
    } finally {
      this.signingOut = false;
    }
  }

  async deleteAccount(): Promise<Outcome> {
    // Taken before anything is awaited: the session may end under way, and then the state no
    // longer tells that somebody was signed in.
    const { user } = this.state;
    await this.runBefore();
    const message = await this.deleteEverywhere();
    // That it is gone was told by the end of its sign-in.
    if (message !== null && user && !this.ownerId) return { ok: true };
    if (message === null) return this.signOut({ skipAccountExitHooks: true });
    void this.runFailed();
    return { ok: false, message };
  }

  /** Answers why it did not happen. */
  private async deleteEverywhere(): Promise<string | null> {
    const { session } = this.client;
    if (!session) return t("account.error.signInFirst");
    try {
      // The logs go first, while the account that the token belongs to still exists. If that
      // fails, the account stays and the user can try again.
      await deleteUploadedLogs(session.access_token);
    } catch (error) {
      const words = error instanceof Error ? error.message : "";
      return words || t("account.error.logsNotDeleted");
    }
    const { id } = session.user;
    // Noted before the request, so that the note is there even if the answer is lost or the page
    // closes meanwhile.
    askedDeletion.keep(id);
    const answer = await this.client.rpc("delete_my_account");
    const error = answer.error ?? notTaken(answer);
    // With the connection cut, the deletion may or may not have happened, so the backend is asked.
    // When that gives no answer either, the note stays for applyNoSession. Any real answer, yes or
    // no, settles it and the note goes.
    if (error?.isTransport && (await this.isGone(id))) return null;
    if (!error?.isTransport) askedDeletion.forget();
    return error && friendlyError(error);
  }

  /** False also while nobody can tell: the next refresh of the sign-in does. */
  private async isGone(userId: string): Promise<boolean> {
    const { data, error } = await this.client.select("accounts", { columns: ["id"], where: [["id", "eq", userId]] });
    // An empty list means gone, a row means the deletion did not happen, and trouble proves
    // neither, so the note is left alone.
    if (error || !Array.isArray(data)) return false;
    if (data.length > 0) askedDeletion.forget();
    return data.length === 0;
  }

  /** Shows an edit at once; who made it sends it. */
  setProfile(changes: Partial<AccountProfile>): void {
    const { user, profile } = this.state;
    if (!user) return;
    // The edit is laid over what is held: changing only `bio` keeps the username. A profile never
    // read starts from nulls, so all four fields exist.
    const before = profile ?? { username: null, display_name: null, bio: null, contributor_since: null };
    this.set({ profile: { ...before, ...changes } });
    keepSavedAccount(user.id, this.state);
  }

  setContacts(contacts: Contacts): void {
    const { user } = this.state;
    if (!user) return;
    this.set({ contacts });
    keepSavedAccount(user.id, this.state);
  }

  async refreshProfile(): Promise<void> {
    const { user } = this.state;
    if (user) await this.rows.read(user.id);
  }

  /** Another tab may have signed out while this page was away. */
  noticeSessionGone(): void {
    this.client.rereadSession();
  }

  retryAccountNow(): void {
    this.rows.retryNow();
  }

  private async attempt(signIn: () => Promise<void>): Promise<Outcome> {
    try {
      await signIn();
      return { ok: true };
    } catch (error) {
      return { ok: false, message: friendlyError(error) };
    }
  }

  private hear({ event, session }: SessionNews): void {
    const { user, session: held, signedInHere } = this.state;
    // The same token brings nothing new, so no rows are read again. `ready` needs no care here,
    // since whatever set the held session has resolved it.
    if (session && session.access_token === held?.access_token) return;
    // Who gets a new sign-in is still there.
    if (session && event !== "INITIAL_SESSION") askedDeletion.forget();
    // For the same user signedInHere stays as it was, so a renewed token does not alter it. For
    // another user it is false with INITIAL_SESSION, and true with any other event.
    if (!session) this.applyNoSession();
    else this.applySession(session, session.user.id === user?.id ? signedInHere : event !== "INITIAL_SESSION");
    this.resolveReady();
  }

  private applySession(session: BackendSession, signedInHere: boolean): void {
    const { user } = session;
    const isSameUser = this.state.user?.id === user.id;
    const saved = readSavedAccount(user.id);
    this.developerKnown = saved !== null || (isSameUser && this.developerKnown);
    // The saved copy wins. Without one, the same user keeps the rows in the state, while another
    // user starts empty, or the former one's profile and admin flag would show under the new name.
    const rows = saved ?? (isSameUser ? {} : { isAdmin: false, profile: null, contacts: null, developer: false });
    this.set({ ...rows, user, session, sessionLost: false, signedInHere });
    // Only after `set`: the read gives up at once when its user is not the one in the state.
    void this.rows.read(user.id);
  }

  private applyNoSession(): void {
    // The news says there is no session, yet one is stored. Then nobody is signed out: a page with
    // a user keeps it, and one without takes what is stored.
    const stored = this.client.storedSession();
    if (stored) {
      if (!this.state.user) this.applySession(stored, false);
      return;
    }
    // Worked out before the saved copy is forgotten, because ownerId may come from that copy.
    const isLeaving = this.signingOut || (this.ownerId !== null && askedDeletion.get() === this.ownerId);
    // sessionLost counts too, so a second notice of the same loss does not clear the profile. A
    // page that never had a user goes on to SIGNED_OUT, and the saved copy stays.
    if (!isLeaving && (this.state.user || this.state.sessionLost)) {
      this.set({ user: null, session: null, sessionLost: true });
      return;
    }
    if (isLeaving) {
      forgetSavedAccount();
      askedDeletion.forget();
      // The hooks start before the state is cleared, so until its first await a hook still finds
      // in `snapshot` what was there.
      void this.runAfter();
    }
    this.set(SIGNED_OUT);
  }

  private set(changes: Partial<AccountState>): void {
    // A new object each time, in place before the listeners hear of it, so one that reads
    // `snapshot` gets the same state it was handed.
    this.state = { ...this.state, ...changes };
    this.listeners.tell(this.state);
  }
}

export const accountStore = new AccountStore(backendClient);
