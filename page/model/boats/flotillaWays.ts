// Where the boats of the account's flotillas went, as this device heard them: their stored tracks end a while ago.
import type { LiveBoat, TrackPoint } from "../../../src/social/liveBoat.ts";
import { DAY_MS } from "../../../src/track/historyDay.ts";
import { sourceKey } from "../../../src/track/sourceHistory.ts";
import type { SourceHistoryStore } from "../../../storage/history/sourceHistoryStore.ts";

const KIND = "vessel";

export class FlotillaWays {
  private readonly history: Pick<SourceHistoryStore, "append" | "between">;
  private readonly changed: () => void;
  /** The time of the last position of each boat. */
  private readonly taken = new Map<string, number>();
  private chosen: string | null = null;
  private heard: readonly TrackPoint[] = [];
  /** Until when that is whole. */
  private heardTo = 0;
  /** Of several that read her way, the last goes on. */
  private reads = 0;

  constructor(history: FlotillaWays["history"], changed: () => void) {
    this.history = history;
    this.changed = changed;
  }

  /** The boats as they are known now. */
  async take(boats: readonly LiveBoat[]): Promise<void> {
    const moved = boats.filter(
      ({ id, mine, placed, flotillaIds, fixedAt }) =>
        !mine && placed === null && flotillaIds.length > 0 && this.taken.get(id) !== fixedAt,
    );
    for (const { id, fixedAt } of moved) this.taken.set(id, fixedAt);
    try {
      await Promise.all(moved.map((boat) => this.record(boat)));
    } catch (error) {
      console.warn("boats: track history did not take a position", error);
    }
    const chosen = moved.find(({ id }) => id === this.chosen);
    if (chosen) await this.choose(chosen);
  }

  /** The boat whose way is shown; null: none. */
  async choose(boat: LiveBoat | null): Promise<void> {
    this.reads += 1;
    const read = this.reads;
    if (boat?.id !== this.chosen) [this.heard, this.heardTo] = [[], 0];
    this.chosen = boat?.id ?? null;
    if (!boat || boat.flotillaIds.length === 0) return;
    const since = storedWay(boat).at(-1)?.[2];
    if (since === undefined) return;
    const src = sourceKey({ kind: KIND, id: boat.id });
    // A day at a time: the page has more to do.
    for (let from = Math.max(since + 1, this.heardTo); from < boat.fixedAt; from = this.heardTo) {
      const to = Math.min(from + DAY_MS, boat.fixedAt);
      const [own] = await this.history.between(from, to - 1, src);
      if (read !== this.reads) return;
      this.heard = [...this.heard, ...(own?.fixes ?? []).map(({ lon, lat, t }): TrackPoint => [lon, lat, t])];
      this.heardTo = to;
    }
    this.changed();
  }

  /** Her stored track, and for the chosen boat also where she went since. */
  wayOf(boat: LiveBoat): readonly TrackPoint[] {
    if (boat.id !== this.chosen || this.heard.length === 0) return boat.track;
    const stored = storedWay(boat);
    const since = stored.at(-1)?.[2] ?? Number.POSITIVE_INFINITY;
    const heard = this.heard.filter(([, , t]) => t > since && t < boat.fixedAt);
    return [...stored, ...heard, ...boat.track.slice(stored.length)];
  }

  private record({ id, name, lat, lon, fixedAt: t }: LiveBoat): Promise<void> {
    return this.history.append({ kind: KIND, id, name }, [{ t, lat, lon, vesselId: id, aboard: true }]);
  }
}

/** Without where she is now. */
const storedWay = ({ track, fixedAt }: LiveBoat): readonly TrackPoint[] => track.filter(([, , t]) => t < fixedAt);
