import { parseXml, XmlElement, XmlText } from '@rgrove/parse-xml';

interface DashOptions {
  /** The companion's path for an address, which is sought from `base`. */
  pathOf(address: string, kind: 'playlist' | 'media', base: URL): string;
  /** The manifest's own address. */
  base: URL;
  /** ffmpeg opens no film with captions of a kind that it can't read. */
  isForProgram: boolean;
}

/** Elements and attributes, roughly. The parser holds them all in memory. */
const MAX_PIECES = 400_000;
const MAX_DEPTH = 32;
const ADDRESS_ATTRIBUTES = new Set(['media', 'initialization', 'sourceurl', 'index', 'bitstreamswitching']);
/** They would have the player fetch further documents, which nobody has rewritten. */
const DROPPED = new Set(['patchlocation', 'contentsteering', 'importedmpd', 'href']);

/** Players take a bare "&" and any comment; the parser does not. What stands in a CDATA section stays as it is. */
const LENIENT = /<!--.*?(?:-->|$)|<!\[CDATA\[.*?(?:\]\]>|$)|&(?!#?\w+;)/gs;

function parse(xml: string): XmlElement | null {
  let pieces = 0;
  for (const _ of xml.matchAll(/[<&\r]|=\s*["']/g)) {
    if (++pieces > MAX_PIECES) throw new RangeError('The playlist is too large');
  }
  const strict = xml
    // The parser takes very long over many of them.
    .replaceAll('\r', ' ')
    .replace(LENIENT, (found) => (found === '&' ? '&amp;' : found.startsWith('<!--') ? '' : found));
  return parseXml(strict.trim(), { ignoreUndefinedEntities: true }).root;
}

const encode = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');
const localName = (name: string) => name.slice(name.lastIndexOf(':') + 1).toLowerCase();
const textOf = ({ children }: XmlElement) =>
  children
    .map((child) => (child instanceof XmlText ? child.text : ''))
    .join('')
    .trim();

/**
 * Writes a DASH manifest anew: its elements, attributes and text, and nothing else that XML allows. An address beside its
 * base stays relative: a template is sought from the base of each representation that uses it, and the companion's paths
 * end like the real ones. Every other address becomes a path of the companion.
 */
export function rewriteDash(xml: string, { pathOf, base: own, isForProgram }: DashOptions): string {
  const mediaPath = (address: string, base: URL) =>
    /^(?![\w+.-]*:|\.\.)[\w$%.~-][^\s\\]*$/.test(address)
      ? // What a template's first word stands for could be a whole address.
        address.replace(/^\$/, './$')
      : pathOf(address, 'media', base);

  function write(element: XmlElement, outerBase: URL, depth: number): string {
    const { name: tag, attributes, children } = element;
    const name = localName(tag);
    if (depth > MAX_DEPTH) throw new SyntaxError('The manifest is malformed');
    if (DROPPED.has(name) || (isForProgram && attributes.mimeType === 'application/ttml+xml')) return '';
    let written = `<${tag}`;
    for (const [key, value] of Object.entries(attributes)) {
      // A list names each of its segments, yet ffmpeg would leave out as many as this number says.
      if (DROPPED.has(localName(key)) || (name === 'segmentlist' && key === 'startNumber')) continue;
      const isClock = name === 'utctiming' && key === 'value' && /^https?:/i.test(value);
      const isAddress = isClock || (ADDRESS_ATTRIBUTES.has(localName(key)) && !/^(true|false|)$/.test(value));
      written += ` ${key}="${encode(isAddress ? mediaPath(value, outerBase) : value)}"`;
    }
    written += '>';
    let base = outerBase;
    for (const child of children) {
      if (!(child instanceof XmlElement)) continue;
      written += write(child, base, depth + 1);
      const address = localName(child.name) === 'baseurl' ? textOf(child) : '';
      if (address && URL.canParse(address, base.href)) base = new URL(address, base);
    }
    let text = textOf(element);
    if (name === 'location') text = pathOf(text, 'playlist', own);
    else if (name === 'baseurl' && text) text = mediaPath(text, outerBase);
    return `${written}${encode(text)}</${tag}>`;
  }

  const root = parse(xml);
  if (!root || localName(root.name) !== 'mpd') throw new SyntaxError('The manifest is malformed');
  return `<?xml version="1.0" encoding="UTF-8"?>\n${write(root, own, 0)}`;
}
