import { useState } from 'react';
import { Pressable, Text, View } from 'react-native';
import {
  DORBY_GROUPS,
  dorbyIconsByGroup,
  dorbyLabel,
  iconId,
  iconKey,
  lookupDorby,
} from '#/cards/avatars/dorbyAvatars';
import { ProfileAvatar } from '#/cards/avatars/ProfileAvatar';
import { t } from '#/i18n/messages';
import { radius, spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { keyOfIcon } from './profileDraft';

interface DorbyPickerProps {
  /** The chosen avatar. Nothing is selected for an old avatar, which has no icon in the catalogue. */
  value: string;
  onChange: (key: string) => void;
}

interface DorbyIconPickerProps extends DorbyPickerProps {
  /** The saved avatar of the profile. Choosing its icon again restores its colour. */
  keepKey: string | undefined;
  width: number;
}

const IN_ROW = 5;
const GAP = 10;
const STRIP = { option: 42, inset: 6, gap: 8 };

/** Not a themed style, which would widen the gaps on tablets and wrap the fifth option. */
const rowOfFive = (size: number, gap: number) => ({ width: IN_ROW * size + (IN_ROW - 1) * gap, gap });

export function DorbyIconPicker({ value, onChange, keepKey, width }: DorbyIconPickerProps) {
  const styles = useThemedStyles(themedStyles);
  const [groups] = useState(() =>
    DORBY_GROUPS.map((group) => ({ ...group, icons: dorbyIconsByGroup(group.id) })).filter(
      ({ icons }) => icons.length > 0,
    ),
  );
  const current = lookupDorby(value);
  const optionSize = Math.min(72, Math.floor((Math.max(200, width) - (IN_ROW - 1) * GAP) / IN_ROW));
  return (
    <View style={styles.picker}>
      {groups.map(({ id, label, icons }) => (
        <View key={id}>
          <Text role="heading" aria-level={2} style={styles.header}>
            {label}
          </Text>
          <View role="radiogroup" aria-label={label} style={[styles.options, rowOfFive(optionSize, GAP)]}>
            {icons.map((icon) => {
              const isSelected = current !== null && iconId(current.icon) === iconId(icon);
              return (
                <AvatarOption
                  key={iconId(icon)}
                  avatarKey={isSelected ? value : iconKey(icon)}
                  label={t(icon.label)}
                  isSelected={isSelected}
                  size={optionSize}
                  inset={GAP}
                  onPress={() => {
                    if (!isSelected) onChange(keyOfIcon(icon, value, keepKey));
                  }}
                />
              );
            })}
          </View>
        </View>
      ))}
    </View>
  );
}

/** The colours of the chosen icon, if it has several. */
export function DorbyColorPicker({ value, onChange }: DorbyPickerProps) {
  const styles = useThemedStyles(themedStyles);
  const current = lookupDorby(value);
  const colors = current?.icon.colors ?? [];
  if (!current || colors.length < 2) return null;
  return (
    <View>
      <Text role="heading" aria-level={2} style={[styles.header, styles.stripHeader]}>
        {t('Colour')}
      </Text>
      <View
        role="radiogroup"
        aria-label={t('Colour')}
        style={[styles.options, styles.strip, rowOfFive(STRIP.option, STRIP.gap)]}
      >
        {colors.map((color) => {
          const key = iconKey(current.icon, color);
          return (
            <AvatarOption
              key={key}
              avatarKey={key}
              label={dorbyLabel(key)}
              isSelected={key === value}
              size={STRIP.option}
              inset={STRIP.inset}
              onPress={() => onChange(key)}
            />
          );
        })}
      </View>
    </View>
  );
}

interface AvatarOptionProps {
  avatarKey: string;
  label: string;
  isSelected: boolean;
  size: number;
  /** Padding around the avatar. */
  inset: number;
  onPress: () => void;
}

function AvatarOption({ avatarKey, label, isSelected, size, inset, onPress }: AvatarOptionProps) {
  const styles = useThemedStyles(themedStyles);
  const avatarSize = size - inset;
  return (
    <Pressable
      role="radio"
      aria-label={label}
      aria-checked={isSelected}
      onPress={onPress}
      style={({ pressed }) => [
        styles.option,
        { width: size, height: size },
        isSelected && styles.selected,
        pressed && styles.pressed,
      ]}
    >
      <ProfileAvatar profile={{ avatarImage: avatarKey }} size={avatarSize} borderRadius={avatarSize / 2} />
    </Pressable>
  );
}

const themedStyles = themed((colors) => ({
  picker: { gap: spacing.lg },
  header: { marginBottom: spacing.sm, color: colors.textSecondary, fontSize: 13, fontWeight: '700' },
  stripHeader: { textAlign: 'center' },
  options: { flexDirection: 'row', flexWrap: 'wrap', alignSelf: 'center' },
  strip: { justifyContent: 'center' },
  option: {
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1.5,
    borderColor: 'transparent',
    borderRadius: radius.full,
  },
  selected: { borderColor: colors.primary, backgroundColor: colors.primaryMuted },
  pressed: { opacity: 0.6 },
}));
