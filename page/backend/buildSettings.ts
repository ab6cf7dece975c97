// What a build of the page knows of the world: the addresses of the product's services, its own name, and what it offers.
// A root that begins with "/" lies on the page's own origin.
import { API_ROOT, absolute } from "../../src/data/bathymetry/dataRoots.ts";
import { BUILD_ID } from "../../src/watch/host/net.ts";

declare const __QM_BACKEND_URL__: string | undefined;
declare const __QM_BACKEND_KEY__: string | undefined;
declare const __QM_PUSH_KEY__: string | undefined;
declare const __QM_SERVICES_ROOT__: string | undefined;
declare const __QM_SITE_ROOT__: string | undefined;
declare const __QM_ASSISTANT_URL__: string | undefined;
declare const __QM_FEATURES_OFF__: string | undefined;

/** The build number, a hyphen and the hash of the sources. */
export const buildId = BUILD_ID ?? "dev";

/** Chart data and its release documents. */
export const dataRoot = API_ROOT;

/** Land relief tiles. */
export { RELIEF_ROOT as reliefRoot } from "../../src/data/reliefRoot.ts";

/** The public pages that the product's links open. */
export const siteRoot = absolute(
  typeof __QM_SITE_ROOT__ === "string" ? __QM_SITE_ROOT__ : "https://www.quillomarn.example",
);

export const backendSettings = {
  url: absolute(
    typeof __QM_BACKEND_URL__ === "string" ? __QM_BACKEND_URL__ : "https://account.backend.quillomarn.example",
  ),
  /** Names the application to the backend. It is no secret: every copy of the page holds it. */
  key: typeof __QM_BACKEND_KEY__ === "string" ? __QM_BACKEND_KEY__ : "",
  /** The public key of whoever sends pushes, as base64url text. Without one nobody does. */
  pushKey: typeof __QM_PUSH_KEY__ === "string" ? __QM_PUSH_KEY__ : "",
} as const;

/** Where AI assistants plan trips for the account. Empty in a build that offers none. */
export const assistantUrl = typeof __QM_ASSISTANT_URL__ === "string" ? __QM_ASSISTANT_URL__ : "";

const SERVICES_ROOT = absolute(
  typeof __QM_SERVICES_ROOT__ === "string" ? __QM_SERVICES_ROOT__ : "https://services.quillomarn.example",
);

const SERVICES = {
  /** Takes what AIS receivers hear, and gives what others heard. */
  ingest: "ais/ingest",
  ais: "ais",
  /** Credentials for the servers that relay calls. */
  calls: "calls/credentials",
  /** Keeps and deletes uploaded instrument logs. */
  logs: "logs",
} as const;

export const serviceUrl = (name: keyof typeof SERVICES): string => `${SERVICES_ROOT}/${SERVICES[name]}`;

export type ProductFeature = "friends" | "follows" | "placeContributions" | "logEntries" | "photoTags" | "personPages";

const OFF = new Set((typeof __QM_FEATURES_OFF__ === "string" ? __QM_FEATURES_OFF__ : "").split(","));

/** A screen or entry of a feature that is off is not offered. */
export const featureOn = (feature: ProductFeature): boolean => !OFF.has(feature);
