// Where land relief tiles come from.
import { API_ROOT, absolute } from "./bathymetry/dataRoots.ts";

declare const __QM_RELIEF_ROOT__: string | undefined;

export const RELIEF_ROOT = absolute(
  typeof __QM_RELIEF_ROOT__ === "string" ? __QM_RELIEF_ROOT__ : `${API_ROOT}/relief/terrarium`,
);
