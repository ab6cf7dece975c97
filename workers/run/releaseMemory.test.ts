/*
 * Tells by the identity of buffers whether an array that was let go is handed out again or made
 * anew.
 */
import { expect, test, vi } from "vitest";
import { letArraysGo, usedInt32 } from "../../src/chart/depth/spareArrays.ts";
import { collectGarbage } from "./releaseMemory.ts";

test("arrays are kept for the next frame, but not for a page that nobody looks at", () => {
  // Without deviceMemory, collectGarbage takes no large piece of memory here.
  vi.stubGlobal("navigator", {});
  const used = usedInt32(100_000);
  letArraysGo([used]);
  const again = usedInt32(100_000);
  expect(again.buffer).toBe(used.buffer);
  letArraysGo([again]);
  collectGarbage();
  expect(usedInt32(100_000).buffer).not.toBe(used.buffer);
});
