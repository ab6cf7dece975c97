// Finds the stream of the boat's Signal K server, and asks for access where the server wants it.
import { backoffMs } from "../../../src/backoff.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { isRecord, recordOf } from "../../../src/json.ts";
import { defaultPortOf, sourceName, sourceType } from "../../../src/streams/streamSource.ts";
import type { ConnectionState } from "./connectionState.ts";
import { ACCESS_DENIED, ACCESS_WAITS } from "./linkMarkers.ts";
import { SignalKAccess, type SignalKAccessOptions } from "./signalKAccess.ts";
import { askServer, type ServerAnswer, serverUrl } from "./signalKServer.ts";

/**
 * Each start opens a new run, and connect works through it: findStream asks the server for its
 * discovery, tests with readSelf whether reading is allowed, and waits for access where it is
 * refused. The stream found goes to onStream, whose failure counts like one of the search: it is
 * told as an error and tried again after a wait. The run number ties this together, since stop and
 * start change it, and an attempt compares its own number after its waits before it goes on.
 */
const STREAM = "/signalk/v1/stream";
/**
 * Deadline of each single question, not of the whole attempt. A discovery that takes longer counts
 * as none, and the usual address is tried.
 */
const ANSWER_MS = 1500;
const RETRY_MS = 1000;
const RETRY_MAX_MS = 30_000;

export interface SignalKStream {
  readonly url: string;
  readonly token?: string;
  /** The server's name for the boat herself. */
  readonly selfContext?: string;
  /** The server itself named the address; otherwise it is the usual one. */
  readonly isNamed: boolean;
}

export interface SignalKClientOptions extends Omit<SignalKAccessOptions, "pollMs"> {
  readonly accessPollMs?: number;
  readonly onState: (state: ConnectionState) => void;
  /**
   * Awaited inside the attempt: a rejection leads to the error state and a retry, while a
   * fulfilled promise ends the attempt without another.
   */
  readonly onStream: (stream: SignalKStream, host: string, port: number) => Promise<unknown>;
}

export class SignalKClient {
  private readonly options: SignalKClientOptions;
  private readonly access: SignalKAccess;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Counts starts and stops: an attempt of an earlier one does nothing more. */
  private run = 0;
  /**
   * Failed attempts since the last start with a host. It goes to backoffMs, which works out the
   * next wait from it.
   */
  private failures = 0;

  constructor({ accessPollMs = 3000, ...options }: SignalKClientOptions) {
    this.options = options;
    this.access = new SignalKAccess({ ...options, pollMs: accessPollMs });
  }

  start(host: string, port: number): void {
    // Ends the earlier run even if the new host turns out empty. No "off" is told, because another
    // state follows at once.
    this.stop(false);
    const name = host.trim();
    if (name === "") {
      const mode = "signalk";
      this.tell({ state: "error", message: "Signal K host is empty.", mode, sourceName: sourceType(mode) });
      return;
    }
    this.failures = 0;
    // Zero, a negative port and NaN all fail the comparison and give the default port.
    void this.connect(this.run, name, port > 0 ? port : defaultPortOf("signalk"));
  }

  stop(report = true): void {
    // Clearing the timer stops only a retry that still waits. An attempt in the middle of a
    // request notices the new number instead.
    this.run += 1;
    clearTimeout(this.timer);
    if (report) this.tell({ state: "off" });
  }

