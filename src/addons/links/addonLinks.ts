import { hostClass } from '#/core/servers/hostClass';
import { isRecord } from '#/core/values/records';

const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;

/** An add-on that runs at home has no certificate. */
function withScheme(link: string): string {
  const host = /^(?:[^/?#@]*@)?(\[[^\]]*\]|[^:/?#]*)/.exec(link)?.[1] ?? '';
  return `${hostClass(host) === 'public' ? 'https' : 'http'}://${link}`;
}

/** As documents and mails put around a link. */
const QUOTES = `"'<>“”„‘’‚«»‹›`;
const AROUND_LINK = new RegExp(`^[\\s${QUOTES}]+|(?<![\\s${QUOTES}])[\\s${QUOTES}]+$`, 'g');

/** The address of an add-on's manifest from a link as people type, copy and share it; empty for nothing. */
export function normalizeAddonInput(input: string | null | undefined): string {
  const link = (input ?? '').replace(AROUND_LINK, '');
  if (!link) return '';
  // An install link opens an add-on store elsewhere; behind its own scheme stands the same address.
  const address = /^https?:\/\//i.test(link)
    ? link.replace(SCHEME, (scheme) => scheme.toLowerCase())
    : withScheme(link.replace(SCHEME, ''));
  const base = address
    .replace(/#.*$/s, '')
    .replace(/\/+$/, '')
    .replace(/\/configure$/i, '')
    .replace(/\/+$/, '');
  return /\/manifest\.json(?:\?.*)?$/is.test(base) ? base : `${base}/manifest.json`;
}

function isAddonAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  const isReachable = hostname.includes('.') || hostname === 'localhost' || hostname.startsWith('[');
  return /^https?:$/.test(protocol) && isReachable;
}

/** What a JSON text lists, or nothing when it is no JSON. */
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

/**
 * White space parts links, and nothing that may stand in one: a configured link can hold another address or a ";". A
 * field of one line takes out the breaks of a pasted list, and its links then come apart where the next one begins
 * right after a letter or digit, or after the signs that follow a whole one.
 */
const BETWEEN_LINKS = new RegExp(`\\s+|(?=https?://)(?<=[a-z\\d]|/manifest\\.json[;,${QUOTES}]+)`, 'i');
const AFTER_LINK = new RegExp(`(?<![;,${QUOTES}])[;,${QUOTES}]+$`);

const pastedPieces = (text: string): string[] =>
  text.split(BETWEEN_LINKS).map((piece) => piece.replace(AFTER_LINK, ''));

export interface ParsedAddonList {
  /** Manifest addresses, each once. */
  urls: string[];
  /** What is no link, as it was typed. */
  invalid: string[];
}

/** Reads links in any mixture, and the two forms in which the app exports its list. */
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
