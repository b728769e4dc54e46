import { useState } from 'react';
import { Text, useWindowDimensions, View } from 'react-native';
import { useStore } from 'zustand';
import { shouldOfferGoLive } from '#/addons/streams/liveSource';
import { t } from '#/i18n/messages';
import type { ThumbAt } from '#/mediaservers/thumbnails/seekThumbnails';
import { REACTION_EMOTES } from '#/party/partyDefaults';
import { useWatchParty } from '#/party/WatchPartyProvider';
import { isRunning } from '#/playback/engine/engineTransitions';
import type { SkipSegments } from '#/playback/segments/skipSegments';
import { useEngineState } from '#/playback/usePlayerEngine';
import { aspectModeLabel, nextAspectMode } from '#/playback/view/aspectModes';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import {
  AudioLines,
  Captions,
  Episodes,
  Maximize2,
  MessageCircle,
  Minimize2,
  Pause,
  Play,
  SkipBack,
  SkipForward,
  Smile,
  Sources,
} from '#/ui/icons/icons';
import { useBackStep } from '#/ui/navigation/useBackStep';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { canTogglePlay, isPartyGuest, playsWithParty } from '../party/partyRole';
import type { Playback } from '../playback';
import { SeekTrack } from '../seek/SeekTrack';
import { Badge } from './Badge';
import { ControlButton } from './ControlButton';
import type { ControlsStore, PlayerPanel } from './controlsStore';
import type { Transport } from './transport';

/** Below this width, the two groups of buttons are stacked. */
const MIN_WIDTH_FOR_ONE_ROW = 480;

const useIsNarrow = () => useWindowDimensions().width < MIN_WIDTH_FOR_ONE_ROW;

export interface BottomBarProps {
  playback: Playback;
  controls: ControlsStore;
  transport: Transport;
  segments: SkipSegments;
  serverThumbAt: ThumbAt | undefined;
  hasEpisodes: boolean;
}

export function BottomBar({ playback, controls, transport, segments, serverThumbAt, hasEpisodes }: BottomBarProps) {
  const styles = useThemedStyles(themedStyles);
  const isLive = useEngineState(playback, (state) => state.isLive);
  const isGuest = useWatchParty(isPartyGuest);
  const isNarrow = useIsNarrow();
  return (
    <>
      {isLive ? (
        <LiveRow playback={playback} canSeek={!isGuest} />
      ) : (
        <SeekTrack
          playback={playback}
          segments={segments}
          serverThumbAt={serverThumbAt}
          canSeek={!isGuest}
          onScrubbing={(scrubbing) => controls.getState().setScrubbing(scrubbing)}
          onSeek={transport.seekTo}
        />
      )}
      <View style={styles.mainRow}>
        <View style={[styles.transport, isNarrow && styles.ownLine]}>
          {!isLive && (
            <ControlButton
              label={t('Back 10 seconds')}
              icon={SkipBack}
              disabled={isGuest}
              onPress={() => transport.seekBy(-10)}
            />
          )}
          <PlayButton playback={playback} onPress={transport.togglePlay} />
          {!isLive && (
            <ControlButton
              label={t('Forward 30 seconds')}
              icon={SkipForward}
              disabled={isGuest}
              onPress={() => transport.seekBy(30)}
            />
          )}
        </View>
        <Utilities playback={playback} controls={controls} hasEpisodes={hasEpisodes} />
      </View>
    </>
  );
}

function LiveRow({ playback, canSeek }: { playback: Playback; canSeek: boolean }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const isBehind = useEngineState(playback, (state) => shouldOfferGoLive(state.isLive, state.liveBehindSec));
  return (
    <View style={styles.liveRow}>
      <Badge text={t('LIVE')} label={t('Live')} dotColor={colors.primary} />
      {isBehind && canSeek && (
        <NimboPressable
          role="button"
          hitSlop={6}
          onPress={() => playback.sendCommand({ type: 'goLive' })}
          style={styles.goLive}
        >
          <Text style={styles.goLiveText}>{t('Go live')}</Text>
        </NimboPressable>
      )}
    </View>
  );
}

