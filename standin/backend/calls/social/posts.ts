// Posts on the chart: warnings, questions and events, with the comments to them.
import type { Feature } from "../../feature.ts";

export const posts: Feature = {
  schema: [
    `CREATE TABLE map_posts (id TEXT PRIMARY KEY, author TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      kind TEXT NOT NULL, title TEXT NOT NULL, body TEXT NOT NULL, lon REAL NOT NULL, lat REAL NOT NULL,
      event_on TEXT, photo TEXT REFERENCES photos ON DELETE SET NULL, created_at INTEGER NOT NULL,
      expires_at INTEGER NOT NULL, closed INTEGER NOT NULL DEFAULT FALSE) STRICT;
    CREATE INDEX map_posts_by_place ON map_posts (lat, lon);
    CREATE INDEX map_posts_by_author ON map_posts (author)`,
  ],
};
