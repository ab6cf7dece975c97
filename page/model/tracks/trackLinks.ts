// The links by which others see single tracks, without an account.
import { AccountList } from "../../../src/accountList.ts";
import { asText, isRecord, parseJson, recordsOf } from "../../../src/json.ts";
import type { ReadState } from "../../../src/latestRead.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { callWithDeadline } from "../../backend/backendCall.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import type { Outbox } from "../outbox/outbox.ts";

/** Without a connection the page still says which tracks others can see. */
const KEPT_KEY = "quillomarn:track-links";

export interface TrackLink {
  readonly id: string;
  /** The track's. */
  readonly trip: string;
  readonly token: string;
  readonly name: string;
}

/** "stopping": the account has not heard of it yet, and the link is open until then. */
export type TrackLinkState = "open" | "stopping" | "refused";

function linkOf(row: unknown): TrackLink | null {
  if (!isRecord(row)) return null;
  const [id, trip, token] = [asText(row.id), asText(row.trip), asText(row.token)];
  return id && trip && token ? { id, trip, token, name: asText(row.name) ?? "" } : null;
}

async function readLinks(): Promise<readonly TrackLink[]> {
  const { data, error } = await callWithDeadline("track_links");
  if (error) throw error;
  // Taken for none, it would say that no link is open.
  if (!Array.isArray(data)) throw new Error("the answer holds no list of links");
  return recordsOf(data).flatMap((row) => linkOf(row) ?? []);
}

export class TrackLinks {
  private readonly outbox: Pick<Outbox, "items" | "add" | "retry" | "state" | "onChange">;
  /** Sends what the account lacks of the track. Answers whether it has all. */
  private readonly send: (track: ListedTrack) => Promise<boolean>;
  private readonly texts: DeviceTexts;
  private readonly changes = new Listeners<void>();
  private readonly list = new AccountList(readLinks, () => this.changed());
  private account: string | null = null;
  private stopping: ReadonlySet<string> = new Set();
  /** The account confirmed these: a list read before does not know of it. */
  private readonly stopped = new Set<string>();

  constructor(outbox: TrackLinks["outbox"], texts: DeviceTexts, send: (track: ListedTrack) => Promise<boolean>) {
    this.outbox = outbox;
    this.texts = texts;
    this.send = send;
    outbox.onChange(() => this.takeStops());
    this.takeStops();
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  setAccount(account: string | null): void {
    if (account === this.account) return;
    this.account = account;
    // The writes that wait went with the account that was here: that is no word of the backend's.
    this.stopped.clear();
    const kept = parseJson(this.texts.getItem(KEPT_KEY) ?? "");
    const isOurs = account !== null && isRecord(kept) && kept.account === account;
    this.list.setAccount(account, isOurs ? recordsOf(kept.links).flatMap((row) => linkOf(row) ?? []) : []);
  }

  /** The account left this device. */
  forget(): void {
    this.setAccount(null);
    this.texts.removeItem(KEPT_KEY);
  }

  private changed(): void {
    const { account, list } = this;
    if (account !== null && list.state === "ready") {
      const text = JSON.stringify({ account, links: list.rows });
      if (text !== this.texts.getItem(KEPT_KEY)) this.texts.setItem(KEPT_KEY, text);
    }
    this.changes.tell();
  }

  get readState(): ReadState {
    return this.list.state;
  }

  get links(): readonly TrackLink[] {
    return this.list.rows.filter(({ id }) => !this.stopped.has(id));
  }

  ofTrack(id: string): TrackLink | undefined {
    return this.links.find(({ trip }) => trip === id);
  }

  state({ id }: TrackLink): TrackLinkState {
    const stop = this.stopOf(id);
    if (!stop) return "open";
    return this.outbox.state(stop.id)?.state === "failed" ? "refused" : "stopping";
  }

  read(): void {
    void this.list.read();
  }

  /** Null when the account cannot have the whole track now. Fails when it refuses the link. */
  async create(track: ListedTrack): Promise<TrackLink | null> {
    if (!(await this.send(track))) return null;
    const { data, error } = await callWithDeadline("track_link_create", { p_trip: track.id });
    if (error) throw error;
    const link = linkOf(data);
    if (!link) throw new Error("the answer holds no link");
    await this.list.change(
      (links) => [link, ...links.filter(({ id }) => id !== link.id)],
      async () => {},
    );
    return link;
  }

  /** Waits on this device until the account has heard of it. Fails with the words to show. */
  async stop({ id }: TrackLink): Promise<void> {
    const stop = this.stopOf(id);
    if (stop) await this.outbox.retry(stop.id);
    else await this.outbox.add("track_link_stop", { p_id: id });
  }

  private stopOf(id: string) {
    return this.outbox.items("track_link_stop").find(({ args }) => args.p_id === id);
  }

  private takeStops(): void {
    const now = new Set(this.outbox.items("track_link_stop").map(({ args }) => args.p_id));
    const gone = [...this.stopping].filter((id) => !now.has(id));
    for (const id of gone) this.stopped.add(id);
    const isSame = now.size === this.stopping.size && [...now].every((id) => this.stopping.has(id));
    this.stopping = now;
    if (!isSame || now.size > 0) this.changes.tell();
    if (gone.length > 0) this.read();
  }
}
