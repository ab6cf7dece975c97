// What stands under /storage/v1: taking files in, and addresses that open one for a while.
import { list, record, text, whole } from "../arguments.ts";
import { type Asked, perform, type Services } from "../asked.ts";
import { notAllowed, notThere, Refusal } from "../refusal.ts";
import type { StoredFile } from "./files.ts";

const SIGNED = "object/sign/";
const DAY_S = 86_400;
const readWanted = record({ paths: list(text(200), 500), seconds: whole(1, DAY_S) });

/** Files with the same rules. The backend itself may put anything there. */
export interface Bucket {
  readonly maxBytes: number;
  /** What it is served as; nothing when it may not be kept here. */
  readonly typeOf: (path: string, bytes: Uint8Array) => string | null;
  /** Rules of `rights.ts`. */
  readonly mayPut: (path: string, asked: Asked) => boolean;
  readonly maySee: (path: string, asked: Asked) => boolean;
}

export interface SignedAddress {
  readonly path: string;
  /** Null for a file that is not there for the caller. */
  readonly signedUrl: string | null;
}

/** `bucket`: of the name in the path; nothing for one that does not exist. */
export type FindBucket = (name: string) => Bucket | undefined;

/** `path`: "<bucket>/<path>". */
export function takeFile(path: string, bytes: Buffer, find: FindBucket, asked: Asked): null {
  const { name, rest } = split(path);
  const bucket = bucketOf(name, find);
  if (!bucket.mayPut(rest, asked)) throw notAllowed();
  if (bytes.length > bucket.maxBytes) throw new Refusal(413, "too_large", "The file is too large");
  const type = bucket.typeOf(rest, bytes);
  if (type === null) throw new Refusal(400, "22023", "Not a file of this kind", "file_type");
  asked.files.put(name, rest, { type, bytes }, asked.me);
  return null;
}

export function signFiles(
  name: string,
  body: unknown,
  origin: string,
  find: FindBucket,
  asked: Asked,
): readonly SignedAddress[] {
  const { paths, seconds } = readWanted(body, "");
  const bucket = bucketOf(name, find);
  return paths.map((path) => {
    const isThere = asked.files.has(name, path) && bucket.maySee(path, asked);
    const token = isThere && asked.files.tokenFor(name, path, seconds, asked.me);
    return { path, signedUrl: token ? `${origin}/storage/v1/${SIGNED}${name}/${path}?token=${token}` : null };
  });
}

/** Whoever has the address may read the file, as long as the account may that asked for it. */
export function openSigned(path: string, token: string, find: FindBucket, services: Services): StoredFile {
  if (!path.startsWith(SIGNED)) throw notThere("This file");
  const { name, rest } = split(path.slice(SIGNED.length));
  return perform(services, null, (asked) => {
    const { files } = asked;
    const opener = files.openerOf(token, name, rest);
    if (!opener) throw notAllowed();
    const { account: me } = opener;
    if (me !== null && !bucketOf(name, find).maySee(rest, { ...asked, me })) throw notAllowed();
    return files.read(name, rest);
  });
}

function split(path: string): { name: string; rest: string } {
  const at = path.indexOf("/");
  return { name: path.slice(0, at), rest: path.slice(at + 1) };
}

function bucketOf(name: string, find: FindBucket): Bucket {
  const bucket = find(name);
  if (!bucket) throw notThere(`Bucket ${name}`);
  return bucket;
}
