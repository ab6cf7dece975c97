// Tells the backend what the crew says of people, under its present key, and that key for those that sleep: who was taken off
// has no seat on the boat any more.
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { liveToken, RPC_RETRY_MS, RPC_TIMEOUT_MS, rpcRequest } from "../account/rpcRequest.ts";
import { sessionAccount } from "../account/session.ts";
import type { CrewDoc } from "../document/crewDoc.ts";
import { crewPeople } from "../document/crewPeople.ts";
import { activeMembers, crewVessel } from "../document/crewRoles.ts";
import type { Transport } from "../transport/transport.ts";

const NEVER = Number.NEGATIVE_INFINITY;
/** The device has no seat yet: its page takes it just now. */
const FORBIDDEN = 403;
const SEAT_RETRY_MS = 30_000;
/**
 * The server says every two minutes which key the crew has. A device that slept hears that first: it may have one that the crew
 * had for a while, and that would end the present one.
 */
const HEARD_MS = 180_000;

/** What the crew says, and to whom and of which boat. */
interface News {
  readonly scope: string;
  readonly crew: string;
  readonly proof: string;
  readonly people: string;
  /** For which devices the key is sealed. */
  readonly boxes: string;
}

export interface KeyTeller {
  /** When the server last said something of the crew's boat, monotonic ms; null while it did not. */
  boatHeardM(): number | null;
  /** The crew's present key for those that sleep: the server passes it on. Null: there is none to pass. */
  keyToPass(): object | null;
}

const NONE: News = { scope: "", crew: "", proof: "", people: "", boxes: "" };
const areSame = (a: News, b: News): boolean =>
  a.scope === b.scope && a.crew === b.crew && a.proof === b.proof && a.people === b.people && a.boxes === b.boxes;

const boxesIn = (doc: CrewDoc): string =>
  JSON.stringify([doc.epoch?.at, activeMembers(doc).map(({ id, key }) => [id, key?.at])]);

export class CrewPeopleTeller {
  private readonly selfId: string;
  private readonly transport: Pick<Transport, "server">;
  private readonly link: () => KeyTeller;
  private calls = 0;
  private doc: Pick<CrewDoc, "members" | "epoch"> | null = null;
  /** What it says, as JSON. */
  private said: Pick<News, "people" | "boxes"> = NONE;
  private news = NONE;
  private told = NONE;
  private call: { readonly id: string; readonly news: News; readonly untilM: number } | null = null;
  private nextM = NEVER;

  constructor(selfId: string, transport: Pick<Transport, "server">, link: () => KeyTeller) {
    this.selfId = selfId;
    this.transport = transport;
    this.link = link;
  }

  /** `doc`: null in no crew. `proof`: that this device has its key. */
  step(c: CrewStepContext, doc: CrewDoc | null, proof: string, fetched: CoreInput | null): void {
    this.hear(c, fetched);
    const { session, backend, online } = this.transport.server;
    const token = liveToken(session, c.t);
    const vesselId = doc && crewVessel(doc)?.edit.id;
    if (!vesselId || !backend || token === null || online !== true) {
      this.news = NONE;
      return;
    }
    if (doc.members !== this.doc?.members || doc.epoch !== this.doc.epoch) {
      this.doc = doc;
      this.said = { people: JSON.stringify(crewPeople(doc)), boxes: boxesIn(doc) };
    }
    const scope = [backend.url, sessionAccount(session), vesselId].join("\n");
    const news = { scope, crew: doc.crewId, proof, ...this.said };
    // A change, and the return of the internet, wait for no retry.
    if (!areSame(news, this.news)) this.nextM = NEVER;
    this.news = news;
    if (this.call || areSame(news, this.told) || c.m < this.nextM) return;
    const heardM = this.link().boatHeardM();
    if (heardM === null || c.m - heardM > HEARD_MS) return;
    // Whether it arrives may never be known.
    this.told = NONE;
    this.calls += 1;
    this.call = { id: `crew-people-${this.calls}`, news, untilM: c.m + RPC_TIMEOUT_MS };
    const seat = { p_vessel: vesselId, p_device: this.selfId };
    const said = { p_crew: news.crew, p_proof: news.proof, p_people: JSON.parse(news.people) };
    const args = { ...seat, ...said, p_key: this.link().keyToPass() };
    c.request(rpcRequest({ backend, token }, this.call.id, "crew_people", args));
  }

  due(): number | null {
    if (this.call) return this.call.untilM;
    return this.news === NONE || areSame(this.news, this.told) ? null : this.nextM;
  }

  private hear(c: CrewStepContext, fetched: CoreInput | null): void {
    const { call } = this;
    if (!call) return;
    const isAnswered = fetched?.id === call.id;
    if (!isAnswered && c.m < call.untilM) return;
    this.call = null;
    if (isAnswered && fetched.ok === true) this.told = call.news;
    else if (areSame(call.news, this.news)) {
      this.nextM = c.m + (isAnswered && fetched.status === FORBIDDEN ? SEAT_RETRY_MS : RPC_RETRY_MS);
    }
  }
}
