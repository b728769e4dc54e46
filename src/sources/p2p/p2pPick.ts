import { createStore } from 'zustand';
import type { AddonStream } from '#/addons/addonTypes';
import { t } from '#/i18n/messages';
import { PLAYER_ERRORS } from '#/playback/failures/playerErrors';
import { askToConfirm } from '#/ui/dialogs/confirmation';
import { isTorrentOnly } from '../ranking/streamOrdering';
import type { ShowNotice } from '../sourceNotices';
import type { P2pCancelToken } from './P2pSession';
import type { P2pService } from './p2pService';
import { connectingLine } from './p2pTexts';

/**
 * For `not-p2p` and `refused`, the caller has to tell the viewer that the stream can't be played. The other failures
 * need no message from the caller.
 */
type P2pPrepareResult =
  | { kind: 'play'; stream: AddonStream }
  | { kind: 'not-p2p' | 'refused' | 'declined' | 'no-sharers' | 'no-space' | 'failed' | 'cancelled' };

export const askP2pConsent = (showNotice: ShowNotice): Promise<boolean> =>
  askToConfirm(
    showNotice,
    {
      title: t('P2P streams'),
      message: t(
        'Your IP address is visible to other peers while you watch. You are responsible for what you play. You can turn this off anytime in Settings.',
      ),
    },
    t('Turn on'),
  );

/** Gets a playable URL for a chosen torrent, from a streaming server or else from the torrent engine. */
export function createP2pPick(service: P2pService, showNotice: ShowNotice) {
  /** Progress text while waiting for peers, otherwise null. */
  const store = createStore<{ connecting: string | null }>(() => ({ connecting: null }));
  let latest: P2pCancelToken = { cancelled: false };

  function cancel(): void {
    latest.cancelled = true;
    store.setState({ connecting: null });
  }

  async function waitForEngine(stream: AddonStream, token: P2pCancelToken, quiet: boolean): Promise<P2pPrepareResult> {
    const showProgress = (peers: number, speed: number) => store.setState({ connecting: connectingLine(peers, speed) });
    showProgress(0, 0);
    const outcome = await service.resolveP2pUrl(stream, token, showProgress).catch(() => ({ kind: 'failed' }) as const);
    if (token.cancelled) return { kind: 'cancelled' };
    store.setState({ connecting: null });
    if (outcome.kind === 'play') return { kind: 'play', stream: { ...stream, url: outcome.url } };
    const title = t('Cannot play this source');
    if (outcome.kind === 'failed')
      showNotice({ title, message: t('This source cannot be played here. Try another source.'), mark: 'alert' });
    if (outcome.kind === 'no-space') showNotice({ title, message: t(PLAYER_ERRORS.disk_full.text), mark: 'alert' });
    if (outcome.kind === 'no-sharers' && !quiet) showNotice({ title, message: t('No peers found for this source.') });
    return { kind: outcome.kind };
  }

  /**
   * `quiet` is for sources that the viewer never chose: it asks no questions and shows only failures. Cancels the
   * previous call.
   */
  async function prepare(stream: AddonStream, { quiet = false } = {}): Promise<P2pPrepareResult> {
    if (!isTorrentOnly(stream)) return { kind: 'not-p2p' };
    cancel();
    const token = { cancelled: false };
    latest = token;

    const url = await service.reachableServerUrlFor(stream);
    const hasEngine = !url && (await service.p2pAvailable());
    if (token.cancelled) return { kind: 'cancelled' };
    console.log(`[p2p] route: ${url ? 'streaming server' : 'no streaming server answered'}`);
    if (url) return { kind: 'play', stream: { ...stream, url } };
    if (!hasEngine) return { kind: 'refused' };

    if (!service.store.getState().settings.enabled) {
      if (quiet) return { kind: 'refused' };
      if (!(await askP2pConsent(showNotice))) return { kind: 'declined' };
      service.saveP2pSettings({ enabled: true });
    }
    const isNetworkAllowed = await service.p2pNetworkOk();
    if (token.cancelled) return { kind: 'cancelled' };
    if (isNetworkAllowed) return waitForEngine(stream, token, quiet);
    if (!quiet)
      showNotice({
        title: t('Mobile data'),
        message: t('P2P streams play on Wi-Fi only. Turn on Use mobile data in Settings to play them now.'),
      });
    return { kind: 'declined' };
  }

  return { store, prepare, cancel };
}

export type P2pPick = ReturnType<typeof createP2pPick>;
