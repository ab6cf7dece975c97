/*
 * Checks when blocksMadeElsewhere tells its listeners, with a made call for the backend; each read
 * is compared with the one before, so their order matters.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { blocksChanged, blocksMadeElsewhere } from "./blockedPeople.ts";

test("a block that another device made is heard here once, and the page's own is no news to it", async () => {
  let ids: readonly string[] = ["eve"];
  const read = blocksMadeElsewhere(async () => ({ data: ids.map((user_id) => ({ user_id })), problem: null }));
  const told = vi.fn();
  blocksChanged.add(told);
  await read();
  ids = ["eve", "mal"];
  await read();
  await read();
  expect(told).toHaveBeenCalledTimes(1);
  ids = ["mal"];
  // Counts as the second call, and makes the reader forget its list, so the next read is quiet
  // even when told.
  blocksChanged.tell();
  await read(true);
  expect(told).toHaveBeenCalledTimes(2);
  // Somebody blocked this account: nobody says who.
  await read(true);
  expect(told).toHaveBeenCalledTimes(3);
});
