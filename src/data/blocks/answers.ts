// What a reader of a data release can be told. Nothing there and not yet known are different answers.
import type { BlockEntry } from "./indexFile.ts";

/** An index file or a document that would tell is not in hand. */
export type NotYet = "not yet";

/** Whether the release has a tile at a place. */
export type Covers = "yes" | "no" | NotYet;

/** The block that holds a tile. */
export type EntryAnswer = BlockEntry | "none" | NotYet;

/** A document of the release. The same object as long as the document stands. */
export type DocAnswer = { readonly json: unknown } | "none" | NotYet;

/**
 * What a block holds for a tile. `undefined`: it has no such source or does not reach there. "absent": a hole, there is
 * no data. "missing": the release lists the tile but could not make it.
 */
export type TileAnswer<Tile> = Tile | "absent" | "missing" | undefined;
