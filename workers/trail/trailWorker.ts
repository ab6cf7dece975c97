// The page's worker for the lines of recorded ways.

import { errorMessage } from "../../src/errorMessage.ts";
import { SourceHistoryDb } from "../../storage/history/sourceHistoryDb.ts";
import { TrackStore } from "../../storage/tracks/trackStore.ts";
import type { TrailAnswer, TrailRequest } from "../../storage/tracks/trailClient.ts";
import { buffersOf, TrailAnswers } from "./trailAnswers.ts";

const history = new SourceHistoryDb();
/**
 * Shares the one history database, so that the folds heard of below concern what these answers
 * read.
 */
const answers = new TrailAnswers({ track: new TrackStore(), history });
history.followFolds();
history.folded.add(() => answers.pieces.forget());

addEventListener("message", async ({ data }: MessageEvent<TrailRequest>) => {
  // Requests may overlap while one waits for a store; the id tells the page which one an answer
  // belongs to.
  const { id } = data;
  try {
    const value = await answers.answer(data);
    const isDrawing = data.op === "draw" || data.op === "drawCrew" || data.op === "extend";
    // Handing buffers over empties them here. Kept pieces stay whole, as drawTrail copies their
    // points into new arrays.
    postMessage({ id, value } satisfies TrailAnswer, isDrawing ? buffersOf(value) : []);
  } catch (error) {
    postMessage({ id, error: errorMessage(error) } satisfies TrailAnswer);
  }
});
