import { useState } from 'react';
import { View } from 'react-native';
import { t } from '#/i18n/messages';
import { FormField, type FormFieldProps } from '#/ui/form/FormField';
import { RoundButton } from '#/ui/form/RoundButton';
import { Eye, EyeOff, Lock } from '#/ui/icons/icons';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

type PasswordFieldProps = Omit<FormFieldProps, 'icon' | 'trailing' | 'cover' | 'secureTextEntry'>;

/** A password field with a button that shows the password. Draws its own dots, which look the same on every device. */
export function PasswordField({ value = '', ...field }: PasswordFieldProps) {
  const styles = useThemedStyles(themedStyles);
  const [isShown, setShown] = useState(false);
  const hidden = !isShown && {
    caretHidden: true,
    contextMenuHidden: true,
    selectionColor: 'transparent',
    style: value === '' ? undefined : styles.unseen,
  };
  return (
    <FormField
      autoCapitalize="none"
      autoCorrect={false}
      {...field}
      {...hidden}
      icon={Lock}
      value={value}
      secureTextEntry={!isShown}
      cover={
        !isShown && (
          <View aria-hidden style={styles.dots}>
            {Array.from(value, (_, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: one dot is like the other
              <View key={index} style={styles.dot} />
            ))}
          </View>
        )
      }
      trailing={
        <RoundButton
          bare
          icon={isShown ? EyeOff : Eye}
          label={isShown ? t('Hide the password') : t('Show the password')}
          onPress={() => setShown(!isShown)}
        />
      }
    />
  );
}

const themedStyles = themed((colors) => ({
  unseen: { color: 'transparent' },
  dots: {
    position: 'absolute',
    left: 0,
    right: 0,
    flexDirection: 'row',
    gap: 3,
    marginStart: 47,
    marginEnd: 56,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  dot: { width: 5, height: 5, borderRadius: 3, backgroundColor: colors.text },
}));
