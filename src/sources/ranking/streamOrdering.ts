import type { AddonStream, InstalledAddon } from '#/addons/addonTypes';
import { joinTexts, parseSizeMb, releaseWords } from '#/addons/streams/releaseTokens';
import { findInfoHash } from '#/addons/streams/sourceIdentity';
import type { ProfileSettings, StreamSorting } from '#/core/settings/profileSettings';
import { t } from '#/i18n/messages';
import { isForeignOnlyAudio } from './audioLanguageFit';
import { compareRankFields, DEFAULT_RANK_CONTEXT, parseRankFields, type RankFields } from './rankFields';

const MIB = 1024 * 1024;

type Streams = readonly AddonStream[];

/** Streams never change after they arrive, and a list is ordered anew with every answer: each is read once. */
export function oncePerStream<Fact>(read: (stream: AddonStream) => Fact): (stream: AddonStream) => Fact {
  const info = new WeakMap<AddonStream, Fact>();
  return (stream) => {
    let fact = info.get(stream);
    if (fact === undefined) {
      fact = read(stream);
      info.set(stream, fact);
    }
    return fact;
  };
}

function fileSegment(address: string | undefined): string | undefined {
  const path = address?.split(/[?#]/, 1)[0] ?? '';
  // The ending of a recording from television, "ts", is not the mark of one from a cinema.
  const segment = path.slice(path.lastIndexOf('/') + 1).replace(/\.ts$/i, '');
  return segment.trim() && !/^magnet:/i.test(segment) ? segment.replaceAll('|', ' ') : undefined;
}

export const rankFieldsForStream = oncePerStream<RankFields>((stream) => {
  const { name, title, description, url, externalUrl, behaviorHints } = stream;
  const texts = [title, description, fileSegment(url), fileSegment(externalUrl)];
  return parseRankFields({
    name: releaseWords(name || title, stream),
    description: joinTexts(...texts.map((text) => releaseWords(text, stream))),
    bingeGroup: behaviorHints?.bingeGroup,
  });
});

const foreignByLanguage = oncePerStream(() => new Map<string, boolean>());

function isForeign(stream: AddonStream, language: string | undefined): boolean {
  if (!language) return false;
  const byLanguage = foreignByLanguage(stream);
  if (!byLanguage.has(language)) {
    const { name, title, description, behaviorHints } = stream;
    const texts = [name, title, description, behaviorHints?.filename].map((text) => releaseWords(text, stream));
    byLanguage.set(language, isForeignOnlyAudio(joinTexts(...texts), language));
  }
  return byLanguage.get(language)!;
}

/** Best first. What the viewer can't understand goes after everything else; equals keep their order. */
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

const streamDedupeKey = oncePerStream(({ url, infoHash, fileIdx }) => {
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

type AddonPlaces = readonly Pick<InstalledAddon, 'id' | 'sortOrder'>[];

/** Add-ons that share a place take turns. */
function sortStreamsInAddonOrder(streams: Streams, addons: AddonPlaces): AddonStream[] {
  const places = new Map<string | undefined, number>(addons.map(({ id, sortOrder }) => [id, sortOrder]));
  const counts = new Map<string | undefined, number>();
  return streams
    .map((stream) => {
      const within = counts.get(stream.addonId) ?? 0;
      counts.set(stream.addonId, within + 1);
      return { stream, within, place: places.get(stream.addonId) ?? Number.MAX_SAFE_INTEGER };
    })
    .sort((a, b) => a.place - b.place || a.within - b.within)
    .map(({ stream }) => stream);
}

export function isTorrentOnly({ url = '', infoHash }: AddonStream): boolean {
  if (/^https?:\/\//i.test(url) || url.startsWith('file://')) return false;
  return !!infoHash || url.startsWith('magnet:');
}

export const allTorrentOnly = (streams: Streams, loading: boolean): boolean =>
  !loading && streams.length > 0 && streams.every(isTorrentOnly);

/** The size that the add-on gave as a number; 0 when it gave none. */
export function declaredBytes({ size = 0, behaviorHints }: AddonStream): number {
  return size > 0 ? size : Math.max(0, (behaviorHints?.videoSize ?? 0) + (behaviorHints?.audioSize ?? 0));
}

const streamSizeMb = oncePerStream(
  (stream) =>
    declaredBytes(stream) / MIB || parseSizeMb(joinTexts(stream.name, stream.title, stream.description)) || null,
);

export function streamSizeBytes(stream: AddonStream): number | undefined {
  const mb = streamSizeMb(stream);
  return mb === null ? undefined : Math.round(mb * MIB);
}

export const isOverSizeLimit = (stream: AddonStream, limitGb: number): boolean =>
  limitGb > 0 && (streamSizeMb(stream) ?? 0) > limitGb * 1024;

export const maxFileSizeLabel = (gb: number): string => (gb > 0 ? t('{gb} GB', { gb: String(gb) }) : t('Off'));

export interface StreamOrder extends Pick<ProfileSettings, 'streamSorting' | 'maxFileSizeGb' | 'audioLanguage'> {
  /** All installed ones. */
  addons: AddonPlaces;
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
 * The order of every list of sources. First by quality, without duplicates, or as the add-ons gave them. Under a size
 * limit those above it follow, and junk after these, since it is small for the wrong reason. Torrents come last of all.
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
