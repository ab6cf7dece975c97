// Keeps one connection to the boat's instruments: connects, cuts its bytes into sentences, watches for silence, and
// tries again for as long as it is wanted.
import { backoffMs } from "../backoff.ts";
import { parseB64url } from "../bytes.ts";
import { asText, isRecord } from "../json.ts";
import { NetworkChanges, type NetworkFacts } from "../nmea/networkChanges.ts";
import { finiteOrNull, isFiniteNumber } from "../numbers.ts";
import type { HostClock, HostTimers } from "../watch/host/shell/hostClock.ts";
import { chooseBluetooth, chooseUart, chooseUsb, isNgt } from "./deviceChoice.ts";
import { LineFramer, SerialFramer } from "./lineFramer.ts";
import {
  DEFAULT_TIMINGS,
  type HubInput,
  type StreamEvent,
  type StreamRequest,
  type StreamSinks,
  type StreamState,
  type StreamTimings,
} from "./streamMessages.ts";
import { describeSource, isSerial, parseStreamSource, type StreamSource, sourceId } from "./streamSource.ts";

/** Tried one after the other until checksums hold. */
const SERIAL_BAUDS = [4800, 38_400, 115_200] as const;
/**
 * Used without a probe, since raw bytes hold no sentences whose checksums could prove a rate.
 */
const BINARY_BAUD = 115_200;
/**
 * Milliseconds, though the number equals the first baud rate. Counted from the opening at each
 * rate, so three silent rates take 14.4 s besides the openings.
 */
const BAUD_PROBE_MS = 4800;
/**
 * Runs from the request to open until `opened` comes; each new opening starts it afresh.
 */
const SERIAL_CONNECT_MS = 10_000;

export interface StreamHubOptions {
  /**
   * `now` stamps what is handed on, `mono` measures silence, so that setting the clock does not
   * end a stream.
   */
  readonly clock: Pick<HostClock, "now" | "mono">;
  readonly timers: HostTimers;
  readonly sinks: StreamSinks;
  readonly timings?: StreamTimings;
}

/** One stream from its opening to its end. */
interface Attempt {
  /**
   * Never used twice by one hub, so late events of an earlier stream can be told apart.
   */
  readonly sid: string;
  readonly baud: number;
  /** Its baud rate is not proven yet. */
  probing: boolean;
  connected: boolean;
  /**
   * On the monotonic clock; means nothing until `connected` sets it.
   */
  lastDataM: number;
  /** UDP: its silence was told. */
  quiet: boolean;
  /**
   * Replaced, not just cleared, after a datagram with a line that is too long.
   */
  lines: LineFramer;
  readonly sentences: SerialFramer;
}

/** A source while it is wanted, with what was learned of it. */
interface Run {
  readonly source: StreamSource;
  /**
   * Decides whether a start asks for the source that runs already; `id` names the source to the
   * sinks and `what` describes it in states.
   */
  readonly key: string;
  readonly id: string;
  readonly what: string;
  /**
   * Failures in a row, from which the wait before the next attempt is worked out.
   */
  failures: number;
  /**
   * True only between a failure and the next attempt, when there is no stream.
   */
  backingOff: boolean;
  /** The attempt under way is followed by another at once if it fails. */
  wakeOwed: boolean;
  /**
   * Kept here and not in the attempt, because each rate is tried with a new stream.
   */
  baudIndex: number;
  /**
   * Learned from the adapter when it opens, and kept for later attempts so that they begin at the
   * right rate.
   */
  binary: boolean;
  deviceId: string | undefined;
  address: string | undefined;
  /**
   * The last state, to be repeated to whoever asks for the source again.
   */
  told: { readonly state: StreamState; readonly message: string } | undefined;
}

/**
 * Holds at most one run and one attempt. A run without an attempt is waiting for its next try; no
 * run means nothing is wanted. Sinks may call back into the hub while they are being told
 * something, so after telling them the code compares `run` or `attempt` with the one it began with
 * before it goes on.
 */
