// Asks for the relief's tiles, the most urgent first, and for each plate of strokes only once.
import { backoffMs } from "../../../src/backoff.ts";
import type { ReliefPlate } from "../../../src/chart/chartMessages.ts";
import { plateKey } from "../../../src/chart/hachure/plate.ts";
import { platesOf } from "../../../src/chart/hachure/plateGrid.ts";
import { LEVELS } from "../../../src/chart/hachure/reliefGate.ts";
import type { ReliefTileSpec } from "../../../src/chart/hachure/reliefTile.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { NEIGHBOUR_PRIO } from "./hachureTilePlan.ts";

/** Across the world, 0 to 1. */
export type ReliefFocus = readonly [x: number, y: number];

export interface ReliefAsk {
  readonly spec: ReliefTileSpec;
  readonly focus: ReliefFocus;
  /** Plates that are not to be sent. */
  readonly have: readonly string[];
  readonly signal: AbortSignal;
  readonly onPlate: (plate: ReliefPlate) => void;
}

/** Coverage of a coarse tile: null where there is none. */
export type ReliefSource = (ask: ReliefAsk) => Promise<{
  readonly level?: Uint8Array<ArrayBuffer> | null;
  readonly stages?: ReliefTiming["stages"];
}>;

export interface WantedTile {
  readonly key: string;
  readonly spec: ReliefTileSpec;
  readonly prio: number;
}

interface Landing {
  /** Whether the tile is there whole, or its coverage waits to be taken. */
  isDone(tile: WantedTile): boolean;
  hasPlate(key: string): boolean;
  plate(plate: ReliefPlate): void;
  level(tile: WantedTile, coverage: Uint8Array<ArrayBuffer> | null): void;
  isTurning(): boolean;
}

interface Flight {
  readonly control: AbortController;
  readonly plates: readonly string[];
}

/** One request, for diagnostics. */
export interface ReliefTiming {
  readonly key: string;
  readonly askedAt: number;
  firstPlateAt?: number;
  landedAt?: number;
  /** Milliseconds that the relief host spent. */
  stages?: Readonly<Record<string, number>> | undefined;
}

const keysOf = (spec: ReliefTileSpec): string[] => platesOf(spec).map(({ x, y }) => plateKey(x, y));

const FLIGHTS = 4;
/** A chart that rests where no hills can be had is not to wake the device every few seconds. */
const RETRY_MS = { first: 4000, cap: 30_000 } as const;
const TIMINGS = 300;

export class ReliefRequests {
  readonly timeline: ReliefTiming[] = [];
  private readonly landing: Landing;
  private source: ReliefSource | null = null;
  private wanted: readonly WantedTile[] = [];
  private focus: ReliefFocus = [0, 0];
  private readonly flying = new Map<string, Flight>();
  /** By plate, how many flights have asked for it. */
  private readonly asked = new Map<string, number>();
  private readonly failed = new Map<string, { readonly times: number; readonly againAt: number }>();
  /** Plates that came since other tiles were wanted. Those that had to make room for others are not fetched ahead again. */
  private readonly came = new Set<string>();
  private cameFor = "";
  private isPumping = false;

  constructor(landing: Landing) {
    this.landing = landing;
  }

  setSource(source: ReliefSource | null): void {
    this.endAll();
    this.source = source;
    this.pumpSoon();
  }

  want(tiles: readonly WantedTile[], focus: ReliefFocus): void {
    this.wanted = tiles;
    this.focus = focus;
    const wantedKeys = tiles.map(({ key }) => key).join();
    if (wantedKeys !== this.cameFor) this.came.clear();
    this.cameFor = wantedKeys;
    // Not after the frame that is being drawn: the first one of a new view takes long.
    this.pump();
  }

  /** Nothing that was asked for is wanted any more. */
  endAll(): void {
    for (const key of [...this.flying.keys()]) this.end(key);
    this.failed.clear();
    this.came.clear();
  }

