import { StyleSheet, Text } from 'react-native';
import type { CastMember } from '#/addons/titles/catalogService';
import { NimboImage } from '#/cards/artwork/NimboImage';
import { scaleForTablet } from '#/cards/artwork/scaleForTablet';
import { t } from '#/i18n/messages';
import { WIDE_HOVER_EFFECT } from '#/platform/views/viewStyles';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { colors } from '#/ui/theme/colors';
import { radius } from '#/ui/theme/layoutTokens';
import { initialsOf } from './personFormat';

export const CAST_CHIP_WIDTH = scaleForTablet(84);
export const CAST_PHOTO = scaleForTablet(56);
/** Fits a name of two lines. */
export const CAST_CHIP_HEIGHT = CAST_PHOTO + scaleForTablet(56);

interface CastChipProps {
  member: CastMember;
  onPress: (member: CastMember) => void;
}

export function CastChipComponent({ member, onPress }: CastChipProps) {
  const { id, name, profileUrl } = member;
  const character = member.character?.trim();
  return (
    <NimboPressable
      {...WIDE_HOVER_EFFECT}
      role="button"
      accessibilityHint={character ? t('{name} as {character}', { name, character }) : undefined}
      haptic="selection"
      onPress={() => onPress(member)}
      style={styles.chip}
    >
      <NimboImage
        uri={profileUrl}
        recyclingKey={`person-${id}`}
        transition={200}
        fallbackLabel={initialsOf(name)}
        style={styles.photo}
      />
      <Text numberOfLines={2} style={styles.name}>
        {name}
      </Text>
      {!!character && (
        <Text numberOfLines={1} style={styles.character}>
          {character}
        </Text>
      )}
    </NimboPressable>
  );
}

const styles = StyleSheet.create({
  chip: { width: CAST_CHIP_WIDTH, alignItems: 'center', borderRadius: radius.md },
  photo: { width: CAST_PHOTO, height: CAST_PHOTO, borderRadius: radius.full },
  name: { marginTop: 7, color: colors.text, fontSize: 12, lineHeight: 16, fontWeight: '600', textAlign: 'center' },
  character: { marginTop: 1, color: colors.textSecondary, fontSize: 11, lineHeight: 15, textAlign: 'center' },
});