  private async connect(run: number, host: string, port: number): Promise<void> {
    const isCurrent = () => run === this.run;
    const say = (state: "connecting" | "error", message: string) => {
      const mode = "signalk";
      const source = { sourceName: sourceName({ mode, host, port }), sourceType: sourceType(mode) };
      this.tell({ state, message, mode, host, port, ...source });
    };
    say("connecting", `${host}:${port}`);
    try {
      const stream = await this.findStream(host, port, isCurrent, () => say("connecting", ACCESS_WAITS));
      // The run may have ended during the last request, so a found stream is checked once more
      // before it is handed over.
      if (stream && isCurrent()) await this.options.onStream(stream, host, port);
    } catch (error) {
      if (!isCurrent()) return;
      const message = errorMessage(error);
      say("error", message);
      // A denial is final until the next start. The run is checked again because onState may have
      // called stop or start just now, and a timer set after that would replace the one of the
      // newer run.
      if (message === ACCESS_DENIED || !isCurrent()) return;
      this.failures += 1;
      const retry = () => void this.connect(run, host, port);
      this.timer = setTimeout(retry, backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
    }
  }

  /** Nothing when the attempt was given up meanwhile. */
  private async findStream(
    host: string,
    port: number,
    isCurrent: () => boolean,
    onWaiting: () => void,
  ): Promise<SignalKStream | undefined> {
    const { access } = this;
    const usual = `ws://${host}:${port}${STREAM}`;
    // A failed question becomes undefined here, but serverUrl throws before there is a promise to
    // catch: a malformed host therefore fails the attempt instead of falling back to the usual
    // address.
    const discovery = await askServer(serverUrl(host, port, "/signalk"), ANSWER_MS).catch(() => undefined);
    if (!discovery?.ok) return streamOf(usual, access.token(host, port), undefined, false);
    const endpoint = streamEndpoint(discovery.body);

    let token = access.token(host, port);
    // Reading also serves as the test of access: only a refusal leads to the request below.
    let self = await readSelf(host, port, token);
    if (self.refused) {
      // Without one a request may be waiting: its answer is still wanted.
      if (token !== undefined) access.forget(host, port);
      const answer = await access.request(host, port, isCurrent, onWaiting);
      if (answer === "stale") return undefined;
      if (answer === "denied") throw new Error(ACCESS_DENIED);
      token = access.token(host, port);
      // The first reading was refused and brought no context, so it is repeated with the token
      // that access holds now.
      self = await readSelf(host, port, token);
    }
    const url = endpoint === undefined ? usual : absoluteStream(endpoint, host, port);
    return streamOf(url, token, self.context, true);
  }

  private tell(state: Omit<ConnectionState, "time">): void {
    this.options.onState({ ...state, time: Date.now() });
  }
}

/** The address as text, or in a record of its own as some servers have it. */
function streamEndpoint(discovery: unknown): string | undefined {
  // A level that is missing or no record gives undefined, so the chain below can't throw on odd
  // discoveries.
  const within = (value: unknown, field: string) => (isRecord(value) ? value[field] : undefined);
  const stream = within(within(within(discovery, "endpoints"), "v1"), "signalk-ws");
  const address = isRecord(stream) ? stream.href : stream;
  return typeof address === "string" && address !== "" ? address : undefined;
}

/**
 * Keys are protocols as URL writes them, with the colon. One that isn't listed makes
 * absoluteStream throw.
 */
const SCHEMES: ReadonlyMap<string, string> = new Map([
  ["https:", "wss:"],
  ["wss:", "wss:"],
  ["http:", "ws:"],
  ["ws:", "ws:"],
]);

/** Servers often name themselves by an address that holds only for them: the host stays the one that was found. */
export function absoluteStream(endpoint: string, host: string, port: number): string {
  // The base lets a relative endpoint pass too: it takes the http scheme from here and so becomes
  // ws.
  const base = serverUrl(host, port, "/");
  const url = URL.canParse(endpoint, base) ? new URL(endpoint, base) : undefined;
  const scheme = SCHEMES.get(url?.protocol ?? "");
  if (!url || !scheme) throw new Error("Signal K discovery offered an unsupported stream URL.");
  // A parsed address no longer says the usual port of its scheme.
  const [, written] = /^\w+:\/\/[^/?#]*:(\d+)/.exec(endpoint) ?? [];
  return `${scheme}//${base.hostname}:${written ?? port}${url.pathname}${url.search}`;
}

/** The watch adds its own question to the address. */
function streamOf(
  address: string,
  token: string | undefined,
  selfContext: string | undefined,
  isNamed: boolean,
): SignalKStream {
  const [url = address, query] = address.split("?", 2);
  const given = token ?? new URLSearchParams(query).get("token") ?? undefined;
  return { url, isNamed, ...(given && { token: given }), ...(selfContext !== undefined && { selfContext }) };
}

/**
 * Only 401 and 403 count as refused. A timeout, another status or a body without a text in self
 * gives no context, and the stream is still tried.
 */
async function readSelf(
  host: string,
  port: number,
  token: string | undefined,
): Promise<{ readonly refused: boolean; readonly context?: string }> {
  const headers: HeadersInit = token === undefined ? {} : { Authorization: `Bearer ${token}` };
  const url = serverUrl(host, port, "/signalk/v1/api/");
  const answer: ServerAnswer | undefined = await askServer(url, ANSWER_MS, { headers }).catch(() => undefined);
  if (answer?.status === 401 || answer?.status === 403) return { refused: true };
  const { self } = recordOf(answer?.ok ? answer.body : undefined);
  return { refused: false, ...(typeof self === "string" && { context: self }) };
}
