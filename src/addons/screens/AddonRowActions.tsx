import { type GestureResponderEvent, Pressable, Text, View } from 'react-native';
import { t } from '#/i18n/messages';
import { accessibleLabel } from '#/ui/controls/accessibleLabel';
import type { Icon } from '#/ui/icons/drawnIcon';
import { ChevronDown, ChevronUp, RotateCcw, Settings2, Trash2 } from '#/ui/icons/icons';
import { withAlpha } from '#/ui/theme/colors';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';

interface AddonRowActionsProps {
  name: string;
  canMoveUp: boolean;
  canMoveDown: boolean;
  configurable: boolean;
  updating: boolean;
  onMoveUp: (event: GestureResponderEvent) => void;
  onMoveDown: (event: GestureResponderEvent) => void;
  onConfigure: () => void;
  onUpdate: () => void;
  onRemove: () => void;
}

export function AddonRowActions({ name, canMoveUp, canMoveDown, configurable, updating, ...on }: AddonRowActionsProps) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.row}>
      <Action
        icon={ChevronUp}
        label={t('Up')}
        spoken={t('Move {name} up', { name })}
        disabled={!canMoveUp}
        onPress={on.onMoveUp}
      />
      <Action
        icon={ChevronDown}
        label={t('Down')}
        spoken={t('Move {name} down', { name })}
        disabled={!canMoveDown}
        onPress={on.onMoveDown}
      />
      {configurable && (
        <Action
          icon={Settings2}
          label={t('Settings')}
          spoken={t('Open settings for {name}', { name })}
          onPress={on.onConfigure}
        />
      )}
      <Action
        icon={RotateCcw}
        label={t(updating ? 'Updating' : 'Update')}
        spoken={t('Update {name}', { name })}
        disabled={updating}
        onPress={on.onUpdate}
      />
      <Action icon={Trash2} label={t('Remove')} spoken={t('Remove {name}', { name })} danger onPress={on.onRemove} />
    </View>
  );
}

interface ActionProps {
  icon: Icon;
  label: string;
  spoken: string;
  disabled?: boolean;
  danger?: boolean;
  onPress: (event: GestureResponderEvent) => void;
}

function Action({ icon: ActionIcon, label, spoken, disabled = false, danger = false, onPress }: ActionProps) {
  const styles = useThemedStyles(themedStyles);
  const { error, text } = useThemeColors();
  const color = danger ? error : text;
  return (
    <Pressable
      role="button"
      aria-label={accessibleLabel(label, spoken)}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.action,
        danger && styles.danger,
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      <ActionIcon size={20} color={color} />
      <Text numberOfLines={1} style={[styles.label, { color }]}>
        {label}
      </Text>
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  row: { flexDirection: 'row', gap: 4 },
  action: {
    flex: 1,
    minWidth: 44,
    minHeight: 56,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 4,
    paddingHorizontal: 2,
    paddingVertical: 8,
    borderRadius: 12,
    backgroundColor: colors.buttonSlate,
  },
  danger: { backgroundColor: withAlpha(colors.error, 0.1) },
  pressed: { opacity: 0.6 },
  disabled: { opacity: 0.35 },
  label: { fontSize: 11, fontWeight: '600' },
}));
