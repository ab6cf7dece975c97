import { readFileSync } from "node:fs";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { NAMESPACES } from "./src/i18n/en/index.ts";

const FOLDERS = ["src", "node", "desktop", "storage", "workers", "page", "standin", "test"] as const;
const TESTS = `{${FOLDERS}}/**/*.test.ts`;

/** Browsers, built programs and their helpers: each of these tests keeps several cores busy, and real time. */
const WHOLE_PROGRAMS = [
  "test/{browser,desktop,phone,release,service,signalk,simulation}/**/*.test.ts",
  "desktop/main.test.ts",
  "standin/phone/*.test.ts",
];

/** Of those, what mostly waits, for clocks, servers and sounds that take their time: they run beside the others. */
const WAITING = ["test/{desktop,service,signalk}/**/*.test.ts", "test/browser/{core,dropSound,watchOutlives}.test.ts"];

/** They serve the whole application to several people, live through nights and whole crews, or reckon. */
const isLong = ({ moduleId }: TestSpecification) =>
  /\/(test\/(crew|phone|sharing|simulation)|watch\/core|workers\/(autoRoute|chart|markTiles))\//.test(moduleId) ||
  /\bserved(Application|Sailors)\(/.test(readFileSync(moduleId, "utf8"));

/** Where nothing is known of earlier runs the largest files would begin, and these, which are small, end alone. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

/**
 * Vite puts a module's exports into an object in which V8 looks up each use anew. As soon as another object inherits from
 * it, they are read as fast as in a real module.
 */
const quickExports = {
  name: "quick-exports",
  enforce: "post",
  transform: (code: string) => ({ code: `${code}\nObject.create(__vite_ssr_exports__);`, map: null }),
} as const;

export default defineConfig({
  plugins: [quickExports],
  test: {
    setupFiles: ["test/setup.ts"],
    // Made once: forty modules in each of the workers took longer than most tests.
    provide: { english: Object.values(NAMESPACES) },
    // Many browsers run beside these tests: a time that is up shall mean a test that hangs.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // On a busy machine a socket's answer takes its time.
    expect: { poll: { timeout: 15_000 } },
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        extends: true,
        test: {
          name: "code",
          include: [TESTS],
          exclude: ["**/node_modules/**", ...WHOLE_PROGRAMS],
          // A process for each takes longer to start than most of them run: `test/setup.ts` makes it as new instead.
          isolate: false,
          sequence: { groupOrder: 1 },
          benchmark: { include: [`{${FOLDERS}}/**/*.bench.ts`] },
        },
      },
      {
        extends: true,
        test: {
          name: "programs",
          include: WHOLE_PROGRAMS,
          exclude: WAITING,
          // Each would load the whole application anew.
          isolate: false,
          // Each keeps one core busy, and they run on when the other tests have ended.
          maxWorkers: "75%",
          sequence: { groupOrder: 0 },
          benchmark: { include: [] },
        },
      },
      {
        extends: true,
        test: {
          name: "waiting",
          include: WAITING,
          maxWorkers: "50%",
          sequence: { groupOrder: 2 },
          benchmark: { include: [] },
        },
      },
    ],
  },
});
