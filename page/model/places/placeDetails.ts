// What the backend tells of single places, read when their cards open.
import { isRecord } from "../../../src/json.ts";
import { type PlaceDetail, parsePlaceDetail } from "../../../src/places/placeDetail.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";

/** "offline": nobody answered, or nobody is signed in. "gone": there is no such place any more. */
export type DetailAnswer = PlaceDetail | "offline" | "gone";

/** After that others may have written, or the same account on another device. */
const FRESH_MS = 60_000;

interface DetailsParts {
  readonly rpc: (name: string, args?: object) => Promise<BackendAnswer>;
  readonly isSignedIn: () => boolean;
  /** Told before its photos are read; the answer is called once they were. */
  readonly readingPhotos: (place: string) => () => void;
}

export class PlaceDetails {
  private readonly parts: DetailsParts;
  private readonly held = new Map<string, { readonly detail: PlaceDetail; readonly readMs: number }>();
  /** Rises with every `forget`: an answer that was asked for before is not kept. */
  private readonly forgotten = new Map<string, number>();
  private all = 0;

  constructor(parts: DetailsParts) {
    this.parts = parts;
  }

  /** As it was read before; null when it was not. */
  kept(id: string): PlaceDetail | null {
    return this.held.get(id)?.detail ?? null;
  }

  /** Never fails: without an answer what was read before still counts. */
  async read(id: string): Promise<DetailAnswer> {
    const held = this.held.get(id);
    if (held && performance.now() - held.readMs < FRESH_MS) return held.detail;
    const answer = this.parts.isSignedIn() ? await this.ask(id) : "offline";
    return answer === "offline" ? (this.kept(id) ?? answer) : answer;
  }

  private async ask(id: string): Promise<DetailAnswer> {
    const asked = this.turnOf(id);
    const photosRead = this.parts.readingPhotos(id);
    const [detail, reviews] = await Promise.all([
      this.parts.rpc("place_detail", { p_id: id }),
      this.parts.rpc("place_reviews", { p_id: id }),
    ]);
    if (detail.error || reviews.error) return "offline";
    if (detail.data === null) return "gone";
    if (!isRecord(detail.data) || !Array.isArray(reviews.data ?? [])) return "offline";
    const answer = parsePlaceDetail(id, detail.data, reviews.data);
    photosRead();
    if (asked === this.turnOf(id)) this.held.set(id, { detail: answer, readMs: performance.now() });
    return answer;
  }

  forget(id: string): void {
    this.held.delete(id);
    this.forgotten.set(id, (this.forgotten.get(id) ?? 0) + 1);
  }

  /** Another account signed in. */
  forgetAll(): void {
    this.held.clear();
    this.forgotten.clear();
    this.all += 1;
  }

  private turnOf(id: string): string {
    return `${this.all} ${this.forgotten.get(id) ?? 0}`;
  }
}
