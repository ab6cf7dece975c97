/*
 * Checks how the link is put together and what its crew helpers answer. The first test joins two
 * made folders and lets one reach the other through the link; the second follows one replica
 * through membership, leaving and no crew at all.
 */
import { expect, test } from "vitest";
import { MadeStep, madeLink } from "../../../../test/made/madeLink.ts";
import type { CrewDoc, CrewMember } from "../document/crewDoc.ts";
import type { Replica } from "../document/replica.ts";
import type { Vault } from "../identity/vault.ts";
import { crewOf, type FolderMakers, joinFolders, type Link, type LinkFolder, others } from "./linkState.ts";

test("folders call each other through the link", () => {
  const said: string[] = [];
  const folder = (ops: object, more: Omit<LinkFolder, "ops"> = {}) => ({ ops, ...more });
  const makers = {
    frames: (link: Link) => folder({ askClockSoon: () => said.push("asked") }, { due: () => [link.lastM] }),
    presses: (link: Link) => folder({ pressStep: () => link.askClockSoon() }),
  };
  const link = joinFolders(madeLink().link, makers as object as FolderMakers);
  link.pressStep(new MadeStep());
  // Set after joining, so the 7 shows that `due` reads the link when asked.
  link.lastM = 7;
  expect([said, link.folders.flatMap(({ due }) => due?.() ?? [])]).toEqual([["asked"], [7]]);
});

test("the others are the active members in the order in which they joined, also while this device leaves", () => {
  const member = (id: string, wall: number, v = "active") =>
    ({ id, joinedAt: { wall, logical: 0, actor: id }, status: { v } }) as CrewMember;
  // Joining times run against the key order: b (1) comes before a (3). The member that left has 0
  // and would be first if it counted.
  const members = { a: member("a", 3), b: member("b", 1), me: member("me", 2), gone: member("gone", 0, "left") };
  const replica = { doc: { members } as unknown as CrewDoc } as Replica;
  const { link } = madeLink({ vault: { selfId: "me" } as Vault, replica });
  expect(others(link)).toEqual(["b", "a"]);
  // `toBe` asks for the very same array, kept as long as the document is the same object.
  expect(others(link)).toBe(others(link));
  expect(crewOf(link)).toBe(replica);
  link.leaving = { untilM: 9, again: [] };
  expect([others(link), crewOf(link)]).toEqual([["b", "a"], null]);
  link.replica = null;
  expect(others(link)).toEqual([]);
});
