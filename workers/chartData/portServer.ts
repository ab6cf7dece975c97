// Serves the page's chart data to one other worker.
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import type { ChartData } from "./chartData.ts";
import {
  ABSENT,
  type Bytes,
  type ChartDataAnswer,
  type ChartDataReply,
  type ChartDataRequest,
  type HeldPair,
  type StandInCandidate,
  type StandInHit,
  type TileBody,
  wireError,
} from "./portMessages.ts";

type Request<T extends ChartDataRequest["t"]> = Extract<ChartDataRequest, { readonly t: T }>;
/** What an answer says besides its id. */
type Answer = Omit<ChartDataAnswer, "id" | "ok">;

/** The channels of each page's data, by the name of their client. */
const served = new WeakMap<ChartData, Map<string, PortServer>>();

/** A client that comes again takes the place of the one before. */
export function serveChartDataPort(data: ChartData, port: MessagePort, client = "chart"): void {
  const channels = served.get(data) ?? new Map<string, PortServer>();
  served.set(data, channels);
  // The earlier channel has to be closed before the new one starts: `close` clears the footprint
  // under the client's name, which both share.
  channels.get(client)?.close();
  channels.set(client, new PortServer(data, port, client));
}

/** A port does not tell when the worker at its other end is gone. */
export function endChartDataPort(data: ChartData, client: string): void {
  const channels = served.get(data);
  channels?.get(client)?.close();
  channels?.delete(client);
}

class PortServer {
  private readonly data: ChartData;
  private readonly port: MessagePort;
  private readonly client: string;
  /** Reads that run, by the id that their answer bears. */
  private readonly reads = new Map<number, AbortController>();
  /**
   * Ends the subscriptions that last as long as the channel.
   */
  private readonly ends: (() => void)[];
  /**
   * Ends the subscription while the client listens, and is undefined while it does not. The same
   * holds for `blocks`.
   */
  private landed: (() => void) | undefined;
  private blocks: (() => void) | undefined;

  constructor(data: ChartData, port: MessagePort, client: string) {
    this.data = data;
    this.port = port;
    this.client = client;
    // News of releases and replaced tiles goes out unasked, since the client's cache depends on
    // it; "landed" and "blocks" are sent only on request.
    this.ends = [
      data.manifests.news.add(({ manifest }) => this.post({ t: "release", manifest })),
      data.tiles.replaced.add((url) => this.post({ t: "replaced", url })),
    ];
    port.onmessage = ({ data: request }: MessageEvent<ChartDataRequest>) => this.hear(request);
  }

  close(): void {
    this.port.onmessage = null;
    this.port.close();
    for (const end of [...this.ends, this.landed, this.blocks]) end?.();
    // An aborted read rejects later, when its entry is gone from `reads`, and so posts nothing to
    // the closed port.
    for (const read of this.reads.values()) read.abort();
    this.reads.clear();
    this.data.tiles.noteFootprint(this.client, null);
  }

  private hear(request: ChartDataRequest): void {
    const { tiles, blocks } = this.data;
    switch (request.t) {
      case "cancel":
        // Only tile reads are filed here. Another request runs on and is answered, and the client
        // ignores an answer to an id that it has given up.
        this.reads.get(request.id)?.abort();
        this.reads.delete(request.id);
        break;
      case "corrupt":
        tiles.corrupt(request.url);
        break;
      case "landed":
        // Ends an earlier subscription first, so a repeated "on" does not send each notice twice.
        this.landed?.();
        this.landed = request.on ? tiles.landed.add((url) => this.post({ t: "landed", url })) : undefined;
        break;
      case "blocks":
        this.blocks?.();
        this.blocks = request.on ? blocks.gained.add(() => this.post({ t: "blocks" })) : undefined;
        break;
      case "manifest":
        void this.answer(request.id, async () => ({ manifest: await this.data.manifests.current() }));
        break;
      case "held":
        void this.answer(request.id, () => this.held(request.urls));
        break;
      case "reads":
        // `startReads` is not async itself; the wrapper turns what it throws into a failed answer.
        void this.answer(request.id, async () => this.startReads(request));
        break;
      case "waits":
        void this.answer(request.id, async () => ({
          waits: await Promise.all(request.urls.map((url) => tiles.waits(url))),
        }));
        break;
      case "stand-in":
        void this.answer(request.id, async () => ({
          hits: await Promise.all(request.chains.map((chain) => this.standIn(chain))),
        }));
        break;
      case "tile":
        // Goes past `answer`, since `read` posts its own reply and can be cancelled by the id.
        void this.read(request.id, request.url, request.absentOk, request.cls);
        break;
    }
  }

  private async held(urls: readonly string[]): Promise<Answer> {
    const { tiles } = this.data;
    const bodies = await Promise.all(urls.map((url) => tiles.heldTileBody(url)));
    // The bodies stand in the order of the addresses. A tile that is not held is left out, while a
    // known absence is given as a pair with ABSENT.
    const held = urls.flatMap((url, i): HeldPair[] => {
      const body = bodies[i];
      return body === undefined ? [] : [[url, body]];
    });
    return { held, older: held.filter(([, body]) => body !== ABSENT && tiles.isOlderBody(body)).map(([url]) => url) };
  }

