// A small XML reader for files of other programs, and the escaping of what is written.

export interface XmlNode {
  /** Without its prefix, as are the names of attributes. */
  readonly name: string;
  readonly attrs: ReadonlyMap<string, string>;
  readonly children: readonly XmlNode[];
  /** Directly inside the element. */
  readonly text: string;
}

interface OpenNode extends XmlNode {
  readonly children: XmlNode[];
  text: string;
}

/** A start tag's name is looked for within these, an attribute within those: a broken file is told from a slow one. */
const NAME_CHARS = 256;
const ATTRIBUTE_CHARS = 4096;

const NAME = /<([A-Za-z_][\w.:-]*)/y;
const ATTRIBUTE = /([A-Za-z_][\w.:-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')/y;
const SPACE = /\s*/y;

const ENTITIES: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const localName = (name: string): string => name.slice(name.indexOf(":") + 1);

function decode(text: string): string {
  if (!text.includes("&")) return text;
  return text.replace(/&(?:#(\d{1,7})|#x([\da-fA-F]{1,6})|(amp|lt|gt|quot|apos));/g, (all, decimal, hex, name) => {
    if (name) return ENTITIES[name] ?? all;
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    return code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff) ? String.fromCodePoint(code) : all;
  });
}

const unreadable = (reason: string): Error => new Error(`not a readable GPX file (${reason})`);

/** The root is named "#root" and holds the file's top elements. Throws for what is no XML. */
export function parseXml(text: string): XmlNode {
  const make = (name: string, attrs = new Map<string, string>()): OpenNode => ({ name, attrs, children: [], text: "" });
  const root = make("#root");
  const open: OpenNode[] = [root];
  // Ends of tags name the prefix too.
  const names = [""];
  let at = 0;
  const after = (end: string, from: number, reason: string): number => {
    const found = text.indexOf(end, from);
    if (found < 0) throw unreadable(reason);
    return found + end.length;
  };
  const inside = () => open[open.length - 1] as OpenNode;
  while (at < text.length) {
    const tag = text.indexOf("<", at);
    const chars = text.slice(at, tag < 0 ? undefined : tag);
    if (chars) inside().text += decode(chars);
    if (tag < 0) break;
    if (text.startsWith("<!--", tag)) at = after("-->", tag + 4, "comment");
    else if (text.startsWith("<![CDATA[", tag)) {
      at = after("]]>", tag + 9, "CDATA");
      inside().text += text.slice(tag + 9, at - 3);
    } else if (text.startsWith("<?", tag)) at = after("?>", tag + 2, "declaration");
    else if (text.startsWith("<!", tag)) at = afterDocumentType(text, tag);
    else if (text.startsWith("</", tag)) {
      at = after(">", tag, "end tag");
      const name = text.slice(tag + 2, at - 1).trim();
      if (open.length === 1 || name !== names[names.length - 1]) throw unreadable(`unexpected </${name}>`);
      open.pop();
      names.pop();
    } else at = startTag(tag);
  }
  if (open.length > 1) throw unreadable(`<${names[names.length - 1]}> not closed`);
  return root;

  function startTag(tag: number): number {
    NAME.lastIndex = tag;
    const name = NAME.exec(text)?.[1];
    if (name === undefined || name.length > NAME_CHARS) throw unreadable("tag");
    const node = make(localName(name));
    const attrs = node.attrs as Map<string, string>;
    let i = tag + 1 + name.length;
    for (;;) {
      SPACE.lastIndex = i;
      i += SPACE.exec(text)?.[0].length ?? 0;
      if (text.startsWith("/>", i)) {
        inside().children.push(node);
        return i + 2;
      }
      if (text[i] === ">") {
        inside().children.push(node);
        open.push(node);
        names.push(name);
        return i + 1;
      }
      ATTRIBUTE.lastIndex = i;
      const [whole, key, double, single] = ATTRIBUTE.exec(text) ?? [];
      if (whole === undefined || key === undefined || whole.length > ATTRIBUTE_CHARS) throw unreadable("attribute");
      attrs.set(localName(key), decode(double ?? single ?? ""));
      i += whole.length;
    }
  }
}

/** Its inner part stands in brackets and may hold ">". */
function afterDocumentType(text: string, from: number): number {
  let depth = 0;
  for (let i = from; i < text.length; i++) {
    const char = text[i];
    if (char === "[") depth += 1;
    else if (char === "]") depth -= 1;
    else if (char === ">" && depth <= 0) return i + 1;
  }
  throw unreadable("declaration");
}

const ESCAPES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

/** What XML 1.0 cannot hold, half characters too: for one form feed other programs refuse the whole file. */
const UNHELD =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
  /[\u0000-\u0008\u000B\u000C\u000E-\u001F\uFFFE\uFFFF]|[\uD800-\uDBFF](?![\uDC00-\uDFFF])|(?<![\uD800-\uDBFF])[\uDC00-\uDFFF]/g;

export const escapeXml = (text: string): string =>
  text.replace(UNHELD, "").replace(/[&<>"]/g, (char) => ESCAPES[char] ?? char);
