/*
 * Compares the whole request for a call with a token, then checks that a null token leaves out the
 * Authorization header.
 */
import { expect, test } from "vitest";
import { rpcRequest } from "./rpcRequest.ts";

test("a call goes with the application's key, and with a token only when there is one", () => {
  // Ends in two slashes, both of which must be gone from the expected address.
  const backend = { url: "https://backend.example//", anonKey: "key" };
  const headers = { apikey: "key", "Content-Type": "application/json" };
  expect(rpcRequest({ backend, token: "t" }, "crew-end-1", "end_crew", { p_token: "e" })).toEqual({
    ...{ kind: "http", id: "crew-end-1", method: "POST", url: "https://backend.example/rest/v1/rpc/end_crew" },
    ...{ headers: { ...headers, Authorization: "Bearer t" }, body: '{"p_token":"e"}' },
  });
  expect(rpcRequest({ backend, token: null }, "", "crew_ended", {}).headers).toEqual(headers);
});
