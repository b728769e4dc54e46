import type { ReactNode } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { NimboIn } from '#/ui/motion/NimboIn';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface NoticePillProps {
  text: string;
  /** Read by screen readers instead of `text`. */
  label?: string;
  /** Distance from the top or the bottom of the screen. */
  place: { top: number } | { bottom: number };
  /** An icon or a button after the text. */
  children?: ReactNode;
}

/** A short text, centred over the video. */
export function NoticePill({ text, label, place, children }: NoticePillProps) {
  return (
    <View role="status" aria-label={label} style={[styles.line, place]}>
      <NimboIn distance={0} duration={120} style={[styles.pill, !children && styles.untouchable]}>
        <Text style={styles.text}>{text}</Text>
        {children}
      </NimboIn>
    </View>
  );
}

interface NoticeButtonProps {
  text: string;
  /** Full description for screen readers. */
  label?: string;
  onPress: () => void;
}

export function NoticeButton({ text, label, onPress }: NoticeButtonProps) {
  const { button } = useThemedStyles(themedStyles);
  return (
    <Pressable role="button" aria-label={label && accessibleLabel(text, label)} hitSlop={12} onPress={onPress}>
      <Text style={button}>{text}</Text>
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  button: { color: colors.primary, fontSize: 14, fontWeight: '800' },
}));

const styles = StyleSheet.create({
  line: { position: 'absolute', right: 0, left: 0, alignItems: 'center', pointerEvents: 'box-none' },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    maxWidth: '92%',
    paddingHorizontal: 16,
    paddingVertical: 8,
    borderRadius: radius.full,
    backgroundColor: 'rgba(0, 0, 0, 0.72)',
  },
  untouchable: { pointerEvents: 'none' },
  text: { flexShrink: 1, textAlign: 'center', color: '#fff', fontSize: 14, fontWeight: '700' },
});
