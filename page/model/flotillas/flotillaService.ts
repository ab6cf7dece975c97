// The flotillas of the signed-in account, and what it can do with them.
import { AccountList } from "../../../src/accountList.ts";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import type { ReadState } from "../../../src/latestRead.ts";
import type { LiveBoat } from "../../../src/social/liveBoat.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { answeredRows, type CallBackend, callBackend, notTaken } from "../../backend/backendCall.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { type Flotilla, type FlotillaActionResult, parseFlotilla } from "./flotilla.ts";

const REFUSALS: ReadonlyMap<string | null, MessageKey> = new Map([
  ["name_it", "social.flotilla.nameIt"],
  ["go_aboard", "social.flotilla.goAboard"],
  ["only_boat_owner", "social.flotilla.onlyBoatOwner"],
  ["paste_code", "social.flotilla.pasteCode"],
  ["no_such_code", "social.flotilla.noSuchCode"],
  ["already_in", "social.flotilla.alreadyIn"],
  ["not_found", "social.flotilla.notFound"],
  ["owner_cannot_leave", "social.flotilla.ownerCannotLeave"],
  ["only_owner_disbands", "social.flotilla.onlyOwnerDisbands"],
  ["only_owner_passes", "social.flotilla.onlyOwnerPasses"],
  ["pick_other", "social.flotilla.pickOther"],
  ["captain_not_in", "social.flotilla.captainNotIn"],
]);

export class FlotillaService {
  private readonly call: CallBackend;
  private readonly listeners = new Listeners<readonly Flotilla[]>();
  private readonly flotillas: AccountList<Flotilla>;
  private account: string | null = null;
  /** The boats of flotillas that the account saw last. */
  private seen: ReadonlySet<string> = new Set();
  /** The one that is being founded: asked again after a lost answer, it is no second one. */
  private founding: { readonly id: string; readonly name: string } | null = null;

  constructor(call: CallBackend = callBackend) {
    this.call = call;
    this.flotillas = new AccountList(
      () => this.ask(),
      () => this.listeners.tell(this.list),
    );
  }

  /** In the order in which they were founded. */
  get list(): readonly Flotilla[] {
    return this.flotillas.rows;
  }

  get state(): ReadState {
    return this.flotillas.state;
  }

  /** Why they could not be read. */
  get failure(): unknown {
    return this.flotillas.failure;
  }

  /** The account that is signed in. */
  get selfId(): string | null {
    return this.account;
  }

  /** Begins for another account; null: nobody is signed in. */
  start(account: string | null): void {
    this.account = account;
    this.flotillas.setAccount(account);
  }

  /** Hears every change of the list and of `state`. */
  subscribe(hear: (list: readonly Flotilla[]) => void): Release {
    return this.listeners.add(hear);
  }

  /** What was read stays when this fails. */
  async refresh(): Promise<void> {
    await this.flotillas.read();
  }

  /** The boats that the account sees now: who joined a flotilla or left one, or that it was disbanded, shows there first. */
  async boatsSeen(boats: readonly Pick<LiveBoat, "id" | "flotillaIds">[]): Promise<void> {
    const { seen } = this;
    const now = new Set(boats.filter(({ flotillaIds }) => flotillaIds.length > 0).map(({ id }) => id));
    this.seen = now;
    const isNews = (id: string) => now.has(id) !== seen.has(id) && now.has(id) !== this.hasBoat(id);
    if ([...now, ...seen].some(isNews)) await this.refresh();
  }

  hasBoat(vessel: string): boolean {
    return this.list.some(({ boats }) => boats.some(({ vesselId }) => vesselId === vessel));
  }

  async create(name: string): Promise<FlotillaActionResult> {
    const wanted = name.trim();
    if (this.founding?.name !== wanted) this.founding = { id: crypto.randomUUID(), name: wanted };
    const { id } = this.founding;
    const result = await this.act("flotilla_create", { p_id: id, p_name: wanted });
    if (!result.ok && !this.list.some((flotilla) => flotilla.id === id)) return result;
    this.founding = null;
    return { ok: true };
  }

  join(code: string): Promise<FlotillaActionResult> {
    return this.act("flotilla_join", { p_code: code.trim() });
  }

  leave(id: string): Promise<FlotillaActionResult> {
    return this.act("flotilla_leave", { p_id: id });
  }

  disband(id: string): Promise<FlotillaActionResult> {
    return this.act("flotilla_disband", { p_id: id });
  }

  /** To the captain of another boat in it, by the account. */
  async transferOwnership(id: string, captain: string): Promise<FlotillaActionResult> {
    const result = await this.act("flotilla_transfer", { p_id: id, p_captain: captain });
    const isPassed = this.list.some((flotilla) => flotilla.id === id && flotilla.ownerId === captain);
    return isPassed ? { ok: true } : result;
  }

  private async ask(): Promise<readonly Flotilla[]> {
    const { data, problem } = await this.call("my_flotillas", {});
    if (problem) throw problem;
    return answeredRows(data).flatMap((row) => parseFlotilla(row) ?? []);
  }

  private async act(name: string, args: object): Promise<FlotillaActionResult> {
    if (this.account === null) return { ok: false, message: t("social.signInFirst") };
    const { data, problem: refused } = await this.call(name, args);
    const problem = refused ?? notTaken({ data });
    // Also after a failure: it may have been done, and its answer lost.
    await this.refresh();
    if (!problem) return { ok: true };
    const refusal = REFUSALS.get(problem.hint);
    const message = refusal ? wordsOf(refusal) : problemWords(problem, "");
    return { ok: false, ...(message && { message }) };
  }
}
