// Reads a DASH manifest and writes it anew: elements, attributes and text, and nothing else that XML allows.

interface DashOptions {
  /** The companion's path for an address, which is sought from `base`. */
  pathOf(address: string, kind: 'playlist' | 'media', base: URL): string;
  /** The manifest's own address. */
  base: URL;
  /** ffmpeg opens no film with captions of a kind that it can't read. */
  isForProgram: boolean;
}

const MAX_PIECES = 400_000;
const MAX_DEPTH = 32;
const ADDRESS_ATTRIBUTES = new Set(['media', 'initialization', 'sourceurl', 'index', 'bitstreamswitching']);
/** They would have the player fetch further documents, which nobody has rewritten. */
const DROPPED = new Set(['patchlocation', 'contentsteering', 'importedmpd', 'href']);

const SECTIONS = [
  ['<!--', '-->'],
  ['<![CDATA[', ']]>'],
  ['<?', '?>'],
  ['<!', '>'],
] as const;
const TAG = /<(\/?)([\w:.-]+)/y;
const ATTRIBUTE = /\s+([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/y;
const TAG_END = /\s*(\/?)>/y;

type Piece =
  { kind: 'text'; text: string } | { kind: 'open'; name: string; attributes: Map<string, string> } | { kind: 'close' };

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const decode = (text: string) =>
  text.replace(/&(?:(amp|lt|gt|quot|apos)|#(\d{1,5}|x[\da-fA-F]{1,4}));/g, (_all, name?: string, code?: string) =>
    name ? ENTITIES[name]! : String.fromCharCode(Number(`0${code}`)),
  );
const encode = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');
const localName = (name: string) => name.slice(name.lastIndexOf(':') + 1).toLowerCase();

function* piecesOf(xml: string): Generator<Piece> {
  let at = 0;
  let count = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const match = pattern.exec(xml);
    if (match) at = pattern.lastIndex;
    return match;
  };
  const takeUpTo = (end: string) => {
    const found = xml.indexOf(end, at);
    const text = xml.slice(at, found === -1 ? xml.length : found);
    at += text.length;
    return text;
  };
  const countPiece = () => {
    if (++count > MAX_PIECES) throw new RangeError('The playlist is too large');
  };
  while (at < xml.length) {
    countPiece();
    const section = SECTIONS.find(([opening]) => xml.startsWith(opening, at));
    if (xml[at] !== '<') yield { kind: 'text', text: decode(takeUpTo('<')) };
    else if (section) {
      at += section[0].length;
      const text = takeUpTo(section[1]);
      at += section[1].length;
      if (section[0] === '<![CDATA[') yield { kind: 'text', text };
    } else {
      const [, closes, name] = take(TAG) ?? [];
      const attributes = new Map<string, string>();
      for (let found = take(ATTRIBUTE); found; found = take(ATTRIBUTE)) {
        countPiece();
        attributes.set(found[1]!, decode(found[2] ?? found[3] ?? ''));
      }
      const end = take(TAG_END);
      if (!name || !end) throw new SyntaxError('The manifest is malformed');
      if (!closes) yield { kind: 'open', name, attributes };
      if (closes || end[1]) yield { kind: 'close' };
    }
  }
}

/**
 * An address beside its base stays relative: a template is sought from the base of each representation that uses it,
 * and the companion's paths end like the real ones. Every other address becomes a path of the companion.
 */
export function rewriteDash(xml: string, { pathOf, base: own, isForProgram }: DashOptions): string {
  const mediaPath = (address: string, base: URL) =>
    /^(?![\w+.-]*:|\.\.)[\w$%.~-][^\s\\]*$/.test(address)
      ? // What a template's first word stands for could be a whole address.
        address.replace(/^\$/, './$')
      : pathOf(address, 'media', base);
  const open: { name: string; text: string; base: URL; isDropped: boolean }[] = [];
  let written = '<?xml version="1.0" encoding="UTF-8"?>\n';
  for (const piece of piecesOf(xml)) {
    const parent = open.at(-1);
    if (piece.kind === 'text') {
      if (parent) parent.text += piece.text;
    } else if (piece.kind === 'open') {
      const name = localName(piece.name);
      if ((!parent && name !== 'mpd') || open.length > MAX_DEPTH) throw new SyntaxError('The manifest is malformed');
      const base = parent?.base ?? own;
      const isUnreadable = isForProgram && piece.attributes.get('mimeType') === 'application/ttml+xml';
      const isDropped = DROPPED.has(name) || isUnreadable || (parent?.isDropped ?? false);
      open.push({ name: piece.name, text: '', base, isDropped });
      if (isDropped) continue;
      written += `<${piece.name}`;
      // A list names each of its segments, yet ffmpeg would leave out as many as this number says.
      if (name === 'segmentlist') piece.attributes.delete('startNumber');
      for (const [key, value] of piece.attributes) {
        const isClock = name === 'utctiming' && key === 'value' && /^https?:/i.test(value);
        const isAddress = isClock || (ADDRESS_ATTRIBUTES.has(localName(key)) && !/^(true|false|)$/.test(value));
        if (!DROPPED.has(localName(key))) written += ` ${key}="${encode(isAddress ? mediaPath(value, base) : value)}"`;
      }
      written += '>';
    } else if (parent) {
      open.pop();
      if (parent.isDropped) continue;
      const name = localName(parent.name);
      let text = parent.text.trim();
      if (name === 'location') text = pathOf(text, 'playlist', own);
      else if (name === 'baseurl' && text !== '') {
        const holder = open.at(-1);
        if (holder && URL.canParse(text, parent.base.href)) holder.base = new URL(text, parent.base);
        text = mediaPath(text, parent.base);
      }
      written += `${encode(text)}</${parent.name}>`;
      if (open.length === 0) return written;
    }
  }
  throw new SyntaxError('The manifest is malformed');
}
