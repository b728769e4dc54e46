import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { CatalogItem } from '#/addons/addonTypes';
import { useResponsiveLayout } from '#/app/useResponsiveLayout';
import { BadgePlate } from '#/cards/BadgePlate';
import { CardStrip } from '#/cards/CardStrip';
import { rowCardShape } from '#/cards/cardShape';
import { drawnUnits } from '#/cards/drawnUnits';
import { metahubPosterUrl } from '#/cards/imageAddresses';
import MediaCardComponent, { CARD_TEXT_HEIGHT, cardKey } from '#/cards/MediaCardComponent';
import { MEDIA_ROW_EDGE, MEDIA_ROW_GAP, mediaCardSize } from '#/cards/mediaCardSize';
import { NimboImage } from '#/cards/NimboImage';
import { RatingCluster } from '#/cards/RatingCluster';
import { RowHeading } from '#/cards/RowHeading';
import { CINEMETA_BASE_URL } from '#/core/constants';
import { httpRequest } from '#/platform/http';
import { Examples, Section } from '../Section';

function useTitles(catalog: string): CatalogItem[] {
  const [titles, setTitles] = useState<CatalogItem[]>([]);
  useEffect(() => {
    httpRequest({ url: `${CINEMETA_BASE_URL}/catalog/${catalog}.json` }).then((answer) =>
      setTitles(JSON.parse(answer.text()).metas),
    );
  }, [catalog]);
  return titles;
}

function Row({ title, items }: { title: string; items: CatalogItem[] }) {
  const layout = useResponsiveLayout();
  const shape = rowCardShape(items);
  const size = mediaCardSize(layout, shape);
  return (
    <View style={styles.row}>
      <RowHeading title={title} edgePadding={drawnUnits(MEDIA_ROW_EDGE)} source="Cinemeta" onViewMorePress={() => {}} />
      <CardStrip
        title={title}
        items={items}
        keyOf={cardKey}
        cardWidth={size.width}
        height={size.height + CARD_TEXT_HEIGHT}
        pictureHeight={size.height}
        gap={drawnUnits(MEDIA_ROW_GAP)}
        edgePadding={drawnUnits(MEDIA_ROW_EDGE)}
        renderCard={(item, place) => (
          <MediaCardComponent item={item} rowShape={shape} finished={place === 1} onPress={() => {}} />
        )}
      />
    </View>
  );
}

export default function Cards() {
  const films = useTitles('movie/top');
  const series = useTitles('series/top');
  return (
    <>
      <Row title="Popular films" items={films} />
      <Row title="Popular series" items={series} />
      <Row title="Wide" items={films.map((film) => ({ ...film, poster: undefined, posterShape: 'landscape' }))} />
      <Section title="Pictures">
        <Examples>
          <NimboImage uri={metahubPosterUrl('tt9910001')} style={styles.poster} />
          <NimboImage uri={metahubPosterUrl('tt9999999')} fallbackLabel="No picture anywhere" style={styles.poster} />
          <NimboImage style={styles.poster} />
        </Examples>
      </Section>
      <Section title="Badges">
        <Examples>
          <RatingCluster imdb="7.8" tmdb={7.84} />
          <RatingCluster imdb="0" tmdbPending />
          <BadgePlate />
        </Examples>
      </Section>
    </>
  );
}

const styles = StyleSheet.create({
  row: { marginHorizontal: -16, marginTop: 20 },
  poster: { width: 110, height: 165, borderRadius: 8 },
});
