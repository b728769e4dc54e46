import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useStableCallback } from '#/cards/useStableCallback';
import { systemClock } from '#/core/clock';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import { isServerSignedOut } from '#/core/servers/activeMediaServers';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { type ConvertedPlay, serverPlays } from '#/mediaservers/play/serverPlay';
import { MS_TEXT } from '#/mediaservers/rules/serverTexts';
import type { PlayerEngine } from '#/playback/engineTypes';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { AlertCircle } from '#/ui/icons/icons';
import { createServerConversions } from './serverConversions';

export function useServerConversions(
  ref: ServerPlayRef | undefined,
  engine: PlayerEngine,
  readPosition: () => number,
  onConversion: (conversion: ConvertedPlay) => void,
) {
  const { showDialog } = useDialog();
  const position = useStableCallback(readPosition);
  const play = useStableCallback(onConversion);
  const [{ store, follow, switchServerTracks }] = useState(() =>
    createServerConversions({
      plays: serverPlays,
      clock: systemClock,
      engine: engine.store,
      position,
      play,
      onSwitchFailed: () => showDialog({ title: MS_TEXT.trackSwitchFailed, icon: AlertCircle }),
      reportFailure: reportMediaServerFailure,
      isServerSignedOut,
    }),
  );
  useEffect(() => ref && follow(ref), [follow, ref]);
  const serverMessage = useStore(store, (state) => state.message);
  useEffect(() => {
    // A transcoded stream may still start after the message has appeared, and must not play behind it.
    if (serverMessage) engine.send({ type: 'pause' });
  }, [engine, serverMessage]);
  return { serverMessage, switchServerTracks };
}
