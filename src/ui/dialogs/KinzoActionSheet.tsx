import { StyleSheet, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { haptic } from '#/platform/input/haptics';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import type { Icon } from '../icons/drawnIcon';
import { NimboOverlay } from '../overlay/NimboOverlay';
import { ChoiceButton } from './ChoiceButton';
import { ContentScroll } from './ContentScroll';
import { SheetHandle } from './SheetHandle';

export interface SheetAction {
  label: string;
  icon?: Icon;
  destructive?: boolean;
  onPress: () => void;
}

interface KinzoActionSheetProps {
  visible: boolean;
  onClose: () => void;
  title?: string;
  subtitle?: string;
  actions: readonly SheetAction[];
}

/** A menu of actions at the bottom of the window. In wide windows it is a card. */
export function KinzoActionSheet({ visible, onClose, title, subtitle, actions }: KinzoActionSheetProps) {
  const { width, height, isWide } = useResponsiveLayout();
  const insets = useSafeAreaInsets();
  const bottom = Math.max(insets.bottom, 12);
  const form = isWide
    ? [styles.card, { width: Math.min(width - 32, width > height ? 560 : 420), marginBottom: bottom + 12 }]
    : [styles.sheet, { paddingBottom: bottom + 6 }];

  return (
    <NimboOverlay
      visible={visible}
      onRequestClose={onClose}
      aria-label={title}
      surfaceStyle={[form, { maxHeight: height - insets.top - 24 }]}
    >
      <ContentScroll>
        <SheetHandle style={styles.handle} />
        {title ? (
          <Text role="heading" numberOfLines={2} style={styles.title}>
            {title}
          </Text>
        ) : null}
        {subtitle ? <Text style={styles.subtitle}>{subtitle}</Text> : null}
        <View style={styles.actions}>
          {actions.map((action, index) => (
            <ChoiceButton
              // biome-ignore lint/suspicious/noArrayIndexKey: two films or versions on a server can have the same name
              key={`${index}:${action.label}`}
              kind="action"
              label={action.label}
              icon={action.icon}
              destructive={action.destructive}
              onPress={() => {
                haptic('selection');
                onClose();
                action.onPress();
              }}
            />
          ))}
          <ChoiceButton kind="cancel" label={t('Cancel')} style={styles.cancel} onPress={onClose} />
        </View>
      </ContentScroll>
    </NimboOverlay>
  );
}

const styles = StyleSheet.create({
  sheet: {
    borderTopLeftRadius: radius.xl,
    borderTopRightRadius: radius.xl,
    borderTopWidth: 1,
    paddingHorizontal: 16,
    paddingTop: 10,
  },
  card: {
    alignSelf: 'center',
    borderRadius: radius.xl,
    borderWidth: 1,
    paddingHorizontal: 16,
    paddingTop: 10,
    paddingBottom: 18,
  },
  handle: { marginBottom: 14 },
  title: { color: '#fff', fontSize: 16, fontWeight: '700', textAlign: 'center', marginBottom: 2 },
  subtitle: { color: colors.textSecondary, fontSize: 13, textAlign: 'center', marginBottom: 6 },
  actions: { gap: 10, marginTop: 10 },
  cancel: { marginTop: 2 },
});
