import { Pressable, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { t } from '#/i18n/messages';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { Info } from '#/ui/icons/icons';
import { colors } from '#/ui/theme/colors';

interface HelpButtonProps {
  title: string;
  body: string;
  size?: number;
  style?: StyleProp<ViewStyle>;
}

export function HelpButton({ title, body, size = 13, style }: HelpButtonProps) {
  const { showDialog } = useDialog();
  return (
    <Pressable
      role="button"
      aria-label={t('About {title}', { title })}
      hitSlop={10}
      onPress={() => showDialog({ title, message: body })}
      style={[styles.button, style]}
    >
      <Info size={size} color={colors.textMuted} />
    </Pressable>
  );
}

const styles = StyleSheet.create({ button: { marginStart: 6 } });
