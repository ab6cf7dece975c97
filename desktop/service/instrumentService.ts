// The boat's instruments as this computer reaches them, and its network.
import { randomUUID } from "node:crypto";
import { type LanLink, lanLinks } from "../../node/lanLinks.ts";
import { NodeStreams } from "../../node/nodeStreams.ts";
import { NodeTimers } from "../../node/nodeTimers.ts";
import { type PlotterNetwork, plotterSearchIo } from "../../node/plotterNetwork.ts";
import { webMono } from "../../node/webMono.ts";
import { asText, type JsonRecord } from "../../src/json.ts";
import { isLocalNmeaMode } from "../../src/nmea/networkChanges.ts";
import { isPositiveNumber } from "../../src/numbers.ts";
import { StreamHub } from "../../src/streams/streamHub.ts";
import type { StreamState } from "../../src/streams/streamMessages.ts";
import { defaultPortOf, type NetworkSource, sourceName, sourceType } from "../../src/streams/streamSource.ts";
import type { InstrumentCommand } from "../../src/watch/instrumentSource.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import { NetworkWatch } from "./networkWatch.ts";
import type { InstrumentEvent, InstrumentOutlets, Instruments } from "./serviceRouter.ts";

/**
 * What the labels of the core's own connection are made of; the address that the core connects to
 * goes to it in the link command.
 */
interface SignalKLink {
  readonly host: string;
  readonly port: number | null;
}

/**
 * Runs one kind of link at a time. For NMEA streams the hub decides, the streams do the socket
 * work, and active holds the source. For Signal K the core connects by itself, and signalK holds
 * what its states are labelled with. The two fields are never both set. Sentences and commands
 * leave through onInput, and states for the page through emit.
 */
export class InstrumentService implements Instruments {
  private readonly outlets: InstrumentOutlets;
  private readonly links: () => readonly LanLink[];
  private readonly timers = new NodeTimers();
  private readonly streams: NodeStreams;
  private readonly hub: StreamHub;
  private readonly network: NetworkWatch;
  /**
   * The source that the hub was last started with. While it is undefined, states from the hub are
   * dropped and a network change restarts nothing.
   */
  private active: NetworkSource | undefined;
  /** While the watch core itself is connected to the boat's server. */
  private signalK: SignalKLink | undefined;
  /**
   * The last state told, so that the core's repeated outputs don't tell it again.
   */
  private signalKState = "";
  private deviceId: string | undefined;

  constructor(outlets: InstrumentOutlets, links: () => readonly LanLink[] = lanLinks) {
    this.outlets = outlets;
    this.links = links;
    // Streams and hub need each other. The callback looks up the hub only when an event arrives,
    // so the streams can be made first.
    this.streams = new NodeStreams((event) => this.hub.receive(event), outlets.isBehind);
    this.hub = new StreamHub({
      clock: { now: Date.now, mono: webMono },
      timers: this.timers,
      sinks: {
        request: (request) => this.streams.perform(request),
        // The core stamps a sentence when it takes it in.
        line: (_, sentence, source) => outlets.onInput({ kind: "nmea", sentence, source }),
        state: (state, message, source) => this.tellStream(state, message, source),
      },
    });
    this.network = new NetworkWatch({
      links,
      emit: outlets.emit,
      // A stream is started anew with the same source, without waiting for the old connection to
      // fail. With Signal K or when switched off there is no active source, and only the outlet
      // hears of the change.
      changed: () => {
        if (this.active !== undefined) this.hub.start(this.active);
        outlets.onNetworkChanged();
      },
    });
  }

