// One value that a crew shares: the latest write wins.
import type { Hlc } from "./hlc.ts";

export interface DocCell<T> {
  readonly v: T;
  readonly at: Hlc;
  /** The member id of the writer. */
  readonly by: string;
}

/** The last change taken from one writer. */
export interface SeenEntry {
  readonly seq: number;
  readonly at: Hlc;
}