export class StreamHub {
  private readonly clock: StreamHubOptions["clock"];
  private readonly timers: HostTimers;
  private readonly sinks: StreamSinks;
  private readonly timings: StreamTimings;
  private readonly networkChanges = new NetworkChanges();
  private run: Run | undefined;
  private attempt: Attempt | undefined;
  /** An attempt waits for one thing at a time: its opening, its baud rate, its next data, or the next attempt. */
  private timer: number | undefined;
  private lastSid = 0;

  constructor({ clock, timers, sinks, timings = DEFAULT_TIMINGS }: StreamHubOptions) {
    this.clock = clock;
    this.timers = timers;
    this.sinks = sinks;
    this.timings = timings;
  }

  receive(input: HubInput): void {
    switch (input.op) {
      case "start": {
        const source = parseStreamSource(input);
        if (source === undefined) this.stop();
        else this.start(source);
        break;
      }
      case "stop":
        this.stop();
        break;
      case "network": {
        const source = this.run?.source;
        // Asked before looking at the source, so that changes are noted also while nothing runs.
        const isNew = this.networkChanges.changed(networkFacts(input.network));
        // The source is the same, so this ends in `wake`: a waiting retry is made at once, and a
        // stream that works stays. Serial devices do not depend on the network.
        if (isNew && source !== undefined && !isSerial(source)) this.start(source);
        break;
      }
      default:
        // Every other message is an event of a stream, and without an id it belongs to none.
        if (typeof input.sid === "string") this.take({ ...input, sid: input.sid });
    }
  }

  /** The source that runs already is never disturbed: at most it is tried again sooner. */
  start(source: StreamSource): void {
    // UDP only listens on a port and needs no host; the other network sources cannot connect
    // without one.
    if (!isSerial(source) && source.transport !== "udp" && source.host === "") {
      this.stop();
      return;
    }
    const key = keyOf(source);
    if (this.run?.key === key) {
      this.wake(this.run);
      return;
    }
    // Closes the stream of the source before, so that two never run side by side.
    this.stop();
    const serial = isSerial(source) ? source : undefined;
    this.run = {
      source,
      key,
      id: sourceId(source),
      what: describeSource(source),
      failures: 0,
      backingOff: false,
      wakeOwed: false,
      baudIndex: 0,
      binary: false,
      deviceId: serial?.deviceId,
      address: serial?.address,
      told: undefined,
    };
    this.connect(this.run);
  }

  /**
   * Forgets run and attempt before it asks for the close, so an event sent in answer finds nothing
   * to act on.
   */
  stop(): void {
    const { attempt } = this;
    this.run = undefined;
    this.attempt = undefined;
    this.wait(undefined);
    if (attempt !== undefined) this.close(attempt.sid);
  }

  /**
   * Connected: the state is only told again. Waiting to retry: the count of failures is dropped
   * and the attempt made now. Under way: a further attempt is owed should this one fail, and the
   * state is told again.
   */
  private wake(run: Run): void {
    const { told } = run;
    if (told?.state !== "connected") {
      if (run.backingOff) {
        run.failures = 0;
        this.connect(run);
        return;
      }
      run.wakeOwed = true;
    }
    if (told !== undefined) this.sinks.state(told.state, told.message, run.id);
  }

  /**
   * Expects that no attempt is left; callers clear it first, or nothing would be opened.
   */
  private connect(run: Run): void {
    this.wait(undefined);
    run.backingOff = false;
    run.wakeOwed = false;
    this.tell(run, "connecting", run.what);
    // Whoever hears a state may stop the hub or start another source.
    if (this.run !== run || this.attempt !== undefined) return;
    this.lastSid += 1;
    const baud = baudOf(run);
    this.attempt = {
      sid: String(this.lastSid),
      baud,
      probing: isProbed(run),
      connected: false,
      lastDataM: 0,
      quiet: false,
      lines: new LineFramer(),
      sentences: new SerialFramer(),
    };
    // TCP needs no timer here, as the host gets the limit as `connectMs`.
    if (isSerial(run.source)) {
      this.wait(() => this.fail(run, "serial connection timed out", true), SERIAL_CONNECT_MS);
    }
    this.sinks.request(this.opening(run, this.attempt));
  }

