// Posts that the backend does not have yet: those whose photo is on its way, and those that wait in the outbox.
import { type MapPost, postFromOutbox } from "../../../src/social/mapPost.ts";
import { postFailureWords } from "../../../src/social/refusalWords.ts";
import type { Outbox } from "../outbox/outbox.ts";
import type { PhotoStore } from "../photos/photoStore.ts";

export interface PostWrites {
  readonly outbox: Pick<Outbox, "items" | "state">;
  readonly photos: Pick<PhotoStore, "waitingFor" | "state">;
}

/** The oldest first, each once. */
export function unsentPosts({ outbox, photos }: PostWrites): readonly MapPost[] {
  const posts = new Map<string, MapPost>();
  const add = (post: MapPost | null) => post && !posts.has(post.id) && posts.set(post.id, post);
  // A post goes into the outbox once its photo has arrived.
  for (const { id: photo, target } of photos.waitingFor("map_post")) {
    const state = photos.state(photo);
    if (state) add(postFromOutbox(target.post.id, target.post.args, state, photo));
  }
  for (const { id, args } of outbox.items("map_post_add")) {
    const state = outbox.state(id);
    if (!state) continue;
    const message = state.state === "failed" ? postFailureWords(state) : "";
    add(postFromOutbox(id, args, { state: state.state, message }, args.p_photo_id));
  }
  return [...posts.values()];
}
