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
  attrs: Map<string, string>;
  children: XmlNode[];
  text: string;
}

/** Most elements have neither: millions of empty ones would cost more than the file. */
const NO_ATTRS: Map<string, string> = new Map();
const NO_CHILDREN: XmlNode[] = [];

/** A start tag's name is looked for within these, an attribute within those: a broken file is told from a slow one. */
const NAME_CHARS = 256;
const ATTRIBUTE_CHARS = 4096;
/** No file about ways and marks comes near it. */
const DEPTH_MAX = 1000;

const NAME = /[A-Za-z_][\w.:-]*/y;
const EQUALS = /\s*=\s*/y;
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

/** Hears of each element when it ends, with those around it, the root first. Answers whether it is done with. */
export type TakeElement = (node: XmlNode, around: readonly XmlNode[]) => boolean;

/**
 * The root is named "#root" and holds the file's top elements, but for those that `take` is done with: a large file's
 * elements cost more to keep than to read. Throws for what is no XML.
 */
export function parseXml(text: string, take: TakeElement = () => false): XmlNode {
  const make = (name: string): OpenNode => ({ name, attrs: NO_ATTRS, children: NO_CHILDREN, text: "" });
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
    if (tag !== at) inside().text += decode(text.slice(at, tag < 0 ? undefined : tag));
    if (tag < 0) break;
    const kind = text[tag + 1];
    if (kind === "/") {
      at = after(">", tag, "end tag");
      const name = text.slice(tag + 2, at - 1).trim();
      if (open.length === 1 || name !== names[names.length - 1]) throw unreadable(`unexpected </${name}>`);
      close(open.pop() as OpenNode);
      names.pop();
    } else if (kind === "?") at = after("?>", tag + 2, "declaration");
    else if (kind !== "!") at = startTag(tag);
    else if (text.startsWith("<!--", tag)) at = after("-->", tag + 4, "comment");
    else if (text.startsWith("<![CDATA[", tag)) {
      at = after("]]>", tag + 9, "CDATA");
      inside().text += text.slice(tag + 9, at - 3);
    } else at = afterDocumentType(text, tag);
  }
  if (open.length > 1) throw unreadable(`<${names[names.length - 1]}> not closed`);
  return root;

  function close(node: OpenNode): void {
    if (take(node, open)) return;
    const parent = inside();
    if (parent.children === NO_CHILDREN) parent.children = [node];
    else parent.children.push(node);
  }

  function startTag(tag: number): number {
    const name = text.slice(tag + 1, matchEnd(NAME, text, tag + 1));
    if (name === "" || name.length > NAME_CHARS) throw unreadable("tag");
    const node = make(localName(name));
    let i = tag + 1 + name.length;
    for (;;) {
      i = matchEnd(SPACE, text, i);
      const isEmpty = text[i] === "/" && text[i + 1] === ">";
      if (isEmpty || text[i] === ">") {
        if (isEmpty) {
          close(node);
          return i + 2;
        }
        if (open.length > DEPTH_MAX) throw unreadable(`more than ${DEPTH_MAX} elements inside each other`);
        open.push(node);
        names.push(name);
        return i + 1;
      }
      const keyEnd = matchEnd(NAME, text, i);
      const start = matchEnd(EQUALS, text, keyEnd);
      const quote = text[start];
      const end =
        keyEnd > i && start > keyEnd && (quote === '"' || quote === "'") ? text.indexOf(quote, start + 1) : -1;
      if (end < 0 || end - i >= ATTRIBUTE_CHARS) throw unreadable("attribute");
      if (node.attrs === NO_ATTRS) node.attrs = new Map();
      node.attrs.set(localName(text.slice(i, keyEnd)), decode(text.slice(start + 1, end)));
      i = end + 1;
    }
  }
}

/** Where what matches from there on ends: there, if nothing does. */
function matchEnd(pattern: RegExp, text: string, from: number): number {
  pattern.lastIndex = from;
  return pattern.test(text) ? pattern.lastIndex : from;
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
