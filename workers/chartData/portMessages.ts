// What a worker that reads chart tiles and the compute worker, which holds them for all, say to each other over a port.

import type { BathyRegistry } from "../../src/data/bathymetry/registry.ts";
import type { ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { type FailReason, FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import type { WalkedUp } from "../../storage/blocks/archiveWalk.ts";

export type Bytes = Uint8Array<ArrayBuffer>;

/** 256 x 256 texels of red, green, blue and alpha. */
export type TilePixels = Bytes;

/** The release publishes no such tile: an answer, not a failure. */
export const ABSENT = "absent";
export type Absent = typeof ABSENT;

/** A tile as it crosses the port: an encoded image, a coded payload, or pixels where they were decoded already. */
export type TileBody = {
  /** The block that it was read from. */
  readonly block?: string;
  /** It is a coarser tile that stands for the one asked for, which is cut out of it. */
  readonly up?: WalkedUp;
} & (
  | { readonly png: Bytes; readonly coded?: never; readonly rgba?: never }
  | { readonly coded: string; readonly bytes: Bytes; readonly png?: never; readonly rgba?: never }
  | { readonly rgba: TilePixels; readonly png?: never; readonly coded?: never }
);

/** What the tiles are read for: the view, or what the user may look at next. */
export type ReadPurpose = "view" | "ahead";

/** A tile that could stand in for another, and what to take where the release has none there. */
export type StandInCandidate = readonly [url: string, fallback: string | null];

/** `read`: it is read when it is not held. `rid` names that read. */
export type ReadEntry = readonly [rid: number, url: string, absentOk: boolean, read: boolean];

export type ChartDataRequest =
  | { readonly t: "manifest"; readonly id: number }
  | {
      readonly t: "reads";
      readonly id: number;
      readonly list: readonly ReadEntry[];
      readonly fp?: ReadPurpose;
      readonly cls?: ReadClass;
    }
  | {
      readonly t: "tile";
      readonly id: number;
      readonly url: string;
      readonly absentOk: boolean;
      readonly cls?: ReadClass;
    }
  | { readonly t: "waits" | "held"; readonly id: number; readonly urls: readonly string[] }
  | { readonly t: "stand-in"; readonly id: number; readonly chains: readonly (readonly StandInCandidate[])[] }
  /** `id`: of a request, or of one read within it. */
  | { readonly t: "cancel"; readonly id: number }
  /** The body that was given for this tile does not decode. */
  | { readonly t: "corrupt"; readonly url: string }
  | { readonly t: "landed" | "blocks"; readonly on: boolean };

export type HeldPair = readonly [url: string, value: TileBody | Absent];

export interface StandInHit {
  readonly url: string;
  /** The candidate that the release does not have, where the hit is its fallback. */
  readonly absent: string | null;
  readonly body: TileBody;
  /** It came from an older release. */
  readonly older: boolean;
}

/** `older`: those of the tiles given that came from an older release. */
export interface ChartDataAnswer {
  readonly id: number;
  readonly ok: true;
  readonly manifest?: BathyRegistry;
  readonly held?: readonly HeldPair[];
  readonly older?: readonly string[];
  readonly body?: TileBody | null;
  readonly waits?: readonly boolean[];
  readonly hits?: readonly (StandInHit | null)[];
}

export interface WireError {
  /** Only of a `FetchFailed`. */
  readonly reason?: FailReason;
  readonly message: string;
  /** The read was called off. */
  readonly abort?: true;
}

export interface ChartDataFailure {
  readonly id: number;
  readonly ok: false;
  readonly error: WireError;
}

export type ChartDataNotice =
  /** Null: the one known until now is no longer valid. */
  | { readonly t: "release"; readonly manifest: BathyRegistry | null }
  /** A tile of an older release was dropped, for the followed release's is on the device. */
  | { readonly t: "replaced"; readonly url: string }
  | { readonly t: "landed"; readonly url: string }
  | { readonly t: "blocks" };

export type ChartDataReply = ChartDataAnswer | ChartDataFailure | ChartDataNotice;
export type ChartDataPortMessage = ChartDataRequest | ChartDataReply;

export function wireError(error: unknown): WireError {
  const message = errorMessage(error);
  if (error instanceof FetchFailed) return { reason: error.reason, message };
  return isAbort(error) ? { message, abort: true } : { message };
}

export function errorFromWire({ reason, message, abort }: WireError): Error {
  if (reason) return new FetchFailed(reason, message);
  return abort ? new DOMException(message, "AbortError") : new Error(message);
}

export function isAbort(error: unknown): boolean {
  return error instanceof Error && error.name === "AbortError";
}
