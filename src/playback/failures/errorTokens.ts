import { asRecord } from '#/core/values/records';

const ERROR_TOKEN_MAX = 80;
const MAX_READ_CHARS = 2000;

const CREDENTIAL_WORDS =
  'token|key|apikey|api_key|password|passwd|pwd|secret|auth|session|sig|signature|access_token|refresh_token|bearer';
const FILE_ENDING = /\.(?:so|dll|c|h|cpp|kt|java|js|mkv|mp4|avi|ts)$/i;

const isIpv6 = (text: string) => text.includes('::') || text.split(':').length > 5;
const isRandom = (text: string) => /\d/.test(text) || (/[a-z]/.test(text) && /[A-Z]/.test(text));

/** Applied in this order, each to the result of the one before. */
const RULES: readonly [RegExp, string | ((match: string) => string)][] = [
  [/\b[a-z][a-z\d+.-]*:\/\/\S*/gi, '<url>'],
  [/\bwww\.\S*/gi, '<url>'],
  [/[^\s@]+@[^\s@]+\.[a-z]{2,}/gi, '<email>'],
  [/\[?[\da-f:]{3,45}\]?(?::\d{1,5})?/gi, (match) => (isIpv6(match) ? '<ip>' : match)],
  [/\b\d{1,3}(?:\.\d{1,3}){3}(?::\d{1,5})?\b/g, '<ip>'],
  [/\b[a-z]:[\\/][^\s"']*/gi, '<path>'],
  [/\\\\[^\s"']*/g, '<path>'],
  [/(^|[\s"'(=:])(?:\/[^\s"'/]+)+\/?/g, '$1<path>'],
  [/\?[\w.%-]+=\S*/g, '?<query>'],
  // The secret follows the name of its scheme, as in "Authorization: Basic ...".
  [/\b(authorization)\s*[=:]\s*(?:[a-z]+\s+)?\S*/gi, '$1=<redacted>'],
  [new RegExp(`\\b(${CREDENTIAL_WORDS})\\s*[=:]\\s*\\S*`, 'gi'), '$1=<redacted>'],
  [/\b(?:[a-z\d-]+\.)+[a-z]{2,}\b/gi, (match) => (FILE_ENDING.test(match) ? match : '<host>')],
  [/[\w+=-]{20,}/g, (match) => (isRandom(match) ? '<id>' : match)],
  [/\s+/g, ' '],
];

/** Removes personal data, addresses and secrets from an engine's error text. */
export function scrubErrorToken(text: string, max = ERROR_TOKEN_MAX): string {
  let scrubbed = text.slice(0, MAX_READ_CHARS);
  for (const [pattern, replacement] of RULES) scrubbed = scrubbed.replace(pattern, replacement as string);
  return scrubbed.trim().slice(0, max).trimEnd();
}

const codeToken = (code: unknown) => (typeof code === 'string' ? /^[a-z]\w{0,39}$/i.exec(code.trim())?.[0] : undefined);

/** Describes an uncategorized error by its code and the start of its text. */
export function unknownErrorToken(error: unknown, max = ERROR_TOKEN_MAX): string | undefined {
  const { errorCode, errorString, causeMessage, message, localizedDescription } = asRecord(error);
  const code = codeToken(errorCode);
  const text = [errorString, causeMessage, message, localizedDescription].find(
    (value): value is string => typeof value === 'string' && value.trim() !== '',
  );
  const room = code ? max - code.length - 2 : max;
  return [code, text && room > 0 && scrubErrorToken(text, room)].filter(Boolean).join(': ') || undefined;
}

export function playbackErrorCode(info: {
  category: string;
  httpStatus?: string;
  rawToken?: string;
  nativeCode?: string;
}): string | undefined {
  const { category, httpStatus, rawToken, nativeCode } = info;
  return category === 'unknown' ? (rawToken ?? codeToken(nativeCode) ?? httpStatus) : (httpStatus ?? rawToken);
}
