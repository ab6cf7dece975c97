// Uploaded instrument logs.
import type { Feature } from "../feature.ts";

export const logs: Feature = {
  services: {
    // None are taken yet, so there are none to delete.
    "DELETE logs": { answer: () => ({ json: null }) },
  },
};
