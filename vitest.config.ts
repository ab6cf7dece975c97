import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,node,desktop,storage,workers,page,standin,test}/**/*.test.ts"],
    setupFiles: ["test/setup.ts"],
    testTimeout: 20_000,
    // On a busy machine a socket's answer takes its time.
    expect: { poll: { timeout: 15_000 } },
    benchmark: { include: ["{src,node,desktop,storage,workers,page,standin,test}/**/*.bench.ts"] },
  },
});
