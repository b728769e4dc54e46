import { Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useStore } from 'zustand';
import type { AddonVideo } from '#/addons/addonTypes';
import { useDownloads } from '#/downloads/DownloadProvider';
import { t } from '#/i18n/messages';
import { useWatchParty } from '#/party/WatchPartyProvider';
import {
  isOutro,
  type SkipSegment,
  type SkipSegments,
  sceneAfterCredits,
  skipTarget,
} from '#/playback/segments/skipSegments';
import { useEngineState } from '#/playback/usePlayerEngine';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { SkipForward } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { ControlsStore } from '../controls/controlsStore';
import { NoticePill } from '../notices/NoticePill';
import { isPartyGuest } from '../party/partyRole';
import type { Playback } from '../playback';
import type { PromptsStore } from './promptsStore';
import { UpNextCard } from './UpNextCard';

interface PlayerPromptsProps {
  playback: Playback;
  controls: ControlsStore;
  prompts: PromptsStore;
  segments: SkipSegments;
  autoNext: boolean;
  /** Whether the next episode opens its list of sources instead of playing at once. */
  choosesSource: boolean;
  /** Key of the next episode's download. If that exists, the episode plays at once. */
  downloadKeyFor(next: AddonVideo): string;
  onSeek: (time: number) => void;
}

/** The Skip button, the notice of an automatic skip and the next-episode card, above the bottom controls. */
export function PlayerPrompts(props: PlayerPromptsProps) {
  const { playback, controls, prompts, segments, autoNext, choosesSource, downloadKeyFor, onSeek } = props;
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const { offered, skipped, upNext, playNext, dismissUpNext } = useStore(prompts);
  const isNextSaved = useDownloads(
    ({ getDownload }) => upNext !== null && getDownload(downloadKeyFor(upNext.video))?.status === 'completed',
  );
  // Guests follow the host's next episode, and can't start it themselves.
  const isGuest = useWatchParty(isPartyGuest);
  const bottom = useStore(controls, (state) => state.bottomBarHeight) + 12;
  const controlsShown = useStore(controls, (state) => state.visibility === 'shown');
  return (
    <>
      {skipped && <NoticePill text={t('Skipped {label}', { label: skipped })} place={{ bottom }} />}
      <View style={[styles.corner, { bottom, end: Math.max(insets.left, insets.right) + 20 }]}>
        {/* During credits, the button is shown only with the controls. */}
        {offered && (controlsShown || !isOutro(offered)) && (
          <SkipButton playback={playback} segment={offered} segments={segments} onSeek={onSeek} />
        )}
        {upNext && (
          <UpNextCard
            playback={playback}
            upNext={upNext}
            counts={autoNext}
            choosesSource={choosesSource && !isNextSaved}
            onPlay={isGuest ? undefined : playNext}
            onDismiss={dismissUpNext}
          />
        )}
      </View>
    </>
  );
}

function skipSegmentLabel(segment: SkipSegment): string {
  if (isOutro(segment)) return t('Outro');
  return segment.type === 'recap' ? t('Recap') : t('Intro');
}

interface SkipButtonProps extends Pick<PlayerPromptsProps, 'playback' | 'segments' | 'onSeek'> {
  segment: SkipSegment;
}

function SkipButton({ playback, segment, segments, onSeek }: SkipButtonProps) {
  const styles = useThemedStyles(themedStyles);
  const hasScene = useEngineState(playback, ({ time }) => sceneAfterCredits(segment, segments, time) !== undefined);
  const skip = () => onSeek(skipTarget(segment, segments, playback.store.getState().time));
  return (
    <NimboIn distance={8} duration={200}>
      <NimboPressable role="button" onPress={skip} style={styles.skip}>
        <View>
          <Text style={styles.label}>
            {t('Skip {skipSegmentLabel}', { skipSegmentLabel: skipSegmentLabel(segment) })}
          </Text>
          {hasScene && <Text style={styles.note}>{t('Scene after the credits')}</Text>}
        </View>
        <SkipForward size={17} color="#fff" />
      </NimboPressable>
    </NimboIn>
  );
}

const themedStyles = themed((colors) => ({
  corner: { position: 'absolute', alignItems: 'flex-end', gap: 10, pointerEvents: 'box-none' },
  skip: {
    minHeight: 44,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    marginEnd: 8,
    paddingHorizontal: 18,
    paddingVertical: 8,
    borderRadius: radius.full,
    borderWidth: 1,
    borderColor: 'rgba(255, 255, 255, 0.3)',
    backgroundColor: colors.playerControls,
  },
  label: { color: '#fff', fontSize: 15, fontWeight: '800' },
  note: { color: colors.iconStrong, fontSize: 11, fontWeight: '600' },
}));
