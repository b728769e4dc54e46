import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { INVISIBLE } from '#/platform/views/viewStyles';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { BackButton } from '#/ui/navigation/BackButton';
import { colors } from '#/ui/theme/colors';

/** A screen's centred content column. */
export function Column({ style, children }: { style?: StyleProp<ViewStyle>; children: ReactNode }) {
  const { contentMaxWidth } = useResponsiveLayout();
  return <View style={[styles.column, { maxWidth: contentMaxWidth }, style]}>{children}</View>;
}

/** One of several panes in the same place. Hidden ones keep their layout, and so their scroll position. */
export function Pane({ active, children }: { active: boolean; children: ReactNode }) {
  return (
    <View aria-hidden={!active} style={[StyleSheet.absoluteFill, !active && styles.hidden]}>
      {children}
    </View>
  );
}

/** A tab's title, with `children` at the end of the line. */
export function TabHeading({ title, children }: { title: string; children?: ReactNode }) {
  const { top } = useSafeAreaInsets();
  const { isLow } = useResponsiveLayout();
  return (
    <View style={[styles.line, { marginTop: top }, isLow && styles.lowLine]}>
      <Text role="heading" numberOfLines={1} style={[styles.title, !isLow && styles.tabTitle]}>
        {title}
      </Text>
      {children}
    </View>
  );
}

interface BackHeadingProps {
  title: string;
  accent?: ReactNode;
  children?: ReactNode;
}

/** A back button and a title, for screens that aren't tabs. */
export function BackHeading({ title, accent, children }: BackHeadingProps) {
  const { top } = useSafeAreaInsets();
  return (
    <View style={[styles.line, { marginTop: top }]}>
      <View style={styles.back}>
        <BackButton />
      </View>
      {accent}
      <Text role="heading" numberOfLines={1} style={styles.title}>
        {title}
      </Text>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  column: { width: '100%', alignSelf: 'center' },
  hidden: { ...INVISIBLE, opacity: 0, pointerEvents: 'none' },
  line: { flexDirection: 'row', alignItems: 'center', paddingHorizontal: 16, paddingTop: 16, paddingBottom: 12 },
  lowLine: { paddingTop: 4, paddingBottom: 4 },
  back: { marginEnd: 12 },
  title: { flex: 1, color: colors.text, fontSize: 21, lineHeight: 28, fontWeight: '800' },
  tabTitle: { fontSize: 28, lineHeight: 40 },
});
