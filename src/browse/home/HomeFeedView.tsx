import { LegendList, type LegendListRef } from '@legendapp/list/react-native';
import { type ReactElement, useRef, useState } from 'react';
import { type NativeScrollEvent, type NativeSyntheticEvent, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useSettings } from '#/core/settings/SettingsProvider';
import { t } from '#/i18n/messages';
import { hasFinePointer } from '#/platform/input/pointer';
import { focusInsets, OWN_LAYER } from '#/platform/views/viewStyles';
import { PullToRefresh } from '#/ui/controls/PullToRefresh';
import { RoundButton } from '#/ui/form/RoundButton';
import { RefreshCw, Users } from '#/ui/icons/icons';
import { tabBarClearance } from '#/ui/layout/tabBarSize';
import { useIgnoreEarlyPresses } from '#/ui/layout/useIgnoreEarlyPresses';
import { useRootNavigation } from '#/ui/navigation/routes';
import { FestiveScope } from '#/ui/winter/FestiveScope';
import { useSnowScroll, WinterSnow } from '#/ui/winter/WinterSnow';
import { ContinueMenu } from './continue/ContinueMenu';
import { useSharedContinueFeed } from './continue/useContinueFeed';
import { ContinueRow, EnteringRow, TitleRow } from './HomeRows';
import { HomeWithoutTitles, WithoutAddonRows } from './HomeStates';
import type { HomeListEntry } from './homeFeed';
import type { HomeFeed } from './useHomeData';

interface HomeFeedViewProps {
  feed: HomeFeed;
  hero: ReactElement | null;
  heroHeight: number;
  rowHeight: number;
  /** Maximum width of a row. */
  rowWidth: number;
  edge: number;
}

const keyOf = (entry: HomeListEntry) => (typeof entry === 'string' ? entry : entry.id);

/** Home's layout: the hero, the rows below it, and the buttons at the top. */
export function HomeFeedView({ feed, hero, heroHeight, rowHeight, rowWidth, edge }: HomeFeedViewProps) {
  const navigation = useRootNavigation();
  const insets = useSafeAreaInsets();
  const showsFriends = useSettings(({ settings }) => settings.showFriendsOnHome !== false);
  const { scrollY, scrollProps } = useSnowScroll();
  const [isHeroGone, setHeroGone] = useState(false);
  const onScroll = (event: NativeSyntheticEvent<NativeScrollEvent>) => {
    scrollProps.onScroll(event);
    setHeroGone(event.nativeEvent.contentOffset.y > (hero ? heroHeight : 0));
  };
  const [seen] = useState(() => new Set<string>());
  const { entries, menuOf, closeMenu } = useSharedContinueFeed();
  const hasContinue = entries.length > 0;
  // The buttons scroll with the page, so that they don't cover the rows.
  const buttons = (
    <View style={[styles.buttons, { top: insets.top + 8, end: edge }]}>
      {hasFinePointer() && <RoundButton icon={RefreshCw} label={t('Refresh')} hitSlop={0} onPress={feed.onRefresh} />}
      {showsFriends && (
        <RoundButton icon={Users} label={t('Friends')} hitSlop={8} onPress={() => navigation.navigate('Friends')} />
      )}
    </View>
  );
  const clearance = tabBarClearance(insets.bottom);
  const rows = feed.listData.filter((entry) => entry !== 'hero' && (entry !== 'continue' || hasContinue));
  const list = useRef<LegendListRef>(null);
  // During the first load, rows move too often to ignore presses each time.
  useIgnoreEarlyPresses(list, rows, keyOf, isHeroGone || !feed.hasLateRows);

  return (
    <FestiveScope>
      <View style={styles.screen}>
        <WinterSnow fill scrollY={scrollY} />
        <PullToRefresh refreshing={feed.refreshing} onRefresh={feed.onRefresh} offset={insets.top + 24}>
          <LegendList
            ref={list}
            {...scrollProps}
            onScroll={onScroll}
            data={rows}
            // Keeps the scroll position when a slow add-on's rows are inserted above it.
            maintainVisibleContentPosition={{ data: isHeroGone }}
            // Entries re-render only if they or this value change.
            extraData={rowWidth}
            keyExtractor={keyOf}
            estimatedItemSize={rowHeight}
            estimatedHeaderSize={hero ? heroHeight : 0}
            drawDistance={600}
            showsVerticalScrollIndicator={false}
            style={[styles.list, focusInsets({ bottom: clearance })]}
            contentContainerStyle={{ paddingBottom: clearance }}
            ListHeaderComponent={
              <View style={!hero && { height: insets.top + 56 }}>
                {hero}
                {buttons}
              </View>
            }
            ListEmptyComponent={hero ? null : <HomeWithoutTitles />}
            ListFooterComponent={feed.hasAddonTitles ? null : <WithoutAddonRows feed={feed} />}
            renderItem={({ item, index }: { item: HomeListEntry; index: number }) => (
              <EnteringRow id={keyOf(item)} index={index} seen={seen} width={rowWidth}>
                {typeof item === 'string' ? (
                  <ContinueRow />
                ) : item.continueItems ? (
                  <ContinueRow row={item} />
                ) : (
                  <TitleRow row={item} onEndReached={() => feed.onRowEndReached(item.id)} />
                )}
              </EnteringRow>
            )}
          />
        </PullToRefresh>
        <ContinueMenu entry={menuOf} onClose={closeMenu} />
      </View>
    </FestiveScope>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, overflow: 'hidden' },
  list: { flex: 1, ...OWN_LAYER },
  buttons: { position: 'absolute', flexDirection: 'row', gap: 10 },
});
