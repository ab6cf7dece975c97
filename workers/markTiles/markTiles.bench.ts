// What the tiles of a large screen take, one by one, of each layer of marks, names and soundings.
import { readFileSync } from "node:fs";
import { bench, describe } from "vitest";
import { parseGlyphBank } from "../../src/chart/lettering/glyphBank.ts";
import { parseMarkTileUrl } from "../../src/chart/markTiles/markTileUrl.ts";
import { mercX, mercY } from "../../src/geo.ts";
import { OBJECTS } from "../../standin/data/area.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { CoastTiles } from "../land/coastTiles.ts";
import { LandTiles } from "../land/landTiles.ts";
import { yieldTurn } from "../run/pause.ts";
import { markTileBuilder } from "./buildMarkTile.ts";
import { LabelTiles } from "./labels/labelTiles.ts";
import { makeMarkReaders } from "./markReaders.ts";

/**
 * The waters and the glyph bank are made once for all zooms, outside of what is timed.
 */
const waters = new SampleWaters();
const bank = parseGlyphBank(
  JSON.parse(readFileSync(new URL("../../storage/lettering/glyphs.json", import.meta.url), "utf8")),
);
/** As the map asks for them, four tiles across and three down. */
const LAYERS = [
  ...["features/official", "features/osm", "features/land", "features/hazard-dots"],
  ...["names/mark-labels", "names/lettering", "charts/enc", "charts/figures"],
];
const { lon, lat } = OBJECTS.westBay;

/** One message after the other, as a map sends them: how long each waited. */
class Messages {
  /**
   * Grows only: the longest time that `yieldTurn` took to come back while tiles were being built.
   */
  longestMs = 0;
  private isOver = false;

  constructor() {
    // Not awaited, so the loop runs beside the tiles until `end` is called.
    void this.send();
  }

  private async send(): Promise<void> {
    while (!this.isOver) {
      // The clock starts before the turn is given up, so work that holds the thread shows up as
      // waiting time.
      const sentMs = performance.now();
      await yieldTurn();
      this.longestMs = Math.max(this.longestMs, performance.now() - sentMs);
    }
  }

  end(): void {
    this.isOver = true;
  }
}

/** Milliseconds of each tile, by its layer. */
type Times = Map<string, number[]>;

describe.each([10, 13, 15])("tiles of marks at zoom %d", (zoom) => {
  // Filled by each round and not cleared between them, so the table at the end covers the tiles of
  // several rounds.
  const runs = { cold: new Map() as Times, warm: new Map() as Times };
  let silenceMs = 0;
  const [column, row] = [Math.floor(mercX(lon) * 2 ** zoom), Math.floor(mercY(lat) * 2 ** zoom)];
  bench(
    "first with the blocks on the disk, then once more",
    async () => {
      const device = waters.device();
      await device.startHost();
      // The order matters. The first pass is not timed, "cold" starts with a new builder, "warm"
      // goes on with the builder that "cold" has just used, and "messages" starts anew and only
      // measures the waiting.
      for (const runOf of [null, runs.cold, runs.warm, "messages"] as const) {
        // The first time fills the disk; the others begin with a new worker's memory.
        if (runOf !== runs.warm) make = builderOf(device.join());
        const heard = runOf === "messages" ? new Messages() : null;
        for (const layer of LAYERS) {
          for (let i = 0; i < 12; i += 1) {
            // Twelve tiles round West Bay: i = 0 is one column west and one row up, i = 5 is the
            // tile of the bay itself, i = 11 is two columns east and one row down.
            const at = `${zoom}/${column - 1 + (i % 4)}/${row - 1 + Math.floor(i / 4)}`;
            const startedAt = performance.now();
            await make(parseMarkTileUrl(`qmtile://${layer}/${at}.mvt?e=0&r=*&s=5&k=2`), new AbortController().signal);
            // Only the cold and warm passes are maps, so the other two leave no times.
            if (runOf instanceof Map) runOf.set(layer, [...(runOf.get(layer) ?? []), performance.now() - startedAt]);
          }
        }
        heard?.end();
        silenceMs = Math.max(silenceMs, heard?.longestMs ?? 0);
      }
    },
    {
      iterations: 3,
      time: 0,
      warmupIterations: 1,
      warmupTime: 0,
      // Called after the warm-up as well, hence the check of `mode`: the table is printed once for
      // each zoom.
      teardown(_task, mode) {
        if (mode !== "run") return;
        console.table(Object.fromEntries(LAYERS.map((layer) => [layer, tableRow(layer)])));
        console.log(`longest without taking messages: ${Math.round(silenceMs)} ms`);
      },
    },
  );
  const tableRow = (layer: string) => ({
    "cold, median": part(runs.cold.get(layer), 0.5),
    "one in twenty": part(runs.cold.get(layer), 0.95),
    "warm, median": part(runs.warm.get(layer), 0.5),
  });
});

/**
 * Outlives a single pass, which is what lets the warm pass find the builder of the cold one.
 */
let make: ReturnType<typeof markTileBuilder>;

/**
 * New readers, land, coast and labels start with nothing in memory, while the bank comes already
 * parsed and adds no time.
 */
function builderOf(blocks: ReturnType<ReturnType<SampleWaters["device"]>["join"]>) {
  const readers = makeMarkReaders(blocks);
  const land = { tiles: new LandTiles(blocks), coast: new CoastTiles(blocks) };
  return markTileBuilder(readers, new LabelTiles(readers, land, async () => bank));
}

/**
 * Takes the value at a share of the sorted times, rounded to tenths. Of 36 times, 0.5 gives index
 * 18 and 0.95 gives index 34, the second longest. It sorts a copy, and no times at all give 0.
 */
function part(times: readonly number[] = [], share: number): number {
  return Math.round(10 * ([...times].sort((a, b) => a - b)[Math.floor(share * times.length)] ?? 0)) / 10;
}
