// Reads the land under a relief tile's plates. When that fails a second time, the hills are drawn without it.
import { PLATE_ZOOM, type Plate } from "../../../src/chart/hachure/plate.ts";
import type { Place } from "../../../src/chart/hachure/plateGrid.ts";
import type { ChartFeature } from "../../../src/data/features/feature.ts";
import type { FeaturesLayer, FeaturesMeta } from "../../../src/data/features/featuresProduct.ts";
import type { TiledProductReader } from "../../../storage/products/tiledProductReader.ts";
import { type DataTile, LandDetail } from "./landDetail.ts";

export type LandReader = Pick<TiledProductReader<FeaturesLayer, FeaturesMeta, ChartFeature>, "manifest" | "sweepRange">;

/** A plate's hachures, and the lines of roads and towns. */
export interface LandPlate {
  readonly hachures: Plate;
  readonly lines?: Plate | undefined;
}

export type LandOver = (plate: Plate) => LandPlate;

const plain: LandOver = (hachures) => ({ hachures });

export class ReliefLand {
  private readonly reader: LandReader;
  /** What failed at the last try. */
  private readonly failed = new Set<string>();
  /** By the features that a tile had: the reader keeps them, and so their lines. */
  private readonly details = new WeakMap<readonly ChartFeature[], LandDetail>();

  constructor(reader: LandReader) {
    this.reader = reader;
  }

  async over(plates: readonly Place[], signal: AbortSignal): Promise<LandOver> {
    const manifest = await this.reader.manifest();
    if (!manifest) {
      this.fail("", "the features manifest is unreadable", signal);
      return plain;
    }
    this.failed.delete("");
    if (manifest.layers.land === "") return plain;
    const z = manifest.zooms.land;
    const shift = PLATE_ZOOM - z;
    if (shift < 0) throw new Error(`land detail: data zoom ${z} past the plates'`);
    const keyOf = ({ x, y }: Place) => `${x >> shift}/${y >> shift}`;
    const details = new Map<string, LandDetail | undefined>();
    await Promise.all(
      [...new Map(plates.map((plate) => [keyOf(plate), plate]))].map(async ([key, { x, y }]) => {
        if (!manifest.index.land.has(key)) return;
        details.set(key, await this.detailOf(key, { z, x: x >> shift, y: y >> shift }, signal));
      }),
    );
    return (plate) => {
      const detail = details.get(keyOf({ x: plate.tx, y: plate.ty }));
      return detail
        ? { hachures: detail.clear(plate), lines: detail.linesOn(plate.tx, plate.ty) }
        : { hachures: plate };
    };
  }

  private async detailOf(key: string, tile: DataTile, signal: AbortSignal): Promise<LandDetail | undefined> {
    const { x, y } = tile;
    const range = { x0: x, x1: x, y0: y, y1: y };
    const { tiles, failures } = await this.reader.sweepRange(() => range, { layers: ["land"], signal, cls: "relief" });
    if (failures.length > 0) {
      this.fail(key, failures.join("; "), signal);
      return undefined;
    }
    this.failed.delete(key);
    const [features] = tiles.land;
    if (!features) return undefined;
    let detail = this.details.get(features);
    if (!detail) {
      detail = new LandDetail(features, tile);
      this.details.set(features, detail);
    }
    return detail;
  }

  /** Throws the first time alone: a hill without its road is better than none. */
  private fail(key: string, why: string, signal: AbortSignal): void {
    signal.throwIfAborted();
    if (this.failed.has(key)) return;
    this.failed.add(key);
    throw new Error(`land detail ${key}: ${why}`);
  }
}
