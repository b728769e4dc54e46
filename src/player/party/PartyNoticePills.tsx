import { useEffect, useState } from 'react';
import { useWindowDimensions } from 'react-native';
import { type StoreApi, useStore } from 'zustand';
import { useAuth } from '#/core/session/AuthProvider';
import { t } from '#/i18n/messages';
import { useWatchParty } from '#/party/WatchPartyProvider';
import { useEngineState } from '#/playback/usePlayerEngine';
import { runtimeMatch } from '#/sources/partySource';
import { isVideoCovered } from '../loading/LoadingCover';
import { NoticePill } from '../notices/NoticePill';
import type { Playback } from '../playback';
import { holdNoticeText, lostConnectionText, runtimeNoticeText } from './partyNotices';
import type { SyncStatus } from './syncCore';

const SYSTEM_NOTICE_MS = 3500;
const RUNTIME_NOTICE_MS = 6000;
const LINE_HEIGHT = 44;

/** True for `ms` milliseconds after `key` has changed. */
function useIsFresh(key: string | null, ms: number, alreadySeen: string | null = null): boolean {
  const [seen, setSeen] = useState(alreadySeen);
  useEffect(() => {
    const timer = setTimeout(() => setSeen(key), ms);
    return () => clearTimeout(timer);
  }, [key, ms]);
  return key !== null && key !== seen;
}

interface PartyNoticePillsProps {
  playback: Playback;
  sync: StoreApi<SyncStatus>;
  sourceUri: string;
  duration: number;
  bottomBarHeight: number;
  /** True while the party waits for its simultaneous start, when a status text or countdown covers the video. */
  hidden: boolean;
}

export function PartyNoticePills({
  playback,
  sync,
  sourceUri,
  duration,
  bottomBarHeight,
  hidden,
}: PartyNoticePillsProps) {
  const { stalledUserIds, correcting } = useStore(sync);
  const participants = useWatchParty((party) => party.participants);
  const myUserId = useAuth(({ user }) => user?.id ?? null);
  const lostConnection = useWatchParty(lostConnectionText);
  const connectionLost = useWatchParty((party) => party.connectionLost);
  const isNewlyLost = useIsFresh(lostConnection, SYSTEM_NOTICE_MS);
  const paused = useEngineState(playback, (state) => state.paused);
  const isCovered = useEngineState(playback, isVideoCovered);

  const system = useWatchParty((party) => party.chatMessages.findLast(({ kind }) => kind === 'system'));
  const showsSystem = useIsFresh(system?.id ?? null, SYSTEM_NOTICE_MS, system?.id);

  const hostDuration = useWatchParty((party) => (party.isHost ? null : party.hostSource?.durationSec));
  const runtime = runtimeNoticeText(runtimeMatch(hostDuration, duration));
  const buffering = useEngineState(playback, (state) => state.buffering);
  // Starts the timer of the runtime notice only once nothing covers the notice.
  const [comparedUri, setComparedUri] = useState<string | null>(null);
  if (runtime && !buffering && !hidden && comparedUri !== sourceUri) setComparedUri(sourceUri);
  const showsRuntime = useIsFresh(comparedUri, RUNTIME_NOTICE_MS);

  const status = [
    // The film continues without the host, so that notice is brief, unless the film is paused.
    (connectionLost || isNewlyLost) && lostConnection,
    // The loading cover already shows that this device is loading.
    !isCovered && holdNoticeText(stalledUserIds, participants, myUserId),
    correcting && t('Catching up…'),
    paused && lostConnection,
  ].find(Boolean);
  const { width, height } = useWindowDimensions();
  // In portrait, the subtitles are below the video, so the notices go above it.
  const place = (line: number) =>
    height > width ? { top: height / 8 + line * LINE_HEIGHT } : { bottom: bottomBarHeight + 56 + line * LINE_HEIGHT };
  if (hidden) return null;
  return (
    <>
      {showsSystem && system && <NoticePill text={system.text} place={place(0)} />}
      {status && <NoticePill text={status} place={place(1)} />}
      {showsRuntime && runtime && <NoticePill text={runtime} place={place(2)} />}
    </>
  );
}
