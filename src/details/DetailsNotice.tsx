import { StyleSheet, View } from 'react-native';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { ScreenNotice } from '#/ui/controls/ScreenNotice';
import type { Icon } from '#/ui/icons/drawnIcon';
import { useRootNavigation } from '#/ui/navigation/routes';

interface DetailsNoticeProps {
  icon: Icon;
  text: string;
  onRetry?: () => void;
}

export function DetailsNotice({ icon, text, onRetry }: DetailsNoticeProps) {
  const navigation = useRootNavigation();
  return (
    <ScreenNotice icon={icon} title={text}>
      <View style={styles.buttons}>
        {onRetry && <NimboButton label={t('Try again')} onPress={onRetry} />}
        <NimboButton
          label={t('Go back')}
          kind={onRetry ? 'secondary' : 'primary'}
          onPress={() => navigation.goBack()}
        />
      </View>
    </ScreenNotice>
  );
}

const styles = StyleSheet.create({ buttons: { minWidth: 180, gap: 10, marginTop: 8 } });
