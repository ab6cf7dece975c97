// Runs the benchmarks, one file after the other so that none disturbs the next. Words narrow the files down by name.
import { spawnSync } from "node:child_process";
import { join } from "node:path";

const result = spawnSync(
  join("node_modules", ".bin", "vitest"),
  ["bench", "--run", "--no-file-parallelism", ...process.argv.slice(2)],
  { stdio: "inherit" },
);
process.exit(result.status ?? 1);
