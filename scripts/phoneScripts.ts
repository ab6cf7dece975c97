// What a phone loads into its script engines, as in a release.
import { Script } from "node:vm";
import type { PhoneScripts } from "../standin/phone/phoneEngine.ts";
import { scriptText } from "./buildScript.ts";

const scriptOf = async (name: keyof PhoneScripts): Promise<Script> =>
  new Script(await scriptText(name), { filename: `${name}.js` });

export const buildPhoneScripts = async (): Promise<PhoneScripts> => ({
  core: await scriptOf("core"),
  internet: await scriptOf("internet"),
  loss: await scriptOf("loss"),
  log: await scriptOf("log"),
});
