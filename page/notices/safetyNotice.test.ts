import "../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { Listeners } from "../../storage/listeners.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import type { DialogOptions } from "../elements/dialogs.ts";
import { openSafetyNotice } from "./safetyNotice.ts";

/**
 * Hoisted, because the mock's factory is moved above the imports and uses it.
 */
const opened = vi.hoisted(() => vi.fn());
vi.mock("../elements/dialogs.ts", () => ({
  openDialog: ({ closed }: DialogOptions) => {
    opened();
    // Closing leads straight to the notice's own `closed`, which is where its promise is resolved.
    return { close: closed };
  },
}));

test("an alarm takes the notice away, and it comes again at the next start", async () => {
  const outputs = new Listeners<Parameters<Parameters<CoreHandle["onHost"]>[0]>[0]>();
  const tell = (alarm: unknown) => outputs.tell({ alarm } as Parameters<typeof outputs.tell>[0]);
  const core = { onHost: outputs.add.bind(outputs) };
  const closed = vi.fn();
  void openSafetyNotice(core).then(closed);
  tell(null);
  // Gives a promise that was wrongly resolved the turn it needs to reach `closed`.
  await Promise.resolve();
  expect(closed).not.toHaveBeenCalled();
  tell({ kind: "drag" });
  await vi.waitFor(() => expect(closed).toHaveBeenCalledWith(false));
  void openSafetyNotice(core);
  expect(opened).toHaveBeenCalledTimes(2);
});
