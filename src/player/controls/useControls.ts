import { useEffect, useState } from 'react';
import { systemClock } from '#/core/clock';
import { useWatchPartyStore } from '#/party/WatchPartyProvider';
import { onShortcut } from '#/platform/input/keys';
import { hidePointer, onPointerMove } from '#/platform/input/pointer';
import { setPlayerImmersive } from '#/playback/view/systemUi';
import { hasOpenOverlay } from '#/ui/overlay/overlayStack';
import { playsWithParty } from '../party/partyRole';
import type { Playback } from '../playback';
import { createControlsStore } from './controlsStore';
import { createGestures, DOUBLE_TAP_SECONDS } from './gestures';
import { createTransport } from './transport';

/** The controls of one player, connected to the film, the mouse and the keyboard. */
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
    const gestures = createGestures({ playback, controls, clock, seekBy: transport.seekBy, isInParty });
    return { controls, transport, gestures };
  });

  useEffect(() => {
    const { controls, transport, gestures } = parts;
    const { showControls, setPaused, stop } = controls.getState();
    const shortcuts: Record<string, () => void> = {
      ' ': transport.togglePlay,
      ArrowLeft: () => transport.seekBy(DOUBLE_TAP_SECONDS.left),
      ArrowRight: () => transport.seekBy(DOUBLE_TAP_SECONDS.right),
    };
    // The error overlay has buttons of its own, and the pointer stays for them.
    const hasFailed = () => Boolean(playback.store.getState().error);
    const followPointer = () =>
      hidePointer(controls.getState().visibility === 'hidden' && !hasFailed() && !hasOpenOverlay());

    setPaused(playback.getPaused());
    const ends = [
      playback.store.subscribe((state, before) => {
        if (state.paused !== before.paused) setPaused(state.paused);
        if (state.error !== before.error) followPointer();
        gestures.checkHold();
      }),
      controls.subscribe((state, before) => {
        // A browser gives the full screen only after a press, so it is asked for again with each of these.
        if (state.visibility !== before.visibility || state.panel !== before.panel) setPlayerImmersive(true);
        followPointer();
        gestures.checkHold();
      }),
      party.subscribe(gestures.checkHold),
      onPointerMove(showControls),
      onShortcut((key) => {
        if (key === 'Tab' || key === 'Enter') showControls();
        const shortcut = hasOpenOverlay() || hasFailed() ? undefined : shortcuts[key];
        if (shortcut && controls.getState().visibility === 'shown') showControls();
        shortcut?.();
        return shortcut !== undefined;
      }),
    ];
    return () => {
      for (const end of ends) end();
      stop();
      transport.cancelResumeFallback();
      hidePointer(false);
    };
  }, [parts, playback, party]);

  return parts;
}
