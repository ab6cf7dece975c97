// The stand-in backend with people who are signed in, for tests. It ends after the tests of its file.
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll } from "vitest";
import { BackendServer } from "../../standin/backend/server.ts";
import { madeFolder } from "./madeFolder.ts";
import { keepInPassing } from "./passingFile.ts";

export interface MadeAnswer {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: the expectations tell what it is.
  readonly body: any;
}

export interface MadePerson {
  readonly id: string;
  readonly email: string;
  readonly token: string;
  readonly rpc: (name: string, args?: object) => Promise<MadeAnswer>;
  readonly select: (table: string, selection: object) => Promise<MadeAnswer>;
  readonly insert: (table: string, rows: object) => Promise<MadeAnswer>;
  /** `path`: such as "storage/v1/object/social/1/f.jpg". */
  readonly send: (method: string, path: string, body?: object | Uint8Array) => Promise<MadeAnswer>;
}

export interface MadeBackend {
  readonly backend: BackendServer;
  readonly ann: MadePerson;
  readonly ben: MadePerson;
  /** Without a sign-in. */
  readonly nobody: Pick<MadePerson, "rpc" | "send">;
}

const running: BackendServer[] = [];
const FILE = "backend.sqlite";
/**
 * Files with all tables and both people, who have not signed in yet: to make one takes longer than most tests. By the
 * time at which they were made, where that is made up too. Files of tests that follow in the same process find them, too.
 */
const BEGUN = Symbol.for("begun backends");
const begun: Map<number | undefined, Buffer> = Reflect.get(globalThis, BEGUN) ?? new Map();
Reflect.set(globalThis, BEGUN, begun);

export async function madeBackend(
  options: Omit<Parameters<typeof BackendServer.start>[0], "folder"> = {},
): Promise<MadeBackend> {
  const folder = madeFolder();
  const at = options.now?.();
  const first = begun.get(at);
  if (first) writeFileSync(join(folder, FILE), first);
  const backend = await BackendServer.start({ folder, ...options });
  keepInPassing(backend);
  running.push(backend);
  for (const name of ["Ann", "Ben"]) await accountOf(backend, name);
  if (!first) begun.set(at, readFileSync(join(folder, FILE)));
  const [ann, ben] = [await madePerson(backend, "Ann"), await madePerson(backend, "Ben")];
  return { backend, ann, ben, nobody: senderOf(backend) };
}

async function accountOf({ accounts }: BackendServer, name: string): Promise<Pick<MadePerson, "id" | "email">> {
  const email = `${name.toLowerCase()}@boats.example`;
  return { email, id: accounts.find(email)?.id ?? (await accounts.ensure(email, "correct horse", name)) };
}

/** One more, where two are not enough. */
export async function madePerson(backend: BackendServer, name: string): Promise<MadePerson> {
  const { id, email } = await accountOf(backend, name);
  const mail = backend.accounts.writeMail("sign-in", email, backend.origin);
  const token = backend.accounts.signInWithLink(mail?.token ?? "").access_token;
  return { id, email, token, ...senderOf(backend, token) };
}

function senderOf(backend: BackendServer, token?: string): Omit<MadePerson, "id" | "email" | "token"> {
  const send: MadePerson["send"] = async (method, path, body) => {
    const headers: Record<string, string> = { apikey: backend.accounts.key };
    if (token !== undefined) headers.authorization = `Bearer ${token}`;
    const isBytes = body instanceof Uint8Array;
    if (body && !isBytes) headers["content-type"] = "application/json";
    const content = isBytes ? new Uint8Array(body) : body && JSON.stringify(body);
    const answer = await fetch(`${backend.origin}/${path}`, { method, headers, ...(content && { body: content }) });
    return { status: answer.status, body: await answer.json() };
  };
  return {
    send,
    rpc: (name, args = {}) => send("POST", `rest/v1/rpc/${name}`, args),
    select: (table, selection) => send("GET", `rest/v1/${table}?q=${encodeURIComponent(JSON.stringify(selection))}`),
    insert: (table, rows) => send("POST", `rest/v1/${table}`, rows),
  };
}

afterAll(async () => {
  for (const backend of running.splice(0)) await backend.close();
});
