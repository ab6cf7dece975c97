// In a page under test: the map loses its graphics context, as when the device wants the memory, and gets it back.
import type { Map as MapRenderer } from "maplibre-gl";

export async function loseContext(map: MapRenderer): Promise<void> {
  const losing = map.painter.context.gl.getExtension("WEBGL_lose_context");
  const heard = (event: string) => new Promise((resolve) => map.getCanvas().addEventListener(event, resolve));
  const lost = heard("webglcontextlost");
  losing?.loseContext();
  await lost;
  map.triggerRepaint();
  // Only then may it come back.
  await new Promise((resolve) => setTimeout(resolve, 100));
  const restored = heard("webglcontextrestored");
  losing?.restoreContext();
  await restored;
}
