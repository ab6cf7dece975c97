// Names of places as a printed chart words them: "Hollin I.", "Cape Sounion", "Rosa P^t". A "^" raises the next letter.
import { lang, type MessageKey, t } from "../../i18n/index.ts";
import { greekToLatin, isGreek, letteringText } from "./letteringText.ts";

type Form = Extract<MessageKey, `map.period.${string}`>;

/** "bare" leaves the word for an island off, "title" spells every word out. */
export type WordingMode = "sheet" | "bare" | "title";

interface NamePattern {
  /** Its first capture is the name without the word for its kind. */
  readonly of: RegExp;
  readonly form: Form;
  /** English words: abbreviated for those who read English, left alone for all others. */
  readonly english?: true;
  /** Behind the word for a place the name stands in the genitive. */
  readonly greek?: true;
}

const greek = (words: string, form: Form): NamePattern => ({
  of: new RegExp(`^(?:${words}) (.+)$`, "i"),
  form,
  greek: true,
});
const before = (words: string, form: Form): NamePattern => ({
  of: new RegExp(
    `^(?:${words}) (?:(?:de|del|di|do|da|du|des|dos|das) (?:la |las |los |l')?|d'|la |las |los )?(.+)$`,
    "i",
  ),
  form,
});
const behind = (words: string, form: Form): NamePattern => ({
  of: new RegExp(`^(?!the )(.+) (?:${words})$`, "i"),
  form,
});
const english = (words: string, form: Form): NamePattern => ({ ...behind(words, form), english: true });

/** The first that fits decides. Accents are gone already. */
const PATTERNS: readonly NamePattern[] = [
  english("islands", "map.period.islands"),
  english("island", "map.period.island"),
  english("rocks", "map.period.rocks"),
  english("rock", "map.period.rock"),
  english("point", "map.period.point"),
  { of: /^mount (.+)$/i, form: "map.period.mount", english: true },
  // Greek, in its own letters and as it is mostly written in Latin ones.
  greek("νησοι|νησια|νησιδες|βραχονησιδες|nisoi|nisia|nisides|vrachonisides", "map.period.islands"),
  greek("νησος|νησι|νησιδα|νησις|βραχονησιδα|nisos|nisi|nisida|vrachonisida", "map.period.island"),
  greek("ακρωτηριο|ακρωτηριον|ακρα|ακρ\\.?|κα[βπ]ος|akrotirio|akrotiri|akra", "map.period.cape"),
  greek("κολπος|kolpos", "map.period.gulf"),
  greek("ορμος|ορμισκος|ormos|ormiskos", "map.period.bay"),
  greek("λιμην|λιμανι|λιμενας|limin|limani|limenas", "map.period.port"),
  greek("στενο|στενον|πορθμος|steno|porthmos", "map.period.strait"),
  greek("διαυλος|diavlos", "map.period.channel"),
  greek("παραλια|paralia", "map.period.beach"),
  greek("υφαλος|ifalos|yfalos", "map.period.reef"),
  greek("πελαγος|pelagos", "map.period.sea"),
  // Romance languages put the word for the kind first.
  before("islas|iles|isole|ilhas|illes", "map.period.islands"),
  before("isla|ile|isola|ilha|illa", "map.period.island"),
  before("cabo|cap|capo", "map.period.cape"),
  before("punta|pointe|ponta", "map.period.point"),
  before("bahia|baie|baia|ensenada|rada|rade", "map.period.bay"),
  before("cala|calanque|anse", "map.period.cove"),
  before("golfo|golfe|golf", "map.period.gulf"),
  before("puerto|porto", "map.period.port"),
  before("playa|plage|spiaggia|praia|platja", "map.period.beach"),
  before("estrecho|detroit|stretto|estreito", "map.period.strait"),
  before("canal|canale", "map.period.channel"),
  before("laguna|lagune|lagoa", "map.period.lagoon"),
  before("arrecife|recif", "map.period.reef"),
  before("bajo|banc|banco|secca", "map.period.shoal"),
  // Germanic ones last.
  behind("bugt|vig|bukt|vik|bucht|baai", "map.period.bay"),
  behind("sund", "map.period.sound"),
  behind("havn|hamn|hafen", "map.period.port"),
  behind("strand", "map.period.beach"),
  behind("rev|riff", "map.period.reef"),
  behind("grund", "map.period.shoal"),
  behind("banke", "map.period.shoal"),
  before("kap", "map.period.cape"),
];

