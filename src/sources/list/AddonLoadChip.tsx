import { Pressable, Text, View } from 'react-native';
import {
  type AddonLoadState,
  addonChipA11yLabel,
  isDimmedState,
  isPendingState,
} from '#/addons/streams/addonLoadStates';
import { t } from '#/i18n/messages';
import { useReducedMotion } from '#/platform/device/motion';
import { animation } from '#/platform/views/animations';
import { transition } from '#/platform/views/transitions';
import { NimboIn } from '#/ui/motion/NimboIn';
import { withAlpha } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { motion } from '#/ui/theme/motion';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { AddonLogo } from './AddonLogo';

export type ListVariant = 'screen' | 'panel';

const PULSE = animation(
  { from: { opacity: 0.52 }, to: { opacity: 0.34 } },
  { duration: 900, curve: motion.easeInOut, atEnd: 'reverse' },
);

const SETTLE = transition(200, { opacity: motion.easeOut });

function useChipLook(variant: ListVariant, selected: boolean) {
  const styles = useThemedStyles(themedStyles);
  const isPanel = variant === 'panel';
  const selectedText = selected && (isPanel ? styles.panelSelectedText : styles.screenSelectedText);
  return {
    frame: [styles.chip, styles[variant], selected && (isPanel ? styles.panelSelected : styles.screenSelected)],
    name: [styles.name, { maxWidth: isPanel ? 168 : 130 }, selectedText],
    count: [styles.count, selectedText],
    pending: !isPanel && styles.pending,
    countSlot: styles.countSlot,
  };
}

interface ChipProps {
  variant: ListVariant;
  selected: boolean;
  onPress: () => void;
}

export function AllChip({ count, variant, selected, onPress }: ChipProps & { count: number }) {
  const look = useChipLook(variant, selected);
  return (
    <Pressable
      role="button"
      accessibilityHint={addonChipA11yLabel({ name: t('All'), state: 'ready', count })}
      aria-pressed={selected}
      onPress={onPress}
      style={look.frame}
    >
      <Text style={look.name}>{t('All')}</Text>
      <Text style={look.count}>{count}</Text>
    </Pressable>
  );
}

/** Shows an add-on's loading state, and filters the list by that add-on. */
export function AddonLoadChip({ chip, variant, selected, onPress }: ChipProps & { chip: AddonLoadState }) {
  const look = useChipLook(variant, selected);
  const still = useReducedMotion();
  const isPending = isPendingState(chip.state);
  const isDimmed = isDimmedState(chip.state);
  return (
    <View style={[{ opacity: isDimmed ? 0.45 : 1 }, isPending && !still ? PULSE : SETTLE]}>
      <Pressable
        role="button"
        accessibilityHint={addonChipA11yLabel(chip)}
        aria-busy={isPending}
        aria-pressed={selected}
        disabled={isDimmed}
        onPress={onPress}
        style={[look.frame, isPending && look.pending]}
      >
        <AddonLogo logo={chip.logo} name={chip.name} size={18} />
        <Text numberOfLines={1} style={look.name}>
          {chip.name}
        </Text>
        <NimboIn key={chip.state} distance={0} duration={200} style={look.countSlot}>
          {!isPending && <Text style={look.count}>{chip.state === 'failed' ? '×' : chip.count}</Text>}
        </NimboIn>
      </Pressable>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  chip: { flexDirection: 'row', alignItems: 'center', gap: 7, borderWidth: 1, borderRadius: radius.full },
  screen: {
    height: 34,
    paddingHorizontal: 12,
    borderColor: 'rgba(255,255,255,0.16)',
    backgroundColor: withAlpha(colors.darkBackground, 0.45),
  },
  panel: { height: 30, paddingHorizontal: 10, borderColor: 'transparent', backgroundColor: 'rgba(255,255,255,0.08)' },
  pending: { borderStyle: 'dashed', borderColor: 'rgba(255,255,255,0.4)', backgroundColor: 'transparent' },
  screenSelected: { borderColor: colors.primary, backgroundColor: colors.primary },
  panelSelected: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  name: { color: colors.text, fontSize: 13, fontWeight: '700' },
  // Fits three digits, so that the chip keeps its width when the count appears.
  countSlot: { minWidth: 22, alignItems: 'flex-end' },
  count: { color: colors.textSecondary, fontSize: 12, fontWeight: '700', fontVariant: ['tabular-nums'] },
  screenSelectedText: { color: colors.textDark },
  panelSelectedText: { color: colors.primary },
}));
