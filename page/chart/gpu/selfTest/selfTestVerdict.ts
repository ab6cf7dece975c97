// Whether this device's graphics processor may paint the chart: found out once for each build, and remembered.
import { buildId } from "../../../backend/buildSettings.ts";
import { type DeviceTexts, deviceTexts } from "../../../platform/deviceTexts.ts";
import { type GpuChartRenderer, keepsRawHere } from "../gpuChartRenderer.ts";
import { type SelfTestResult, selfTest } from "./selfTest.ts";

export type SelfTestVerdict = "passed" | "failed";

const STORED_AS = "qm-gpu-verdicts";
/** A device may have two graphics processors and change between them. */
const MOST_KEPT = 4;
/** The map's frames go on while the test runs. */
const STEP_MS = 6;

/** What the verdict holds for: this build, browser and graphics processor. */
function passKey(gl: WebGL2RenderingContext, keepsRaw: boolean): string {
  const details = gl.getExtension("WEBGL_debug_renderer_info");
  const gpu = [gl.VENDOR, gl.RENDERER, gl.VERSION, details?.UNMASKED_VENDOR_WEBGL, details?.UNMASKED_RENDERER_WEBGL]
    .map((name) => (name === undefined ? "" : String(gl.getParameter(name))))
    .join("/");
  return [buildId, navigator.userAgent, gpu, keepsRaw ? "raw" : ""].join("|");
}

type Kept = readonly (readonly [key: string, verdict: SelfTestVerdict])[];

function keptVerdicts(texts: Pick<DeviceTexts, "getItem">): Kept {
  try {
    const stored: unknown = JSON.parse(texts.getItem(STORED_AS) ?? "[]");
    if (!Array.isArray(stored)) return [];
    return stored.flatMap((row: unknown): Kept => {
      const [key, verdict] = Array.isArray(row) ? row : [];
      return typeof key === "string" && (verdict === "passed" || verdict === "failed") ? [[key, verdict]] : [];
    });
  } catch {
    return [];
  }
}

export function verdictOf(key: string, texts: Pick<DeviceTexts, "getItem"> = deviceTexts): SelfTestVerdict | null {
  return keptVerdicts(texts).find(([of]) => of === key)?.[1] ?? null;
}

export function keepVerdict(key: string, verdict: SelfTestVerdict, texts: DeviceTexts = deviceTexts): void {
  const others = keptVerdicts(texts).filter(([of]) => of !== key);
  texts.setItem(STORED_AS, JSON.stringify([[key, verdict], ...others].slice(0, MOST_KEPT)));
}

/**
 * The proof, owed once for each device and build, that the page's pictures equal those of the workers. Until it is brought
 * the workers paint.
 */
export interface GpuProof {
  /** What was found before, on this device and build. */
  readonly verdict: SelfTestVerdict | null;
  /** Runs the next cases, for a few milliseconds. Null while some are left; the verdict is remembered. */
  step(renderer: GpuChartRenderer): SelfTestVerdict | null;
}

export function openGpuProof(gl: WebGL2RenderingContext, keepsRaw = keepsRawHere()): GpuProof {
  const key = passKey(gl, keepsRaw);
  let steps: Generator<SelfTestResult, SelfTestResult> | undefined;
  const decide = (verdict: SelfTestVerdict, why: unknown): SelfTestVerdict => {
    if (why) console.error("the chart is not painted by the graphics processor:", why);
    keepVerdict(key, verdict);
    return verdict;
  };
  return {
    verdict: verdictOf(key),
    step(renderer: GpuChartRenderer): SelfTestVerdict | null {
      steps ??= selfTest(renderer);
      const end = performance.now() + STEP_MS;
      try {
        do {
          const { done, value } = steps.next();
          // What a lost context draws proves nothing.
          if (gl.isContextLost()) return null;
          if (value.first !== null) return decide("failed", value.first);
          if (done) return decide("passed", null);
        } while (performance.now() < end);
        return null;
      } catch (error) {
        return gl.isContextLost() ? null : decide("failed", error);
      }
    },
  };
}
