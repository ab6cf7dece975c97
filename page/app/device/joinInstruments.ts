// Joins the boat's instruments: over the desktop's service, the phone's host, or the page's own core.
import type { PageWatch } from "../../core/openWatch.ts";
import { serviceInstruments } from "../../core/serviceInstruments.ts";
import { InstrumentHost } from "../../model/instruments/instrumentHost.ts";
import { InstrumentLink } from "../../model/instruments/instrumentLink.ts";
import { type InstrumentBridge, nativeNmeaBridge } from "../../model/instruments/nativeNmeaBridge.ts";
import { pageNmeaBridge } from "../../model/instruments/pageNmeaBridge.ts";
import { chooseSampleBoat } from "../../model/instruments/sampleBoat.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { nativeHost } from "../../platform/nativeHost.ts";

/**
 * The desktop's service goes first, then a phone's native host; the page's own core is what
 * remains when neither is there.
 */
function bridgeOf({ core, service }: PageWatch): InstrumentBridge {
  if (service) return serviceInstruments(service);
  return nativeHost ? nativeNmeaBridge(nativeHost) : pageNmeaBridge(core);
}

export function joinInstruments(watch: PageWatch, settings: PageSettings): InstrumentLink {
  const { core } = watch;
  const isPage = core.where === "page";
  // A page cannot scan the local network as a native program can. It also has to know whether it
  // came over https, because browsers block plain connections from such a page.
  const host = new InstrumentHost({
    bridge: bridgeOf(watch),
    canScanSubnet: !isPage,
    isSecurePage: isPage && location.protocol === "https:",
  });
  chooseSampleBoat(settings);
  const link = new InstrumentLink({ host, settings, core });
  // The internet status belongs to a crew. Without one null is passed, so the words about relaying
  // go away when the crew is left.
  core.onWatchState(({ crew }) => link.setInternetStatus(crew?.crew ? crew.internet : null));
  return link;
}
