// Fetches the body of a tile, and turns a body into pixels.

import { subSquare } from "../../src/chart/depth/terrainTiles.ts";
import { REFUSED_URL } from "../../src/data/bathymetry/tileRouting.ts";
import { classRank, type ReadClass } from "../../src/data/blocks/blockChannel.ts";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { decodePayload, rasterSize } from "../../src/data/blocks/rasterPayload.ts";
import { tileKeyOf } from "../../src/data/blocks/tileKey.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { archiveChain, bodyOf, readArchiveTile } from "../../storage/blocks/archiveWalk.ts";
import type { BlockClient } from "../../storage/blocks/blockClient.ts";
import { readTile } from "../../storage/blocks/blockReads.ts";
import { type FetchDeadlines, fetchWithDeadlines } from "../../storage/blocks/fetchWithDeadlines.ts";
import { type DecodedImage, decodeImage, isWebP } from "./decodeImage.ts";
import { ABSENT, type Absent, type Bytes, type TileBody, type TilePixels } from "./portMessages.ts";
import { PromiseLru } from "./promiseLru.ts";

// Fetching

/** Where the tiles of this page come from. */
export interface TileSources {
  readonly blocks: BlockClient;
  /** Addresses of the data release's tiles begin with it. */
  readonly root: string;
  /**
   * Without a slash at its end: `isRelief` adds one, so that a longer name with the same beginning
   * does not match.
   */
  readonly reliefRoot: string;
}

const RELIEF_DEADLINES: FetchDeadlines = { firstByteMs: 15_000, idleMs: 15_000, totalMs: 60_000 };
const RELIEF_MAX_BYTES = 4 * 2 ** 20;

export const isRelief = ({ reliefRoot }: TileSources, url: string): boolean => url.startsWith(`${reliefRoot}/`);

/**
 * Tries the kinds of address in turn: relief, refused rows, tiles with an archive chain, then
 * tiles with a key of their own. A tile that does not exist is the value `ABSENT`; an address of
 * no kind is thrown as "invalid".
 */
export async function fetchTileBody(
  sources: TileSources,
  url: string,
  cls: ReadClass,
  signal?: AbortSignal,
): Promise<TileBody | Absent> {
  if (isRelief(sources, url)) return fetchRelief(sources, url, cls, signal);
  if (url.startsWith(REFUSED_URL)) {
    // The row is the first path segment after the prefix, percent-decoded: "a%20b/5/1/2" gives "a
    // b".
    const row = decodeURIComponent(url.slice(REFUSED_URL.length).split("/", 1)[0] ?? "");
    throw new FetchFailed("update", `row ${row}: this build cannot read it`);
  }
  const { blocks, root } = sources;
  if (archiveChain(url, root).length > 0) return (await readArchiveTile(url, signal, cls, blocks, root)) ?? ABSENT;
  const key = tileKeyOf(url, root);
  if (!key) throw new FetchFailed("invalid", `not a tile url: ${url}`);
  const tile = await readTile(key, cls, signal, blocks);
  return tile === ABSENT ? tile : bodyOf(tile);
}

async function fetchRelief(
  { blocks }: TileSources,
  url: string,
  cls: ReadClass,
  signal?: AbortSignal,
): Promise<TileBody | Absent> {
  // A class that ranks above "relief" waits as "relief"; the others wait as themselves.
  await blocks.turn(classRank(cls) > classRank("relief") ? "relief" : cls, signal);
  const { status, bytes } = await fetchWithDeadlines(url, signal, RELIEF_DEADLINES, { maxBytes: RELIEF_MAX_BYTES });
  // Some object stores answer 403 for a key that does not exist, so it counts as absent like 404.
  if (status === 404 || status === 403) return ABSENT;
  // An empty body fails even with status 200, so that no decoder is handed zero bytes from here.
  if (!bytes?.length) throw new FetchFailed("http", `${url}: HTTP ${status}`);
  return { png: bytes };
}

// Decoding

