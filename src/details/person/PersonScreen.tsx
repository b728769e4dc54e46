import { useState } from 'react';
import { ScrollView, Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { catalogService, type PersonDetails } from '#/addons/titles/catalogService';
import { useAllowedItems } from '#/browse/useAllowedTitles';
import { NimboImage } from '#/cards/artwork/NimboImage';
import MediaRow from '#/cards/rows/MediaRow';
import { useWhenOnline } from '#/core/requests/useWhenOnline';
import { useLoaded } from '#/core/useLoaded';
import { t } from '#/i18n/messages';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { User } from '#/ui/icons/icons';
import { NimboAurora } from '#/ui/motion/NimboAurora';
import { NimboIn } from '#/ui/motion/NimboIn';
import { NimboSkeleton } from '#/ui/motion/skeletons';
import { useRootNavigation, useRouteParams } from '#/ui/navigation/routes';
import { useTrimBrowseChain } from '#/ui/navigation/useTrimBrowseChain';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { DetailsNotice } from '../DetailsNotice';
import { useDetailsLayout } from '../detailsLayout';
import { FloatingBackButton } from '../FloatingBackButton';
import { formatPersonLifeLine, initialsOf, knownForTitles } from './personFormat';

const PHOTO = 132;
const CONTENT_TOP = 56;
const BIOGRAPHY_LINES = 5;
const LONG_BIOGRAPHY = 280;

export function PersonScreen() {
  const styles = useThemedStyles(themedStyles);
  const { id } = useRouteParams<'Person'>();
  const [tries, setTries] = useState(0);
  const person = useLoaded(`${id} ${tries}`, () => catalogService.getPerson(Number(id)));
  useWhenOnline(() => {
    if (person === null) setTries(tries + 1);
  });
  useTrimBrowseChain();
  return (
    <View style={styles.screen}>
      {person !== null && <NimboAurora intensity={0.7} />}
      <FloatingBackButton />
      {person === undefined && <PersonSkeleton />}
      {person === null && <DetailsNotice icon={User} text={t('We could not find this person.')} />}
      {person && <PersonPage key={id} person={person} />}
    </View>
  );
}

function PersonSkeleton() {
  const styles = useThemedStyles(themedStyles);
  const { top } = useSafeAreaInsets();
  const { edge } = useDetailsLayout();
  return (
    <View
      role="progressbar"
      aria-label={t('Loading')}
      style={[styles.skeleton, { paddingTop: top + CONTENT_TOP, paddingHorizontal: edge }]}
    >
      <NimboSkeleton width={PHOTO} height={PHOTO} borderRadius={radius.full} />
      <NimboSkeleton width={180} height={26} style={styles.further} />
      <NimboSkeleton width={240} height={14} />
      <NimboSkeleton width="100%" height={14} style={styles.further} />
      <NimboSkeleton width="100%" height={14} />
      <NimboSkeleton width="70%" height={14} style={styles.atStart} />
    </View>
  );
}

function PersonPage({ person }: { person: PersonDetails }) {
  const styles = useThemedStyles(themedStyles);
  const navigation = useRootNavigation();
  const { top } = useSafeAreaInsets();
  const { edge } = useDetailsLayout();
  const [isExpanded, setExpanded] = useState(false);
  const { name, profileUrl, knownFor } = person;
  const lifeLine = formatPersonLifeLine(person.birthday, person.deathday, person.placeOfBirth);
  const biography = person.biography?.trim();
  const titles = useAllowedItems(knownForTitles(person.credits ?? []));
  const column = { paddingHorizontal: edge };

  return (
    <ScrollView
      showsVerticalScrollIndicator={false}
      contentContainerStyle={[styles.content, { paddingTop: top + CONTENT_TOP }]}
    >
      <NimboIn index={0} style={[styles.head, column]}>
        <NimboImage
          uri={profileUrl}
          priority="high"
          transition={300}
          fallbackLabel={initialsOf(name)}
          style={styles.photo}
        />
        <Text role="heading" aria-level={1} style={styles.name}>
          {name}
        </Text>
        {!!knownFor && <Text style={styles.fact}>{knownFor}</Text>}
        {lifeLine && <Text style={styles.fact}>{lifeLine}</Text>}
      </NimboIn>
      {!!biography && (
        <NimboIn index={1} style={column}>
          <Text selectable numberOfLines={isExpanded ? undefined : BIOGRAPHY_LINES} style={styles.biography}>
            {biography}
          </Text>
          {biography.length > LONG_BIOGRAPHY && (
            <NimboPressable
              role="button"
              aria-expanded={isExpanded}
              haptic="selection"
              hitSlop={10}
              onPress={() => setExpanded(!isExpanded)}
              style={styles.atStart}
            >
              <Text style={styles.toggle}>{isExpanded ? t('Show less') : t('Read more')}</Text>
            </NimboPressable>
          )}
        </NimboIn>
      )}
      {titles.length > 0 && (
        <NimboIn index={2}>
          <MediaRow
            title={t('Known for')}
            items={titles}
            edgePadding={edge}
            onItemPress={({ id, type = 'movie' }) => navigation.push('Metadata', { id, type })}
          />
        </NimboIn>
      )}
    </ScrollView>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, overflow: 'hidden' },
  skeleton: { alignItems: 'center', gap: 10 },
  further: { marginTop: 10 },
  atStart: { alignSelf: 'flex-start' },
  content: { gap: 24, paddingBottom: 100 },
  head: { alignItems: 'center', gap: 6 },
  photo: { width: PHOTO, height: PHOTO, marginBottom: 12, borderRadius: radius.full },
  name: { color: colors.text, fontSize: 26, lineHeight: 32, fontWeight: '800', textAlign: 'center' },
  fact: { color: colors.textSecondary, fontSize: 14, lineHeight: 20, textAlign: 'center' },
  biography: { color: colors.iconStrong, fontSize: 15, lineHeight: 22 },
  toggle: { marginTop: 8, color: colors.primary, fontSize: 14, fontWeight: '700' },
}));
