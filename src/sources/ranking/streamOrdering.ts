import type { AddonStream, InstalledAddon } from '#/addons/addonTypes';
import { joinTexts, parseSizeMb, withoutTitleNames } from '#/addons/streams/releaseTokens';
import { findInfoHash } from '#/addons/streams/sourceIdentity';
import type { ProfileSettings, StreamSorting } from '#/core/settings/profileSettings';
import { t } from '#/i18n/messages';
import { type AudioLanguageFit, audioLanguageFit } from './audioLanguageFit';
import { compareRankFields, DEFAULT_RANK_CONTEXT, parseRankFields, type RankFields } from './rankFields';

const MIB = 1024 * 1024;

type Streams = readonly AddonStream[];

/**
 * Caches the result of `read` for each stream. Streams never change, but the list is sorted again after every response.
 */
export function memoizeByStream<Value>(read: (stream: AddonStream) => Value): (stream: AddonStream) => Value {
  const cache = new WeakMap<AddonStream, Value>();
  return (stream) => {
    let value = cache.get(stream);
    if (value === undefined) {
      value = read(stream);
      cache.set(stream, value);
    }
    return value;
  };
}

function fileSegment(address: string | undefined): string | undefined {
  const path = address?.split(/[?#]/, 1)[0] ?? '';
  // Drops the file extension ".ts", which would otherwise be read as the tag of a cinema recording.
  const segment = path.slice(path.lastIndexOf('/') + 1).replace(/\.ts$/i, '');
  return segment.trim() && !/^magnet:/i.test(segment) ? segment.replaceAll('|', ' ') : undefined;
}

export const rankFieldsForStream = memoizeByStream<RankFields>((stream) => {
  const { name, title, description, url, externalUrl, behaviorHints } = stream;
  const texts = [title, description, fileSegment(url), fileSegment(externalUrl)];
  return parseRankFields({
    name: withoutTitleNames(name || title, stream),
    description: joinTexts(...texts.map((text) => withoutTitleNames(text, stream))),
    bingeGroup: behaviorHints?.bingeGroup,
  });
});

const fitByLanguage = memoizeByStream(() => new Map<string, AudioLanguageFit>());

export function audioFitOf(stream: AddonStream, language: string): AudioLanguageFit {
  const byLanguage = fitByLanguage(stream);
  if (!byLanguage.has(language)) {
    const { name, title, description, behaviorHints } = stream;
    const texts = [name, title, description, behaviorHints?.filename].map((text) => withoutTitleNames(text, stream));
    byLanguage.set(language, audioLanguageFit(joinTexts(...texts), language));
  }
  return byLanguage.get(language)!;
}

export const isForeign = (stream: AddonStream, language: string | undefined): boolean =>
  !!language && audioFitOf(stream, language) === 'foreign';

/** Sorts best first, and foreign-language streams last. Equal streams keep their order. */
export function rankStreams(streams: Streams, context = DEFAULT_RANK_CONTEXT): AddonStream[] {
  return streams
    .map((stream) => ({
      stream,
      foreign: Number(isForeign(stream, context.preferredAudioLanguage)),
      fields: rankFieldsForStream(stream),
    }))
    .sort((a, b) => a.foreign - b.foreign || compareRankFields(a.fields, b.fields, context))
    .map(({ stream }) => stream);
}

const streamDedupeKey = memoizeByStream(({ url, infoHash, fileIdx }) => {
  if (url) return url;
  return infoHash ? `magnet:${findInfoHash(infoHash) ?? infoHash.toLowerCase()}:${fileIdx ?? ''}` : null;
});

function dedupeStreams(streams: Streams): AddonStream[] {
  const seen = new Set<string>();
  return streams.filter((stream) => {
    const key = streamDedupeKey(stream);
    return key === null || (!seen.has(key) && seen.add(key));
  });
}

type AddonOrder = readonly Pick<InstalledAddon, 'id' | 'sortOrder'>[];

/** The streams of add-ons with the same `sortOrder` alternate. */
function sortStreamsInAddonOrder(streams: Streams, addons: AddonOrder): AddonStream[] {
  const sortOrders = new Map<string | undefined, number>(addons.map(({ id, sortOrder }) => [id, sortOrder]));
  const counts = new Map<string | undefined, number>();
  return streams
    .map((stream) => {
      const within = counts.get(stream.addonId) ?? 0;
      counts.set(stream.addonId, within + 1);
      return { stream, within, sortOrder: sortOrders.get(stream.addonId) ?? Number.MAX_SAFE_INTEGER };
    })
    .sort((a, b) => a.sortOrder - b.sortOrder || a.within - b.within)
    .map(({ stream }) => stream);
}

export function isTorrentOnly({ url = '', infoHash }: AddonStream): boolean {
  if (/^https?:\/\//i.test(url) || url.startsWith('file://')) return false;
  return !!infoHash || url.startsWith('magnet:');
}

export const allTorrentOnly = (streams: Streams, loading: boolean): boolean =>
  !loading && streams.length > 0 && streams.every(isTorrentOnly);

/** The size from the add-on's numeric fields, 0 if missing. */
export function bytesInFields({ size = 0, behaviorHints }: AddonStream): number {
  return size > 0 ? size : Math.max(0, (behaviorHints?.videoSize ?? 0) + (behaviorHints?.audioSize ?? 0));
}

const streamSizeMb = memoizeByStream(
  (stream) =>
    bytesInFields(stream) / MIB || parseSizeMb(joinTexts(stream.name, stream.title, stream.description)) || null,
);

export function streamSizeBytes(stream: AddonStream): number | undefined {
  const mb = streamSizeMb(stream);
  return mb === null ? undefined : Math.round(mb * MIB);
}

export const isOverSizeLimit = (stream: AddonStream, limitGb: number): boolean =>
  limitGb > 0 && (streamSizeMb(stream) ?? 0) > limitGb * 1024;

export const maxFileSizeLabel = (gb: number): string => (gb > 0 ? t('{gb} GB', { gb: String(gb) }) : t('Off'));

export interface StreamOrder extends Pick<ProfileSettings, 'streamSorting' | 'maxFileSizeGb' | 'audioLanguage'> {
  /** All installed add-ons. */
  addons: AddonOrder;
  activeBingeGroup: string | null;
}

const SORTINGS: Record<StreamSorting, (streams: Streams, order: StreamOrder) => AddonStream[]> = {
  quality: (streams, { activeBingeGroup, audioLanguage }) =>
    rankStreams(dedupeStreams(streams), {
      ...DEFAULT_RANK_CONTEXT,
      activeBingeGroup,
      preferredAudioLanguage: audioLanguage,
    }),
  addon: (streams, { addons }) => sortStreamsInAddonOrder(streams, addons),
};

/**
 * Sorts every list of sources: by quality and without duplicates, or in the add-ons' order. Torrents come after all
 * other sources. With a size limit, the torrents and the other sources each end with the files above the limit.
 * Low-quality recordings come even after those, since they are small but hardly watchable.
 */
export function orderStreams(streams: Streams, order: StreamOrder): AddonStream[] {
  const { streamSorting, maxFileSizeGb } = order;
  const sorted = SORTINGS[streamSorting](streams, order);

  const sizeGroup = (stream: AddonStream) =>
    maxFileSizeGb > 0 && rankFieldsForStream(stream).isJunk ? 2 : Number(isOverSizeLimit(stream, maxFileSizeGb));
  const groups: AddonStream[][] = [[], [], [], [], [], []];
  for (const stream of sorted) groups[(isTorrentOnly(stream) ? 3 : 0) + sizeGroup(stream)]!.push(stream);
  return groups.flat();
}
