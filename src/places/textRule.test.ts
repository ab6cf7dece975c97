/*
 * Runs breaksTextRule over short texts in several languages, where true means that the text breaks
 * the rule. Many rows are near misses of others: a length that is no depth, or a "not" in the same
 * clause as "safe" against one in the clause before.
 */
import { expect, it } from "vitest";
import { breaksTextRule } from "./textRule.ts";

// With "Deep green water" the number is the eleventh word and the search goes back four words from
// it, so "deep" is out of reach. In "Not crowded, safe" the comma ends the clause, and "not" no
// longer denies "safe".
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
  ["Not safe in a westerly: we had to leave at 3 in the morning", false],
  ["It isn’t a very safe place", false],
  ["Nicht sicher bei Westwind", false],
  ["Ce n’est plus sûr", false],
  ["Não é seguro com vento norte", false],
  ["Non è sicuro", false],
  ["Ei ole turvallinen", false],
  ["Batı rüzgârında güvenli değil", false],
  ["Not crowded, safe in any wind", true],
  ["Do not worry. Safe in any wind", true],
  ["En säker hamn", true],
  ["Güvenli bir koy", true],
])("%s: %s", (text, breaks) => expect(breaksTextRule(text)).toBe(breaks));
