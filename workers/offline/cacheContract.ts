// What the offline worker is told of its build, and the keys that it keeps things under.

declare const __QM_CACHE__: CacheContract | undefined;

export interface CacheContract {
  /** Ten hexadecimal digits, the same as the page's own. */
  readonly build: string;
  /** Names a release that a channel was moved to, so that going back to an older build installs anew. */
  readonly release: string;
  /** The query parameter with which some addresses pass a server's edge. It never tells two answers apart. */
  readonly passParam: string;
  readonly firstByteMs: number;
  /** Between two pieces of a body. */
  readonly idleMs: number;
  readonly totalMs: number;
  readonly shellTotalMs: number;
  /** A network slower than this is answered for by a kept copy. */
  readonly cacheAfterMs: number;
  readonly writeQuietMs: number;
  readonly writeHoldMs: number;
  readonly writeMaxBytes: number;
  /** The beginning of the names of the imagery's caches, how many there are, and what they hold together. */
  readonly runtimeBasemap: string;
  readonly generations: number;
  readonly runtimeBasemapBytes: number;
  /** Every file that the build put beside the page, by its path. */
  readonly shellAssets: readonly string[];
}

function contractOfBuild(): CacheContract {
  if (typeof __QM_CACHE__ === "undefined") throw new Error("The build gave no cache contract (__QM_CACHE__)");
  return __QM_CACHE__;
}

export const contract = contractOfBuild();

export const SHELL_PREFIX = "quillomarn-shell-";
/** The cache of the page itself. */
export const SHELL_CACHE = `${SHELL_PREFIX}${contract.build}`;

/** Under addresses that no server has. */
export const INTERNAL_KEYS = {
  /** The version of the names index whose files are kept. */
  namesBuilt: "https://quillomarn.invalid/names-built",
  /** How full the newest imagery cache is. */
  basemapFill: "https://quillomarn.invalid/basemap-fill",
  /** The last thing that went wrong. */
  problem: "https://quillomarn.invalid/problem",
} as const;

const PASS = new RegExp(`([?&])${contract.passParam}=[^&#]*&?`);
const DANGLING = /[?&](?=#|$)/;

/** An address as the key of everything kept or being read: without the edge's parameter. */
export const bareUrl = (url: string): string => url.replace(PASS, "$1").replace(DANGLING, "");
