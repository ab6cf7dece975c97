// Lets the application run once for each data directory. A second start reaches the first.
import { createHash } from "node:crypto";
import { lstatSync, renameSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";

/** The longest address of a socket that every system takes. */
const ADDRESS_MAX_BYTES = 100;
const TRIES = 3;

/** Answers whether this is the only instance. */
export async function lockInstance(dir: string, onSecond: () => void): Promise<boolean> {
  for (const address of addressesFor(dir)) {
    for (let tries = 0; tries < TRIES; tries += 1) {
      if (await listens(address, onSecond)) return true;
      if (await reaches(address)) return false;
      if (!(await removeDead(address))) return false;
    }
  }
  // Nobody answers, and there is no address to be had: another user may hold the last one. Somebody has to watch.
  return true;
}

/** Whether one runs. It takes this for a second start, and comes forward. */
export async function reachesInstance(dir: string): Promise<boolean> {
  for (const address of addressesFor(dir)) if (await reaches(address)) return true;
  return false;
}

/**
 * Some disks take no sockets, a memory stick's for one, and some paths are too long: the later addresses stand in for theirs.
 * In the common folder for temporary files any other user may be first, so it is the last.
 */
function addressesFor(dir: string): string[] {
  const name = `quillomarn-${createHash("sha256").update(dir).digest("hex").slice(0, 32)}`;
  if (process.platform === "win32") return [`\\\\.\\pipe\\${name}`];
  return [join(dir, "instance.sock"), join(homedir(), `.${name}`), join(tmpdir(), name)].filter(
    (address) => Buffer.byteLength(address) <= ADDRESS_MAX_BYTES,
  );
}

function listens(address: string, onSecond: () => void): Promise<boolean> {
  return new Promise((resolve) => {
    const server: Server = createServer((socket) => {
      socket.on("error", () => {}).destroy();
      onSecond();
    });
    server.on("error", () => resolve(false));
    server.listen(address, () => resolve(true));
    server.unref();
  });
}

async function reaches(address: string): Promise<boolean> {
  if (isForeign(address)) return false;
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      resolve(true);
      socket.end();
    });
    socket.on("error", () => resolve(false));
  });
}

/** Another user's, who may listen at the address to keep the application from starting. */
function isForeign(address: string): boolean {
  const owner = process.getuid && lstatSync(address, { throwIfNoEntry: false })?.uid;
  return owner !== undefined && owner !== process.getuid?.();
}

/** What a killed instance left behind. Another start may have taken its place just now: that one stays. */
async function removeDead(address: string): Promise<boolean> {
  const aside = `${address}.${process.pid}`;
  try {
    renameSync(address, aside);
    if (await reaches(aside)) {
      renameSync(aside, address);
      return false;
    }
    rmSync(aside);
  } catch {
    // Another start was faster, and the next try sees whose it is.
  }
  return true;
}
