// Errors of everything that reads blocks. Their `reason` is the one that readers of data documents go by.

/** The bytes are damaged or malformed: the file is dropped and may be fetched again. */
export class BlockCorrupt extends Error {
  override readonly name = "BlockCorrupt";
  readonly reason = "corrupt";

  constructor(what: string) {
    super(`chart block: ${what}`);
  }
}

/** A newer form of the data than this build reads. */
export class BlockUnsupported extends Error {
  override readonly name = "BlockUnsupported";
  readonly reason = "update";

  constructor(source: string, codec: string, type: string) {
    super(`chart block: ${source}: codec ${codec} / ${type} not read by this build`);
  }
}
