import { Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import type { SubtitleTimingSupport } from '#/subtitles/trackTypes';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { FitLabel } from '#/ui/text/FitLabel';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { PanelNote } from '../panels/PanelNote';

/** In seconds; 0 resets the offset. */
const STEPS = [-1, -0.1, 0, 0.1, 1];

interface TimingViewProps {
  isOn: boolean;
  support: SubtitleTimingSupport;
  offset: number;
  onOffset: (seconds: number) => void;
}

export function TimingView({ isOn, support, offset, onOffset }: TimingViewProps) {
  const styles = useThemedStyles(themedStyles);
  if (!isOn) return <PanelNote text={t('Turn on a subtitle first, then shift it here.')} />;
  if (support === 'none')
    return (
      <PanelNote text={t('This subtitle is a picture drawn by the player, so its timing cannot be changed here.')} />
    );
  return (
    <View style={styles.view}>
      <View style={styles.heading}>
        <Text style={styles.label}>{t('Timing')}</Text>
        <Text role="status" style={styles.offset}>
          {t('{when, select, true {+} other {}}{appliedSubtitleOffset}s', {
            when: String(offset > 0),
            appliedSubtitleOffset: offset.toFixed(1),
          })}
        </Text>
      </View>
      <View style={styles.steps}>
        {STEPS.map((step) => {
          const target = step === 0 ? 0 : Math.round((offset + step) * 10) / 10;
          const disabled = support === 'laterOnly' && target < 0;
          return (
            <NimboPressable
              key={step}
              role="button"
              disabled={disabled}
              onPress={() => onOffset(target)}
              style={[styles.step, disabled && styles.disabled]}
            >
              <FitLabel style={styles.stepLabel}>
                {step === 0
                  ? t('Reset')
                  : t('{when, select, true {+} other {}}{delta}s', { when: String(step > 0), delta: String(step) })}
              </FitLabel>
            </NimboPressable>
          );
        })}
      </View>
      {support === 'laterOnly' && (
        <PanelNote text={t('With this player, embedded subtitles can only be shown later, not earlier.')} />
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  view: { gap: 12, paddingTop: 4 },
  heading: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', paddingHorizontal: 4 },
  label: { color: colors.text, fontSize: 14, fontWeight: '700' },
  offset: { color: colors.primary, fontSize: 22, fontWeight: '800', fontVariant: ['tabular-nums'] },
  steps: { flexDirection: 'row', gap: 6 },
  step: {
    flex: 1,
    minHeight: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.lg,
    backgroundColor: colors.popupButton,
  },
  disabled: { opacity: 0.35 },
  stepLabel: { textAlign: 'center', color: colors.text, fontSize: 13, fontWeight: '700' },
}));
