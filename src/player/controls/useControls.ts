import { useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { armingOf, pendingStart } from '#/party/rules/startGate';
import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { onShortcut } from '#/platform/input/keys';
import { onMediaKey } from '#/platform/input/mediaKeys';
import { hasFinePointer, onPointerMove, setPointerHidden } from '#/platform/input/pointer';
import { isRunning } from '#/playback/engine/engineTransitions';
import type { PlayerEngineState } from '#/playback/engineTypes';
import { toggleFullScreen } from '#/playback/view/systemUi';
import { hasOpenOverlay } from '#/ui/overlay/openOverlays';
import { isVideoCovered } from '../loading/LoadingCover';
import { playsWithParty } from '../party/partyRole';
import type { Playback } from '../playback';
import { createControlsStore } from './controlsStore';
import { createGestures, SEEK_STEP_SECONDS } from './gestures';
import { createTransport } from './transport';

/** Same jumps as the buttons beside Play. */
const MEDIA_KEY_SECONDS = { seekbackward: -10, seekforward: 30 };

/** Creates a player's controls, and connects them to playback, mouse and keyboard. */
export function useControls(playback: Playback) {
  const party = useWatchPartyStore();
  const [parts] = useState(() => {
    const clock = systemClock;
    const controls = createControlsStore(clock);
    const transport = createTransport({
      playback,
      clock,
      party: party.getState,
      showJump: controls.getState().showJump,
    });
    const isInParty = () => playsWithParty(party.getState());
    const gestures = createGestures({
      playback,
      controls,
      seekBy: transport.seekBy,
      toggleFullScreen: (firstClickAt) => hasFinePointer() && toggleFullScreen(firstClickAt),
      isInParty,
    });
    return { controls, transport, gestures };
  });

  useEffect(() => {
    const { controls, transport, gestures } = parts;
    const { showControls, setStill, setCovered, stop } = controls.getState();
    const shortcuts: Record<string, () => void> = {
      ' ': transport.togglePlay,
      ArrowLeft: () => transport.seekBy(SEEK_STEP_SECONDS.left),
      ArrowRight: () => transport.seekBy(SEEK_STEP_SECONDS.right),
      f: toggleFullScreen,
    };
    // The error overlay and the notice that the party has ended have their own buttons, so they disable the shortcuts
    // and keep the pointer visible.
    const hasAlert = () =>
      playback.store.getState().error !== null || party.getState().partyEndedNotice?.screen === 'film';
    /** As in `PlayerScreen`, the loading cover hides the controls, except while a party waits for its start. */
    const areControlsCovered = () => {
      const room = party.getState();
      const isGated = playsWithParty(room) && (armingOf(room.gate) ?? pendingStart(room.gate)) !== null;
      return isVideoCovered(playback.store.getState()) && !isGated;
    };
    const isStill = ({ paused, ended }: PlayerEngineState) => paused || ended;
    const followPointer = () =>
      setPointerHidden(controls.getState().visibility === 'hidden' && !hasAlert() && !hasOpenOverlay());

    setStill(isStill(playback.store.getState()));
    setCovered(isVideoCovered(playback.store.getState()));
    const ends = [
      playback.store.subscribe((state, before) => {
        if (isStill(state) !== isStill(before)) setStill(isStill(state));
        if (isVideoCovered(state) !== isVideoCovered(before)) setCovered(isVideoCovered(state));
        if (state.error !== before.error) followPointer();
        gestures.checkHold();
      }),
      controls.subscribe(() => {
        followPointer();
        gestures.checkHold();
      }),
      party.subscribe(gestures.checkHold),
      onPointerMove(showControls),
      onMediaKey(({ name, time }) => {
        if (hasAlert()) return;
        if (name === 'seekto') transport.seekTo(time);
        else if (name === 'seekbackward' || name === 'seekforward') transport.seekBy(MEDIA_KEY_SECONDS[name]);
        else if ((name === 'play') !== isRunning(playback.store.getState())) transport.togglePlay();
      }),
      onShortcut((key, tabbed) => {
        if (key === 'Tab' || key === 'Enter') showControls();
        // Shortcuts also replay a sentence while its timing is adjusted. After Tab, the keys belong to the panel.
        const { panel, subtitleView } = controls.getState();
        const isTiming = panel === 'subtitles' && subtitleView === 'timing' && !tabbed;
        const isTaken = (isTiming || !hasOpenOverlay()) && !hasAlert() && !areControlsCovered();
        const shortcut = isTaken ? shortcuts[key] : undefined;
        if (shortcut && controls.getState().visibility === 'shown') showControls();
        shortcut?.();
        return shortcut !== undefined;
      }),
    ];
    return () => {
      for (const end of ends) end();
      stop();
      transport.cancelResumeFallback();
      setPointerHidden(false);
    };
  }, [parts, playback, party]);

  return parts;
}
