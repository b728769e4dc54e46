import { Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import type { Icon } from '#/ui/icons/drawnIcon';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { NimboIn } from '#/ui/motion/NimboIn';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface DetailsNoticeProps {
  icon: Icon;
  text: string;
  onRetry?: () => void;
}

/** In place of a page that could not be loaded. */
export function DetailsNotice({ icon: NoticeIcon, text, onRetry }: DetailsNoticeProps) {
  const styles = useThemedStyles(themedStyles);
  const { primary } = useThemeColors();
  const navigation = useRootNavigation();
  return (
    <View style={styles.screen}>
      <NimboAurora intensity={0.7} />
      <NimboIn style={styles.notice}>
        <View style={styles.mark}>
          <NoticeIcon size={28} color={primary} />
        </View>
        <Text role="alert" style={styles.text}>
          {text}
        </Text>
        <View style={styles.buttons}>
          {onRetry && <NimboButton label={t('~1wqs76t')} onPress={onRetry} />}
          <NimboButton
            label={t('~1ccas5j')}
            kind={onRetry ? 'secondary' : 'primary'}
            onPress={() => navigation.goBack()}
          />
        </View>
      </NimboIn>
    </View>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, overflow: 'hidden' },
  notice: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: 20, paddingHorizontal: 32 },
  mark: {
    alignItems: 'center',
    justifyContent: 'center',
    width: 64,
    height: 64,
    borderRadius: radius.full,
    backgroundColor: colors.primaryMuted,
  },
  text: { maxWidth: 340, color: colors.text, fontSize: 17, lineHeight: 24, fontWeight: '600', textAlign: 'center' },
  buttons: { minWidth: 180, gap: 10 },
}));
