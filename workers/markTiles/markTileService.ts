// The message loop of the worker for marks, names and soundings.
import type { Islands } from "../../src/chart/labels/islandName.ts";
import type { ChartedFeatures } from "../../src/chart/marks/chartedFeatures.ts";
import type { DecorationAnswer, DecorationRequest } from "../../src/chart/markTiles/decoration.ts";
import type { MarkTileAnswer, MarkTileMessage, RgbaImage } from "../../src/chart/markTiles/markTileMessage.ts";
import { parseMarkTileUrl } from "../../src/chart/markTiles/markTileUrl.ts";
import type { StandingSign } from "../../src/chart/markTiles/standingSign.ts";
import type { OfficialSpot } from "../../src/data/charts/officialSpot.ts";
import type { Bbox, LatLon } from "../../src/geo.ts";
import { setLang } from "../../src/i18n/index.ts";
import { collectGarbage, memoryShort } from "../run/releaseMemory.ts";
import { slowed } from "../run/slowed.ts";
import type { TileBuilder } from "./tileBuilder.ts";

/**
 * What the loop needs from outside: a way to answer, and the work behind each kind of message.
 * Tests may pass a part of it, as an option is not called before a message asks for it.
 */
export interface MarkTileServiceOptions {
  /**
   * What is listed in `transfer` is moved and not copied: the sender can no longer use those
   * buffers.
   */
  readonly post: (answer: MarkTileAnswer, transfer?: Transferable[]) => void;
  readonly build: TileBuilder;
  /** Draws lettering or a sounding by its name; null for another name. */
  readonly picture: (name: string, dpr: number) => Promise<RgbaImage | null>;
  readonly decorate: (request: DecorationRequest) => DecorationAnswer | null;
  readonly featuresIn: (box: Bbox, zoom: number) => Promise<ChartedFeatures>;
  readonly islandsIn: (box: Bbox, zoom: number) => Promise<Islands>;
  readonly officialSpotAt: (at: LatLon, signal: AbortSignal) => Promise<OfficialSpot | null>;
  readonly credits: () => Promise<readonly string[]>;
  readonly makeRoomFor: (signs: readonly StandingSign[]) => void;
}

/**
 * Turns messages into calls of its options and posts the answers under the id of the request. Slow
 * work is not awaited by `take`, so answers may come in another order than their requests, and a
 * `cancel` can reach a tile that is still being built. `making` links the two: `serve` and
 * `readSpot` enter their controller, and `cancel` aborts it.
 */
export class MarkTileService {
  private readonly options: MarkTileServiceOptions;
  /** The tiles and spots that are being read, by the id of their request. */
  private readonly making = new Map<number, AbortController>();

  constructor(options: MarkTileServiceOptions) {
    this.options = options;
  }

  take(message: MarkTileMessage): void {
    const { post } = this.options;
    switch (message.type) {
      case "i18n":
        // A null table is handed on as undefined, like one that was left out.
        setLang(message.lang, message.table ?? undefined);
        break;
      case "ping":
        post({ type: "pong", id: message.id });
        break;
      case "tile":
        void this.serve(message.id, message.url);
        break;
      case "cancel":
        // A cancel may come after the work is done; then there is no controller left and nothing
        // happens.
        this.making.get(message.id)?.abort();
        this.making.delete(message.id);
        break;
      case "features":
        void this.orNull("charted features", this.options.featuresIn(message.box, message.zoom)).then((found) =>
          post({ type: "features", id: message.id, found }),
        );
        break;
      case "islands":
        void this.orNull("islands", this.options.islandsIn(message.box, message.zoom)).then((found) =>
          post({ type: "islands", id: message.id, found }),
        );
        break;
      case "official-spot":
        void this.readSpot(message.id, message.at);
        break;
      case "credits":
        void this.options.credits().then((names) => post({ type: "credits", id: message.id, names }));
        break;
      case "signs":
        this.options.makeRoomFor(message.signs);
        break;
      case "lettering":
        void this.draw(message.id, message.image, message.dpr);
        break;
      case "decoration":
        post({ type: "decoration", id: message.id, result: this.decorationOf(message.request) });
        break;
      case "memory-short":
        // Tells whether tiles or spots are still being read. Other work, such as lettering or
        // islands, is not counted.
        memoryShort(this.making.size > 0);
        break;
      case "collect-garbage":
        collectGarbage();
    }
  }

  /**
   * Runs synchronously within `take`, so an error has to be caught here or it would leave the
   * message handler. The asker gets null, the same as when `decorate` itself finds nothing.
   */
  private decorationOf(request: DecorationRequest): DecorationAnswer | null {
    try {
      return slowed(() => this.options.decorate(request));
    } catch (error) {
      console.warn("decoration selection:", error);
      return null;
    }
  }

  /**
   * Answers even when drawing fails, with a null image, so the asker does not wait for ever. The
   * pixels are moved out with the answer: `picture` has to give a fresh image each time, as one
   * that it kept would be empty afterwards.
   */
  private async draw(id: number, name: string, dpr: number): Promise<void> {
    const image = await this.options.picture(name, dpr).catch((error: unknown) => {
      console.warn(`picture ${name}:`, error);
      return null;
    });
    this.options.post({ type: "lettering", id, image }, image ? [image.data.buffer] : []);
  }

  /** Null where it could not be read. */
  private async orNull<Found>(what: string, reading: Promise<Found>): Promise<Found | null> {
    // `reading` is already under way when it comes in; this only turns its failure into a warning
    // and null, so that the `then` of the caller still posts an answer.
    try {
      return await reading;
    } catch (error) {
      console.warn(`${what} not read:`, error);
      return null;
    }
  }

  /**
   * Unlike the reads through `orNull`, this keeps "no spot here" (`ok: true` with a null spot)
   * apart from "could not be read" (`ok: false`).
   */
  private async readSpot(id: number, at: LatLon): Promise<void> {
    const { officialSpotAt, post } = this.options;
    const controller = new AbortController();
    this.making.set(id, controller);
    try {
      const spot = await officialSpotAt(at, controller.signal);
      post({ type: "official-spot", id, ok: true, spot });
    } catch (error) {
      // Aborting usually makes the read reject; that is no failure to report.
      if (controller.signal.aborted) return;
      console.warn("official chart not read:", error);
      post({ type: "official-spot", id, ok: false });
    } finally {
      this.making.delete(id);
    }
  }

  /**
   * Ends in one answer, or in none once the request is cancelled.
   */
  private async serve(id: number, url: string): Promise<void> {
    const { build, post } = this.options;
    const controller = new AbortController();
    const { signal } = controller;
    this.making.set(id, controller);
    try {
      // The address is parsed within the `try`, so one that makes the parser throw is answered
      // with `ok: false` like a failed build.
      const { bytes, counts, incomplete } = await build(parseMarkTileUrl(url), signal);
      // A build may finish in spite of the abort; its tile is dropped, as nobody waits for it.
      if (signal.aborted) return;
      // The whole buffer is sent and moved, not just the view on it. So `build` has to return
      // bytes that fill their buffer and that it does not keep for later.
      const data = bytes.buffer;
      post(
        { type: "tile", id, ok: true, data, url, ...(counts && { counts }), ...(incomplete && { incomplete: true }) },
        [data],
      );
    } catch (error) {
      if (signal.aborted) return;
      post({ type: "tile", id, ok: false, message: error instanceof Error ? error.message : String(error) });
    } finally {
      // After a cancel the id is free again and may belong to a newer request, whose controller
      // must stay where `cancel` can find it.
      if (this.making.get(id) === controller) this.making.delete(id);
    }
  }
}
