// Builds what a phone loads into its script engines, as for a release.
import { fileURLToPath } from "node:url";
import { Script } from "node:vm";
import { build } from "vite";
import type { PhoneScripts } from "../standin/phone/phoneEngine.ts";

const root = fileURLToPath(new URL("..", import.meta.url));

async function scriptOf(mode: keyof PhoneScripts): Promise<Script> {
  const configFile = `${root}vite.scripts.config.ts`;
  const built = await build({ root, mode, configFile, logLevel: "error", build: { write: false } });
  const files = [built].flat().flatMap((result) => ("output" in result ? result.output : []));
  const code = files.find((file) => file.type === "chunk")?.code ?? "";
  return new Script(code, { filename: `${mode}.js` });
}

export const buildPhoneScripts = async (): Promise<PhoneScripts> => ({
  core: await scriptOf("core"),
  internet: await scriptOf("internet"),
  loss: await scriptOf("loss"),
  log: await scriptOf("log"),
});
