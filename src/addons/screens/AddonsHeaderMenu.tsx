import { Pressable, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { Ellipsis } from '#/ui/icons/icons';
import { NimboOverlay } from '#/ui/overlay/NimboOverlay';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface HeaderMenuAction {
  key: string;
  label: string;
  onPress: () => void;
  disabled?: boolean;
}

interface AddonsHeaderMenuProps {
  visible: boolean;
  onOpen: () => void;
  onClose: () => void;
  actions: readonly HeaderMenuAction[];
}

export function AddonsHeaderMenu({ visible, onOpen, onClose, actions }: AddonsHeaderMenuProps) {
  const styles = useThemedStyles(themedStyles);
  const { text } = useThemeColors();
  return (
    <>
      <Pressable
        role="button"
        aria-label={t('More addon actions')}
        aria-expanded={visible}
        onPress={onOpen}
        style={({ pressed }) => [styles.trigger, pressed && styles.pressed]}
      >
        <Ellipsis size={22} color={text} />
      </Pressable>
      <NimboOverlay
        visible={visible}
        onRequestClose={onClose}
        variant="dialog"
        aria-label={t('More addon actions')}
        surfaceStyle={styles.menu}
      >
        {actions.map(({ key, label, onPress, disabled = false }, index) => (
          <View key={key}>
            {index > 0 && <View style={styles.line} />}
            <Pressable
              role="button"
              aria-label={label}
              disabled={disabled}
              onPress={() => {
                onClose();
                onPress();
              }}
              style={({ pressed }) => [styles.item, pressed && styles.pressedItem, disabled && styles.disabled]}
            >
              <Text style={styles.label}>{label}</Text>
            </Pressable>
          </View>
        ))}
      </NimboOverlay>
    </>
  );
}

const themedStyles = themed((colors) => ({
  trigger: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center', borderRadius: radius.full },
  pressed: { opacity: 0.6 },
  menu: { width: 280, maxWidth: '90%', paddingVertical: 6, borderRadius: radius.xl, borderWidth: 1 },
  line: { height: 1, marginHorizontal: spacing.lg, backgroundColor: colors.border },
  item: { minHeight: 48, justifyContent: 'center', paddingHorizontal: spacing.xl, paddingVertical: 10 },
  pressedItem: { backgroundColor: 'rgba(255, 255, 255, 0.06)' },
  disabled: { opacity: 0.4 },
  label: { color: colors.text, fontSize: 15, fontWeight: '600' },
}));
