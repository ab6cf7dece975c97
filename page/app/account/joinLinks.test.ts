import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { accountStore } from "../../model/account/accountStore.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinLinks } from "./joinLinks.ts";

test("a link to a person waits until somebody is signed in who can see them", () => {
  const changes: (() => void)[] = [];
  vi.spyOn(accountStore, "subscribe").mockImplementation((hear) => {
    changes.push(() => hear(accountStore.snapshot));
    return () => {};
  });
  const snapshot = vi.spyOn(accountStore, "snapshot", "get");
  const signIn = (id: string | null) => {
    snapshot.mockReturnValue({ user: id === null ? null : { id } } as unknown as typeof accountStore.snapshot);
    for (const hear of changes) hear();
  };
  vi.stubGlobal("location", new URL("http://127.0.0.1/#person=ben"));
  vi.stubGlobal("history", {
    replaceState: () => {
      location.hash = "";
    },
  });
  const opened: string[] = [];
  const open = (name: string) => void opened.push(name);
  signIn(null);
  joinLinks({
    crew: { isKnown: true, subscribe: (hear: () => void) => hear() },
    linkOpeners: { person: open, crew: open },
    tasks: { openPage: open },
  } as unknown as ChartScreen);
  expect(opened).toEqual(["account"]);
  signIn("ann");
  signIn(null);
  signIn("ann");
  expect(opened).toEqual(["account", "ben"]);
});
