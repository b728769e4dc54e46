import { type ComponentRef, useEffect, useRef, useState } from 'react';
import { ActivityIndicator, Text, TextInput, View } from 'react-native';
import { t } from '#/i18n/messages';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Plus } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Delays the focus until the screen's transition has ended, since the keyboard would disturb it. */
const FOCUS_AFTER_MS = 450;

interface AddBarProps {
  text: string;
  onText: (text: string) => void;
  isAdding: boolean;
  onAdd: () => void;
  autoFocus: boolean;
}

export function AddBar({ text, onText, isAdding, onAdd, autoFocus }: AddBarProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary, textDark, textMuted } = useThemeColors();
  const field = useRef<ComponentRef<typeof TextInput>>(null);
  useEffect(() => {
    if (!autoFocus) return;
    const timer = setTimeout(() => field.current?.focus(), FOCUS_AFTER_MS);
    return () => clearTimeout(timer);
  }, [autoFocus]);
  const [isFocused, setFocused] = useState(false);
  const isBlocked = isAdding || text.trim() === '';

  return (
    <View style={[styles.bar, isFocused && { borderColor: primary }]}>
      <TextInput
        ref={field}
        aria-label={t('Addon link')}
        placeholder="https://…/manifest.json"
        placeholderTextColor={textMuted}
        selectionColor={withAlpha(primary, 0.35)}
        value={text}
        onChangeText={onText}
        onSubmitEditing={onAdd}
        submitBehavior="submit"
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        autoCapitalize="none"
        autoCorrect={false}
        autoComplete="off"
        spellCheck={false}
        inputMode="url"
        enterKeyHint="go"
        style={styles.field}
      />
      <NimboPressable
        role="button"
        aria-label={accessibleLabel(t('Add'), t('Add addon'))}
        aria-busy={isAdding}
        disabled={isBlocked}
        haptic="selection"
        onPress={onAdd}
        style={[styles.button, isBlocked && styles.blocked]}
      >
        {isAdding ? (
          <ActivityIndicator size="small" color={textDark} />
        ) : (
          <>
            <Plus size={16} color={textDark} />
            <Text style={styles.label}>{t('Add')}</Text>
          </>
        )}
      </NimboPressable>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    padding: 5,
    borderWidth: 1,
    borderColor: colors.border,
    borderRadius: radius.full,
    backgroundColor: colors.surfaceBackground,
  },
  field: { flex: 1, minWidth: 0, height: 44, paddingStart: 16, color: colors.text, fontSize: 15 },
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    minWidth: 84,
    height: 44,
    paddingHorizontal: 16,
    borderRadius: radius.full,
    backgroundColor: colors.primary,
  },
  blocked: { opacity: 0.45 },
  label: { color: colors.textDark, fontSize: 14, fontWeight: '800' },
}));
