/*
 * Checks what networkRequest() adds to a request of the core: limits by its kind, and the build
 * header for the product's own servers. The second test sets build-time globals and loads the
 * module afresh, because net.ts reads them once while it loads.
 */
import { afterEach, expect, test, vi } from "vitest";
import { networkRequest } from "./net.ts";

afterEach(() => vi.unstubAllGlobals());

test("a host gets limits with every request, the request's own first", () => {
  const http = { kind: "http", id: "a", url: "https://data.example/tile" } as const;
  expect(networkRequest(http)).toMatchObject({ ...http, contentType: "application/json", maxBytes: 65536 });
  expect(networkRequest({ ...http, maxBytes: 9 })).toMatchObject({ maxBytes: 9, timeoutMs: 30000, callTimeoutMs: 0 });
  const socket = { kind: "socket", id: "a", op: "open", url: "wss://relay.example" } as const;
  // Twice the 65_536 bytes of a message plus another 65_536 make 196_608.
  expect(networkRequest(socket)).toMatchObject({ ...socket, readTimeoutMs: 0, wireMaxBytes: 196608 });
  for (const other of [{ ...socket, op: "send" } as const, { kind: "notify" } as const]) {
    // The very same object comes back, not a copy with limits.
    expect(networkRequest(other)).toBe(other);
  }
});

test("only the product's own servers are told the build", async () => {
  const headersFor = async (url: string) => {
    // Without the reset the import would answer with the module already loaded, and its old
    // constants.
    vi.resetModules();
    const net = await import("./net.ts");
    const request = net.networkRequest({ kind: "http", id: "a", url, headers: { apikey: "k" } });
    return request.headers;
  };
  const backend = "https://qm.backend.test/rest/v1/rpc/x";
  vi.stubGlobal("__QM_BACKEND_DOMAIN__", "backend.test");
  vi.stubGlobal("__QM_FUNCTIONS_DOMAIN__", "functions.*.cloud.test");
  expect(await headersFor(backend)).toEqual({ apikey: "k" });

  vi.stubGlobal("__QM_BUILD_ID__", "12-0123456789");
  const told = { apikey: "k", "X-Quillomarn-Build": "core/12-0123456789" };
  expect(await headersFor(backend)).toEqual(told);
  // The star stands for one label of the host, here eu-west-1.
  expect(await headersFor("https://a1.functions.eu-west-1.cloud.test")).toEqual(told);
  // One deviation per address, such as a port, plain http, a longer host, a missing subdomain or a
  // stored file, is enough to withhold the header.
  for (const other of [
    "https://backend.test/rest",
    "https://qm.backend.test:8443/rest",
    "http://qm.backend.test/rest",
    "https://qm.backend.test.evil.test/rest",
    "https://evil.test/qm.backend.test/",
    "https://qm.backendXtest/rest",
    "https://qm.backend.test/storage/v1/object/sign/photo",
  ]) {
    expect(await headersFor(other)).toEqual({ apikey: "k" });
  }
});