  /** What the memo holds is answered at once, and each read that is started by itself. */
  private startReads({ list, fp, cls }: Request<"reads">): Answer {
    const { tiles } = this.data;
    if (fp) {
      // The footprint takes in the whole list, also the tiles that are not to be read.
      const urls = list.map(([, url]) => url);
      tiles.noteFootprint(this.client, urls, fp === "ahead");
    }
    const held: HeldPair[] = [];
    for (const [rid, url, absentOk, read] of list) {
      const body = tiles.peekTile(url, cls ?? "view");
      // An absence is no answer for a tile that has to be there, which is read if `read` allows
      // it. With `read` false and nothing held, the tile is passed over in silence, and the client
      // waits for none.
      if (body !== undefined && (body !== ABSENT || absentOk)) held.push([url, body]);
      else if (read) void this.read(rid, url, absentOk, cls);
    }
    const older = held.filter(([url, body]) => body !== ABSENT && tiles.isOlder(url)).map(([url]) => url);
    return { held, older };
  }

  private async read(id: number, url: string, absentOk: boolean, cls?: ReadClass): Promise<void> {
    const { tiles } = this.data;
    const stop = new AbortController();
    // The entry stands for a client that still waits. `isWanted` checks and removes it in one
    // step, so a read posts one reply at most, and none after a cancel or `close`.
    this.reads.set(id, stop);
    /** Nobody waits for what was called off. */
    const isWanted = () => this.reads.get(id) === stop && this.reads.delete(id);
    try {
      const body = await tiles.readTileBody(url, stop.signal, absentOk, cls);
      // A null body is posted as it is and tells that the release has no such tile; `older` is
      // added only where there is a body.
      if (isWanted()) this.post({ id, ok: true, body, ...(body && tiles.isOlder(url) && { older: [url] }) });
    } catch (error) {
      if (isWanted()) this.post({ id, ok: false, error: wireError(error) });
    }
  }

  /** The first tile of a chain that is held, or its fallback where the release does not have it. */
  private async standIn(chain: readonly StandInCandidate[]): Promise<StandInHit | null> {
    const { tiles } = this.data;
    // One candidate after the other, so the earliest in the chain wins. For [["a", "b"], ["c",
    // null]] with "a" absent and "b" held, the hit is "b" with `absent` "a". Were "a" merely not
    // held, "b" would not be looked at and "c" would come next.
    for (const [url, fallback] of chain) {
      const body = await tiles.heldTileBody(url);
      if (body && body !== ABSENT) return { url, absent: null, body, older: tiles.isOlderBody(body) };
      if (body !== ABSENT || fallback === null) continue;
      const instead = await tiles.heldTileBody(fallback);
      if (instead && instead !== ABSENT) {
        return { url: fallback, absent: url, body: instead, older: tiles.isOlderBody(instead) };
      }
    }
    return null;
  }

  private async answer(id: number, work: () => Promise<Answer>): Promise<void> {
    try {
      // The work is awaited inside the `try`, so a failure in it reaches the client as an error
      // under the same id instead of leaving it to wait.
      this.post({ id, ok: true, ...(await work()) });
    } catch (error) {
      this.post({ id, ok: false, error: wireError(error) });
    }
  }

  /** Tiles are copied and the copies handed over: the memo keeps its own, and that is three times faster than a clone. */
  private post(reply: ChartDataReply): void {
    // Gathers the buffers of the copies made below, which `postMessage` then moves instead of
    // cloning. The reply is rebuilt rather than changed, so the bodies of the tile store keep
    // their own bytes.
    const buffers: ArrayBuffer[] = [];
    if ("held" in reply && reply.held) {
      const held = reply.held.map(([url, body]): HeldPair => [url, body === ABSENT ? body : copy(body, buffers)]);
      reply = { ...reply, held };
    }
    if ("body" in reply && reply.body) reply = { ...reply, body: copy(reply.body, buffers) };
    if ("hits" in reply && reply.hits) {
      reply = { ...reply, hits: reply.hits.map((hit) => hit && { ...hit, body: copy(hit.body, buffers) }) };
    }
    this.port.postMessage(reply, buffers);
  }
}

function copy(body: TileBody, buffers: ArrayBuffer[]): TileBody {
  const own = (bytes: Bytes): Bytes => {
    // `slice` gives each copy a buffer of its own, even where the bytes are a view into a larger
    // one. A tile that occurs twice in a reply gets two buffers; the same buffer listed twice
    // would make `postMessage` throw.
    const copied = bytes.slice();
    buffers.push(copied.buffer);
    return copied;
  };
  if (body.rgba) return { ...body, rgba: own(body.rgba) };
  // What is left after `rgba` and `png` is a coded payload, whose bytes are copied while its
  // `coded` string goes along as it is.
  return body.png ? { ...body, png: own(body.png) } : { ...body, bytes: own(body.bytes) };
}
