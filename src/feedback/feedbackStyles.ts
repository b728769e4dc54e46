import { StyleSheet } from 'react-native';
import { dangerColors } from '#/ui/dialogs/ChoiceButton';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed } from '#/ui/theme/useThemedStyles';

export const feedbackStyles = themed((colors) => ({
  column: { gap: spacing.md },
  tight: { gap: 6 },
  line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
  wrap: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
  grow: { flex: 1, minWidth: 0 },
  centred: { alignItems: 'center', gap: spacing.md, paddingVertical: spacing.xl },
  heading: { color: '#fff', fontSize: 17, fontWeight: '700' },
  label: { color: colors.text, fontSize: 14, fontWeight: '600' },
  text: { color: colors.text, fontSize: 14, lineHeight: 20 },
  hint: { color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  middle: { textAlign: 'center' },
  error: { color: dangerColors.color, fontSize: 13, lineHeight: 18 },
  ruled: { borderTopWidth: StyleSheet.hairlineWidth, borderColor: colors.border },
  chip: {
    paddingHorizontal: 9,
    paddingVertical: 3,
    borderRadius: radius.full,
    backgroundColor: colors.popupButton,
    color: colors.text,
    fontSize: 11,
    fontWeight: '700',
  },
  tinted: { backgroundColor: colors.primaryMuted, borderColor: colors.primary, color: colors.primary },
  notice: { padding: spacing.md, borderRadius: radius.md },
  accent: { color: colors.primary },
  pill: {
    minHeight: 36,
    justifyContent: 'center',
    paddingHorizontal: 14,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.full,
  },
}));
