// Likes of photos: a press shows at once, and is taken back when the backend refuses it.
import { Listeners } from "../../../storage/listeners.ts";
import { labelledCall } from "../../backend/backendCall.ts";
import { rpc } from "../../backend/backendClient.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import { accountStore } from "../account/accountStore.ts";
import type { Outcome } from "../outcome.ts";

export interface PhotoLikes {
  readonly likes: number;
  readonly liked: boolean;
}

/** What the account pressed since the photos were read. */
const pressed = new Map<string, boolean>();
const changes = new Listeners<void>();

// `pressed` knows photos by their id alone, so the next account would otherwise see the presses of
// this one.
accountStore.afterAccountExit(() => pressed.clear());

export const photoLikes = {
  of({ id, likes, liked }: PhotoLikes & { readonly id: string }): PhotoLikes {
    const now = pressed.get(id) ?? liked;
    // Adds only what differs from the list: 5 likes, not liked and then pressed make 5 + 1 - 0 =
    // 6. A list read after that says 6 and liked, and stays at 6 + 1 - 1 = 6.
    return { liked: now, likes: likes + Number(now) - Number(liked) };
  },

  async set(id: string, on: boolean): Promise<Outcome> {
    const before = pressed.get(id);
    pressed.set(id, on);
    changes.tell();
    const args = { p_kind: "photo", p_id: id, p_on: on };
    const { problem } = await labelledCall("photo like", (signal) => rpc("like", args, signal));
    if (!problem) return { ok: true };
    // No press before is not the same as a press that took a like back: without an entry, `of`
    // goes by the list's own `liked` again.
    if (before === undefined) pressed.delete(id);
    else pressed.set(id, before);
    changes.tell();
    return { ok: false, message: problemWords(problem) };
  },

  onChange: (hear: () => void) => changes.add(hear),
} as const;
