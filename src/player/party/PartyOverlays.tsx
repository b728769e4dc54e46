import { useEffect } from 'react';
import { type StoreApi, useStore } from 'zustand';
import { FloatingReactions } from '#/party/FloatingReactions';
import { armingOf, pendingStart } from '#/party/rules/startGate';
import { useWatchParty, useWatchPartyStore } from '#/party/WatchPartyProvider';
import { useEngineState } from '#/playback/usePlayerEngine';
import type { ControlsStore } from '../controls/controlsStore';
import type { Playback } from '../playback';
import { PartyChatPanel } from './PartyChatPanel';
import { PartyEnded } from './PartyEnded';
import { PartyNoticePills } from './PartyNoticePills';
import { playsWithParty } from './partyRole';
import { ArmingView, CountdownView } from './StartGateViews';
import type { SyncStatus } from './syncCore';

interface PartyOverlaysProps {
  playback: Playback;
  controls: ControlsStore;
  sync: StoreApi<SyncStatus>;
  sourceUri: string;
  duration: number;
  logoUri: string | null | undefined;
  backToHome: () => void;
}

/** Everything that a party shows over the video, including the notice that it has ended. */
export function PartyOverlays(props: PartyOverlaysProps) {
  const { playback, backToHome } = props;
  const party = useWatchPartyStore();
  const isInParty = useWatchParty(playsWithParty);
  // A member who is watching something else sees the notice only after closing that video.
  const notice = useWatchParty(({ partyEndedNotice }) =>
    partyEndedNotice?.screen === 'film' ? partyEndedNotice : null,
  );

  useEffect(() => {
    party.getState().setPlayerHandlesNotices(true);
    return () => party.getState().setPlayerHandlesNotices(false);
  }, [party]);
  // Pauses the film, since the notice covers it and says that the position is kept.
  useEffect(() => {
    if (notice) playback.sendCommand({ type: 'pause' });
  }, [notice, playback]);

  const leave = () => {
    party.getState().setPartyEndedNotice(null);
    backToHome();
  };
  if (notice) return <PartyEnded notice={notice} onLeave={leave} />;
  return isInParty && <InParty {...props} />;
}

function InParty({ playback, controls, sync, sourceUri, duration, logoUri }: PartyOverlaysProps) {
  const arming = useWatchParty((party) => armingOf(party.gate));
  const reactions = useWatchParty((party) => party.reactions);
  const countdown = useStore(sync, (view) => view.countdown);
  const failed = useEngineState(playback, (state) => Boolean(state.error));
  const bottomBarHeight = useStore(controls, (state) => state.bottomBarHeight);
  const chatOpen = useStore(controls, (state) => state.chatOpen);
  // Doesn't use `countdown`, which is set slightly after the gate has changed: notices would appear in between.
  const isGated = useWatchParty(({ gate }) => armingOf(gate) !== null || pendingStart(gate)?.reason === 'start');
  return (
    <>
      <PartyNoticePills
        playback={playback}
        sync={sync}
        sourceUri={sourceUri}
        duration={duration}
        bottomBarHeight={bottomBarHeight}
        hidden={isGated}
      />
      {!failed && countdown !== null && <CountdownView seconds={countdown} />}
      {!failed && countdown === null && arming && <ArmingView arming={arming} logoUri={logoUri} />}
      <FloatingReactions reactions={reactions} bottom={bottomBarHeight + 8} />
      <PartyChatPanel visible={chatOpen} onClose={() => controls.getState().setChatOpen(false)} />
    </>
  );
}