  /**
   * An unknown device or address is left out of the request altogether. `n2k-raw` is opened as
   * plain TCP.
   */
  private opening({ source, deviceId, address }: Run, { sid, baud }: Attempt): StreamRequest {
    const open = { kind: "stream", sid, op: "open" } as const;
    if (isSerial(source)) {
      const { transport } = source;
      return {
        ...open,
        transport,
        ...(deviceId !== undefined && { deviceId }),
        ...(address !== undefined && { address }),
        baud,
      };
    }
    const { transport, host, port } = source;
    if (transport === "udp") return { ...open, transport, port };
    return { ...open, transport: "tcp", host, port, connectMs: this.timings.connectMs };
  }

  private take(event: StreamEvent): void {
    const { run, attempt } = this;
    if (run === undefined || attempt === undefined || event.sid !== attempt.sid) {
      // A stream the hub does not own is closed, lest it stay open unused; one that reports its
      // end needs no closing.
      if (event.op !== "closed") this.close(event.sid);
      return;
    }
    switch (event.op) {
      case "opened":
        this.opened(run, attempt, event);
        break;
      case "closed":
        // An empty message counts as none and gets the standard words too.
        this.fail(run, asText(event.message) || closedWords(run.source), false);
        break;
      case "devices":
        this.choose(run, event.devices);
        break;
      case "services": {
        const uart = chooseUart(event.characteristics);
        if (uart === undefined) this.fail(run, "no BLE UART service found", true);
        else this.sinks.request({ kind: "stream", sid: attempt.sid, op: "subscribe", ...uart });
        break;
      }
      default:
        this.data(run, attempt, event);
    }
  }

  /**
   * The host lists devices when it needs a choice. What is chosen is stored in the run, and a new
   * stream is opened with it; later attempts then name it from the start.
   */
  private choose(run: Run, devices: unknown): void {
    if (!isSerial(run.source)) return;
    if (run.source.transport === "usb") {
      const deviceId = chooseUsb(devices, run.source);
      if (deviceId === undefined) {
        this.fail(run, "USB serial device not found", true);
        return;
      }
      run.deviceId = deviceId;
    } else {
      const address = chooseBluetooth(devices);
      if (address === undefined) {
        this.fail(run, "no paired SPP device found", true);
        return;
      }
      run.address = address;
    }
    this.replace(run);
  }

  /**
   * Only now does a USB adapter say what it is, and the rate may turn out wrong: an NGT-1 opened
   * at 4800 makes `baudOf` answer 115200, so the stream is replaced. The second time the rates
   * agree and it goes on. A rate from the settings is never changed this way.
   */
  private opened(run: Run, attempt: Attempt, event: StreamEvent): void {
    const { transport } = run.source;
    if (transport === "usb") {
      run.binary = isNgt(event);
      attempt.probing = isProbed(run);
      if (attempt.baud !== baudOf(run)) {
        this.replace(run);
        return;
      }
    }
    if (attempt.probing) {
      // Takes the place of the limit for connecting; the first sentence with a good checksum
      // replaces it in turn.
      this.wait(() => this.nextBaud(run), BAUD_PROBE_MS);
      return;
    }
    // A plotter that takes connections and says nothing has not proven itself.
    if (transport !== "tcp" && transport !== "n2k-raw") run.failures = 0;
    this.connected(run, attempt);
  }

  private connected(run: Run, attempt: Attempt): void {
    attempt.connected = true;
    // Silence is counted from the connection until the first data come.
    attempt.lastDataM = this.clock.mono();
    // Before the state is told: a listener may stop the hub, and a timer set after that would
    // outlive the run.
    this.watchSilence(run, attempt);
    const { source, binary, what } = run;
    const how = binary ? "raw N2K" : `@ ${attempt.baud}`;
    this.tell(run, "connected", source.transport === "usb" ? `${what} ${how}` : what);
  }

