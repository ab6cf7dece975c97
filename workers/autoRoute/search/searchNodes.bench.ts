// A million cells met and looked up by their neighbours, as a search over the chart does.
import { bench, describe } from "vitest";
import { SearchNodes } from "./searchNodes.ts";

const SIDE = 1000;
/** Columns of the world at zoom 17. */
const WORLD = 256 * 2 ** 17;
const FIRST = WORLD * 11_000_000 + 14_000_000;

/** Each cell asks for its eight neighbours, and is then met itself. */
function walk(find: (id: number) => boolean, add: (id: number) => void): number {
  let met = 0;
  for (let row = 0; row < SIDE; row++) {
    for (let column = 0; column < SIDE; column++) {
      const id = FIRST + row * WORLD + column;
      for (let dy = -1; dy <= 1; dy++) for (let dx = -1; dx <= 1; dx++) if (find(id + dy * WORLD + dx)) met += 1;
      add(id);
    }
  }
  return met;
}

describe("a million cells of a search", () => {
  bench("flat arrays", () => {
    const nodes = new SearchNodes();
    walk(
      (id) => nodes.find(id) >= 0,
      (id) => nodes.add(id, 0, -1),
    );
  });
  bench("a map of numbers", () => {
    const nodes = new Map<number, number>();
    walk(
      (id) => nodes.has(id),
      (id) => nodes.set(id, nodes.size),
    );
  });
});