function PlayButton({ playback, onPress }: { playback: Playback; onPress: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const runs = useEngineState(playback, isRunning);
  const ended = useEngineState(playback, (state) => state.ended);
  const isLocked = !useWatchParty((party) => canTogglePlay(party, ended));
  const Icon = runs ? Pause : Play;
  return (
    <NimboPressable
      role="button"
      aria-label={ended ? t('Play again') : runs ? t('Pause') : t('Play')}
      // Not `disabled`, which would lose the focus. `onPress` ignores the presses.
      aria-disabled={isLocked}
      pressScale={0.92}
      onPress={onPress}
      style={[styles.play, isLocked && styles.locked]}
    >
      <Icon size={26} color={colors.textDark} fill={colors.textDark} />
    </NimboPressable>
  );
}

function Utilities({ playback, controls, hasEpisodes }: Pick<BottomBarProps, 'playback' | 'controls' | 'hasEpisodes'>) {
  const styles = useThemedStyles(themedStyles);
  const isNarrow = useIsNarrow();
  const isInParty = useWatchParty(playsWithParty);
  const rate = useEngineState(playback, (state) => state.playbackRate);
  const mode = useEngineState(playback, (state) => state.aspectMode);
  const panel = useStore(controls, (state) => state.panel);
  const opens = (name: PlayerPanel) => ({
    expanded: panel === name,
    onPress: () => controls.getState().openPanel(name),
  });
  const speed = t('{playbackRate}x', { playbackRate: String(rate) });
  const nextMode = nextAspectMode(mode);

  return (
    <View style={[styles.utilities, isNarrow && styles.spread]}>
      {isInParty && <Reactions />}
      {isInParty && (
        <ControlButton
          label={t('Watch party chat')}
          icon={MessageCircle}
          onPress={() => controls.getState().setChatOpen(true)}
        />
      )}
      <ControlButton label={t('Change source')} icon={Sources} {...opens('sources')} />
      {/* Hidden in a party, since a changed speed would make guests jump every few seconds to stay in sync. */}
      {!isInParty && <ControlButton label={`${t('Playback Speed')}: ${speed}`} text={speed} {...opens('speed')} />}
      <ControlButton label={t('Audio')} icon={AudioLines} {...opens('audio')} />
      <ControlButton label={t('Subtitles')} icon={Captions} {...opens('subtitles')} />
      {hasEpisodes && <ControlButton label={t('Episodes')} icon={Episodes} {...opens('episodes')} />}
      <ControlButton
        label={t('Video size: {aspectModeLabel}. Switch to {aspectModeLabel2}', {
          aspectModeLabel: aspectModeLabel(mode),
          aspectModeLabel2: aspectModeLabel(nextMode),
        })}
        icon={mode === 'cover' ? Minimize2 : Maximize2}
        size={20}
        onPress={() => {
          playback.sendCommand({ type: 'setAspectMode', mode: nextMode });
          controls.getState().showAspectNotice(aspectModeLabel(nextMode));
        }}
      />
    </View>
  );
}

function Reactions() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <ControlButton label={t('Send a reaction')} icon={Smile} expanded={open} onPress={() => setOpen(!open)} />
      {open && <Palette onClose={() => setOpen(false)} />}
    </>
  );
}

function Palette({ onClose }: { onClose: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const emitReaction = useWatchParty((party) => party.emitReaction);
  const isNarrow = useIsNarrow();
  useBackStep({ has: () => true, run: onClose });
  return (
    <View style={[styles.palette, isNarrow ? styles.aboveBothLines : styles.aboveLine]}>
      {REACTION_EMOTES.map((emote) => (
        <NimboPressable
          key={emote}
          role="button"
          onPress={() => {
            emitReaction(emote);
            onClose();
          }}
          style={styles.emote}
        >
          <Text style={styles.emoteText}>{emote}</Text>
        </NimboPressable>
      ))}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  liveRow: {
    height: 44,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    paddingHorizontal: 4,
    pointerEvents: 'box-none',
  },
  goLive: { paddingHorizontal: 14, paddingVertical: 7, borderRadius: radius.full, backgroundColor: colors.primary },
  goLiveText: { color: colors.textDark, fontSize: 13, fontWeight: '800' },
  // The margin keeps touches that land slightly above the Pause button from hitting the seek bar.
  mainRow: { marginTop: 10, flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', pointerEvents: 'box-none' },
  transport: { flexDirection: 'row', alignItems: 'center', gap: 6, direction: 'ltr', pointerEvents: 'box-none' },
  ownLine: { width: '100%', justifyContent: 'center', gap: 28, marginBottom: 10 },
  spread: { justifyContent: 'space-around' },
  play: {
    width: 56,
    height: 56,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
  locked: { opacity: 0.4 },
  utilities: {
    flexGrow: 1,
    flexShrink: 1,
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'flex-end',
    pointerEvents: 'box-none',
  },
  palette: {
    position: 'absolute',
    bottom: '100%',
    flexDirection: 'row',
    paddingHorizontal: 6,
    borderRadius: radius.full,
    backgroundColor: colors.playerControls,
  },
  aboveLine: { end: 0, marginBottom: 56 },
  aboveBothLines: { start: 0, marginBottom: 116 },
  emote: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  emoteText: { color: '#fff', fontSize: 22 },
}));
