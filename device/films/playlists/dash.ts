import { parseXml, XmlElement, XmlText } from '@rgrove/parse-xml';

interface DashOptions {
  /** Returns the companion's path for `address`, resolved against `base`. */
  pathOf(address: string, kind: 'playlist' | 'media', base: URL): string;
  /** URL of the manifest. */
  base: URL;
  /** Whether ffmpeg reads the manifest. TTML captions are then omitted, since ffmpeg would reject the film. */
  isForProgram: boolean;
}

/** Limit for a manifest's elements and attributes together, since the parser keeps them in memory. */
const MAX_PIECES = 400_000;
const MAX_DEPTH = 32;
const ADDRESS_ATTRIBUTES = new Set(['media', 'initialization', 'sourceurl', 'index', 'bitstreamswitching']);
/** Names of elements and attributes that make players load further documents, which aren't rewritten. */
const DROPPED = new Set(['patchlocation', 'contentsteering', 'importedmpd', 'href']);

/**
 * Matches an unescaped "&" and comments, which players accept but the parser may reject. Also matches CDATA sections,
 * to leave them unchanged.
 */
const LENIENT = /<!--.*?(?:-->|$)|<!\[CDATA\[.*?(?:\]\]>|$)|&(?!#?\w+;)/gs;

function parse(xml: string): XmlElement | null {
  let pieces = 0;
  for (const _ of xml.matchAll(/[<&\r]|=\s*["']/g)) {
    if (++pieces > MAX_PIECES) throw new RangeError('The playlist is too large');
  }
  const strict = xml
    // Many carriage returns make the parser very slow.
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
 * Rewrites a DASH manifest, keeping only elements, attributes and text. URLs become paths of the companion. Relative
 * URLs below their base URL stay as they are, since the base URL already leads to the companion.
 */
export function rewriteDash(xml: string, { pathOf, base: own, isForProgram }: DashOptions): string {
  const mediaPath = (address: string, base: URL) =>
    /^(?![\w+.-]*:|\.\.)[\w$%.~-][^\s\\]*$/.test(address)
      ? // Adds "./", since a leading template variable could expand to an absolute URL.
        address.replace(/^\$/, './$')
      : pathOf(address, 'media', base);

  function write(element: XmlElement, outerBase: URL, depth: number): string {
    const { name: tag, attributes, children } = element;
    const name = localName(tag);
    if (depth > MAX_DEPTH) throw new SyntaxError('The manifest is malformed');
    if (DROPPED.has(name) || (isForProgram && attributes.mimeType === 'application/ttml+xml')) return '';
    let written = `<${tag}`;
    for (const [key, value] of Object.entries(attributes)) {
      // Omits `startNumber` from lists and timelines, since ffmpeg would skip that many segments of them. Names with
      // both the time and the number need it.
      const { media = '' } = attributes;
      const hasOwnOrder = name === 'segmentlist' || (media.includes('$Time') && !media.includes('$Number'));
      if (DROPPED.has(localName(key)) || (hasOwnOrder && key === 'startNumber')) continue;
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
