import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,desktop,workers,page,standin,test}/**/*.test.ts"],
    setupFiles: ["test/setup.ts"],
    testTimeout: 20_000,
    benchmark: { include: ["{src,desktop,workers,page,standin,test}/**/*.bench.ts"] },
  },
});