  private end(key: string): void {
    const flight = this.flying.get(key);
    if (!flight) return;
    this.flying.delete(key);
    for (const plate of flight.plates) {
      const left = (this.asked.get(plate) ?? 1) - 1;
      if (left > 0) this.asked.set(plate, left);
      else this.asked.delete(plate);
    }
    flight.control.abort();
  }

  private pumpSoon(): void {
    if (this.isPumping) return;
    this.isPumping = true;
    setTimeout(() => {
      this.isPumping = false;
      this.pump();
    }, 0);
  }

  private pump(): void {
    if (!this.source) return;
    const stillWanted = new Set(this.wanted.map(({ key }) => key));
    for (const key of [...this.flying.keys()]) if (!stillWanted.has(key)) this.end(key);
    for (const key of [...this.failed.keys()]) if (!stillWanted.has(key)) this.failed.delete(key);
    const isTurning = this.landing.isTurning();
    const now = performance.now();
    for (const tile of [...this.wanted].sort((a, b) => a.prio - b.prio)) {
      if (this.flying.size >= FLIGHTS) return;
      if (this.flying.has(tile.key) || this.landing.isDone(tile)) continue;
      if (tile.prio === NEIGHBOUR_PRIO && isTurning) continue;
      if (now < (this.failed.get(tile.key)?.againAt ?? 0)) continue;
      const plates = this.missingPlates(tile);
      if (plates) void this.fly(this.source, tile, plates);
    }
  }

  /** Nothing when all that the tile lacks is on its way to another one. */
  private missingPlates({ spec, prio }: WantedTile): string[] | undefined {
    if (spec.zr <= LEVELS.top) return [];
    const isHere = (key: string) => this.landing.hasPlate(key) || (prio > 0 && this.came.has(key));
    const missing = keysOf(spec).filter((key) => !isHere(key) && !this.asked.has(key));
    return missing.length > 0 ? missing : undefined;
  }

  private async fly(source: ReliefSource, tile: WantedTile, plates: readonly string[]): Promise<void> {
    const { landing } = this;
    const { key, spec } = tile;
    const control = new AbortController();
    const { signal } = control;
    const flight = { control, plates };
    this.flying.set(key, flight);
    for (const plate of plates) this.asked.set(plate, (this.asked.get(plate) ?? 0) + 1);
    const timing: ReliefTiming = { key, askedAt: performance.now() };
    this.timeline.push(timing);
    if (this.timeline.length > TIMINGS) this.timeline.shift();
    const asked = new Set(plates);
    const have = spec.zr <= LEVELS.top ? [] : keysOf(spec).filter((plate) => !asked.has(plate));
    const onPlate = (plate: ReliefPlate) => {
      if (signal.aborted) return;
      timing.firstPlateAt ??= performance.now();
      landing.plate(plate);
      const plateName = plateKey(plate.tx, plate.ty);
      if (landing.hasPlate(plateName)) this.came.add(plateName);
    };
    try {
      const { level, stages } = await source({ spec, focus: this.focus, have, signal, onPlate });
      if (signal.aborted) return;
      timing.landedAt = performance.now();
      timing.stages = stages;
      if (spec.zr <= LEVELS.top) landing.level(tile, level ?? null);
      // Plates of another release were passed over: they are asked for again, but not at once.
      else if (plates.some((plate) => !landing.hasPlate(plate))) this.noteFailure(key);
    } catch (error) {
      if (signal.aborted) return;
      console.warn(`relief tile ${key}: ${errorMessage(error)}`);
      this.noteFailure(key);
    } finally {
      if (this.flying.get(key) === flight) this.end(key);
      this.pumpSoon();
    }
  }

  private noteFailure(key: string): void {
    const times = (this.failed.get(key)?.times ?? 0) + 1;
    const waitMs = backoffMs(times, RETRY_MS.first, RETRY_MS.cap);
    this.failed.set(key, { times, againAt: performance.now() + waitMs });
    setTimeout(() => this.pumpSoon(), waitMs + 1);
  }
}
