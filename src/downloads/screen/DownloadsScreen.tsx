import { LegendList } from '@legendapp/list/react-native';
import { useState } from 'react';
import { Text, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { t } from '#/i18n/messages';
import { EmptyList } from '#/ui/controls/EmptyList';
import { DownloadCloud } from '#/ui/icons/icons';
import { useResponsiveLayout } from '#/ui/layout/useResponsiveLayout';
import { BackButton } from '#/ui/navigation/BackButton';
import { spacing } from '#/ui/theme/layoutTokens';
import { themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { useDownloads } from '../DownloadProvider';
import { type DownloadGroup, regroupDownloads } from '../downloadPresentation';
import type { DownloadsState } from '../downloadsState';
import { DownloadCard } from './DownloadCard';
import { summaryText } from './downloadFormat';

/** In a wider column, a row's buttons would be too far from its name. */
const WIDEST_COLUMN = 820;

function createGroupsSelector() {
  let shown: DownloadGroup[] = [];
  return ({ downloads }: DownloadsState) => {
    shown = regroupDownloads(shown, downloads);
    return shown;
  };
}

export function DownloadsScreen() {
  const styles = useThemedStyles(themedStyles);
  const insets = useSafeAreaInsets();
  const { contentMaxWidth } = useResponsiveLayout();
  const [selectGroups] = useState(createGroupsSelector);
  const groups = useDownloads(selectGroups);
  const summary = useDownloads(({ downloads }) => summaryText(downloads));
  const maxWidth = Math.min(contentMaxWidth, WIDEST_COLUMN);

  return (
    <View style={[styles.screen, { paddingTop: insets.top }]}>
      <View style={[styles.column, styles.header, { maxWidth }]}>
        <BackButton />
        <Text role="heading" style={styles.title}>
          {t('Downloads')}
        </Text>
        <View style={styles.balance} />
      </View>
      {groups.length === 0 ? (
        <EmptyList
          large
          icon={DownloadCloud}
          title={t('Nothing saved offline yet.')}
          text={t('Downloads you save show up here. Open a movie or episode, pick a source and tap Download.')}
          style={styles.empty}
        />
      ) : (
        <>
          {/* Always rendered, so that the list doesn't move when the first download ends. */}
          <Text role="status" style={styles.summary}>
            {summary}
          </Text>
          <LegendList
            data={groups}
            extraData={maxWidth}
            keyExtractor={({ imdbId }: DownloadGroup) => imdbId}
            estimatedItemSize={190}
            recycleItems={false}
            style={styles.list}
            contentContainerStyle={{ paddingBottom: insets.bottom + spacing.xl }}
            renderItem={({ item }: { item: DownloadGroup }) => (
              <View style={[styles.column, { maxWidth }]}>
                <DownloadCard group={item} />
              </View>
            )}
          />
        </>
      )}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  screen: { flex: 1, backgroundColor: colors.darkBackground },
  column: { width: '100%', alignSelf: 'center', paddingHorizontal: spacing.lg },
  header: { flexDirection: 'row', alignItems: 'center', paddingTop: spacing.lg },
  title: { flex: 1, color: colors.text, fontSize: 20, fontWeight: '800', textAlign: 'center' },
  balance: { width: 40 },
  summary: { height: 18, marginBottom: spacing.md, color: colors.textSecondary, fontSize: 13, textAlign: 'center' },
  list: { flex: 1 },
  empty: { flex: 1, justifyContent: 'center', paddingHorizontal: 32, paddingBottom: 80 },
}));
