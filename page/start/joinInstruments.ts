// Joins the boat's instruments: over the desktop's service, the phone's host, or the page's own core.
import type { PageWatch } from "../core/openWatch.ts";
import { chooseSampleBoat } from "../core/sampleBoat.ts";
import { serviceInstruments } from "../core/serviceInstruments.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import { InstrumentHost } from "../screens/instruments/instrumentHost.ts";
import { InstrumentLink } from "../screens/instruments/instrumentLink.ts";
import { type InstrumentBridge, nativeNmeaBridge } from "../screens/instruments/nativeNmeaBridge.ts";
import { pageNmeaBridge } from "../screens/instruments/pageNmeaBridge.ts";
import type { PageSettings } from "../screens/settings/pageSettings.ts";

/**
 * A service comes first, even where there is a native host too; the page's own core serves only
 * when there is neither.
 */
function bridgeOf({ core, service }: PageWatch): InstrumentBridge {
  if (service) return serviceInstruments(service);
  return nativeHost ? nativeNmeaBridge(nativeHost) : pageNmeaBridge(core);
}

/**
 * The watch decides both the bridge and what the host is allowed. With the core in the page
 * itself, subnet scans are off, and isSecurePage holds only if the page also came over https.
 */
export function joinInstruments(watch: PageWatch, settings: PageSettings): InstrumentLink {
  const { core } = watch;
  const isPage = core.where === "page";
  const host = new InstrumentHost({
    bridge: bridgeOf(watch),
    canScanSubnet: !isPage,
    isSecurePage: isPage && location.protocol === "https:",
  });
  chooseSampleBoat(settings);
  return new InstrumentLink({ host, settings, core });
}
