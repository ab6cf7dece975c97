// Who paints the depth chart: the chart worker, whose pictures are drawn, or the page itself from the worker's depths.
import { GpuChartRenderer } from "../gpu/gpuChartRenderer.ts";
import { type GpuProof, openGpuProof } from "../gpu/selfTest/selfTestVerdict.ts";
import { GpuPictures } from "./gpuPictures.ts";

export type ChartEngine = "cpu" | "gpu";

/** "?engine=gpu" and "?engine=cpu" show how either draws. */
export function engineAsked(): ChartEngine | null {
  const engine = new URLSearchParams(location.search).get("engine");
  return engine === "gpu" || engine === "cpu" ? engine : null;
}

interface OwnPainting {
  readonly gpu: GpuPictures;
  /** Still owed: while it runs the workers paint. */
  readonly proof: GpuProof | null;
}

/** Null where the page leaves it to the workers. Without a wish the device decides. */
export function openOwnPainting(gl: WebGL2RenderingContext, wanted: ChartEngine | null): OwnPainting | null {
  if (wanted === "cpu" || (wanted === null && isSoftware(gl))) return null;
  try {
    const proof = openGpuProof(gl);
    const renderer = proof.verdict === "failed" ? null : GpuChartRenderer.create(gl);
    return renderer && { gpu: new GpuPictures(renderer), proof: proof.verdict === "passed" ? null : proof };
  } catch (error) {
    console.warn("depth chart: the workers paint it:", error);
    return null;
  }
}

/** Without a graphics processor the browser draws on one core, and several workers paint sooner. */
function isSoftware(gl: WebGL2RenderingContext): boolean {
  const details = gl.getExtension("WEBGL_debug_renderer_info");
  const name: unknown = gl.getParameter(details ? details.UNMASKED_RENDERER_WEBGL : gl.RENDERER);
  return /swiftshader|llvmpipe|software|basic render/i.test(String(name));
}
