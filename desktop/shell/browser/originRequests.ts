// Answers the page's private origin, and keeps the window on it.
import { open } from "node:fs/promises";
import { type JsonRecord, recordOf } from "../../../src/json.ts";
import type { AnswerOrigin, OriginAnswer, OriginRequest } from "../desktopShell.ts";
import type { DevToolsSession } from "./devToolsPipe.ts";
import type { FilePart, Loopback } from "./loopback.ts";

export interface PrivateOrigin {
  readonly host: string;
  readonly answer: AnswerOrigin;
}

export interface OriginSurroundings {
  readonly loopback: Loopback;
  /** The window's main frame, which stays at the origin. */
  readonly mainFrame: string;
  /** Those of windows that the page tried to open. */
  readonly refusedFrames: ReadonlySet<string>;
  readonly onOutward: (url: string) => void;
}

/** More goes over the loopback, which is ten times as fast as the pipe. */
const PIPED_MAX_BYTES = 1_000_000;

/** On the browser's own session this reaches the page's frames, its workers and its service worker. */
export async function serveOrigin(
  browser: DevToolsSession,
  { host, answer }: PrivateOrigin,
  { loopback, mainFrame, refusedFrames, onOutward }: OriginSurroundings,
): Promise<void> {
  const origin = `https://${host}`;
  // A paused request hangs until it is failed, continued or fulfilled, so each branch has to end
  // in one of these. The order matters: a refused frame is turned away before its address is
  // looked at, even if it asks for the origin itself.
  browser.on("Fetch.requestPaused", ({ requestId, request, resourceType, frameId }) => {
    const asked = originRequest(request);
    const url = new URL(asked.url);
    const isMain = resourceType === "Document" && frameId === mainFrame;
    if (refusedFrames.has(String(frameId))) {
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    } else if (isMain && url.origin !== origin) {
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      // The load was aborted, so the window keeps its page while the address is handed on.
      onOutward(asked.url);
    } else if (url.protocol === "https:" && url.hostname === host) {
      // An answer that throws becomes a 500. With a url the request goes on to the loopback, and
      // the page still sees the address it asked for. Without one the fields are the whole
      // response.
      answered(asked)
        .catch(() => ({ responseCode: 500 }))
        .then((fields) =>
          browser.tell(`Fetch.${"url" in fields ? "continue" : "fulfill"}Request`, { requestId, ...fields }),
        );
    } else {
      // Left to the browser, such as the document of an embedded frame from elsewhere.
      browser.tell("Fetch.continueRequest", { requestId });
    }
  });
  async function answered(asked: OriginRequest): Promise<{ responseCode: number } | { url: string }> {
    const given = await answer(asked);
    const { status, headers, body } = given;
    // As end is included, 0 to 999,999 is a million bytes and still goes through the pipe, while 0
    // to 1,000,000 takes the loopback. Bytes already in memory use the pipe whatever their size.
    if (body !== null && "file" in body && body.end - body.start >= PIPED_MAX_BYTES) {
      return { url: await loopback.file(given, body) };
    }
    return { responseCode: status, ...headerList(headers), ...(await bodyText(body)) };
  }
  // Sent after the handler is in place, so that no paused request is missed. The last pattern
  // catches the main frame when it leaves the origin. Other resources of other hosts are not
  // paused at all.
  await browser.send("Fetch.enable", {
    patterns: [
      { urlPattern: `${origin}/*` },
      { urlPattern: `${origin}:*/*` },
      { urlPattern: "http*://*", resourceType: "Document" },
    ],
  });
}

function originRequest(value: unknown): OriginRequest {
  const { method, url, headers } = value as { method: string; url: string; headers: JsonRecord };
  // Names are lowered so that the answering side finds a header however the browser wrote it.
  const lowered = Object.entries(recordOf(headers)).map(([name, text]) => [name.toLowerCase(), `${text}`]);
  return { method, url, headers: Object.fromEntries(lowered) };
}

const headerList = (headers: OriginAnswer["headers"]) => ({
  responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
});

async function bodyText(body: OriginAnswer["body"]): Promise<{ body?: string }> {
  if (body === null) return {};
  const bytes = "file" in body ? await readPart(body) : body;
  // The protocol wants base64. The bytes may be a view into a larger buffer, so offset and length
  // are passed on, else its neighbours would be sent too.
  return { body: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64") };
}

async function readPart({ file, start, end }: FilePart): Promise<Uint8Array> {
  const handle = await open(file);
  try {
    // From 100 to 199 it reads 100 bytes. If the file ends sooner, the rest of the buffer is cut
    // off below instead of being sent as zeros.
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(end - start + 1), 0, end - start + 1, start);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}
