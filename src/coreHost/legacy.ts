// Tells whoever would start the next host what this one would leave to it.
import type { CoreSnapshot } from "../watch/watchState.ts";
import type { LeftWatch, SetWatches } from "./hostMessages.ts";

export class Legacy {
  private readonly tell: (left: LeftWatch) => void;
  private unkept: CoreSnapshot | undefined;
  private told: LeftWatch | undefined;

  /** `before`: what was left to this host. */
  constructor(tell: (left: LeftWatch) => void, before: LeftWatch | undefined) {
    this.tell = tell;
    this.unkept = before?.snapshot;
  }

  /** A restart record that the store did not take; null once it took a newer one. */
  readonly keeps = (unkept: CoreSnapshot | null): void => {
    this.unkept = unkept ?? undefined;
  };

  /** Only news are told. */
  watches({ watching, anchor }: SetWatches): void {
    const { told, unkept } = this;
    if (told?.watching === watching && told.anchor === anchor && told.snapshot === unkept) return;
    this.told = { watching, anchor, ...(unkept && { snapshot: unkept }) };
    this.tell(this.told);
  }
}
