/*
 * Runs the updater against a local server that plays both the feed and the package host. Each test
 * signs its own feed with `feed`, then drives check, download and quit in turn. What the updater
 * announces lands in `heard`, and what it would install in `installed`, so no installer is
 * started.
 */
import { createHash, generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { closeServer, HERE, listen } from "../../standin/localServer.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { type SignedUpdates, signedUpdates } from "./signedUpdates.ts";

const dir = madeFolder();
const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const installer = Buffer.from("an installer");
const served: Record<string, Buffer> = {};
const server = createServer(({ url = "" }, response) => response.end(served[url]));
let address: string;
let installed: [text: string, restart: boolean][];
let heard: string[];
let updates: SignedUpdates;

beforeAll(async () => {
  address = `http://${HERE}:${await listen(server)}`;
});
afterAll(() => closeServer(server));
beforeEach(() => {
  [installed, heard] = [[], []];
  served["/package"] = installer;
  updates = signedUpdates({
    feed: `${address}/feed`,
    key: publicKey.export({ type: "spki", format: "der" }).toString("base64"),
    version: "1.9.0",
    dir,
    // Reading the file here shows that the package is in place under its final name when the
    // installer gets it.
    install: (file, restart) => installed.push([readFileSync(file, "utf8"), restart]),
  });
  updates.on("available", (version) => heard.push(`available ${version}`));
  updates.on("downloaded", (version) => heard.push(`downloaded ${version}`));
});

function feed(version: string, key: KeyObject = privateKey): void {
  const sha256 = createHash("sha256").update(installer).digest("hex");
  const offer = { version, url: `${address}/package`, bytes: installer.length, sha256 };
  const text = JSON.stringify({ [`${process.platform}-${process.arch}`]: offer });
  // The signature covers exactly the bytes of the first line, so the text is signed as it is sent.
  served["/feed"] = Buffer.from(`${text}\n${sign(null, Buffer.from(text), key).toString("base64")}`);
}

test("a newer signed package is installed, once, and only when it may be", async () => {
  // Parts are compared as numbers: 10 is more than 9, though as text "1.10.0" would sort before
  // "1.9.0".
  feed("1.10.0");
  await updates.check();
  await updates.download();
  expect(heard).toEqual(["available 1.10.0", "downloaded 1.10.0"]);
  // A package is ready, but installing at quit is not switched on yet.
  updates.atQuit();
  expect(installed).toEqual([]);
  updates.installAtQuit(true);
  // Quitting runs `atQuit` as well. The package was already taken by `quitAndInstall`, so it is
  // installed once, with a restart.
  updates.onQuit(() => updates.atQuit());
  updates.quitAndInstall();
  expect(installed).toEqual([["an installer", true]]);
});

test.each(["1.9.0", "1.8.12"])("version %s is no news", async (version) => {
  feed(version);
  await updates.check();
  expect(heard).toEqual([]);
});

test("what the key's owner has not signed is refused", async () => {
  feed("2.0.0", generateKeyPairSync("ed25519").privateKey);
  await expect(updates.check()).rejects.toThrow("not signed");
  feed("2.0.0");
  await updates.check();
  // The first has the signed length of 12 bytes and fails by its hash; the second is cut off once
  // it exceeds that length.
  for (const other of ["an Installer", "an installer that is longer"]) {
    served["/package"] = Buffer.from(other);
    await expect(updates.download()).rejects.toThrow();
  }
  updates.quitAndInstall();
  expect(installed).toEqual([]);
});
