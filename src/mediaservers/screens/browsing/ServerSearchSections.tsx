import { StyleSheet, View } from 'react-native';
import type { CatalogItem } from '#/addons/addonTypes';
import { metahubPosterUrl } from '#/cards/artwork/imageAddresses';
import MediaRow from '#/cards/rows/MediaRow';
import { omitNullish } from '#/core/values/records';
import { t } from '#/i18n/messages';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { imdbOfServerItem, type ServerItem } from '../../rules/serverItems';
import { MS_TEXT } from '../../rules/serverTexts';
import { MediaServerLogo } from '../MediaServerLogo';
import { unmatchedId } from './shownItems';
import type { SearchSection } from './useMediaServerSearch';
import { useServerItemOpener } from './useServerItemOpener';

const cardId = (item: ServerItem) => imdbOfServerItem(item) ?? unmatchedId(item);

function cardOf(client: MediaServerClient, item: ServerItem): CatalogItem {
  const imdbId = imdbOfServerItem(item);
  return {
    id: cardId(item),
    type: item.Type === 'Movie' ? 'movie' : 'series',
    name: item.Name ?? '',
    ...omitNullish({
      poster: item.ImageTags?.Primary ? client.imageUrl(item.Id) : imdbId && metahubPosterUrl(imdbId),
      releaseInfo: imdbId ? item.ProductionYear?.toString() : MS_TEXT.unmatchedMeta,
    }),
  };
}

/** A row of results for each server, without duplicates. */
export function ServerSearchSections({ sections }: { sections: readonly SearchSection[] }) {
  const { openServerItem, sheet } = useServerItemOpener();
  return (
    <>
      {sections.map(({ entry, client, items }) => {
        const title = t('On {name}', { name: entry.name });
        const itemOf = (id: string) => items.find((item) => cardId(item) === id)!;
        return (
          <View key={entry.id} role="group" aria-label={title} style={styles.section}>
            <MediaRow
              title={title}
              titleLogo={
                <View style={styles.logo}>
                  <MediaServerLogo flavor={entry.type} size={20} />
                </View>
              }
              items={[...new Set(items.map(cardId))].map((id) => cardOf(client, itemOf(id)))}
              onItemPress={({ id }) => openServerItem(client, entry, itemOf(id))}
            />
          </View>
        );
      })}
      {sheet}
    </>
  );
}

const styles = StyleSheet.create({ section: { paddingBottom: 12 }, logo: { marginEnd: 8 } });