  /**
   * Moves from 4800 to 38400 to 115200, each on a new stream; after the last it is a failure like
   * others.
   */
  private nextBaud(run: Run): void {
    run.baudIndex += 1;
    if (run.baudIndex < SERIAL_BAUDS.length) {
      this.replace(run);
      return;
    }
    // Also where the next attempt follows at once: it tries them all again.
    run.baudIndex = 0;
    this.fail(run, "no checksummed NMEA at 4800, 38400, or 115200 baud", true);
  }

  private data(run: Run, attempt: Attempt, event: StreamEvent): void {
    const bytes = parseB64url(event.b64);
    // Bytes that cannot be decoded are passed over and do not count as data.
    if (bytes === undefined) return;
    const now = this.clock.now();
    if (isSerial(run.source)) {
      // The host may say when the bytes came, but never later than now: a time of 1000 read at 900
      // becomes 900.
      const time = isFiniteNumber(event.time) ? Math.min(event.time, now) : now;
      if (run.binary) this.binaryData(run, attempt, bytes, time);
      else this.serialData(run, attempt, bytes, time);
    } else if (run.source.transport === "udp") {
      this.datagram(run, attempt, bytes, `nmea-udp://${asText(event.from) ?? ""}`);
    } else {
      const problem = attempt.lines.push(bytes, (line) => {
        // A listener may end the stream at any line; the rest of the chunk is then dropped.
        if (this.attempt !== attempt) return;
        attempt.lastDataM = this.clock.mono();
        // Only a line that was read proves a plotter, so only here does its retry wait begin again
        // at the shortest.
        run.failures = 0;
        this.sinks.line(now, line, run.id);
      });
      if (problem !== null && this.attempt === attempt) this.fail(run, problem, true);
    }
  }

  private binaryData(run: Run, attempt: Attempt, bytes: Uint8Array, time: number): void {
    // An empty chunk is no sign of life.
    if (bytes.length === 0) return;
    attempt.lastDataM = this.clock.mono();
    this.sinks.binary?.(time, bytes, run.id, attempt.sid);
  }

  /**
   * Only sentences with a good checksum arrive here, so noise does not put off the silence
   * timeout. The first one while probing proves the rate: the state is told first, then the
   * sentence is handed on.
   */
  private serialData(run: Run, attempt: Attempt, bytes: Uint8Array, time: number): void {
    attempt.sentences.push(bytes, (sentence) => {
      if (this.attempt !== attempt) return;
      attempt.lastDataM = this.clock.mono();
      if (attempt.probing) {
        attempt.probing = false;
        run.failures = 0;
        this.connected(run, attempt);
      }
      this.sinks.line(time, sentence, run.id);
    });
  }

  private datagram(run: Run, attempt: Attempt, bytes: Uint8Array, sender: string): void {
    // Any datagram that decodes ends the silence, even one that yields no line.
    attempt.lastDataM = this.clock.mono();
    if (attempt.quiet) {
      attempt.quiet = false;
      // No timer runs after silence was told, so the watch has to be started again.
      this.watchSilence(run, attempt);
      this.tell(run, "connected", run.what);
    }
    const onLine = (line: string) => {
      if (this.attempt === attempt) this.sinks.line(this.clock.now(), line, sender);
    };
    // A datagram need not end with a line feed, and the next one may come from another sender.
    if (attempt.lines.push(bytes, onLine) === null) attempt.lines.end(onLine);
    else attempt.lines = new LineFramer();
  }

