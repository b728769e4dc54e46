import { type ComponentRef, type ReactNode, useEffect, useRef } from 'react';
import { ActivityIndicator, Pressable, type StyleProp, Text, View, type ViewStyle } from 'react-native';
import { scrollToShow } from '#/platform/views/scrolling';
import { CheckCircle } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

const GAP = 8;

export function PickerGrid({ children }: { children: ReactNode }) {
  return <View style={useThemedStyles(themedStyles).grid}>{children}</View>;
}

interface PickerCardProps {
  columns: 2 | 4;
  label: string;
  accent: string;
  selected: boolean;
  disabled: boolean;
  busy: boolean;
  onPress: () => void;
  style: StyleProp<ViewStyle>;
  children: ReactNode;
}

export function PickerCard({
  columns,
  label,
  accent,
  selected,
  disabled,
  busy,
  onPress,
  style,
  children,
}: PickerCardProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={[styles.cell, { width: `${100 / columns}%` }]}>
      <Pressable
        role="button"
        aria-label={label}
        aria-pressed={selected}
        aria-busy={busy}
        disabled={disabled}
        onPress={onPress}
        style={[styles.card, style, selected && { borderColor: accent }]}
      >
        {children}
      </Pressable>
    </View>
  );
}

/** Takes the same space when empty, so that a choice doesn't move the cards. */
export function PickerMark({ accent, selected, busy }: Pick<PickerCardProps, 'accent' | 'selected' | 'busy'>) {
  return (
    <View style={useThemedStyles(themedStyles).mark}>
      {busy ? <ActivityIndicator size={13} color={accent} /> : selected && <CheckCircle size={13} color={accent} />}
    </View>
  );
}

/** Scrolls into view, because it is below all cards and often not visible. */
export function PickerFailure({ text }: { text: string }) {
  const ref = useRef<ComponentRef<typeof Text>>(null);
  useEffect(() => scrollToShow(ref.current), []);
  return (
    <Text ref={ref} role="alert" style={useThemedStyles(themedStyles).failure}>
      {text}
    </Text>
  );
}

const themedStyles = themed((colors) => ({
  grid: { flexDirection: 'row', flexWrap: 'wrap', margin: -GAP / 2 },
  cell: { padding: GAP / 2 },
  card: { gap: 6, padding: 7, borderWidth: 2, borderColor: colors.border, borderRadius: radius.lg },
  mark: { width: 13, height: 13 },
  failure: { color: colors.error, fontSize: 12, lineHeight: 17 },
}));
