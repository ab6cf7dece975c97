/*
 * Checks that blocking someone elsewhere in the app reaches the menu's summary without the page
 * being opened.
 */
import "../../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { backendClient } from "../../../backend/backendClient.ts";
import type { AccountStore } from "../../../model/account/accountStore.ts";
import { blockPerson } from "../../../model/account/blockedPeople.ts";
import { BlockedPeoplePage } from "./blockedPeoplePage.ts";

test("the menu counts whom the user has just blocked", async () => {
  const blocked: object[] = [];
  // Stands in for the backend: `block_person` adds Eve, and other calls get a copy of the list.
  // Rows read earlier therefore don't grow by themselves, and the count can reach 1 only through
  // another read.
  vi.spyOn(backendClient, "rpc").mockImplementation(async (name) => {
    if (name !== "block_person") return { data: [...blocked], error: null, status: 200 };
    blocked.push({ id: "eve", name: "Eve" });
    return { data: null, error: null, status: 200 };
  });
  const account = { snapshot: { user: { id: "ann" } }, subscribe() {} } as unknown as AccountStore;
  const { summary } = new BlockedPeoplePage(account).menuPage;
  await expect.poll(summary).toBe("None");
  await blockPerson("eve");
  await expect.poll(summary).toMatch(/1/);
});
