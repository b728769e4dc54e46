/*
 * Draws one titled section of a settings screen: an optional heading, an optional line of
 * description, then a bordered card around whatever rows the caller passes. It holds no state of
 * its own. The styles come from the current theme through `useThemedStyles`.
 */
import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface SettingsGroupProps {
  title?: string;
  description?: string;
  /**
   * Rows go into the card as they are, with no padding or dividers added, so they bring their own.
   */
  children: ReactNode;
}

/** A card of settings rows under its heading. */
export function SettingsGroup({ title, description, children }: SettingsGroupProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.group}>
      {title && (
        <Text role="heading" aria-level={2} style={[styles.title, description !== undefined && styles.describedTitle]}>
          {title}
        </Text>
      )}
      {description && <Text style={styles.description}>{description}</Text>}
      <View style={styles.card}>{children}</View>
    </View>
  );
}

/**
 * Title and description sit at 20 + 4 = 24, four further in than the card's 20. `overflow:
 * 'hidden'` clips the rows to the card's rounded corners.
 */
const themedStyles = themed((colors) => ({
  group: { marginTop: spacing.lg },
  title: {
    marginHorizontal: spacing.xl + spacing.xs,
    marginBottom: 8,
    color: colors.textSecondary,
    fontSize: 11,
    fontWeight: '700',
    letterSpacing: 1.1,
    textTransform: 'uppercase',
  },
  describedTitle: { marginBottom: 2 },
  description: {
    marginHorizontal: spacing.xl + spacing.xs,
    marginBottom: 8,
    color: colors.textSecondary,
    fontSize: 12,
    lineHeight: 17,
  },
  card: {
    marginHorizontal: 20,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: 'rgba(255, 255, 255, 0.08)',
    borderRadius: radius.xl,
    backgroundColor: 'rgba(255, 255, 255, 0.025)',
    overflow: 'hidden',
  },
}));
