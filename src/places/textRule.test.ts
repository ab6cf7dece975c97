import { expect, it } from "vitest";
import { breaksTextRule } from "./textRule.ts";

it.each([
  ["300 m to the shop", false],
  ["Good holding in sand off the beach", false],
  ["Deep green water. The shop is up the road, about 300 m", false],
  ["Unsafe in a swell", false],
  ["It is 3m deep at the quay", true],
  ["Depth at low water: 2.5 metres", true],
  ["A SAFE anchorage", true],
  ["Profondeur de 4 mètres", true],
  ["Ein sicherer Hafen", true],
  ["Βάθος 5 μέτρα", true],
  ["On mange bien sur le port", false],
])("%s: %s", (text, breaks) => expect(breaksTextRule(text)).toBe(breaks));
