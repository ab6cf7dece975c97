// Where the product's data is fetched from, and where the bathymetry's documents lie in a release.

declare const __QM_DATA_ROOT__: string | undefined;
declare const __QM_BATHY_ROOT__: string | undefined;

/** A root like "/data" lies on the page's own origin, and "/" is that origin. Without a page it stays as it is. */
export function absolute(root: string): string {
  const trimmed = root.replace(/\/+$/, "");
  const location: unknown = Reflect.get(globalThis, "location");
  const origin: unknown =
    typeof location === "object" && location !== null ? Reflect.get(location, "origin") : undefined;
  return root.startsWith("/") && typeof origin === "string" ? origin + trimmed : trimmed;
}

export const API_ROOT = absolute(
  typeof __QM_DATA_ROOT__ === "string" ? __QM_DATA_ROOT__ : "https://data.quillomarn.example",
);

/** Addresses of depth tiles are formed under it. */
export const BATHY_API =
  typeof __QM_BATHY_ROOT__ === "string" ? absolute(__QM_BATHY_ROOT__) : `${API_ROOT}/bathymetry/v1`;

/** The path of the bathymetry's documents in a release. */
export const BATHY_DOCS = "bathymetry/v1";
export const REGISTRY_DOC = "tiles.json";
export const OFFICIAL_DOC = "official.json";
