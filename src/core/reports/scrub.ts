const MAX_MESSAGE_CHARS = 300;
const MAX_SCRUBBED_STACK_CHARS = 4000;
const MAX_CONTEXT_CHARS = 400;
/** Limits the input, since the rules take seconds for a text as long as a whole response. */
const MAX_READ_CHARS = 8000;

type Rule = readonly [pattern: RegExp, replacement: string | ((match: string) => string)];

const when = (test: RegExp, marker: string) => (match: string) => (test.test(match) ? marker : match);

const CREDENTIAL_WORDS =
  'token|key|apikey|api_key|password|passwd|pwd|secret|auth|authorization|session|access_?token|refresh_?token';

/** A text in quotes. If it was truncated, it has no closing quote. The first alternative matches JSON inside JSON. */
const QUOTED = String.raw`\\"(?:\\\\\\"|(?!\\").)*(?:\\"|$)|"(?:\\.?|[^"\\])*(?:"|$)|'(?:\\.?|[^'\\])*(?:'|$)`;

/** For all text that leaves the device. The order matters: each rule works on the result of the previous ones. */
const SECRET_RULES: readonly Rule[] = [
  [/magnet:\?[^\s"')]+/gi, '<magnet>'],
  [/\b[a-z][a-z\d+.-]*:\/\/\S*/gi, '<url>'],
  [/[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g, '<email>'],
  [/[a-z]:\\[^\s"']*/gi, '<path>'],
  [/(?:\/[\w.-]+){2,}/g, '<path>'],
  // A secret that follows its name. The name may be in quotes, as in JSON, and the secret may follow a scheme, as in
  // "Authorization: Basic ...".
  [
    new RegExp(
      `\\b(${CREDENTIAL_WORDS})(?:\\\\?["'])?\\s*[=:]\\s*` + `(?:${QUOTED}|(?:(?:bearer|basic|token)\\s+)?\\S+)`,
      'gis',
    ),
    '$1=<redacted>',
  ],
  [/bearer["']?\s+["']?[\w.~+/=-]+/gi, 'Bearer <redacted>'],
  // "basic" and "token" are also everyday words, so only text that looks like a credential is removed after them.
  [
    /\b([Bb]asic|BASIC|[Tt]oken|TOKEN)["']?\s+["']?(?=[\w.~+/=-]*(?:[\d=+/]|[a-z][A-Z]))[\w.~+/=-]{8,}/g,
    '$1 <redacted>',
  ],
  [/\beyJ[\w-]{6,}\.[\w-]+(?:\.[\w-]+)?/g, '<token>'],
  [/\b[\da-f]{32,}\b/gi, '<hash>'],
  [/\b[A-Z2-7]{32}\b/g, '<hash>'],
  [/\b[\w-]{40,}\b/g, when(/\d/, '<redacted>')],
];

const HOST_ENDINGS =
  'com|net|org|io|co|app|dev|tv|me|info|biz|xyz|to|cc|ws|gg|lol|ru|de|nl|be|uk|fr|eu|us|ca|au|in|es|it|pl|se|ch|at|br|' +
  'jp|cn|cloud|site|online|live|stream|link|club|top|pro|fun|host|server|network|tech|space|website|vip|one|nz|is|li|' +
  'su|cx|sh|ly|am|fm|my';

const HEX_GROUP = '[\\da-f]{1,4}';

/** Rules for messages and stacks. In a report's `context`, they would mistake `key=value` tokens for hosts and ids. */
const FREE_TEXT_RULES: readonly Rule[] = [
  [
    new RegExp(
      `\\b(?:${HEX_GROUP}:){3,7}${HEX_GROUP}\\b` +
        `|\\b(?:${HEX_GROUP}:){1,6}:(?:${HEX_GROUP}(?::${HEX_GROUP})*)?\\b` +
        `|::(?:ffff:)?(?:\\d{1,3}(?:\\.\\d{1,3}){3}|${HEX_GROUP}(?::${HEX_GROUP})*)`,
      'gi',
    ),
    '[x]',
  ],
  [/\b\d{1,3}(?:\.\d{1,3}){3}\b/g, '[x]'],
  [new RegExp(`\\b(?:[a-z\\d-]+\\.)+(?:${HOST_ENDINGS})(?![\\w-]|\\.[\\w-])`, 'gi'), '[x]'],
  [/[A-Za-z\d+_-]{24,}={0,2}/g, when(/\d.*[A-Za-z]|[A-Za-z].*\d/, '[x]')],
];

const ALL_RULES = [...SECRET_RULES, ...FREE_TEXT_RULES];

function scrub(value: unknown, rules: readonly Rule[]): string | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  let text = String(value).slice(0, MAX_READ_CHARS);
  for (const [pattern, replacement] of rules) text = text.replace(pattern, replacement as string);
  return text.trim();
}

export function scrubMessage(value: unknown): string | undefined {
  return scrub(value, ALL_RULES)?.slice(0, MAX_MESSAGE_CHARS);
}

export function scrubStack(value: unknown): string | undefined {
  return scrub(value, ALL_RULES)?.slice(0, MAX_SCRUBBED_STACK_CHARS) || undefined;
}

export function scrubContext(value: unknown): string | undefined {
  return scrub(value, SECRET_RULES)?.slice(0, MAX_CONTEXT_CHARS) || undefined;
}

export function safeScrubStack(value: unknown, scrubber = scrubStack): string | undefined {
  try {
    return scrubber(value);
  } catch {
    return undefined;
  }
}
