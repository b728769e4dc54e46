import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { useThemeColors } from '#/ui/theme/useThemedStyles';

interface InsightPanelProps {
  title: string;
  /** Only screen readers get the title. */
  hidesTitle?: boolean;
  note?: string | null;
  children: ReactNode;
}

/** The frame of all recap cards. */
export function InsightPanel({ title, hidesTitle = false, note, children }: InsightPanelProps) {
  const { cardBackground } = useThemeColors();
  return (
    <View role="group" aria-label={title} style={[styles.panel, { backgroundColor: cardBackground }]}>
      {!hidesTitle && (
        <View style={styles.heading}>
          <Text role="heading" aria-level={2} style={styles.title}>
            {title}
          </Text>
          {!!note && <Text style={insightTextStyles.muted}>{note}</Text>}
        </View>
      )}
      {children}
    </View>
  );
}

export const insightTextStyles = StyleSheet.create({
  muted: { flexShrink: 1, color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  strong: { color: colors.text, fontWeight: '700' },
});

/** Renders the emphasized part of a message. */
export const emphasize = (content: ReactNode) => (
  <Text key="strong" style={insightTextStyles.strong}>
    {content}
  </Text>
);

const styles = StyleSheet.create({
  panel: {
    gap: 12,
    padding: 16,
    borderRadius: radius.xl,
    borderWidth: 1,
    borderColor: colors.border,
    overflow: 'hidden',
  },
  heading: { gap: 2 },
  title: { color: colors.text, fontSize: 17, fontWeight: '800' },
});
