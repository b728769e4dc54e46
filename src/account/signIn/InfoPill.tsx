import { Pressable, Text } from 'react-native';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';

/** Tells more about a field to whoever asks. */
export function InfoPill({ message }: { message: string }) {
  const styles = useThemedStyles(themedStyles);
  const { showDialog } = useDialog();
  return (
    <Pressable
      role="button"
      // Between two fields Tab leads on to the next one: whoever types on would lose what they type.
      tabIndex={-1}
      aria-label={message}
      hitSlop={8}
      onPress={() => showDialog({ title: t('Info'), message })}
      style={styles.pill}
    >
      <Text style={styles.mark}>!</Text>
    </Pressable>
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
