import { defineConfig } from "vitest/config";
import { NAMESPACES } from "./src/i18n/en/index.ts";

const TESTS = "{src,node,desktop,storage,workers,page,standin,test}/**/*.test.ts";

/** Browsers, built programs and their helpers: each of these tests keeps several cores busy, and real time. */
const WHOLE_PROGRAMS = [
  "test/{browser,desktop,phone,release,service,signalk,simulation}/**/*.test.ts",
  "desktop/main.test.ts",
  "standin/phone/*.test.ts",
];

export default defineConfig({
  test: {
    setupFiles: ["test/setup.ts"],
    // Made once: forty modules in each of the workers took longer than most tests.
    provide: { english: Object.values(NAMESPACES) },
    // Many browsers run beside these tests: a time that is up shall mean a test that hangs.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // On a busy machine a socket's answer takes its time.
    expect: { poll: { timeout: 15_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: "code",
          include: [TESTS],
          exclude: ["**/node_modules/**", ...WHOLE_PROGRAMS],
          sequence: { groupOrder: 1 },
          benchmark: { include: ["{src,node,desktop,storage,workers,page,standin,test}/**/*.bench.ts"] },
        },
      },
      {
        extends: true,
        test: {
          name: "programs",
          include: WHOLE_PROGRAMS,
          // More of them only wait for each other, until their time is up.
          maxWorkers: "50%",
          sequence: { groupOrder: 0 },
          benchmark: { include: [] },
        },
      },
    ],
  },
});
