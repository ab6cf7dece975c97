// How high mean water stands above the lowest astronomical tide at ports of the United Kingdom.
import { haversine } from "../geo.ts";

const UK_PORT_RADIUS_KM = 70;

export const UK_PORTS: readonly (readonly [lon: number, lat: number, z0: number])[] = [
  [1.32, 51.12, 3.7], // Dover
  [1.39, 51.39, 2.6], // Margate
  [0.74, 51.45, 3.1], // Sheerness
  [1.29, 51.95, 2.2], // Harwich
  [1.75, 52.47, 1.3], // Lowestoft
  [0.34, 53, 3.2], // The Wash
  [-0.18, 53.63, 4], // Immingham
  [-0.61, 54.49, 3.1], // Whitby
  [-1.44, 55.01, 3], // North Shields
  [-1.11, 50.79, 2.8], // Portsmouth
  [-1.4, 50.9, 2.9], // Southampton
  [-1.3, 50.76, 2.4], // Cowes
  [-1.95, 50.71, 1.4], // Poole
  [-2.45, 50.61, 1.1], // Weymouth
  [-3.42, 50.61, 2.1], // Exmouth
  [-3.53, 50.46, 2.6], // Torbay
  [-4.19, 50.37, 3.2], // Plymouth
  [-5.05, 50.15, 2.9], // Falmouth
  [-5.54, 50.1, 3], // Newlyn
  [-6.32, 49.92, 3.2], // St Mary's
  [-4.94, 50.54, 4], // Padstow
  [-4.12, 51.21, 4.8], // Ilfracombe
  [-2.71, 51.51, 6.5], // Avonmouth
  [-3.17, 51.46, 5.9], // Cardiff
  [-3.93, 51.62, 4.9], // Swansea
  [-5.05, 51.71, 3.8], // Milford Haven
  [-4.62, 53.31, 3.1], // Holyhead
  [-3.02, 53.45, 5.2], // Liverpool
  [-2.92, 54.03, 5.3], // Heysham
  [-5.92, 54.6, 2], // Belfast
  [-4.77, 55.95, 1.9], // Greenock
  [-5.47, 56.41, 2.2], // Oban
  [-6.39, 58.21, 2.8], // Stornoway
  [-1.14, 60.15, 1.3], // Lerwick
  [-2.08, 57.14, 2.3], // Aberdeen
  [-3.18, 55.99, 3], // Leith
];

/** Mean water above the datum at the nearest port, or null where none is near. */
export function datumOffsetAt(lon: number, lat: number): number | null {
  let nearest = Number.POSITIVE_INFINITY;
  let offset = 0;
  for (const [portLon, portLat, z0] of UK_PORTS) {
    const distance = haversine(lat, lon, portLat, portLon);
    if (distance < nearest) {
      nearest = distance;
      offset = z0;
    }
  }
  return nearest <= UK_PORT_RADIUS_KM * 1000 ? offset : null;
}
