// Values made from a data release. They go when another release is followed.
import { followedReleaseId } from "./blockReads.ts";

export class ReleaseCache<Value> {
  private readonly values = new Map<string, Value>();
  private release: string | undefined;
  private readonly following: () => string | undefined;

  constructor(following: () => string | undefined = followedReleaseId) {
    this.following = following;
  }

  get(key: string): Value | undefined {
    this.follow();
    return this.values.get(key);
  }

  /** Answers the value. One made from a release that is no longer followed is not kept. */
  hold(releaseId: string | undefined, key: string, value: Value): Value {
    this.follow();
    if (releaseId !== undefined && releaseId === this.release) this.values.set(key, value);
    return value;
  }

  private follow(): void {
    const release = this.following();
    if (release === this.release) return;
    this.release = release;
    this.values.clear();
  }
}