  /** Takes the page's link settings. What cannot be had here is refused, and a stream that runs stays as it is. */
  configure(settings: JsonRecord): void {
    // Handed on before anything is checked, so settings that are refused below are kept as well.
    this.outlets.keep(settings);
    // Only the value true switches on; a missing field or the text "true" switches off.
    if (settings.enabled !== true) {
      this.switchOff();
      return;
    }
    const { streamUrl, token, selfContext } = settings;
    const mode = asText(settings.mode) ?? "auto";
    const host = asText(settings.host)?.trim() ?? "";
    // Zero, a negative number or a text counts as no port, and the default of the mode is used
    // below.
    const port = isPositiveNumber(settings.port) ? settings.port : null;
    const isSignalK = mode === "signalk";
    const url = isSignalK ? asText(streamUrl) : null;
    const link = url ? { url, token: asText(token), selfContext: asText(selfContext) } : null;
    // Sent for each mode and before any refusal: outside Signal K the link is null, so the core
    // holds no link of its own beside a stream.
    this.command({ type: "instruments.link", link });
    if (isSignalK) {
      this.stopStreams();
      this.signalK = { host, port };
      // Forgotten, so that the first state after new settings is told even if it equals the last
      // one before them.
      this.signalKState = "";
      return;
    }
    // Cleared before the refusals, while active is left alone: a refused mode ends the telling of
    // Signal K states, but not a running stream.
    this.signalK = undefined;
    if (isLocalNmeaMode(mode)) {
      throw refusal("UNAVAILABLE", "USB and Bluetooth instruments are not available on this computer.");
    }
    if (mode === "udp") {
      // A host in the settings is ignored here, since the service listens and connects to nobody.
      this.begin({ transport: "udp", host: "", port: port ?? defaultPortOf(mode) });
      return;
    }
    if (host === "") throw refusal("NO_HOST", "Plotter address is empty.");
    // Modes other than "n2k-raw" that get this far, "auto" among them, go over plain TCP. The
    // default port is still looked up by the mode.
    this.begin({ transport: mode === "n2k-raw" ? mode : "tcp", host, port: port ?? defaultPortOf(mode) });
  }

  /** Each output's state that goes to the page: in it the core tells of its own connection to the boat's server. */
  coreState({ instrumentConnection: state }: WatchState): void {
    if (this.signalK === undefined || !state || state === this.signalKState) return;
    this.signalKState = state;
    const { host, port } = this.signalK;
    this.tell({ state, ...labels("signalk", host, port) });
  }

  /** The searches that the page makes of the boat's network. */
  search(): PlotterNetwork {
    this.outlets.beforeListen("the search for plotters");
    return plotterSearchIo(this.links);
  }

  /** This computer keeps no instrument log to upload. */
  listUploadDays(): { readonly deviceId: string; readonly days: readonly [] } {
    // Made at the first call and held in memory only, so each new service object answers with
    // another one.
    this.deviceId ??= randomUUID();
    return { deviceId: this.deviceId, days: [] };
  }

  watchNetwork(periodMs?: number): void {
    this.network.start(periodMs);
  }

  replayNetwork(): InstrumentEvent | undefined {
    return this.network.last;
  }

  stopWatching(): void {
    this.network.stop();
  }

  /**
   * Says nothing to the page: active is cleared before the hub stops, so its last states are
   * dropped.
   */
  close(): void {
    this.stopWatching();
    this.stopStreams();
    this.timers.close();
  }

  private begin(source: NetworkSource): void {
    // Set before the hub starts, because tellStream drops each state that comes while there is no
    // active source, and the first "connecting" would be lost.
    this.active = source;
    if (source.transport === "udp") this.outlets.beforeListen("the plotter’s UDP broadcasts");
    this.hub.start(source);
  }

  /**
   * The streams stop before "off" is told. In the other order, a late state of the stream could
   * follow it, and the page would show a link that is gone.
   */
  private switchOff(): void {
    this.signalK = undefined;
    this.command({ type: "instruments.link", link: null });
    this.stopStreams();
    this.command({ type: "instruments.state", state: "off" });
    this.tell({ state: "off" });
  }

  private stopStreams(): void {
    this.active = undefined;
    this.hub.stop();
    this.streams.closeAll();
  }

  private tellStream(state: StreamState, message: string, source: string): void {
    if (this.active === undefined) return;
    // The labels come from the active source, while the source text is the hub's own name for the
    // stream. An empty message is left out of the event.
    const { transport, host, port } = this.active;
    this.command({ type: "instruments.state", state });
    this.tell({ state, ...(message !== "" && { message }), source, ...labels(transport, host, port) });
  }

  private tell(data: object): void {
    this.outlets.emit({ name: "state", data: { ...data, time: Date.now() } });
  }

  private command(cmd: InstrumentCommand): void {
    this.outlets.onInput({ kind: "command", cmd: { ...cmd } });
  }
}

/**
 * Host and port are left out when there is none, not sent as empty or null. A UDP source, whose
 * host is empty, is labelled with its port alone.
 */
function labels(mode: string, host: string, port: number | null): object {
  return {
    mode,
    sourceType: sourceType(mode),
    sourceName: sourceName({ mode, host, ...(port !== null && { port }) }),
    ...(host !== "" && { host }),
    ...(port !== null && { port }),
  };
}

/**
 * A real Error with a code beside its message, so that the page can tell the cases apart without
 * reading the words.
 */
const refusal = (code: string, message: string) => Object.assign(new Error(message), { code });
