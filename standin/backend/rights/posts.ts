// Who sees posts on the chart.
import type { Asked } from "../asked.ts";
import { notBlocked, notHidden } from "./people.ts";

/** Rows of `map_posts`. Who commented reads on for a while after its end. */
export const POSTS_SEEN = `(map_posts.author = :me OR (${notHidden("post", "map_posts.id")}
  AND ${notBlocked("map_posts.author")}))`;

export const seesPost = (id: string, { db, me }: Asked): boolean =>
  db.get(`SELECT 1 FROM map_posts WHERE id = :id AND ${POSTS_SEEN}`, { id, me }) !== undefined;
