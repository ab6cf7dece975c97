// The chart's own steps around those of the renderer's painter, which draws every frame.
import type { Map as MapRenderer } from "maplibre-gl";
import { classOf, type InnerPainter, insideOf, wrapOnce } from "./rendererInside.ts";

type StepName = "render" | "renderLayer" | "_renderTileClippingMasks";
type Step<Name extends StepName> = (
  this: InnerPainter,
  ...args: Parameters<InnerPainter[Name]>
) => ReturnType<InnerPainter[Name]>;

/** By the painter's own steps: what is called in place of each, which calls the one it is given. */
type StepsAround = { readonly [Name in StepName]?: (inner: Step<Name>) => Step<Name> };

/**
 * Maps share their painter's class, so this is done once for the whole page, under a name. Answers false where the painter
 * lacks one of the steps.
 */
export function wrapPainter(map: MapRenderer, name: string, around: StepsAround): boolean {
  const shared = classOf(insideOf(map).painter, ...(Object.keys(around) as StepName[]));
  if (!shared) return false;
  if (wrapOnce(shared, name)) {
    for (const [step, wrap] of Object.entries(around)) Reflect.set(shared, step, wrap(Reflect.get(shared, step)));
  }
  return true;
}
