// Counts of what the search for ways reads of the charts, for diagnostics.

export const routeCounts = {
  /** Blocks of depths that were built, those of them that later searches use too, and those that had to make room. */
  "route.blocksLoaded": 0,
  "route.sampleBlocksNew": 0,
  "route.sampleBlocksEvicted": 0,
  /** Tiles that were asked for, and those that could not be read. */
  "route.tileMisses": 0,
  "route.tileFailures": 0,
};