export type DecodeRequest = { readonly png: Bytes } | { readonly codec: string; readonly bytes: Bytes };
/** Decodes in this thread, or in a pool of others. */
export type TileDecoder = (request: DecodeRequest) => Promise<DecodedImage>;

export const decodeHere: TileDecoder = async (request) =>
  "png" in request ? decodeImage(request.png) : decodePayload(request.codec, request.bytes);

/** Coarser tiles that stand for finer ones, each for many. */
const PARENTS = 8;

const corrupt = (why: string): FetchFailed => new FetchFailed("corrupt", why);
const badSize = (bytes: number): FetchFailed => corrupt(`bad tile size: ${bytes} bytes of pixels`);

/**
 * Bodies with `up` are a part of a coarser tile: that parent is decoded once, kept, and cut for
 * each finer tile. All other bodies are decoded on every call.
 */
export class BodyDecoder {
  private readonly decode: TileDecoder;
  /**
   * Holds promises, so finer tiles asked for together wait for one decoding of their parent. A
   * parent that failed is dropped and decoded again on the next request.
   */
  private readonly parents = new PromiseLru<TilePixels>(PARENTS);

  constructor(decode: TileDecoder = decodeHere) {
    this.decode = decode;
  }

  /** Throws a `FetchFailed` "corrupt" for a body that is no tile of that size. */
  async pixels(body: TileBody, size = TILE): Promise<TilePixels> {
    const { up } = body;
    if (!up) return this.decoded(body, size);
    // Parents are decoded at `TILE` pixels, so no other size can be cut from them here.
    if (size !== TILE) throw corrupt(`a ${size} px tile walked up`);
    // Two releases name the same tile alike.
    const parent = await this.parents.get(`${up.of} ${body.block ?? ""}`, () => this.decoded(body, TILE));
    return subSquare(parent, up.k, up.x, up.y);
  }

  private async decoded(body: TileBody, size: number): Promise<TilePixels> {
    const rgba = body.rgba ?? (await this.decodedImage(body, size));
    // Four bytes per pixel: a size of 256 needs 262,144. This also checks bodies that came as
    // pixels, which skip `decodedImage`.
    if (rgba.length !== 4 * size * size) throw badSize(rgba.length);
    return rgba;
  }

  private async decodedImage(body: Exclude<TileBody, { rgba: TilePixels }>, size: number): Promise<TilePixels> {
    const request = body.png ? { png: body.png } : { codec: body.coded, bytes: body.bytes };
    try {
      // Where the head tells no size, as with WebP, decoding goes on and `decoded` checks the
      // result.
      const told = toldSize(request);
      // A few bytes can ask for a picture that fills the memory.
      if (told && (told.width !== size || told.height !== size)) throw badSize(4 * told.width * told.height);
      return (await this.decode(request)).rgba;
    } catch (error) {
      // Keeps the size error thrown above from being wrapped a second time.
      if (error instanceof FetchFailed) throw error;
      // Any failure to decode an image counts as corrupt. A coded body counts so only if the error
      // gives that reason; other errors pass on unchanged, as they may not be the body's fault.
      const isBroken = "png" in request || (error instanceof Error && Reflect.get(error, "reason") === "corrupt");
      throw isBroken ? corrupt(`tile: ${errorMessage(error)}`) : error;
    }
  }
}

/** The size that a body's head names. */
function toldSize(request: DecodeRequest): { readonly width: number; readonly height: number } | undefined {
  if (!("png" in request)) return rasterSize(request.codec, request.bytes);
  const { png } = request;
  // A PNG has 8 bytes of signature, then 4 of length and 4 of type before the width at 16 and the
  // height at 20, so 24 bytes are needed.
  if (png.length < 24 || isWebP(png)) return undefined;
  // The bytes may be a view into a larger buffer, hence the offset. `DataView` reads big-endian
  // unless told otherwise, as PNG stores its numbers.
  const head = new DataView(png.buffer, png.byteOffset, 24);
  return { width: head.getUint32(16), height: head.getUint32(20) };
}
