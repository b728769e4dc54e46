// Replaces the URLs in HLS playlists with paths of the companion. Drops unknown tags, since they may contain URLs too.
import { bestVideo } from '../wire';

interface HlsOptions {
  /** Start position in seconds. Earlier segments are omitted, except from live playlists. */
  start: number;
  /** Variables used in URLs. Those of the master playlist also apply to its variants. */
  variables: Map<string, string>;
  /** URL of the playlist. */
  base: URL;
  /** Returns the companion's path for an address in the playlist. */
  pathOf(address: string, kind: 'playlist' | 'media'): string;
  /** Whether ffmpeg reads the playlist. Subtitles are then omitted, since ffmpeg 9 would load all of their playlists. */
  isForProgram: boolean;
}

const MAX_LINES = 100_000;
const MAX_LINE_LENGTH = 16_000;

const FLAGS = new Set(['ENDLIST', 'DISCONTINUITY', 'GAP', 'INDEPENDENT-SEGMENTS']);
const PLAIN_VALUES = new Set([
  'VERSION',
  'TARGETDURATION',
  'PLAYLIST-TYPE',
  'DISCONTINUITY-SEQUENCE',
  'PROGRAM-DATE-TIME',
]);
const ATTRIBUTE_LISTS = new Set(['STREAM-INF', 'MEDIA', 'KEY', 'SESSION-KEY', 'MAP', 'START']);
/** Lines that are omitted with their segment. All others also apply to later segments. */
const OF_ONE_SEGMENT = /^(?!#EXT-X-)|^#EXT-X-(BYTERANGE:|PROGRAM-DATE-TIME:|DISCONTINUITY$|GAP$)/;
const PLAIN = /^[\w.:+@/-]+$/;
const ATTRIBUTE = /(?:^|,)\s*([A-Z0-9-]{1,40})=(?:"([^"]*)"|'([^']*)'|([^,]*))/g;

export function readAttributes(list: string): Record<string, string> {
  return Object.fromEntries(
    [...list.matchAll(ATTRIBUTE)].map(([, name, double, single, bare]) => [name, double ?? single ?? bare?.trim()]),
  );
}

const UNQUOTED =
  /^(TYPE|METHOD|IV|DEFAULT|AUTOSELECT|FORCED|(AVERAGE-)?BANDWIDTH|RESOLUTION|FRAME-RATE|VIDEO-RANGE|HDCP-LEVEL|TIME-OFFSET|PRECISE)$/;

function writeAttributes(attributes: Record<string, string>): string {
  return Object.entries(attributes)
    .map(([name, value]) =>
      PLAIN.test(value) && (UNQUOTED.test(name) || value === 'NONE')
        ? `${name}=${value}`
        : // Removes backslashes too: in ffmpeg, one before the closing quote would extend the value.
          `${name}="${value.replace(/["\\]/g, '')}"`,
    )
    .join(',');
}

function* linesOf(text: string): Generator<string> {
  let count = 0;
  for (const [line] of text.matchAll(/[^\r\n\0]+/g)) {
    if (++count > MAX_LINES || line.length > MAX_LINE_LENGTH) throw new RangeError('The playlist is too large');
    if (line.trim() !== '') yield line.trim();
  }
}

/** A variant's attributes and address. */
const VARIANT = /^#EXT-X-STREAM-INF:(.*)\n(?:#.*\n){0,9}[^#].*$/gm;

/**
 * Keeps only the best variant, once with each audio group. ffmpeg would load the beginning of all variants, and many hosts
 * limit the number of requests.
 */
