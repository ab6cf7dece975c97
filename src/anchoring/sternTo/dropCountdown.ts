// Counts down to the drop aloud: one word a second, and never in a hurry.

export const COUNTDOWN_WORDS = ["three", "two", "one", "drop"] as const;
export type CountdownWord = (typeof COUNTDOWN_WORDS)[number];

/** "unknown": nobody can tell when. "away": the boat does not close on the quay. */
export type CountdownState = "waiting" | "counting" | "dropped" | "unknown" | "away";

/** Speech begins so much after it was asked for. */
export const CALL_LEAD_S = 0.5;
/** She is past the point: a countdown would only mislead. */
const PAST_S = -1;

export class DropCountdown {
  state: CountdownState = "waiting";
  private readonly leadS: number;
  private said = 0;
  /** Wall ms. */
  private dropAt: number | null = null;

  constructor(leadS = CALL_LEAD_S) {
    this.leadS = leadS;
  }

  /**
   * Answers the word to be said now.
   * @param toDropS seconds to the point of the drop; null while nobody knows, infinite while she does not approach
   */
  update(toDropS: number | null, now: number): CountdownWord | null {
    const { leadS } = this;
    if (this.said === COUNTDOWN_WORDS.length) {
      this.state = "dropped";
      return null;
    }
    if (toDropS === null || !Number.isFinite(toDropS)) {
      this.state = toDropS === null ? "unknown" : "away";
      this.dropAt = null;
      return null;
    }
    const leftS = this.dropAt === null ? toDropS : (this.dropAt - now) / 1000;
    const due = COUNTDOWN_WORDS.findLastIndex((_, k) => leftS <= 3 - k + leadS + 1e-6);
    const isPast = this.said === 0 && leftS < PAST_S;
    if (due < this.said || isPast) {
      this.state = this.said > 0 ? "counting" : "waiting";
      return null;
    }
    const word = this.said === 0 ? 0 : due;
    if (this.said === 0) this.dropAt = now + (3 + leadS) * 1000;
    this.said = word + 1;
    this.state = this.said === COUNTDOWN_WORDS.length ? "dropped" : "counting";
    return COUNTDOWN_WORDS[word] ?? null;
  }

  reset(): void {
    this.said = 0;
    this.dropAt = null;
    this.state = "waiting";
  }
}
