/*
 * Checks the account and the lineage read from access tokens, including ones that hold no JSON
 * record or can't be decoded.
 */
import { expect, test } from "vitest";
import { b64url, utf8 } from "../../../bytes.ts";
import { sessionLineage, tokenAccount } from "./session.ts";

const tokenWith = (claims: unknown) => `head.${b64url(utf8(JSON.stringify(claims)))}.seal`;

test.each([
  ["a full token", tokenWith({ sub: "ann", session_id: "s1" }), "ann", "s1"],
  ["no session id", tokenWith({ sub: "ann", session_id: "" }), "ann", null],
  ["a list", tokenWith(["ann"]), "", null],
  ["a number", tokenWith(7), "", null],
  ["an account of 65 characters", tokenWith({ sub: "a".repeat(65) }), "", null],
  ["no dot", "token", "", null],
  ["no base64url", "a.€.b", "", null],
])("%s", (_, token, account, lineage) => {
  expect(tokenAccount(token)).toBe(account);
  // A null in the table means that the token itself serves as its lineage.
  expect(sessionLineage(token)).toBe(lineage ?? token);
});
