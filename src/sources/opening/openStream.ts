import type { AddonStream } from '#/addons/addonTypes';
import { inAppVideoId } from '#/addons/protocol/addonProtocolHelpers';
import { externalOpenUrl } from '#/addons/streams/externalOpenUrl';
import { sessionBreadcrumbs } from '#/core/reports/breadcrumbs';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { omitNullish } from '#/core/values/records';
import { t } from '#/i18n/messages';
import type { HistoryItem } from '#/library/history/historyItem';
import type { ServerStreamOption } from '#/mediaservers/play/streamOptions';
import { resolvePlayerSession } from '#/playback/session/playerSession';
import { classifyStreamSource } from '#/playback/session/streamKinds';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import type { P2pPick } from '../p2p/p2pPick';
import { endPlayAttempt, reportUnplayablePick } from '../playAttempts';
import type { ShowNotice } from '../sourceNotices';
import { playerParamsForRow } from './playerRoute';

export interface OpenStreamServices {
  prepareP2p: P2pPick['prepare'];
  /** Ends the previous playback from a media server. */
  stopServerPlay(): Promise<void>;
  serverResumePoint(ref: ServerPlayRef, local: HistoryItem | undefined): Promise<number | null>;
  /** The same stream with the audio that the viewer chose last for this title. */
  withSavedAudio(option: ServerStreamOption, params: StreamsRouteParams): Promise<ServerStreamOption>;
  playVideoSiteId(id: string): Promise<boolean>;
  openLink(address: string): Promise<void>;
  showNotice: ShowNotice;
}

interface OpenRequest {
  row: AddonStream | ServerStreamOption;
  params: StreamsRouteParams;
  settings: Pick<ProfileSettings, 'videoPlayerEngine'>;
  historyRow: HistoryItem | undefined;
  /** Asks no questions. Set for sources that the viewer never chose, neither now nor when the title was last played. */
  quiet: boolean;
}

/** `ended` means that the row has opened outside the app, that it can't play, or that the viewer cancelled. */
type OpenOutcome = { kind: 'player'; params: PlayerRouteParams } | { kind: 'no-sharers' | 'ended' };

const cannotPlay = () =>
  ({ title: t('Cannot play this source'), message: t('Try another source.'), mark: 'alert' }) as const;

async function openOutside(row: AddonStream, { playVideoSiteId, openLink, showNotice }: OpenStreamServices) {
  const videoId = inAppVideoId(row);
  const address = externalOpenUrl(row);
  if (address && !videoId) {
    await openLink(address).catch(() =>
      showNotice({ title: t('Error'), message: t('Could not open external link.'), destructive: true }),
    );
  } else if (!videoId || !(await playVideoSiteId(videoId))) {
    showNotice(cannotPlay());
  }
}

/** Prepares a chosen row for the player. */
export async function openStream(request: OpenRequest, services: OpenStreamServices): Promise<OpenOutcome> {
  const { row, params, settings, historyRow, quiet } = request;
  const kind = classifyStreamSource(row);
  if (kind === 'external') {
    await openOutside(row, services);
    return { kind: 'ended' };
  }

  // Ignores the server's resume position until the title has been watched further.
  const startsOver =
    (params.launch?.kind === 'startOver' || params.launch?.kind === 'nextEpisode') && params.resumeTime === undefined;
  async function resumePointOf(ref: ServerPlayRef): Promise<number | null> {
    await services.stopServerPlay();
    return startsOver ? null : services.serverResumePoint(ref, historyRow);
  }
  // Ends the previous playback at once, since the viewer may start another one while a slow server responds.
  const [resumeTime, ofServer] =
    'mediaServer' in row
      ? await Promise.all([resumePointOf(row.mediaServer), services.withSavedAudio(row, params)])
      : [];
  let stream: AddonStream = ofServer ?? row;
  if (kind === 'magnet') {
    const prepared = await services.prepareP2p(row, { quiet });
    if (prepared.kind !== 'play') {
      endPlayAttempt('needs_debrid');
      if (prepared.kind === 'refused' || prepared.kind === 'not-p2p') {
        sessionBreadcrumbs.unplayableSource('needs_debrid');
        reportUnplayablePick('list');
        services.showNotice(cannotPlay());
      }
      return { kind: prepared.kind === 'no-sharers' ? 'no-sharers' : 'ended' };
    }
    stream = prepared.stream;
  }

  const session = resolvePlayerSession(stream, settings);
  if (!session) {
    endPlayAttempt('unsupported');
    services.showNotice({
      title: t('Not supported'),
      message: t('This stream has no direct HTTP video URL for the built-in players.'),
      mark: 'alert',
    });
    return { kind: 'ended' };
  }
  const mediaServer = ofServer?.mediaServer;
  return {
    kind: 'player',
    params: { ...playerParamsForRow(params, row, session), ...omitNullish({ mediaServer, resumeTime }) },
  };
}
