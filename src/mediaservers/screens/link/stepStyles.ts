import { themed } from '#/ui/theme/useThemedStyles';

export const NO_AUTOCORRECT = { autoCapitalize: 'none', autoCorrect: false } as const;

export const stepStyles = themed((colors) => ({
  field: { gap: 8 },
  label: { color: colors.text, fontSize: 13, fontWeight: '700' },
  note: { flexShrink: 1, maxWidth: '100%', color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
}));
