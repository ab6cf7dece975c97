// Reads from the network that always end: by a first byte, by going on, and in all.
import { bareUrl, contract } from "./cacheContract.ts";

export interface NetworkRead {
  /** As it came; its body is taken. */
  readonly response: Response;
  /** The whole body of a good answer. Any other answer passes through as it arrives, once. */
  readonly bytes: Uint8Array<ArrayBuffer> | undefined;
  answer(): Response;
}

/** Fails when it stalls, takes too long or is given up. */
export async function boundedRead(request: Request, totalMs: number, init: RequestInit = {}): Promise<NetworkRead> {
  const clocks = new ReadClocks(request.signal, totalMs);
  try {
    const response = await fetch(request, { ...init, signal: clocks.signal });
    const body = response.body?.getReader();
    if (!response.ok) {
      const passed = passedThrough(response, body, clocks);
      return { response, bytes: undefined, answer: () => passed };
    }
    const bytes = await wholeBody(body, clocks);
    clocks.stop();
    const headers = plainHeaders(response.headers);
    const { status, statusText } = response;
    // A status without a body allows none, not even an empty one.
    const content = body === undefined ? null : bytes;
    return { response, bytes, answer: () => new Response(content, { status, statusText, headers }) };
  } catch (error) {
    clocks.stop();
    throw error;
  }
}

type BodyReader = ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>;

type Timer = ReturnType<typeof setTimeout>;

class ReadClocks {
  private readonly abort = new AbortController();
  private readonly total: Timer;
  private idle: Timer;

  constructor(asker: AbortSignal, totalMs: number) {
    this.total = this.timer("took too long", totalMs);
    this.idle = this.timer("no answer", contract.firstByteMs);
    if (asker.aborted) this.abort.abort(asker.reason);
    asker.addEventListener("abort", () => this.abort.abort(asker.reason), { once: true, signal: this.signal });
  }

  get signal(): AbortSignal {
    return this.abort.signal;
  }

  /** The next piece of the body may take this long. */
  goesOn(): void {
    clearTimeout(this.idle);
    this.idle = this.timer("stalled", contract.idleMs);
  }

  stop(): void {
    clearTimeout(this.total);
    clearTimeout(this.idle);
  }

  private timer(why: string, ms: number): Timer {
    return setTimeout(() => this.abort.abort(new Error(`${why}: ${ms} ms`)), ms);
  }
}

async function wholeBody(reader: BodyReader | undefined, clocks: ReadClocks): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  while (reader !== undefined) {
    clocks.goesOn();
    const { done, value } = await reader.read();
    if (done) break;
    chunks.push(value);
  }
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}

/** A stall errors the stream. */
function passedThrough(response: Response, reader: BodyReader | undefined, clocks: ReadClocks): Response {
  // A redirect that the page follows itself, and answers that may not be looked into, can only be handed on.
  if (reader === undefined || response.status === 0) {
    clocks.stop();
    return response;
  }
  const body = new ReadableStream<Uint8Array>({
    async pull(stream) {
      clocks.goesOn();
      const { done, value } = await reader.read();
      if (!done) {
        stream.enqueue(value);
        return;
      }
      clocks.stop();
      stream.close();
    },
    cancel(reason) {
      clocks.stop();
      return reader.cancel(reason);
    },
  });
  const { status, statusText, headers } = response;
  return new Response(body, { status, statusText, headers: plainHeaders(headers) });
}

/** The bytes are decoded by now. */
function plainHeaders(given: Headers): Headers {
  const headers = new Headers(given);
  if (!headers.has("content-encoding")) return headers;
  headers.delete("content-encoding");
  headers.delete("content-length");
  return headers;
}

const reading = new Map<string, Promise<NetworkRead>>();

export interface JoinedRead {
  readonly read: NetworkRead;
  /** Only who began a read keeps what it brought. */
  readonly isOwner: boolean;
}

/** Whoever asks for what is being read gets the same answer when that came whole, and else reads it again. */
export async function joinRead(request: Request, totalMs: number, init?: RequestInit): Promise<JoinedRead> {
  const key = request.headers.has("range") ? undefined : `${init?.cache ?? request.cache} ${bareUrl(request.url)}`;
  const shared = key === undefined ? undefined : reading.get(key);
  if (shared !== undefined) {
    const read = await shared.catch(() => undefined);
    const isWhole = read?.bytes !== undefined;
    return { read: isWhole ? read : await boundedRead(request, totalMs, init), isOwner: false };
  }
  const own = boundedRead(request, totalMs, init);
  if (key === undefined) return { read: await own, isOwner: true };
  reading.set(key, own);
  try {
    return { read: await own, isOwner: true };
  } finally {
    reading.delete(key);
  }
}
