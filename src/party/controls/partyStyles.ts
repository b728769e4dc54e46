import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed } from '#/ui/theme/useThemedStyles';

export const partyStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  column: { width: '100%', maxWidth: 820, alignSelf: 'center', paddingHorizontal: spacing.lg },
  card: {
    padding: spacing.md,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.lg,
    backgroundColor: withAlpha(colors.darkSurfaceLight, 0.72),
  },
  row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
  line: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  wrap: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 6 },
  fill: { flex: 1, minWidth: 0 },
  stack: { gap: spacing.sm },
  chip: {
    paddingVertical: 6,
    paddingHorizontal: spacing.md,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.full,
  },
  name: { flexShrink: 1, color: colors.text, fontSize: 15, lineHeight: 21, fontWeight: '700', textAlign: 'left' },
  body: { color: colors.text, fontSize: 14, lineHeight: 20, textAlign: 'left' },
  note: { color: colors.textSecondary, fontSize: 12.5, lineHeight: 18, textAlign: 'left' },
  caption: {
    color: colors.textSecondary,
    fontSize: 11.5,
    lineHeight: 16,
    fontWeight: '800',
    letterSpacing: 0.9,
    textAlign: 'left',
    textTransform: 'uppercase',
  },
  /** For a party code field, but only while it has text: its placeholder would be shown in upper case too. */
  code: { textTransform: 'uppercase' },
  accent: { color: colors.primary },
  centered: { textAlign: 'center' },
}));