  /** Looks again for what is left of the time, so that busy streams cost no timers. */
  private watchSilence(run: Run, attempt: Attempt): void {
    const { noDataMs } = this.timings;
    // Worked out anew at each call. With 20 s allowed and data at 15 s, the timer that fires at 20
    // s finds 15 s left and is set for 35 s.
    const leftMs = () => attempt.lastDataM + noDataMs - this.clock.mono();
    const look = () => {
      if (leftMs() > 0) {
        this.watchSilence(run, attempt);
      } else if (run.source.transport === "udp") {
        // The socket stays open, for a sender may come back; the next datagram takes up the watch.
        attempt.quiet = true;
        this.tell(run, "no-data", run.what);
      } else {
        this.fail(run, `no data for ${Math.round(noDataMs / 1000)}s`, true);
      }
    };
    this.wait(look, Math.max(0, leftMs()));
  }

  /** Begins anew at once, with what the attempt under way has taught. */
  private replace(run: Run): void {
    const { attempt } = this;
    this.attempt = undefined;
    if (attempt !== undefined) this.close(attempt.sid);
    this.connect(run);
  }

  /**
   * `isOpen` says whether the host still holds the stream and has to be asked to close it.
   */
  private fail(run: Run, words: string, isOpen: boolean): void {
    const { attempt } = this;
    // Without an attempt the failure was dealt with already, and counting it twice would lengthen
    // the wait.
    if (attempt === undefined) return;
    this.attempt = undefined;
    this.wait(undefined);
    if (isOpen) this.close(attempt.sid);
    const wasLost = attempt.connected && run.source.transport !== "udp";
    this.tell(run, wasLost ? "disconnected" : "error", words);
    if (this.run !== run) return;
    // Looked at only after the state was told, so a listener that asks for the source again on
    // hearing of the failure gets its attempt at once.
    if (run.wakeOwed) {
      this.connect(run);
      return;
    }
    // The next round begins with the first rate again, while the chosen device and what it speaks
    // are kept.
    run.baudIndex = 0;
    run.backingOff = true;
    run.failures += 1;
    const { retryFirstMs, retryCapMs } = this.timings;
    this.wait(() => this.connect(run), backoffMs(run.failures, retryFirstMs, retryCapMs));
  }

  private tell(run: Run, state: StreamState, message: string): void {
    // Stored before the sink hears it, so that a call back into the hub sees the new state.
    run.told = { state, message };
    this.sinks.state(state, message, run.id);
  }

  /**
   * Callers have let go of the stream by now, so the `closed` that may follow is ignored.
   */
  private close(sid: string): void {
    this.sinks.request({ kind: "stream", sid, op: "close" });
  }

  /** In place of what was waited for before. */
  private wait(then: (() => void) | undefined, delayMs = 0): void {
    if (this.timer !== undefined) this.timers.clear(this.timer);
    this.timer = then && this.timers.set(then, delayMs);
  }
}

function keyOf(source: StreamSource): string {
  if (isSerial(source)) return `${sourceId(source)}:${source.baud ?? 0}`;
  return `${source.transport}:${source.host}:${source.port}`;
}

/** The rate that an attempt opens with; 0 where there is none. */
function baudOf({ source, binary, baudIndex }: Run): number {
  if (!isSerial(source)) return 0;
  // The settings come first, then what the adapter proved to be, then the rate whose turn it is.
  return source.baud ?? (binary ? BINARY_BAUD : (SERIAL_BAUDS[baudIndex] ?? SERIAL_BAUDS[0]));
}

/**
 * Other serial transports count as connected as soon as they open, whatever their rate.
 */
const isProbed = ({ source, binary }: Run): boolean =>
  source.transport === "usb" && source.baud === undefined && !binary;

function closedWords(source: StreamSource): string {
  if (isSerial(source)) return "serial connection closed";
  return source.transport === "udp" ? "Socket closed" : "plotter closed the connection";
}

/**
 * Anything but a record, such as null, gives no facts at all, which `NetworkChanges` can still
 * compare with those before.
 */
function networkFacts(value: unknown): NetworkFacts {
  if (!isRecord(value)) return {};
  const { network, ip, prefix, tunnels } = value;
  return { network: asText(network), ip: asText(ip), prefix: finiteOrNull(prefix), tunnels: asText(tunnels) };
}
