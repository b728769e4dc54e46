import { type StyleProp, StyleSheet, Text, type ViewStyle } from 'react-native';
import type { CastMember } from '#/addons/titles/catalogService';
import { CardStrip } from '#/cards/rows/CardStrip';
import { t } from '#/i18n/messages';
import { NimboIn } from '#/ui/motion/NimboIn';
import { useRootNavigation } from '#/ui/navigation/routes';
import { colors } from '#/ui/theme/colors';
import { DetailsSectionTitle } from '../DetailsSectionTitle';
import { useDetailsLayout } from '../detailsLayout';
import { CAST_CHIP_HEIGHT, CAST_CHIP_WIDTH, CAST_PHOTO, CastChipComponent } from './CastChip';

const MAX_NAMES = 8;

interface CastSectionProps {
  cast: readonly CastMember[];
  /** The add-on's cast, used if the backend has none. */
  names: readonly string[] | undefined;
  style: StyleProp<ViewStyle>;
}

export function CastSection({ cast, names, style }: CastSectionProps) {
  const navigation = useRootNavigation();
  const { edge } = useDetailsLayout();
  if (cast.length === 0 && !names?.length) return null;
  const title = t('Cast');
  const open = ({ id }: CastMember) => navigation.navigate('Person', { id });
  return (
    <NimboIn index={5} style={style}>
      <DetailsSectionTitle title={title} style={{ paddingHorizontal: edge }} />
      {cast.length > 0 ? (
        <CardStrip
          title={title}
          items={cast}
          // An actor with two roles is listed twice, with the same id.
          keyOf={({ id }, index) => `${id}:${index}`}
          cardWidth={CAST_CHIP_WIDTH}
          height={CAST_CHIP_HEIGHT}
          pictureHeight={CAST_PHOTO}
          gap={12}
          edgePadding={edge}
          renderCard={(member) => <CastChipComponent member={member} onPress={open} />}
        />
      ) : (
        <Text style={[styles.names, { paddingHorizontal: edge }]}>{names?.slice(0, MAX_NAMES).join(', ')}</Text>
      )}
    </NimboIn>
  );
}

const styles = StyleSheet.create({ names: { color: colors.textSecondary, fontSize: 14, lineHeight: 21 } });
