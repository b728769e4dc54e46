import { StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { ArrowLeft } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';

export function FloatingBackButton() {
  const navigation = useRootNavigation();
  const { top } = useSafeAreaInsets();
  return (
    <NimboPressable
      role="button"
      aria-label={t('Go back')}
      hitSlop={6}
      onPress={() => navigation.goBack()}
      style={[styles.button, { top: top + 8 }]}
    >
      <ArrowLeft size={20} color="#ffffff" />
    </NimboPressable>
  );
}

const styles = StyleSheet.create({
  button: {
    position: 'absolute',
    start: 16,
    zIndex: 2,
    width: 36,
    height: 36,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: 'rgba(16, 20, 28, 0.66)',
  },
});
