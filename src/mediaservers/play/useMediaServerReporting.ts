import { useEffect, useEffectEvent, useRef } from 'react';
import { systemClock } from '#/core/clock';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { currentAppState, onAppStateChange, onPageUnload } from '#/platform/device/appState';
import { type PlaybackGetters, type ReportingServices, startPlayReporting } from './playReporting';
import { serverPlays } from './serverPlay';

const SERVICES: ReportingServices = {
  plays: serverPlays,
  clock: systemClock,
  isHidden: () => currentAppState() === 'background',
  onAppStateChange,
  onPageUnload,
};

/** Reports playback of a server's file to that server. */
export function useMediaServerReporting(
  ref: ServerPlayRef | undefined,
  getters: PlaybackGetters,
): { noteSeek(): void } {
  const reporting = useRef<{ noteSeek(): void }>(undefined);
  const start = useEffectEvent((play: ServerPlayRef) => startPlayReporting(play, getters, SERVICES));
  useEffect(() => {
    if (!ref) return;
    const started = start(ref);
    reporting.current = started;
    return started.end;
  }, [ref]);
  return { noteSeek: () => reporting.current?.noteSeek() };
}
