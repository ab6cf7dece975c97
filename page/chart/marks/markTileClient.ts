// The page's client of the worker for marks, names and soundings: it starts the worker when something is first asked of
// it, and again when it died or hangs.
import type { Islands } from "../../../src/chart/labels/islandName.ts";
import type { ChartedFeatures } from "../../../src/chart/marks/chartedFeatures.ts";
import type { DecorationAnswer, DecorationRequest } from "../../../src/chart/markTiles/decoration.ts";
import type {
  MarkTileAnswer,
  MarkTileMessage,
  RgbaImage,
  SelectionCounts,
} from "../../../src/chart/markTiles/markTileMessage.ts";
import type { StandingSign } from "../../../src/chart/markTiles/standingSign.ts";
import type { LanguageMessage } from "../../../src/compute/computeMessages.ts";
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import { whenMemoryShort } from "../../../src/data/tiles/memoryShort.ts";
import type { Bbox, LatLon } from "../../../src/geo.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { onCollectGarbage } from "../../run/memorySignals.ts";
import { WorkerPingWatch } from "../compute/workerPingWatch.ts";

const KEPT_KEYS = 512;
const PING_MS = 5000;

interface PendingTile {
  readonly url: string;
  /** By an earlier worker too, which failed. */
  isAskedAgain: boolean;
  resolve(data: ArrayBuffer): void;
  reject(error: unknown): void;
}

type WorkerPort = Pick<Worker, "postMessage" | "terminate" | "onmessage" | "onmessageerror" | "onerror">;

export interface MarkTileClientOptions {
  readonly start: () => WorkerPort;
  /** The page's language, sent to each worker before anything else. */
  readonly words: () => LanguageMessage;
}

/** A tile is the same one in each edition. */
export const markTileKey = (url: string): string => url.split("?", 1)[0] ?? url;

const aborted = (): DOMException => new DOMException("aborted", "AbortError");

export class MarkTileClient {
  /** The data that the worker reads is another one now. */
  readonly released = new Listeners<void>();
  /** For diagnostics: how many labels each tile chose from. */
  readonly selectionCounts = new Map<string, SelectionCounts>();

  private readonly options: MarkTileClientOptions;
  private worker: WorkerPort | null = null;
  private lastId = 0;
  private readonly tiles = new Map<number, PendingTile>();
  private readonly answers = new Map<number, (answer: MarkTileAnswer | null) => void>();
  private readonly unread = new Set<string>();
  private signs: readonly StandingSign[] = [];
  private readonly pings = new WorkerPingWatch(
    (id) => this.worker?.postMessage({ type: "ping", id } satisfies MarkTileMessage),
    () => this.failed("it does not answer"),
  );

  constructor(options: MarkTileClientOptions) {
    this.options = options;
    whenMemoryShort(() => this.tell({ type: "memory-short" }), true);
    onCollectGarbage(() => this.tell({ type: "collect-garbage" }));
    setInterval(() => {
      if (this.worker) this.pings.tick(performance.now());
    }, PING_MS);
  }

  /**
   * Whether tiles lacked something since this was last asked: the map takes them for whole and had better ask again.
   * Those that failed it asks for by itself.
   */
  takeUnread(): boolean {
    const hasUnread = this.unread.size > 0;
    this.unread.clear();
    return hasUnread;
  }

  tile(url: string, signal: AbortSignal): Promise<ArrayBuffer> {
    if (signal.aborted) return Promise.reject(aborted());
    const id = this.nextId();
    return new Promise((resolve, reject) => {
      const cancel = () => {
        this.tiles.delete(id);
        this.tell({ type: "cancel", id });
        reject(aborted());
      };
      const settled =
        <Value>(settle: (value: Value) => void) =>
        (value: Value) => {
          signal.removeEventListener("abort", cancel);
          settle(value);
        };
      this.tiles.set(id, { url, isAskedAgain: false, resolve: settled(resolve), reject: settled(reject) });
      signal.addEventListener("abort", cancel, { once: true });
      this.post({ type: "tile", id, url });
    });
  }

  /** A picture of lettering or of a sounding; null when there is none by that name. */
  async lettering(image: string, dpr: number): Promise<RgbaImage | null> {
    const answer = await this.ask((id) => ({ type: "lettering", id, image, dpr }));
    return answer?.type === "lettering" ? answer.image : null;
  }

  async decoration(request: DecorationRequest): Promise<DecorationAnswer | null> {
    const answer = await this.ask((id) => ({ type: "decoration", id, request }));
    return answer?.type === "decoration" ? answer.result : null;
  }

