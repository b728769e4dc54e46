/*
 * Draws the profile avatars and tracker logos in the sizes and shapes that need comparing. The
 * groups of icons come from the avatar modules, so an icon added there appears here by itself.
 * Named sets a caption under a picture, and the sections do the rest of the layout.
 */
import { StyleSheet, Text, View } from 'react-native';
import { CurrentsAvatar } from '#/cards/avatars/CurrentsAvatar';
import { CURATED, formatKey } from '#/cards/avatars/currentsAvatars';
import { MARKS } from '#/cards/avatars/currentsMarks';
import { DORBY_GROUPS, dorbyIconsByGroup, iconKey } from '#/cards/avatars/dorbyAvatars';
import { ProfileAvatar } from '#/cards/avatars/ProfileAvatar';
import { t } from '#/i18n/messages';
import { RowTrackerLogo, TrackerLogo } from '#/library/trackers/TrackerLogo';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

/**
 * The constant tuple keeps the kinds as literal types. They are drawn three times over: at a
 * height of 64, at the default size, and as row logos in a slot 32 wide. Keys may repeat between
 * these, since each map is a list of its own to React.
 */
const TRACKERS = ['simkl-logo', 'pindle-mark'] as const;

export default function Avatars() {
  // Each group comes twice, large with names and then at 32 with a radius of 16, half the size and
  // thus a circle. The colour rows do the same with 64 and 32. In the older set, marks and curated
  // looks are paired by position: the third mark takes everything but its mark from the third
  // look, so there must be at least as many looks as marks. The last section includes a profile
  // without an image, to show what stands in for one.
  return (
    <>
      {DORBY_GROUPS.map(({ id, label }) => (
        <Section key={id} title={label}>
          <Examples>
            {dorbyIconsByGroup(id).map((icon) => (
              <Named key={iconKey(icon)} name={t(icon.label)}>
                <ProfileAvatar profile={{ avatarImage: iconKey(icon) }} size={160} />
              </Named>
            ))}
          </Examples>
          <Examples>
            {dorbyIconsByGroup(id).map((icon) => (
              <ProfileAvatar key={iconKey(icon)} profile={{ avatarImage: iconKey(icon) }} size={32} borderRadius={16} />
            ))}
          </Examples>
        </Section>
      ))}
      <Section title="Every colour">
        {DORBY_GROUPS.flatMap(({ id }) => dorbyIconsByGroup(id)).map((icon) => (
          <View key={iconKey(icon)} style={styles.colors}>
            {icon.colors.map((color) => (
              <ProfileAvatar
                key={color.id}
                profile={{ avatarImage: iconKey(icon, color) }}
                size={64}
                borderRadius={32}
              />
            ))}
          </View>
        ))}
      </Section>
      <Section title="The older set">
        <Examples>
          {Object.entries(MARKS).map(([id, mark], index) => (
            <Named key={id} name={mark.label}>
              <CurrentsAvatar
                value={formatKey({ ...CURATED[index]!, mark: id })}
                size={160}
                borderRadius={35}
                bare={false}
              />
            </Named>
          ))}
        </Examples>
      </Section>
      <Section title="Trackers">
        <Examples>
          {TRACKERS.map((kind) => (
            <TrackerLogo key={kind} logo={{ kind }} height={64} />
          ))}
          {TRACKERS.map((kind) => (
            <TrackerLogo key={kind} logo={{ kind }} />
          ))}
          {TRACKERS.map((kind) => (
            <View key={kind} style={styles.slot}>
              <RowTrackerLogo logo={{ kind }} />
            </View>
          ))}
        </Examples>
      </Section>
      <Section title="Without the square">
        <Examples>
          <ProfileAvatar profile={{ avatarImage: 'kz2:classic:happy:rose' }} bare />
          <ProfileAvatar profile={{}} bare />
        </Examples>
      </Section>
    </>
  );
}

/**
 * The caller sets the key on Named and not on the picture, because Named is the element that the
 * list repeats.
 */
function Named({ name, children }: { name: string; children: React.ReactNode }) {
  const { textMuted } = useThemeColors();
  return (
    <View style={styles.named}>
      {children}
      <Text style={[styles.name, { color: textMuted }]}>{name}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  named: { alignItems: 'center', gap: 6 },
  name: { fontFamily: 'Figtree', fontSize: 12 },
  slot: { width: 32, alignItems: 'center' },
  colors: { flexDirection: 'row', gap: 8 },
});
