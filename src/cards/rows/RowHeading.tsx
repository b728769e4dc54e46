import type { ReactNode } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { ChevronRight } from '#/ui/icons/icons';
import { colors } from '#/ui/theme/colors';
import RowAccent from './RowAccent';

interface RowHeadingProps {
  title: string;
  edgePadding: number;
  /** Name of the add-on or server that provides the titles. */
  source?: string | null;
  logo?: ReactNode;
  onViewMorePress?: () => void;
  /** Labels the link "View all" instead of "View More". */
  showsAll?: boolean;
}

export function RowHeading({ title, edgePadding, source, logo, onViewMorePress, showsAll }: RowHeadingProps) {
  const more = showsAll ? t('View all') : t('View More');
  return (
    <View style={[styles.line, { paddingHorizontal: edgePadding }]}>
      <RowAccent />
      {logo}
      <Text role="heading" aria-level={2} numberOfLines={1} style={styles.title}>
        {title}
      </Text>
      {!!source && (
        <Text numberOfLines={1} style={styles.source}>
          · {source}
        </Text>
      )}
      {onViewMorePress && (
        <Pressable
          role="button"
          aria-label={accessibleLabel(
            more,
            showsAll ? t('View all {title}', { title }) : t('View all in {title}', { title }),
          )}
          hitSlop={{ top: 10, bottom: 10, left: 8, right: 8 }}
          onPress={onViewMorePress}
          style={({ pressed }) => [styles.more, pressed && styles.pressed]}
        >
          <Text numberOfLines={1} style={styles.moreText}>
            {more}
          </Text>
          <ChevronRight size={14} color={colors.textSecondary} />
        </Pressable>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center', marginBottom: 12 },
  // In a narrow row, `source` shrinks first and the title second, since `source` only gets the remaining width.
  title: { flexShrink: 1, color: colors.text, fontSize: 18, lineHeight: 24, fontWeight: '700' },
  source: { flex: 1, paddingStart: 6, color: colors.textSecondary, fontSize: 13, lineHeight: 24 },
  // The negative margins let the hover background extend beyond the text, which stays aligned with the row's edge.
  more: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 2,
    marginStart: 'auto',
    marginEnd: -8,
    marginVertical: -4,
    paddingHorizontal: 8,
    paddingVertical: 4,
  },
  moreText: { color: colors.textSecondary, fontSize: 13, fontWeight: '600' },
  pressed: { opacity: 0.6 },
});
