// What readers of data blocks and the one host that downloads them say to each other over a broadcast channel.
import type { Bbox } from "../../geo.ts";
import type { FailReason } from "./fetchFailed.ts";
import type { BlockManifest } from "./releaseManifest.ts";

export const BLOCK_CHANNEL = "quillomarn-blocks";

/** What a read is for, the most urgent first. */
export const READ_CLASSES = ["boat", "own", "view", "relief", "band", "margin", "save", "ahead"] as const;
/** "surround" is as urgent as "ahead". */
export type ReadClass = (typeof READ_CLASSES)[number] | "surround";

/** The smaller, the more urgent. Outside words count as the least urgent class. */
export function classRank(cls: ReadClass): number {
  const rank = (READ_CLASSES as readonly string[]).indexOf(cls);
  return rank < 0 ? READ_CLASSES.length - 1 : rank;
}

/** Blocks that eviction passes over: a saved area's, or a set that some reader keeps. */
export interface Pin {
  readonly id: string;
  readonly blocks: readonly string[];
  /** Only of a saved area. */
  readonly bbox?: Bbox;
}

/** "full": the store has no room. */
export type BlockFailReason = FailReason | "full";

export interface BlockFailure {
  readonly reason: BlockFailReason;
  readonly message: string;
}

/** How far a saved area is. */
export interface AreaProgress {
  /** Blocks of the plan: those held, and all. */
  readonly held: number;
  readonly total: number;
  readonly heldBytes: number;
  readonly totalBytes: number;
  /** The deepest zoom planned. */
  readonly maxzoom: number;
  readonly failed?: BlockFailure & { readonly full: boolean };
  /** The device does not keep that there is such an area: after a restart nobody would know of it. */
  readonly isUnkept?: true;
}

export type ClientMessage =
  /** `have`: versions of the releases it holds. `reply`: a channel of its own to answer on. */
  | { readonly t: "hello"; readonly have: readonly string[]; readonly reply?: string }
  | { readonly t: "want"; readonly client: string; readonly id: string; readonly cls: ReadClass }
  | { readonly t: "unwant"; readonly client: string; readonly id: string }
  /** Before heavy work of a class. */
  | { readonly t: "turn"; readonly client: string; readonly id: number; readonly cls: ReadClass }
  /** A held block is missing from disk or damaged. */
  | { readonly t: "corrupt"; readonly id: string }
  | { readonly t: "used"; readonly ids: readonly string[] }
  /** The blocks that a boat needs; null lets them go. */
  | { readonly t: "boat"; readonly who: string; readonly ids: readonly string[] | null }
  | { readonly t: "focus"; readonly who: string; readonly lon: number; readonly lat: number }
  | { readonly t: "drawn"; readonly lon: number; readonly lat: number }
  | { readonly t: "canvasZoom"; readonly z: number; readonly mapZoom: number }
  | { readonly t: "view"; readonly bbox: Bbox }
  | { readonly t: "pin-area"; readonly id: string; readonly bbox: Bbox }
  | { readonly t: "unpin"; readonly id: string }
  /** Evicts every block that no pin holds. */
  | { readonly t: "forget" }
  /** The device is full, and something that cannot be fetched again found no room. */
  | { readonly t: "room"; readonly bytes: number }
  | { readonly t: "online" };

export type HostMessage =
  | {
      readonly t: "host";
      readonly disk: DiskKind;
      readonly manifest: BlockManifest | null;
      readonly prev: readonly BlockManifest[];
      readonly held: readonly string[];
      readonly pins: readonly Pin[];
      readonly update: string | null;
    }
  | ({ readonly t: "no-manifest" } & BlockFailure)
  /** `kept`: versions of older releases that held blocks still belong to. */
  | { readonly t: "manifest"; readonly manifest: BlockManifest; readonly kept: readonly string[] }
  /** The release needs a newer app; null when that is over. */
  | { readonly t: "update"; readonly message: string | null }
  | { readonly t: "held"; readonly ids: readonly string[]; readonly gone: readonly string[] }
  | ({ readonly t: "failed"; readonly id: string } & BlockFailure)
  /** The network is there again for these blocks. */
  | { readonly t: "linkup"; readonly ids: readonly string[] }
  | { readonly t: "pins"; readonly pins: readonly Pin[] }
  | { readonly t: "area"; readonly id: string; readonly progress: AreaProgress }
  | { readonly t: "turn"; readonly client: string; readonly id: number };

/** Where block bytes lie: private files, a database, or nowhere that lasts. */
export type DiskKind = "opfs" | "idb" | "memory";

/** A page's own worker sends it back: it lives, whether it is the host or waits to be. */
export interface HostPing {
  readonly type: "ping";
  readonly id: number;
}

export type BlockChannelMessage = ClientMessage | HostMessage;

const HOST_WORDS: ReadonlySet<string> = new Set<HostMessage["t"]>([
  "host",
  "no-manifest",
  "manifest",
  "update",
  "held",
  "failed",
  "linkup",
  "pins",
  "area",
]);

/** All hear all: what a client says is no sign of a living host. */
export function isOfHost(message: BlockChannelMessage): message is HostMessage {
  return message.t === "turn" ? !("cls" in message) : HOST_WORDS.has(message.t);
}

/**
 * A worker named "…;blocks=test" has block stores and channels of its own: their names end in "-test". So profiles of
 * one origin stay apart.
 */
export function blocksName(name: string, workerName: unknown): string {
  const suffix = profileOf(workerName);
  return suffix === undefined ? name : `${name}-${suffix}`;
}

function profileOf(workerName: unknown): string | undefined {
  return typeof workerName === "string" ? /;blocks=([a-z0-9-]+)/.exec(workerName)?.[1] : undefined;
}

const VISITOR = "visitor";
/** Put behind the names of a page's workers: its visitor did not ask for the application, and nothing stays with him. */
export const VISITOR_BLOCKS = `;blocks=${VISITOR}`;

export const keepsBlocks = (workerName: unknown): boolean => profileOf(workerName) !== VISITOR;
