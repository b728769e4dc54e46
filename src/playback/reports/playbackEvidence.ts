import { scrubStack } from '#/core/reports/scrub';

const LOG_RING_SIZE = 30;
const LOG_LINE_MAX = 160;
const STACK_LINE_MAX = 176;
const BODY_SNIPPET_MAX = 120;
const EVIDENCE_STACK_MAX = 3800;
const MAX_CHAIN = 6;
/** Longer text is cut, to keep the regular expressions fast. */
const MAX_READ_CHARS = 2000;

export const CLASS_NAME_PATTERN = /^\w{1,48}$/;

const CREDENTIAL =
  /\b(?:(authorization)\b\s*[:=]?\s*(?:[a-z]+\s+)?|(set-cookie|cookie|access_token|token|apikey|api_key|key|password|passwd|pass|auth|session|sid|signature|sig|bearer)\b\s*[:=]?\s*)\S+/gi;
const PATH_OR_FILE =
  /[/\\]|\.(?:mkv|mp4|m4v|avi|ts|m2ts|mov|webm|flv|wmv|mpg|mpeg|iso|m3u8|mpd|srt|ass|vtt|sub|idx|json|html?|php)(?!\w)/i;

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

/** Removes markup, secrets, quoted text, paths and file names from a host's or engine's text. */
export function scrubEvidenceText(text: string): string {
  const plain = oneLine(text.slice(0, MAX_READ_CHARS).replace(/<[^>]*>/g, ' '))
    .replace(CREDENTIAL, (_, header?: string, word?: string) => `${(header ?? word)?.toLowerCase()}=[x]`)
    .replace(/"[^"]*"|'[^']*'/g, '[x]')
    .replace(/\S+/g, (word) => (PATH_OR_FILE.test(word) ? '[x]' : word));
  return oneLine(scrubStack(plain) ?? '');
}

/** The engines' latest log lines, for the next report. */
export class PlayerLogRing {
  private entries: { at: number; level: string; source: string; text: string }[] = [];

  add(level: string, source: string, rawText: string, at: number): void {
    const text = scrubEvidenceText(rawText).slice(0, LOG_LINE_MAX);
    if (!text) return;
    this.entries.push({
      at,
      level: /^(?:error|fatal|e)$/i.test(level) ? 'E' : 'W',
      source: /^[\w-]{1,16}$/.test(source) ? source.toLowerCase() : 'other',
      text,
    });
    if (this.entries.length > LOG_RING_SIZE) this.entries.shift();
  }

  /** Log lines with their age, oldest first. */
  lines(now: number): string[] {
    return this.entries.map(
      ({ at, level, source, text }) => `-${Math.max(0, Math.round((now - at) / 1000))}s ${level} ${source}: ${text}`,
    );
  }

  lastText(): string | undefined {
    return this.entries.at(-1)?.text;
  }
}

/** Drops the oldest log lines if the text is too long. */
export function formatEvidenceStack(evidence: {
  chain?: readonly string[];
  body?: string;
  logs: readonly string[];
}): string | undefined {
  const labelled = (label: string, text: string) => (text ? [`${label}: ${text}`] : []);
  const chain = (evidence.chain ?? []).filter((name) => CLASS_NAME_PATTERN.test(name)).slice(0, MAX_CHAIN);
  const body = scrubEvidenceText(evidence.body ?? '').slice(0, BODY_SNIPPET_MAX);
  const head = [...labelled('chain', chain.join(' > ')), ...labelled('body', body.trim())];
  const logs = evidence.logs.flatMap((line) => labelled('log', scrubEvidenceText(line).slice(0, STACK_LINE_MAX)));
  const text = () => [...head, ...logs].join('\n');
  while (logs.length > 0 && text().length > EVIDENCE_STACK_MAX) logs.shift();
  return text() || undefined;
}
