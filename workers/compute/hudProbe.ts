// The depth under the boat, from whichever of two windows has it: the own boat's, or one kept for the readout alone.
import { isWithin, maskKey, OWN_BOAT } from "../../src/compute/anchoring/boatWindow.ts";
import {
  type ProbeAnswer,
  type ProbeContext,
  type ProbeRequest,
  probeCell,
} from "../../src/compute/anchoring/depthProbe.ts";
import { cellIndexAt } from "../../src/geo.ts";
import type { BoatWindows } from "./boatWindows.ts";

const HUD = "hud";
/** Within this part of its half width the own boat's window is preferred. */
const PREFERRED_FRAC = 0.7;

export function probeHud(request: ProbeRequest, context: ProbeContext, boats: BoatWindows): ProbeAnswer {
  const { lon, lat, params } = request;
  const place = boats.placeOf(OWN_BOAT);
  const own = boats.fixOf(OWN_BOAT);
  const isSame = !!params && !!own && maskKey(params) === maskKey(own.fp.params);
  const isInside = (part: number) => isSame && !!place && isWithin({ lon, lat }, place, part * place.halfM);
  // The own boat's window stays where she is.
  const askOwn = () => probeCell({ ...request, boat: OWN_BOAT }, { ...context, keep: (boat) => boats.want(boat) });
  const askHud = () => probeCell({ ...request, boat: HUD }, context);

  if (isInside(PREFERRED_FRAC)) {
    const answer = askOwn();
    if (!answer.winState) {
      boats.releaseBoatWindow(HUD);
      return answer;
    }
    const { win } = boats.boatWindowState(HUD);
    if (!win || cellIndexAt(win.grid, lon, lat) < 0) return answer;
    const other = askHud();
    const isBetter = !other.winState || (other.winState === "loading" && answer.winState === "failed");
    return isBetter ? other : answer;
  }
  const answer = askHud();
  if (!answer.winState || !isInside(1)) return answer;
  const other = askOwn();
  return other.winState ? answer : other;
}
