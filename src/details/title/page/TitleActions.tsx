import { useState } from 'react';
import { Text, useWindowDimensions, View } from 'react-native';
import { isMovieOrSeriesType } from '#/addons/titles/titleTypes';
import { isoTime } from '#/core/values/times';
import { t } from '#/i18n/messages';
import { useLibrary, useLibraryStore } from '#/library/LibraryProvider';
import { isLibraryEntry } from '#/library/titles/libraryRows';
import { requestPersistentStorage } from '#/platform/storage/store';
import { NimboPressable } from '#/ui/controls/NimboPressable';
import { Check, MoreHorizontal, Play, Plus } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useDetailsLayout } from '../../detailsLayout';
import { playButtonLabel, unreleasedLabel } from '../detailsResume';
import { libraryEntryOf } from '../titleInfo';
import { playLaunch, premiereOf, resumeTargetOf, type ShownTitle } from '../titleLaunch';
import { ActionPill } from './ActionPill';
import { PartyButton } from './PartyButton';
import { actionStyles } from './pageStyles';
import { TitleMenu } from './TitleMenu';

/** With a longer Play label or in a narrower window, the pills don't fit beside the Play button. */
const MAX_LETTERS_BESIDE_PILLS = 7;
const MIN_WIDTH_BESIDE_PILLS = 380;

export function TitleActions({ title }: { title: ShownTitle }) {
  const { type, trackingId } = title;
  const styles = useThemedStyles(themedStyles);
  const { text, textDark } = useThemeColors();
  const { hasFreeLine } = useDetailsLayout();
  const navigation = useRootNavigation();
  const library = useLibraryStore();
  const saved = useLibrary((state) => state.library.find(({ imdbId }) => imdbId === trackingId));
  const [isMenuOpen, setMenuOpen] = useState(false);
  const shared = actionStyles(hasFreeLine);
  const target = resumeTargetOf(title);
  const launch = playLaunch(title, target);
  const playLabel = launch
    ? playButtonLabel(target?.row, target?.episode?.video)
    : unreleasedLabel({ released: premiereOf(title) ?? title.meta.released }, title.now);
  const { width } = useWindowDimensions();
  const leavesRoom = width >= MIN_WIDTH_BESIDE_PILLS && playLabel.length <= MAX_LETTERS_BESIDE_PILLS;
  const takesWholeLine = !hasFreeLine && (Boolean(target) || !leavesRoom);
  const inLibrary = saved !== undefined && isLibraryEntry(saved);
  const isFilmOrSeries = isMovieOrSeriesType(type);

  const play = () => {
    if (launch) navigation.navigate('Streams', launch);
  };
  const toggleSaved = () => {
    const entry = libraryEntryOf(title, isoTime(Date.now()));
    if (!entry) return;
    if (inLibrary) {
      library.getState().removeFromLibrary(entry.imdbId);
      return;
    }
    library.getState().addToLibrary({ ...entry, watchlist: true });
    requestPersistentStorage();
  };

  return (
    <View style={shared.row}>
      <NimboPressable
        role="button"
        aria-label={playLabel}
        testID="title-play-button"
        haptic="light"
        disabled={!launch}
        onPress={play}
        style={[shared.play, styles.button, styles.play, takesWholeLine && styles.wholeLine, !launch && styles.notOut]}
      >
        {launch && <Play size={16} color={textDark} />}
        <Text numberOfLines={1} style={styles.playText}>
          {playLabel}
        </Text>
      </NimboPressable>
      {(isFilmOrSeries || trackingId !== null) && (
        <ActionPill
          icon={inLibrary ? Check : Plus}
          text={inLibrary ? t('In Library') : t('Library')}
          label={inLibrary ? t('Remove from Library') : t('Add to Library')}
          isOn={inLibrary}
          disabled={trackingId === null}
          onPress={toggleSaved}
        />
      )}
      {isFilmOrSeries && <PartyButton title={title} />}
      <NimboPressable
        role="button"
        aria-label={t('More title actions')}
        onPress={() => setMenuOpen(true)}
        style={[shared.menu, styles.button]}
      >
        <MoreHorizontal size={20} color={text} />
      </NimboPressable>
      <TitleMenu title={title} target={target} saved={saved} visible={isMenuOpen} onClose={() => setMenuOpen(false)} />
    </View>
  );
}

const themedStyles = themed((colors) => ({
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  play: { maxWidth: '100%', gap: 7, paddingHorizontal: 18, backgroundColor: colors.primary },
  wholeLine: { width: '100%' },
  notOut: { opacity: 0.6 },
  playText: { flexShrink: 1, color: colors.textDark, fontSize: 15, fontWeight: '800' },
}));
