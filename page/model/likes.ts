// Likes: a press shows at once, and is taken back when the backend refuses it.
import { Listeners, type Release } from "../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../backend/backendCall.ts";
import { problemWords } from "../backend/backendProblem.ts";
import { onAccountLeft } from "./account/otherAccount.ts";
import type { Outcome } from "./outcome.ts";

export interface LikeCount {
  readonly likes: number;
  readonly liked: boolean;
}

/** Of one kind of thing. */
export class Likes {
  private readonly kind: "photo" | "log" | "post";
  private readonly call: CallBackend;
  /** What the account pressed since the things were read. */
  private pressed = new Map<string, boolean>();
  private readonly changes = new Listeners<void>();

  constructor(kind: "photo" | "log" | "post", call: CallBackend = callBackend) {
    this.kind = kind;
    this.call = call;
  }

  of({ id, likes, liked }: LikeCount & { readonly id: string }): LikeCount {
    const now = this.pressed.get(id) ?? liked;
    return { liked: now, likes: likes + Number(now) - Number(liked) };
  }

  async set(id: string, on: boolean): Promise<Outcome> {
    const { pressed } = this;
    const before = pressed.get(id);
    this.press(id, on);
    const { problem } = await this.call("like", { p_kind: this.kind, p_id: id, p_on: on });
    if (!problem) return { ok: true };
    // Only this press: a later one may have gone well.
    if (pressed === this.pressed && pressed.get(id) === on) this.press(id, before);
    return { ok: false, message: problemWords(problem) };
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  forget(): void {
    this.pressed = new Map();
    this.changes.tell();
  }

  private press(id: string, on: boolean | undefined): void {
    if (on === undefined) this.pressed.delete(id);
    else this.pressed.set(id, on);
    this.changes.tell();
  }
}

export const photoLikes = new Likes("photo");
export const logLikes = new Likes("log");
onAccountLeft(() => {
  photoLikes.forget();
  logLikes.forget();
});
