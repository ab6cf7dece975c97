// Phones of a boat's crew at the stand-in backend: each with its whole core, and what its page does for its seat aboard.
import { BackendError } from "../../page/backend/backendError.ts";
import { BoatClaim } from "../../page/model/boats/boatClaim.ts";
import { b64url, utf8 } from "../../src/bytes.ts";
import { isRecord, parseJson } from "../../src/json.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import type { BackendServer } from "../../standin/backend/server.ts";
import { CALLS } from "../../standin/backend/subjects.ts";
import { type MadePerson, madeBackend, madePerson } from "./madeBackend.ts";
import { MadeClock } from "./madeClock.ts";
import { MadeDevice } from "./madeDevice.ts";
import { MadeLan } from "./madeLan.ts";
import { SeededRandom } from "./seededRandom.ts";

/**
 * Plays a whole crew against one backend, one local network and one clock. Each phone pairs a
 * core, whose requests go to the network or the backend, with a claim that looks after its seat as
 * a page would. Time moves only through the harbour's pass, which steps the clock and then lets
 * the claims of waking phones sync. Both halves of a phone reach the backend through the same ask,
 * under the person's own id.
 */
const VESSEL = "0b0a0000-0000-7000-8000-000000000001";
const YEAR_MS = 365 * 86_400_000;
const PAGE_EVERY_MS = 5000;

export class MadePhone {
  core: MadeDevice;
  isAwake = true;
  isOnline = true;
  /** What its wall clock is ahead of the others'. */
  aheadMs = 0;
  readonly who: MadePerson;
  readonly claim: BoatClaim;
  private readonly harbour: MadePhones;
  private isSignedIn = true;

  constructor(harbour: MadePhones, who: MadePerson, seed: number) {
    this.harbour = harbour;
    this.who = who;
    const random = new SeededRandom(seed);
    // Both isAwake and core are looked up when a line arrives: a sleeping phone misses it, and one
    // that woke meanwhile gets it in its new core. The station itself outlives sleep and stays
    // listed among the peers.
    const local = harbour.lan.join((input) => this.isAwake && this.core?.receive(input));
    const perform = (request: CoreRequest) => {
      local(request);
      // Offline, a request is dropped without an answer, not even a failed one.
      if (request.kind === "http" && this.isOnline) this.fetch(request);
    };
    const now = () => harbour.clock.now() + this.aheadMs;
    // Only the wall clock is the phone's own; the rest is looked up on the shared clock. As
    // aheadMs is read at each call, a test can change it later.
    const clock: MadeClock = Object.assign(Object.create(harbour.clock), { now });
    this.core = new MadeDevice(clock, null, new Map(), { random: (count) => random.bytes(count), perform });
    this.signIn();
    const texts = new Map<string, string>();
    this.claim = new BoatClaim(
      {
        account: () => (this.isSignedIn ? who.id : null),
        deviceId: () => this.id,
        identity: () => {
          const { crew, self } = this.view;
          // No identity until the core is in a crew that has a vessel.
          if (!crew?.vessel) return null;
          const { id: vesselId, name } = crew.vessel;
          return { vesselId, crewId: crew.crewId, name, proof: crew.boatProof, captain: self.captain };
        },
        ...{ changed: () => {}, gone: () => {} },
        call: async (name, args) => {
          if (!this.isOnline) return { data: null, problem: new BackendError("offline") };
          const { ok, data } = this.ask(name, args);
          // Whatever made the backend throw, the claim sees the same refusal.
          return { data, problem: ok ? null : new BackendError("refused", 403, "42501") };
        },
      },
      { getItem: (key) => texts.get(key) ?? null, setItem: (key, text) => void texts.set(key, text) },
      () => harbour.clock.mono(),
    );
    this.claim.start();
  }

  get view(): CrewView {
    return this.core.state?.crew as CrewView;
  }

  get id(): string {
    return this.view.self.id;
  }

  get seat() {
    return { p_vessel: VESSEL, p_device: this.id };
  }

  get proof(): string | undefined {
    return this.view.crew?.boatProof;
  }

  /**
   * Asks the backend's table, not what the phone believes. The vessel is not part of the question.
   */
  get hasSeat(): boolean {
    const seat = { device: this.id, account: this.who.id };
    return (
      this.harbour.backend.db.get("SELECT 1 FROM seats WHERE device = :device AND account = :account", seat) !==
      undefined
    );
  }

  /**
   * Does not look at isOnline: the claim's calls and the core's requests check it before they come
   * here, while comesBy and sell get through even from an offline phone.
   */
  ask(name: string, args: object): { readonly ok: boolean; readonly data: unknown } {
    try {
      const answer = CALLS.get(name)?.answer;
      const data = this.harbour.backend.perform((asked) => answer?.(args, { ...asked, me: this.who.id }));
      return { ok: true, data: data ?? null };
    } catch {
      return { ok: false, data: null };
    }
  }