export function withBestVariants(playlist: string): string {
  const text = [...linesOf(playlist)].join('\n');
  const variants = [...text.matchAll(VARIANT)].map(([, attributes = '']) => {
    const { RESOLUTION = '', AUDIO } = readAttributes(attributes);
    return { sound: AUDIO, height: Number(RESOLUTION.split('x')[1]) || 0 };
  });
  const best = bestVideo(variants);
  if (!best?.height || variants.length === 1) return playlist;
  const omitted = new Set(variants.map(({ sound }) => sound));
  let index = 0;
  return text
    .replace(VARIANT, (variant) => {
      const { height, sound } = variants[index++]!;
      // ffmpeg only plays audio groups that a variant names.
      return height === best.height && omitted.delete(sound) ? variant : '';
    })
    .replace(/^#EXT-X-MEDIA:(.*)$/gm, (line, list) => (omitted.has(readAttributes(list)['GROUP-ID']) ? '' : line));
}

/** `segmentStarts` are in seconds, and empty for live and master playlists. */
export function rewriteHls(text: string, options: HlsOptions): { text: string; segmentStarts: number[] } {
  const { start, variables, base } = options;
  const pathOf: HlsOptions['pathOf'] = (address, kind) => {
    const filled = address.replace(/\{\$([\w-]{1,64})\}/g, (all, name: string) => variables.get(name) ?? all);
    if (filled.length > MAX_LINE_LENGTH) throw new RangeError('The playlist is too large');
    return options.pathOf(filled, kind);
  };
  const lines: string[] = [];
  const segments: { startsAt: number; linesBefore: number }[] = [];
  let sequence = 0;
  let time = 0;
  let duration = 0;
  let rangeEnd = 0;
  let isVariant = false;
  let linesBefore = 0;

  for (const line of linesOf(text)) {
    if (!line.startsWith('#')) {
      lines.push(pathOf(line, isVariant ? 'playlist' : 'media'));
      if (!isVariant) {
        segments.push({ startsAt: time, linesBefore });
        time += duration;
        linesBefore = lines.length;
      }
      isVariant = false;
      duration = 0;
      continue;
    }
    const [, tag = '', value = ''] = /^#EXT(?:-X-)?([A-Z-]+)(?::\s*(.*))?$/s.exec(line) ?? [];
    if (tag === 'INF') {
      duration = Math.max(0, Number.parseFloat(value) || 0);
      lines.push(`#EXTINF:${duration},`);
    } else if (tag === 'MEDIA-SEQUENCE') sequence = Number.parseInt(value, 10) || 0;
    else if (tag === 'BYTERANGE') {
      const [length = 0, offset = rangeEnd] = value.split('@').map((part) => Number.parseInt(part, 10) || 0);
      rangeEnd = offset + length;
      lines.push(`#EXT-X-BYTERANGE:${length}@${offset}`);
    } else if (tag === 'DEFINE') {
      const { NAME, VALUE, QUERYPARAM } = readAttributes(value);
      if (NAME && VALUE !== undefined && variables.size < 100) variables.set(NAME, VALUE);
      if (QUERYPARAM && variables.size < 100) variables.set(QUERYPARAM, base.searchParams.get(QUERYPARAM) ?? '');
    } else if (FLAGS.has(tag)) lines.push(`#EXT-X-${tag}`);
    else if (PLAIN_VALUES.has(tag) && PLAIN.test(value)) lines.push(`#EXT-X-${tag}:${value}`);
    else if (ATTRIBUTE_LISTS.has(tag)) {
      const { URI, ...others } = readAttributes(value);
      if (options.isForProgram && others.TYPE === 'SUBTITLES') continue;
      // The address comes first, since ffmpeg truncates long lines.
      const address: Record<string, string> = URI ? { URI: pathOf(URI, tag === 'MEDIA' ? 'playlist' : 'media') } : {};
      lines.push(`#EXT-X-${tag}:${writeAttributes({ ...address, ...others })}`);
      isVariant ||= tag === 'STREAM-INF';
    }
  }

  const isFinished = lines.includes('#EXT-X-ENDLIST');
  /** Index of the first segment to keep: the one at `start`, or the last one if `start` is later. */
  const first = isFinished && start > 0 ? segments.findLastIndex(({ startsAt }) => startsAt <= start) : 0;
  const skippedLines = segments[first]?.linesBefore ?? 0;
  // Segment numbers must not change, since encrypted segments are decrypted with them.
  const sequenceLine = segments.length > 0 ? [`#EXT-X-MEDIA-SEQUENCE:${sequence + first}`] : [];
  const kept = lines.filter((line, index) => index >= skippedLines || !OF_ONE_SEGMENT.test(line));
  return {
    text: ['#EXTM3U', ...sequenceLine, ...kept, ''].join('\n'),
    segmentStarts: isFinished ? segments.map(({ startsAt }) => startsAt) : [],
  };
}
