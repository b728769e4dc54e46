import type { AddonStream } from '#/addons/addonTypes';
import { isNamed } from '#/addons/streams/sourceIdentity';
import type { MediaServerEntry, ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { omitNullish } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { isCommentary } from '#/subtitles/choice/embeddedTrackKind';
import { canonicalSubtitleLanguage } from '#/subtitles/languages/languageLookup';
import type { MediaServerClient, ServerPlaybackInfo } from '../client/mediaServerClient';
import type { ServerMediaSource } from '../client/mediaSources';

export type ServerStreamOption = AddonStream & { url: string; mediaServer: ServerPlayRef };

/** The tracks that were requested from the server. */
type Asked = Pick<ServerPlayRef, 'audioStreamIndex' | 'subtitleStreamIndex'>;

/** Closed captions are usual in television recordings, which are "ts" files, and on DVDs, but not in other H.264 films. */
const mayHaveCaptions = ({ tech, container }: ServerMediaSource) =>
  /\bMPEG2VIDEO\b/.test(tech) || (/\bH264\b/.test(tech) && /^(mpeg)?ts$/i.test(container ?? ''));

/** Whether a release title in the history is that of a media server's file. */
export const isServerRelease = (releaseTitle: string | undefined): boolean =>
  isNamed({ name: t('Your server') }, releaseTitle);

/** The first audio track in the preferred language. Undefined if that is the server's default anyway. */
export function preferredAudioIndex(
  source: Pick<ServerPlayRef, 'audioStreams'> & Pick<ServerMediaSource, 'defaultAudioIndex'>,
  language: string | undefined,
): number | undefined {
  const wanted = canonicalSubtitleLanguage(language);
  if (!wanted) return undefined;
  const index = source.audioStreams.find(
    ({ language: spoken, label }) =>
      (spoken ? canonicalSubtitleLanguage(spoken) === wanted : label === language) && !isCommentary(label),
  )?.index;
  return index === source.defaultAudioIndex ? undefined : index;
}

/**
 * An option for each file that the server can send, unconverted or converted. The token is in the headers, never in a
 * URL.
 */
export function serverStreamOptions(
  client: MediaServerClient,
  entry: Pick<MediaServerEntry, 'id' | 'name'>,
  { sources, playSessionId }: ServerPlaybackInfo,
  asked: Asked = {},
  language?: string,
): ServerStreamOption[] {
  return sources.flatMap((source) => {
    const isDirect = source.supportsDirectPlay;
    const url = isDirect ? client.streamUrl(source, playSessionId) : source.transcodingUrl;
    if (!url) return [];
    const mediaServer: ServerPlayRef = {
      entryId: entry.id,
      itemId: source.itemId,
      mediaSourceId: source.id,
      playSessionId,
      serverName: entry.name,
      method: isDirect ? 'direct' : 'transcode',
      subtitles: isDirect ? source.subtitles : source.textSubtitlesWhenConverted,
      audioStreams: source.audioStreams,
      imageSubtitleStreams: source.imageSubtitleStreams,
      ...(isDirect && omitNullish({ preferredAudioIndex: preferredAudioIndex(source, language) })),
      ...(!isDirect && source.defaultAudioIndex !== null && { audioStreamIndex: source.defaultAudioIndex }),
      ...(!isDirect && mayHaveCaptions(source) && { mayHaveCaptions: true }),
      ...asked,
    };
    return {
      url,
      name: t('Your server'),
      title: sources.length > 1 && source.name ? `${entry.name} · ${source.name}` : entry.name,
      addonId: `mediaserver:${entry.id}`,
      addonName: entry.name,
      description: [source.tech, isDirect ? t('Direct play') : t('Converted by your server')]
        .filter(Boolean)
        .join('\n'),
      size: source.sizeBytes ?? undefined,
      behaviorHints: {
        proxyHeaders: { request: client.requestHeaders() },
        ...(isDirect && source.container && { filename: `${source.name ?? 'video'}.${source.container}` }),
      },
      mediaServer,
    };
  });
}
