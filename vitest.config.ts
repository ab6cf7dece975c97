import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,node,desktop,storage,workers,page,standin,test}/**/*.test.ts"],
    setupFiles: ["test/setup.ts"],
    // Many browsers run beside these tests: a time that is up shall mean a test that hangs.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // On a busy machine a socket's answer takes its time.
    expect: { poll: { timeout: 15_000 } },
    benchmark: { include: ["{src,node,desktop,storage,workers,page,standin,test}/**/*.bench.ts"] },
  },
});
