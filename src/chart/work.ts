// Counts of the chart worker's heavy work, for diagnostics and tests.

export const work = { depthFields: 0, knownPixels: 0, keyBlocks: 0, tileBodies: 0 };
