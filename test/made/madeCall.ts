// Calls the stand-in backend as one of its people, for parts of the page that are given their backend.
import type { CallBackend } from "../../page/backend/backendCall.ts";
import { BackendError } from "../../page/backend/backendError.ts";
import type { MadePerson } from "./madeBackend.ts";

export const madeCall =
  ({ rpc }: Pick<MadePerson, "rpc">): CallBackend =>
  async (name, args) => {
    const { status, body } = await rpc(name, args);
    return status < 300 ? { data: body, problem: null } : { data: null, problem: BackendError.ofAnswer(status, body) };
  };
