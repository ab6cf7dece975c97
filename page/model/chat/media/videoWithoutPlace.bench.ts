// How long a film of a gigabyte takes until it can be sent: its pictures are never read.
import { bench } from "vitest";
import { box, joined, track, u32 } from "../../../../test/made/madeFilm.ts";
import { videoWithoutPlace } from "./videoWithoutPlace.ts";

const MEBI = 1024 * 1024;
const PIECES = 1024;
/** Of an hour at thirty pictures a second. */
const TABLE_BYTES = 4 * 30 * 3600;

const piece = new Blob([new Uint8Array(MEBI)]);
const table = box("stsz", new Uint8Array(TABLE_BYTES));
const film = new File(
  [
    joined(box("ftyp", "isom"), u32(PIECES * MEBI + 8), "mdat"),
    ...Array.from({ length: PIECES }, () => piece),
    box("moov", box("mvhd", "mv"), track("vide", table), box("udta", "+38.7+020.7/")),
  ],
  "passage.mp4",
);

bench("a film of 1 GB without the place where it was taken", async () => {
  const ready = await videoWithoutPlace(film);
  if (ready === null || ready === film || ready.size !== film.size) throw new Error("not made ready");
});
