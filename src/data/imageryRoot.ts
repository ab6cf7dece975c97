// Where satellite imagery tiles come from.
import { absolute } from "./bathymetry/dataRoots.ts";

declare const __QM_IMAGERY_ROOT__: string | undefined;

export const IMAGERY_ROOT = absolute(
  typeof __QM_IMAGERY_ROOT__ === "string" ? __QM_IMAGERY_ROOT__ : "https://imagery.quillomarn.example",
);
