import { createTimer } from '#/core/timer';
import { type EventPayload, wpLog } from '#/party/partyEvents';
import { pendingStart } from '#/party/rules/startGate';
import { CORRECTION_COOLDOWN_MS, RELEASE_COOLDOWN_MS } from '#/party/timing/partyDrift';
import { STALL_REREPORT_AFTER_TIMEOUT_MS } from '#/party/timing/partyStall';
import { holdSeekTarget, RELEASE_PLAY_ONLY_SEC } from '#/party/timing/partyTiming';
import type { Unsubscribe } from '#/platform/subscription';
import { roundToDigits, type SyncCore } from './syncCore';

const HOLD_END_FALLBACK_MS = 1500;
const MAX_DRIFT_SAMPLES = 600;
/**
 * Distance from the room's position that is tolerated while paused. Engines don't seek to the exact frame, so a smaller
 * tolerance would cause repeated seeks.
 */
const PAUSED_ELSEWHERE_SEC = 1;

/** Applies the room's state to the player: members' commands, the host's position, and pauses for stalled members. */
export function followRoom(core: SyncCore): Unsubscribe {
  const { state, playback, party, service, monotonicNow, seek, setPaused, applySyncRate } = core;
  const holdEnd = createTimer(core.clock);
  const isFar = (target: number) => Math.abs(core.localPosition() - target) > RELEASE_PLAY_ONLY_SEC;

  function applyRemoteControl(at: { position: number; ts: number }, paused: boolean, kind?: 'seek' | 'seed'): void {
    if (!core.showsRoomTitle()) return;
    const time = service.adjustRemotePosition(at.position, at.ts, paused);
    if (kind === 'seed') {
      if (isFar(time)) core.correctionSeek(time, !paused);
    } else if (kind === 'seek' || isFar(time)) {
      applySyncRate(1);
      seek(time);
      core.noteCorrection(CORRECTION_COOLDOWN_MS);
    }
    if (paused) applySyncRate(1);
    setPaused(paused);
  }

  function seed(): void {
    const { isHost, gate } = party.getState();
    if (state.seeded || isHost || gate.kind === 'arming' || pendingStart(gate) || !core.film().loaded) return;
    const room = service.getInitialState();
    if (!room) return;
    state.seeded = true;
    // If the host has left the film, the last position the member received may be minutes old.
    const position = party.getState().getFilmPosition();
    applyRemoteControl(position === null ? room : { position, ts: service.serverNow() }, room.paused, 'seed');
  }

  function onHostSync(sample: EventPayload<'room:sync'>): void {
    if (typeof sample.position !== 'number') return;
    const hostPaused = sample.paused === true;
    const target = service.adjustRemotePosition(sample.position, sample.hostTs ?? sample.ts, hostPaused);
    if (hostPaused) {
      state.lastTarget = null;
      applySyncRate(1);
      // Even a paused guest may need a seek, since the host may have sought while the guest was disconnected.
      const isElsewhere = playback.getPaused()
        ? Math.abs(core.localPosition() - target) > PAUSED_ELSEWHERE_SEC && !core.hasEndedBefore(target)
        : isFar(target);
      if (isElsewhere) seek(target);
      setPaused(true);
    } else if (state.hold || core.hasEndedBefore(target)) return;
    else if (playback.getPaused()) {
      if (isFar(target)) seek(target);
      setPaused(false);
      core.noteCorrection(RELEASE_COOLDOWN_MS);
      state.lastTarget = { target, at: monotonicNow() };
    } else {
      if (!core.isWaiting() && !core.isCoolingDown()) {
        state.driftMs.push(Math.round(Math.abs(core.localPosition() - target) * 1000));
        if (state.driftMs.length > MAX_DRIFT_SAMPLES) state.driftMs.shift();
      }
      core.correctDrift(target);
    }
  }

  function holdAt(holdPosition: number | undefined): void {
    holdEnd.cancel();
    state.hold ??= { position: playback.getLivePosition() };
    applySyncRate(1);
    setPaused(true);
    const target = holdSeekTarget(playback.getLivePosition(), holdPosition);
    if (target !== null) {
      wpLog('hold_seek', { to: roundToDigits(target, 2) });
      seek(target);
      state.lastCorrectionAt = monotonicNow();
    }
    state.hold.position = holdPosition ?? state.hold.position;
  }

  function onStallState({ userIds, timedOut, holdPosition }: EventPayload<'room:stall_state'>): void {
    core.status.setState({ stalledUserIds: userIds });
    if (timedOut) state.stallNotBefore = monotonicNow() + STALL_REREPORT_AFTER_TIMEOUT_MS;
    const { hold } = state;
    if (userIds.length > 0) {
      if (core.showsRoomTitle()) holdAt(holdPosition);
    } else if (hold) {
      state.hold = null;
      holdEnd.start(HOLD_END_FALLBACK_MS, () => {
        if (service.isGated() || !playback.getPaused()) return;
        wpLog('hold_end_fallback_resume');
        seek(hold.position);
        setPaused(false);
      });
    }
  }

  const ends = [
    service.on('PLAY', (play) => applyRemoteControl(play, false)),
    service.on('PAUSE', (pause) => applyRemoteControl(pause, true)),
    service.on('SEEK', (to) => applyRemoteControl(to, to.paused ?? playback.getPaused(), 'seek')),
    service.on('SYNC', onHostSync),
    service.on('STALL_STATE', onStallState),
    service.on('START_AT', holdEnd.cancel),
    // Offline, a host isn't told when the room stops waiting, and would stand still while the guests play on. A guest
    // who played on would be ahead of the others.
    service.on('CONNECTION_STATE', ({ lost }) => {
      if (lost && party.getState().isHost) onStallState({ userIds: [], timedOut: false });
    }),
    core.onChange(seed),
  ];
  seed();
  return () => {
    for (const end of ends) end();
    holdEnd.cancel();
    state.hold = null;
  };
}
