import { hostClass } from '#/core/servers/hostClass';
import { isRecord } from '#/core/values/records';

const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;

/** Hosts in the local network get http, since they have no certificate. */
function withScheme(link: string): string {
  const host = /^(?:[^/?#@]*@)?(\[[^\]]*\]|[^:/?#]*)/.exec(link)?.[1] ?? '';
  return `${hostClass(host) === 'public' ? 'https' : 'http'}://${link}`;
}

/** Characters that documents and emails put around a link. */
const QUOTES = `"'<>“”„‘’‚«»‹›`;
const AROUND_LINK = new RegExp(`^[\\s${QUOTES}]+|(?<![\\s${QUOTES}])[\\s${QUOTES}]+$`, 'g');

/** Returns the manifest's URL for any form of link to an add-on, or '' for empty input. */
export function normalizeAddonInput(input: string | null | undefined): string {
  const link = (input ?? '').replace(AROUND_LINK, '');
  if (!link) return '';
  // An install link is the add-on's URL with a special scheme, which is replaced with http or https.
  const address = /^https?:\/\//i.test(link)
    ? link.replace(SCHEME, (scheme) => scheme.toLowerCase())
    : withScheme(link.replace(SCHEME, ''));
  const base = address
    .replace(/#.*$/s, '')
    .replace(/\/+$/, '')
    .replace(/^([^?]*)\/configure\/*(?:\?.*)?$/is, '$1')
    .replace(/\/+$/, '');
  return /\/manifest\.json(?:\?.*)?$/is.test(base) ? base : `${base}/manifest.json`;
}

function isAddonAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname, port } = new URL(address);
  const isReachable = hostname.includes('.') || hostname === 'localhost' || hostname.startsWith('[') || port !== '';
  return /^https?:$/.test(protocol) && isReachable;
}

/** Returns the links in a JSON text, or undefined if it isn't JSON. */
function jsonPieces(text: string): string[] | undefined {
  if (!/^[[{]/.test(text)) return undefined;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  const entries = isRecord(value) ? value.addons : value;
  if (!Array.isArray(entries)) return [];
  return entries.flatMap((entry: unknown) => {
    const links = isRecord(entry) ? [entry.transportUrl, entry.manifestUrl, entry.url] : [entry];
    return links.filter((link) => typeof link === 'string').slice(0, 1);
  });
}

/** Characters after a link in a text or a list. */
const PUNCTUATION = `;,.${QUOTES}`;

/**
 * Splits pasted text into links at white space, not at ";", which links may contain. A single-line field removes the
 * line breaks of a pasted list, so "https://" also starts a new link after a letter, a digit, or "/manifest.json" and
 * punctuation. Elsewhere, as in "?url=https://", it is part of a link.
 */
const BETWEEN_LINKS = new RegExp(`\\s+|(?=https?://)(?<=[a-z\\d]|/manifest\\.json[${PUNCTUATION}]+)`, 'i');
const AFTER_LINK = new RegExp(`(?<![${PUNCTUATION}])[${PUNCTUATION}]+$`);

const pastedPieces = (text: string): string[] =>
  text.split(BETWEEN_LINKS).map((piece) => piece.replace(AFTER_LINK, ''));

export interface ParsedAddonList {
  /** Manifest URLs without duplicates. */
  urls: string[];
  /** Input that isn't a link, as typed. */
  invalid: string[];
}

/** Parses pasted links, or a list of add-ons that was exported as URLs or JSON. */
export function parseAddonList(input: string | null | undefined): ParsedAddonList {
  const text = (input ?? '').trim();
  const urls = new Map<string, string>();
  const invalid: string[] = [];
  for (const piece of jsonPieces(text) ?? pastedPieces(text)) {
    const typed = piece.trim();
    if (!typed) continue;
    const url = normalizeAddonInput(typed);
    const key = url.toLowerCase();
    if (!isAddonAddress(url)) invalid.push(typed);
    else if (!urls.has(key)) urls.set(key, url);
  }
  return { urls: [...urls.values()], invalid };
}