/** Of a name that says nothing about its kind. */
const CLASS_FORMS: ReadonlyMap<string, Form> = new Map([
  ["island", "map.period.island"],
  ["island_group", "map.period.islands"],
  ["cape", "map.period.cape"],
  ["peninsula", "map.period.peninsula"],
  ["bay", "map.period.bay"],
  ["gulf", "map.period.gulfNamed"],
  ["strait", "map.period.strait"],
  ["channel", "map.period.channel"],
  ["sound", "map.period.sound"],
  ["lagoon", "map.period.lagoon"],
  ["reef", "map.period.reef"],
  ["shoal", "map.period.shoal"],
  ["beach", "map.period.beach"],
  ["sea", "map.period.sea"],
] as const);

const GENERIC = new RegExp(
  `(?:^|[\\s-])(?:${[
    "islands?|isles?|islets?|is?\\.|holm|skerry|skerries|cay|key|atoll|archipelago|rocks?|rks?|stacks?|the|",
    "cape|head|headland|ness|point|p\\^t|foreland|mull|bill|peninsula|spit|horn|neck|",
    "bay|bight|cove|gulf|firth|fjord|fiord|loch|lough|inlet|creek|road|roads|roadstead|harbour|harbor|haven|port|",
    "strait|straits|channel|passage|pass|narrows|sound|race|gat|deep|reach|entrance|mouth|sea|ocean|waters?|basin|",
    "lagoon|lake|pool|reefs?|shoals?|bank|ground|grounds|ledge|ledges|bar|flat|flats|patch|sands?|beach|strand|shore",
  ].join("")})(?:$|[\\s.-])`,
  "i",
);

/** One place at another, such as the beach "of" an island: the Greek article falls away. */
const JOINED = /^(.+?) (?:του|της|των|tou|tis) (.+)$/;
const SAINT = /(^|\s)(?:Saint|Sankt|Agios|Agia|Αγιος|Αγια|Αγιου|Αγιας) (?=\S)/g;

const GENITIVES: readonly (readonly [of: RegExp, to: string])[] = [
  [/ιου$/, "ιο"],
  [/ου$/, "ος"],
  [/ας$/, "α"],
  [/ης$/, "η"],
  [/iou$/, "io"],
  [/ou$/, "os"],
];

/** Of a word in the genitive the form that stands in a list of names. */
function nominative(name: string): string {
  const ending = GENITIVES.find(([of]) => of.test(name));
  return ending ? name.replace(...ending) : name;
}

const TITLES: Readonly<Partial<Record<Form, Form>>> = {
  "map.period.island": "map.period.title.island",
  "map.period.islands": "map.period.title.islands",
  "map.period.rock": "map.period.title.rock",
  "map.period.rocks": "map.period.title.rocks",
  "map.period.point": "map.period.title.point",
};

const inForm = (form: Form, name: string, mode: WordingMode): string =>
  t((mode === "title" && TITLES[form]) || form, { name });

function formed(name: string, cls: string, mode: WordingMode): string {
  const pattern = PATTERNS.find(({ of }) => of.test(name));
  if (pattern) {
    if (pattern.english && lang() !== "en") return name;
    const part = pattern.of.exec(name)?.[1] ?? name;
    return inForm(pattern.form, pattern.greek ? nominative(part) : part, mode);
  }
  const form = CLASS_FORMS.get(cls);
  return form && !GENERIC.test(name) ? inForm(form, name, mode) : name;
}

export function chartPlaceName(given: string, cls: string, mode: WordingMode = "sheet"): string {
  const joined = formed(letteringText(given), cls, mode).replace(JOINED, (_, first, second) => {
    return `${first} ${nominative(second)}`;
  });
  const saint = t("map.period.saint", { name: "" });
  const named = joined.replace(SAINT, (_, start: string) => start + saint);
  const bare = mode === "bare" ? named.replace(/ (?:Is?\.|Islands?)$/, "") : named;
  const latin = greekToLatin(bare);
  // Greek towns are known without their old ending. Others, such as Asunción, keep all of their letters.
  return cls === "settlement" && isGreek(given) ? latin.replace(/(\p{L}{3,}i)on(?=$|\s)/gu, "$1") : latin;
}
