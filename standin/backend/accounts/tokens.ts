// Access tokens: who a request comes from, sealed so that nobody else can write one.
import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { isRecord, parseJson } from "../../../src/json.ts";

export interface Claims {
  /** The account. */
  readonly sub: string;
  /** One sign-in, through all its refreshes. */
  readonly session_id: string;
  /** Seconds since 1970. */
  readonly iat: number;
  readonly exp: number;
  /** Tells two tokens of one second apart. */
  readonly jti?: string;
}

const HEAD = textPart({ alg: "HS256", typ: "JWT" });

function textPart(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString("base64url");
}

/** Proves that a text comes from here. */
export const sealOf = (content: string, secret: string): Buffer =>
  createHmac("sha256", secret).update(content).digest();

export function isSeal(seal: string, content: string, secret: string): boolean {
  const given = Buffer.from(seal, "base64url");
  const right = sealOf(content, secret);
  return given.length === right.length && timingSafeEqual(given, right);
}

export function accessToken(claims: Claims, secret: string): string {
  const content = `${HEAD}.${textPart(claims)}`;
  return `${content}.${sealOf(content, secret).toString("base64url")}`;
}

/** Nothing for a token that is forged or at its end. */
export function readAccessToken(token: string, secret: string, nowMs: number): Claims | null {
  const [head, content = "", seal = "", ...more] = token.split(".");
  if (head !== HEAD || more.length > 0 || !isSeal(seal, `${head}.${content}`, secret)) return null;
  const claims = parseJson(Buffer.from(content, "base64url").toString()) as Claims;
  return isRecord(claims) && claims.exp * 1000 > nowMs ? claims : null;
}

/** A secret that is handed out once; only its hash is kept. */
export const newSecret = (bytes = 32): string => randomBytes(bytes).toString("base64url");
export const secretHash = (secret: string): string => createHash("sha256").update(secret).digest("base64url");
