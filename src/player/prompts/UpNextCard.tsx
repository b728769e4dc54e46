import { Pressable, Text, View } from 'react-native';
import { useShallow } from 'zustand/react/shallow';
import { twoDigits } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { isRightToLeft } from '#/platform/device/locales';
import { transition } from '#/platform/views/transitions';
import { appearedTooLate, UP_NEXT_ADVANCE_BEFORE_END_S, upNextCountdown } from '#/playback/segments/upNextTiming';
import { useEngineState } from '#/playback/usePlayerEngine';
import { NimboButton } from '#/ui/controls/NimboButton';
import { Play, Sources, X } from '#/ui/icons/icons';
import { NimboIn } from '#/ui/motion/NimboIn';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Playback } from '../playback';
import type { UpNext } from './promptsStore';

interface UpNextCardProps {
  playback: Playback;
  upNext: UpNext;
  /**
   * Whether the next episode may start by itself. Even then, the countdown is hidden if a seek led too close to the
   * end, or if a panel covered the card for too long.
   */
  counts: boolean;
  choosesSource: boolean;
  /** Undefined for guests of a party. */
  onPlay: (() => void) | undefined;
  onDismiss: () => void;
}

export function UpNextCard({ playback, upNext, counts, choosesSource, onPlay, onDismiss }: UpNextCardProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const { hasCount, seconds, level, paused } = useEngineState(
    playback,
    useShallow(({ time, duration, endCountsFrom, paused }) => {
      const countdown = upNextCountdown({ ...upNext, position: time, duration });
      const hasCount =
        counts && endCountsFrom <= duration - UP_NEXT_ADVANCE_BEFORE_END_S && !appearedTooLate(upNext, duration);
      return {
        hasCount,
        seconds: hasCount && countdown.counting ? countdown.secondsLeft : null,
        // During playback, the bar animates towards its value in one second.
        level: paused ? countdown.fraction : countdown.stepFraction,
        paused,
      };
    }),
  );
  const { season = 0, episode = 0, title } = upNext.video;
  const gliding = transition(paused ? 0 : 1000, { transform: motion.linear });

  return (
    <NimboIn style={styles.card}>
      <View role="status" style={styles.words}>
        {/* Screen readers announce the countdown once with the card, not every second. */}
        <Text aria-live="off" style={styles.heading}>
          {seconds === null ? t('Up Next') : t('Up Next in {seconds}s', { seconds: String(seconds) })}
        </Text>
        <Text numberOfLines={2} style={styles.title}>
          {t('S{season}E{episode}{value}', {
            season: twoDigits(season),
            episode: twoDigits(episode),
            value: title ? `: ${title}` : '',
          })}
        </Text>
      </View>
      {onPlay && (
        <NimboButton
          label={choosesSource ? t('Choose source') : t('Play Now')}
          icon={choosesSource ? Sources : Play}
          onPress={onPlay}
          style={styles.play}
        />
      )}
      <Pressable role="button" aria-label={t('Dismiss')} hitSlop={7} onPress={onDismiss} style={styles.dismiss}>
        <X size={15} color={colors.iconStrong} />
      </Pressable>
      {hasCount && (
        <View style={styles.track}>
          <View
            style={[
              styles.bar,
              gliding,
              { transformOrigin: isRightToLeft() ? 'right' : 'left', transform: [{ scaleX: level }] },
            ]}
          />
        </View>
      )}
    </NimboIn>
  );
}

const themedStyles = themed((colors) => ({
  card: {
    width: 280,
    gap: 3,
    padding: 14,
    borderRadius: radius.xl,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.playerPanelSurface,
    overflow: 'hidden',
  },
  words: { gap: 3 },
  heading: { color: colors.primary, fontSize: 12, fontWeight: '800', fontVariant: ['tabular-nums'] },
  title: { marginEnd: 30, color: colors.text, fontSize: 15, fontWeight: '800' },
  play: { minHeight: 40, marginTop: 8 },
  dismiss: {
    position: 'absolute',
    top: 10,
    end: 10,
    width: 30,
    height: 30,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
  },
  track: { position: 'absolute', right: 0, bottom: 0, left: 0, height: 3, backgroundColor: colors.border },
  bar: { height: 3, backgroundColor: colors.primary },
}));
