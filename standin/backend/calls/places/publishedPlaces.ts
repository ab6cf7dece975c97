// The places that everybody may see, as files of cells and an index of them. A cell is written anew when it changed.
import { createHash } from "node:crypto";
import { parseJson } from "../../../../src/json.ts";
import { round } from "../../../../src/numbers.ts";
import type { Asked } from "../../asked.ts";
import { PHOTOS_PUBLIC, PLACES_PUBLIC, REVIEWS_PUBLIC } from "../../rights.ts";
import type { Database, SqlValue } from "../../store/database.ts";

type Anyone = Asked<string | null>;

/** Who read an index just before can still fetch its files. */
const OLD_FILES_KEPT_MS = 3_600_000;
/** What a card shows without a connection. */
const EXCERPTS = 3;

/**
 * Both subqueries name `places.id`, so they work only inside a query that reads the table as
 * `places`, without an alias. A place without public reviews has a count of 0 and an average of
 * NULL.
 */
const RATING = `(SELECT avg(rating) FROM place_reviews WHERE place = places.id AND ${REVIEWS_PUBLIC})`;
const REVIEW_COUNT = `(SELECT count(*) FROM place_reviews WHERE place = places.id AND ${REVIEWS_PUBLIC})`;
const COLUMNS = `id, kind, name, lat, lon, source, area, description, tip, clearance, author AS author_id, partner,
  attribution, sailor_left, at, flag_state, facts, ${RATING} AS rating_avg, ${REVIEW_COUNT} AS review_n`;

/** Its cell's file is written before the next index is handed out. */
export function placeChanged({ db }: Anyone, place: string): void {
  // The cell may have no row yet, so this inserts one or marks the one that is there. The cell is
  // looked up from the place's row: call this while that row still exists. When a place gets
  // another cell, the mark reaches just the cell that it has at the moment of the call.
  db.run(
    `INSERT INTO place_cells (cell, is_stale) SELECT cell, TRUE FROM places WHERE id = :place
    ON CONFLICT DO UPDATE SET is_stale = TRUE`,
    { place },
  );
}

interface OfPlace {
  readonly place: string;
}

/** In one query for all places: a cell may have thousands. */
const byPlace = <Row extends OfPlace>(rows: readonly Row[]): ReadonlyMap<string, Omit<Row, "place">[]> => {
  const all = new Map<string, Omit<Row, "place">[]>();
  // The rows of a place keep the order of the query, so an ORDER BY there decides how photos and
  // excerpts are listed.
  for (const { place, ...row } of rows) all.set(place, [...(all.get(place) ?? []), row]);
  return all;
};

/** As the files and the own contributions hold them, with further columns. `where` may end with an order. */
export function placeRecords(
  db: Database,
  where: string,
  values: Readonly<Record<string, SqlValue>>,
  { more = "", photosSeen = PHOTOS_PUBLIC }: { readonly more?: string; readonly photosSeen?: string } = {},
): object[] {
  // Takes the same `where` and `values` as the query below, here inside a subquery, so both look
  // at the same places. `photosSeen` widens or narrows the photos alone.
  const photos = byPlace(
    db.all<OfPlace>(
      `SELECT place, photos.id, author AS author_id, display_name AS name FROM photos
      JOIN profiles ON profiles.id = author
      WHERE place IN (SELECT id FROM places WHERE ${where}) AND review IS NULL AND ${photosSeen} ORDER BY position, at`,
      values,
    ),
  );
  // SQLite gives truth values as 0 and 1 and `facts` as JSON text, so both are turned back here.
  // An average that is not a number stays null, so that no reviews does not look like a rating of
  // 0.
  return db
    .all<Record<string, SqlValue>>(`SELECT ${COLUMNS} ${more} FROM places WHERE ${where}`, values)
    .map((row) => ({
      ...row,
      sailor_left: row.sailor_left === 1,
      rating_avg: typeof row.rating_avg === "number" ? round(row.rating_avg, 1) : null,
      facts: parseJson(String(row.facts)),
      photos: photos.get(String(row.id)) ?? [],
    }));
}

/**
 * Stale cells are written first, since the names of their new files have to be in the rows that
 * the index reads afterwards. A cell that lost its last place keeps its row with `places` 0 and
 * drops out of the index.
 */
export function placesIndex(asked: Anyone): object {
  const { db } = asked;
  for (const { cell } of db.all<{ cell: string }>("SELECT cell FROM place_cells WHERE is_stale"))
    writeCell(cell, asked);
  const cells = db.all<{ cell: string; file: string; places: number }>(
    "SELECT cell, file, places FROM place_cells WHERE places > 0 ORDER BY cell",
  );
  // The cells come sorted and their file names hold a hash of the content, so `built` stays the
  // same until a cell's file or number of places changes.
  return {
    built: hashOf(JSON.stringify(cells)),
    cells: Object.fromEntries(cells.map(({ cell, file, places }) => [cell, { file, places }])),
    flags: { sailor_places_need_chart: false },
  };
}

function writeCell(cell: string, { db, files, nowMs }: Anyone): void {
  const where = `cell = :cell AND ${PLACES_PUBLIC}`;
  // Ranks the reviews of each place from the newest on and keeps ranks 1 to 3. The day of a visit
  // is cut off: "2024-05-17" becomes "2024-05".
  const excerpts = byPlace(
    db.all<OfPlace>(
      `SELECT place, id, author_id, name, rating, visited, body, at FROM (
        SELECT place_reviews.place, place_reviews.id, author AS author_id, display_name AS name, rating,
          substr(visited, 1, 7) AS visited, body, at,
          row_number() OVER (PARTITION BY place ORDER BY at DESC) AS newest
        FROM place_reviews JOIN profiles ON profiles.id = author
        WHERE place IN (SELECT id FROM places WHERE ${where}) AND ${REVIEWS_PUBLIC})
      WHERE newest <= ${EXCERPTS} ORDER BY newest`,
      { cell },
    ),
  );
  // The fixed order by id keeps the text, and with it the file name, from changing when the
  // database merely returns the places in another order.
  const places = placeRecords(db, `${where} ORDER BY id`, { cell }).map((place) => ({
    ...place,
    excerpts: excerpts.get((place as { id: string }).id) ?? [],
  }));
  // The name comes from the content: the same text leads to the same file, which is then not
  // stored a second time. Different text gets a new name, so a file that an earlier index named is
  // not overwritten.
  const text = JSON.stringify({ cell, places });
  const file = `${cell}-${hashOf(text)}.json`;
  const bytes = Buffer.from(text);
  if (!files.has("places", file)) files.put("places", file, { type: "application/json", bytes }, null);
  db.run("UPDATE place_cells SET file = :file, places = :n, is_stale = FALSE WHERE cell = :cell", {
    ...{ cell, file, n: places.length },
  });
  db.run("DELETE FROM files WHERE bucket = 'places' AND path LIKE :cell || '-%' AND path <> :file AND at < :old", {
    ...{ cell, file, old: nowMs - OLD_FILES_KEPT_MS },
  });
}

const hashOf = (text: string): string => createHash("sha256").update(text).digest("hex").slice(0, 12);