  /** Null when nothing could be read. */
  async featuresIn(box: Bbox, zoom: number): Promise<ChartedFeatures | null> {
    const answer = await this.ask((id) => ({ type: "features", id, box, zoom }));
    return answer?.type === "features" ? answer.found : null;
  }

  /** Null when nothing could be read. */
  async islandsIn(box: Bbox, zoom: number): Promise<Islands | null> {
    const answer = await this.ask((id) => ({ type: "islands", id, box, zoom }));
    return answer?.type === "islands" ? answer.found : null;
  }

  /** What an official chart says there, null where none lies; "failed" also for one that was called off. */
  async officialSpotAt({ lon, lat }: LatLon, signal: AbortSignal): Promise<OfficialSpot | null | "failed"> {
    const answer = await this.ask((id) => ({ type: "official-spot", id, at: { lon, lat } }), signal);
    return answer?.type === "official-spot" && answer.ok ? answer.spot : "failed";
  }

  /** Tiles of names that are asked for from now on leave these free. */
  makeRoomFor(signs: readonly StandingSign[]): void {
    this.signs = signs;
    this.tell({ type: "signs", signs });
  }

  /** The page speaks another language. */
  wordsChanged(): void {
    this.tell(this.options.words());
  }

  /** Whom to credit with the marks; nobody when nothing could be read. */
  async credits(): Promise<readonly string[]> {
    const answer = await this.ask((id) => ({ type: "credits", id }));
    return answer?.type === "credits" ? answer.names : [];
  }

  private ask(message: (id: number) => MarkTileMessage, signal?: AbortSignal): Promise<MarkTileAnswer | null> {
    const id = this.nextId();
    return new Promise((resolve) => {
      this.answers.set(id, resolve);
      signal?.addEventListener("abort", () => {
        if (!this.answers.delete(id)) return;
        this.tell({ type: "cancel", id });
        resolve(null);
      });
      this.post(message(id));
    });
  }

  private nextId(): number {
    this.lastId += 1;
    return this.lastId;
  }

  /** Only if there is a worker. */
  private tell(message: MarkTileMessage): void {
    this.worker?.postMessage(message);
  }

  private post(message: MarkTileMessage): void {
    this.worker ??= this.open();
    this.worker.postMessage(message);
  }

  private open(): WorkerPort {
    const worker = this.options.start();
    this.pings.reset();
    worker.postMessage(this.options.words());
    if (this.signs.length > 0) worker.postMessage({ type: "signs", signs: this.signs } satisfies MarkTileMessage);
    worker.onmessage = ({ data }: MessageEvent<MarkTileAnswer>) => this.take(data);
    worker.onmessageerror = () => this.failed("its answer could not be read");
    worker.onerror = (event: Event) => {
      event.preventDefault();
      this.failed((event instanceof ErrorEvent && event.message) || "its script did not start");
    };
    return worker;
  }

  private take(answer: MarkTileAnswer): void {
    // Whatever it says, it lives: a ping waits behind all that was asked before.
    this.pings.reset();
    switch (answer.type) {
      case "pong":
        break;
      case "release":
        this.released.tell();
        break;
      case "tile":
        this.takeTile(answer);
        break;
      default:
        this.answers.get(answer.id)?.(answer);
        this.answers.delete(answer.id);
    }
  }

  private takeTile(answer: Extract<MarkTileAnswer, { type: "tile" }>): void {
    const pending = this.tiles.get(answer.id);
    if (!pending) return;
    this.tiles.delete(answer.id);
    const key = markTileKey(pending.url);
    this.unread.delete(key);
    if (!answer.ok) {
      pending.reject(new Error(answer.message));
      return;
    }
    if (answer.incomplete) this.unread.add(key);
    if (answer.counts) this.selectionCounts.set(answer.url, answer.counts);
    dropOldest(this.unread);
    dropOldest(this.selectionCounts);
    pending.resolve(answer.data);
  }

  /** The map asks for failed tiles again when it is online: at sea rocks would be missing until then. */
  private failed(reason: string): void {
    this.worker?.terminate();
    this.worker = null;
    const tiles = [...this.tiles];
    const answers = [...this.answers.values()];
    this.answers.clear();
    for (const [id, tile] of tiles) {
      if (tile.isAskedAgain) {
        this.tiles.delete(id);
        tile.reject(new Error(`mark tile worker: ${reason}`));
      } else {
        tile.isAskedAgain = true;
        this.post({ type: "tile", id, url: tile.url });
      }
    }
    for (const answer of answers) answer(null);
  }
}

function dropOldest(kept: Set<string> | Map<string, unknown>): void {
  for (const oldest of kept.keys()) {
    if (kept.size <= KEPT_KEYS) return;
    kept.delete(oldest);
  }
}
