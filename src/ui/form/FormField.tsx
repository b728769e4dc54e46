import { type ComponentProps, type ReactNode, useState } from 'react';
import { TextInput, View } from 'react-native';
import { KEEPS_FOCUS } from '#/platform/input/focus';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { Icon } from '../icons/drawnIcon';

export interface FormFieldProps extends Omit<ComponentProps<typeof TextInput>, 'placeholder'> {
  /** Placeholder, and the accessible name unless `aria-label` is given. */
  label: string;
  icon?: Icon;
  trailing?: ReactNode;
  /** Drawn over the text; touches pass through. */
  cover?: ReactNode;
  invalid?: boolean;
}

export const FIELD_HEIGHT = 52;

/** A text field for forms. A single-line one keeps focus on Enter, so that rejected input can be corrected at once. */
export function FormField({
  label,
  icon: FieldIcon,
  trailing,
  cover,
  invalid = false,
  style,
  onFocus,
  onBlur,
  ...field
}: FormFieldProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textMuted, textSecondary } = useThemeColors();
  const [isFocused, setFocused] = useState(false);
  return (
    <View style={styles.frame}>
      <TextInput
        aria-label={label}
        submitBehavior={field.multiline ? 'newline' : 'submit'}
        {...field}
        placeholder={label}
        placeholderTextColor={field.placeholderTextColor ?? textSecondary}
        selectionColor={field.selectionColor ?? withAlpha(primary, 0.35)}
        onFocus={(event) => {
          setFocused(true);
          onFocus?.(event);
        }}
        onBlur={(event) => {
          setFocused(false);
          onBlur?.(event);
        }}
        style={[
          styles.field,
          FieldIcon && styles.besideIcon,
          trailing !== undefined && styles.besideTrailing,
          isFocused && styles.focused,
          invalid && styles.invalid,
          style,
        ]}
      />
      {FieldIcon && (
        <View style={styles.icon}>
          <FieldIcon size={18} strokeWidth={2.1} color={isFocused ? primary : textMuted} />
        </View>
      )}
      {cover}
      {trailing !== undefined && (
        <View {...KEEPS_FOCUS} style={styles.trailing}>
          {trailing}
        </View>
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  frame: { justifyContent: 'center' },
  field: {
    height: FIELD_HEIGHT,
    paddingHorizontal: spacing.lg,
    borderWidth: 1.5,
    borderColor: colors.border,
    borderRadius: radius.lg,
    backgroundColor: colors.surfaceBackground,
    color: colors.text,
    fontSize: 16,
  },
  besideIcon: { paddingStart: 46 },
  besideTrailing: { paddingEnd: 52 },
  focused: { borderColor: colors.primary },
  invalid: { borderColor: colors.error },
  icon: { position: 'absolute', start: 17, pointerEvents: 'none' },
  trailing: { position: 'absolute', end: 8, flexDirection: 'row', alignItems: 'center' },
}));