  /** Comes aboard by a key that it had. */
  comesBy = (p_proof: string | undefined): unknown =>
    this.ask("claim_boat", { ...this.seat, p_name: "Duck", p_proof, p_captain: false }).data;

  /** The internet comes or goes. */
  reach(isOnline: boolean): void {
    // Set before the core hears of it, so that a request it makes in reply already meets the new
    // state.
    this.isOnline = isOnline;
    this.core.receive({ kind: "net", online: isOnline });
  }

  sleep(): void {
    this.core.end();
    this.isAwake = false;
  }

  wake(): void {
    // The new core starts from the last kept snapshot and the same store. The claim is still the
    // old object, and signIn tells the new core its network, backend and session afresh.
    this.core = this.core.restart();
    this.isAwake = true;
    this.signIn();
  }

  /** As its page does it: with the person's other devices. */
  leave(): void {
    // The list is read before the core is told to leave the crew that it comes from.
    this.claim.leaveWith(this.view.crew?.disembarks ?? []);
    this.core.command("crew.leave");
  }

  /** As its page does it: the seat is given back first. */
  async signOut(): Promise<void> {
    // The person must still count as signed in here, or the claim would find no account while it
    // gives the seat back.
    await this.claim.leaveAccount();
    this.isSignedIn = false;
    this.core.command("crew.session", { session: null, signedOut: true });
  }

  signIn(): void {
    const { clock } = this.harbour;
    this.isSignedIn = true;
    // The constructor signs in before it has built the claim, and starts it itself afterwards.
    this.claim?.start();
    this.core.receive({ kind: "net", online: this.isOnline });
    // In a pocket it speaks more rarely.
    this.core.receive({ kind: "screen", on: false });
    this.core.command("crew.backend", { url: "https://backend.example", anonKey: "key" });
    const accessToken = `a.${b64url(utf8(JSON.stringify({ sub: this.who.id })))}.c`;
    // The expiry counts from the shared clock, so a phone whose own clock is ahead sees it come
    // sooner by that much.
    const session = { accessToken, refreshToken: this.who.id, expiresAt: clock.now() + YEAR_MS };
    this.core.command("crew.session", { session, signedOut: false });
  }

  private fetch({ id, url, body }: CoreRequest): void {
    const args = parseJson(`${body}`);
    // The call's name is what follows "/rpc/" in the address. The backend acts at once; only the
    // answer takes 50 ms, and it is lost if the phone sleeps by then.
    const { ok, data } = this.ask(`${url}`.split("/rpc/")[1] ?? "", isRecord(args) ? args : {});
    const answer = { kind: "fetched", id, ok, status: ok ? 200 : 403, body: JSON.stringify(data) };
    this.harbour.clock.set(() => this.isAwake && this.core.receive(answer), 50);
  }
}

export class MadePhones {
  readonly clock = new MadeClock(5000);
  readonly lan = new MadeLan(this.clock);
  readonly all: MadePhone[] = [];
  readonly backend: BackendServer;

  private constructor(backend: BackendServer) {
    this.backend = backend;
  }

  /** The first one's boat, with all aboard. Who is named twice has two. */
  static async aboard(...names: readonly string[]): Promise<MadePhones> {
    // The backend needs a clock before the harbour that owns it exists. Until it is filled in
    // below, the time is 0.
    const clock: { now?: () => number } = {};
    const { backend } = await madeBackend({ now: () => clock.now?.() ?? 0, tokenLifeS: YEAR_MS / 1000 });
    const phones = new MadePhones(backend);
    clock.now = phones.clock.now;
    for (const name of names) await phones.add(name);
    const [first, ...others] = phones.all;
    first?.core.command("crew.start", { vesselId: VESSEL, name: "Duck" });
    for (const other of others) if (first) await phones.join(first, other);
    await phones.pass(120);
    return phones;
  }

  async add(name: string): Promise<MadePhone> {
    // The seed is the phone's place in the list, so phones differ in their random bytes but each
    // run repeats them.
    const phone = new MadePhone(this, await madePerson(this.backend, name), this.all.length + 1);
    this.all.push(phone);
    return phone;
  }

  async pass(seconds: number): Promise<void> {
    // Time goes in whole turns of 5 s: 12 seconds make three turns, so 15 s pass.
    for (let ms = 0; ms < seconds * 1000; ms += PAGE_EVERY_MS) {
      this.clock.pass(PAGE_EVERY_MS);
      for (const { isAwake, claim } of this.all) if (isAwake) await claim.sync();
    }
  }

  async join(host: MadePhone, guest: MadePhone): Promise<void> {
    // The invitation comes first, since the guest's code is read from the host's view. One turn of
    // the clock then lets their lines cross.
    host.core.command("crew.invite");
    guest.core.command("crew.join", { code: host.view.pairing.code });
    await this.pass(5);
  }

  sell(from: MadePhone, to: MadePhone): void {
    if (!from.ask("vessel_hand_over", { p_vessel: VESSEL, p_to: to.who.id }).ok) throw new Error("not sold");
  }
}
