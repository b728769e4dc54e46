import { Pressable, Text } from 'react-native';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FormField, type FormFieldProps } from '#/ui/form/FormField';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface ExplainedFieldProps extends Omit<FormFieldProps, 'trailing' | 'accessibilityHint'> {
  explanation: string;
}

/** A field with an info button, whose text screen readers read with the field's label. */
export function ExplainedField({ explanation, ...field }: ExplainedFieldProps) {
  const styles = useThemedStyles(themedStyles);
  const { showDialog } = useDialog();
  return (
    <FormField
      {...field}
      accessibilityHint={explanation}
      trailing={
        <Pressable
          role="button"
          // Once the field is filled, Tab skips the button and goes to the next field.
          tabIndex={field.value ? -1 : 0}
          aria-label={explanation}
          hitSlop={8}
          onPress={() => showDialog({ title: t('Info'), message: explanation })}
          style={styles.pill}
        >
          <Text style={styles.mark}>!</Text>
        </Pressable>
      }
    />
  );
}

const themedStyles = themed((colors) => ({
  pill: {
    width: 22,
    height: 22,
    alignItems: 'center',
    justifyContent: 'center',
    marginEnd: 8,
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  mark: { color: colors.primary, fontSize: 13, fontWeight: '800' },
}));
