/*
 * Takes a device through a full disk and a restart: the crew document and the frame numbers must
 * still be stored and read back, while an ordinary key is refused.
 */
import { expect, test } from "vitest";
import { MadeDisk } from "../../test/made/madeDisk.ts";
import { MadeStep } from "../../test/made/madeLink.ts";
import { Replica } from "../watch/crew/document/replica.ts";
import { Vault } from "../watch/crew/identity/vault.ts";
import { openHostStore } from "./hostStore.ts";

const ANCHOR = { lat: 43.5, lon: 16.25, radiusM: 30, setAt: 100 };

test("a device whose disk is full still drops the crew's anchor and numbers its frames, and goes on so after a restart", () => {
  const disk = new MadeDisk();
  const c = new MadeStep();
  // Each call opens a new store over the same files and points the step's reads and writes at it,
  // which stands for a restart.
  const open = () => {
    const { store } = openHostStore(disk.allFiles, "snapshot");
    c.kvGet = (key) => store.get(key);
    c.kvPut = (key, value) => store.put(key, value ?? null);
    return new Vault(c);
  };
  const vault = open();
  const { self, selfId, devicePub } = vault;
  const crew = Replica.mint(c, self, devicePub, { from: null, farewellMs: 0, vessel: null });
  disk.roomBytes = 0;
  expect(c.kvPut("other", "1")).toBe(false);
  expect(crew?.update(c, { t: "anchor", anchor: ANCHOR })).toMatchObject({ patch: { anchor: ANCHOR } });
  // One write keeps a thousand numbers.
  const numbers = Array.from({ length: 2500 }, () => vault.takeSeq(c));
  expect(numbers).not.toContain(0);
  const again = open();
  expect(Replica.load(c, selfId)?.doc.anchor?.v).toEqual(ANCHOR);
  // A number used before the restart must not come again, so the next one lies above all 2500.
  expect(again.takeSeq(c)).toBeGreaterThan(Math.max(...numbers));
});
