// In a browser the watch core connects to a Signal K server by itself; it can reach nothing else.
import { asText, type JsonRecord } from "../../../src/json.ts";
import { sourceName, sourceType } from "../../../src/streams/streamSource.ts";
import type { InstrumentCommand } from "../../../src/watch/instrumentSource.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { NEEDS_APP } from "./linkMarkers.ts";
import type { InstrumentBridge } from "./nativeNmeaBridge.ts";

/**
 * Rejects instead of throwing, so a caller meets the failure in the promise, the same way as with
 * a method that is async.
 */
const missing = () => Promise.reject(new Error(NEEDS_APP));

export function pageNmeaBridge(core: Pick<CoreHandle, "command" | "onWatchState" | "onStanding">): InstrumentBridge {
  const states = new Listeners<JsonRecord>();
  /** Of the server that the core is on. */
  let source: JsonRecord | undefined;
  // The state last told for this source. It is emptied with each configure, so that the new link's
  // first state is passed on even when it has the same word as the old one's.
  let told = "";
  let link: InstrumentCommand | undefined;
  // A tab that takes the watch over from another one was not heard before.
  core.onStanding(({ state }) => {
    if (state === "running" && link) core.command(link);
  });
  core.onWatchState(({ instrumentConnection }) => {
    // Without a source the state is dropped: that holds after switching off and after a mode that
    // the browser cannot serve.
    if (!source || !instrumentConnection || instrumentConnection === told) return;
    told = instrumentConnection;
    states.tell({ ...source, state: told, time: Date.now() });
  });

  const configure = async ({ enabled, mode, host, port, streamUrl, token, selfContext }: JsonRecord = {}) => {
    const url = enabled === true && mode === "signalk" ? asText(streamUrl) : null;
    const server = url ? { url, token: asText(token), selfContext: asText(selfContext) } : null;
    source = undefined;
    told = "";
    link = { type: "instruments.link", link: server, ...(server && { transport: "signalk" }) };
    // Sent before the mode is judged: for another mode the link is null here, so the core is told
    // to have no server even though configure then fails.
    core.command(link);
    if (enabled !== true) states.tell({ state: "off", time: Date.now() });
    else if (mode !== "signalk") throw new Error(NEEDS_APP);
    else {
      const name = sourceName({ mode, host: String(host), port: Number(port) });
      source = { mode, host, port, sourceName: name, sourceType: sourceType(mode) };
    }
  };

  return {
    configure,
    lanLink: async () => ({}),
    sweep: missing,
    resolveHost: missing,
    browseDnsSd: missing,
    listenBeacons: missing,
    listSources: async () => ({ sources: [] }),
    exportLog: missing,
    listUploadDays: async () => ({ days: [] }),
    uploadLogDay: missing,
    // Other events do not occur here; their listeners get a function that does nothing, so there
    // is still something to call.
    addListener: (event, hear) => (event === "state" ? states.add(hear) : () => {}),
  };
}
