// Runs the benchmarks, one file after the other so that none disturbs the next. Words narrow the files down by name.
import { join } from "node:path";
import { runProgram } from "./runProgram.mjs";

// The modules run as Node loads them, as in the product: the test runner's own loader would make every call between
// two of them slower, and only ours go through it.
const native = ["--experimental.viteModuleRunner=false", "--experimental.nodeLoader=false"];
const env = { ...process.env, NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ""} --import tsx` };

// Each file has a process of its own, so that none finds another's memory.
const words = ["bench", "--run", "--no-file-parallelism", "--isolate", ...native, ...process.argv.slice(2)];
process.exit(await runProgram(join("node_modules", ".bin", "vitest"), words, env));
