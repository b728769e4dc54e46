import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, TextInput, View } from 'react-native';
import { useAddons } from '#/addons/AddonProvider';
import { addonService } from '#/addons/addonService';
import type { CatalogItem } from '#/addons/addonTypes';
import {
  buildHomeCatalogRows,
  clearCatalogCache,
  fetchCatalogRowsProgressive,
  searchCatalogs,
} from '#/addons/catalogs/catalogRowService';
import { rankSearchResults } from '#/addons/catalogs/searchRanking';
import { TrackingConsentDialog } from '#/addons/consent/TrackingConsentDialog';
import { useTrackingConsents } from '#/addons/consent/useTrackingConsents';
import { addonInstallFailure, addonInstallMessage } from '#/addons/links/addonInstallFailure';
import { parseAddonList } from '#/addons/links/addonLinks';
import { manifestTracking } from '#/addons/protocol/addonProtocolHelpers';
import { StateHolders } from '#/app/providers';
import { OverlayProvider } from '#/ui/overlay/OverlayProvider';

const HITS = 2000;

/** Hits as a broad search brings them: many half matches, and every third film in two catalogues. */
function manyHits(): CatalogItem[][] {
  const words = ['The', 'Matrix', 'Last', 'Amélie', '&', 'Night', 'Reloaded', 'Office'];
  return Array.from({ length: 20 }, (_, list) =>
    Array.from({ length: HITS / 20 }, (_, at) => ({
      id: `tt${at % 3 === 0 ? at : list * 1000 + at}`,
      name: [0, 1, 2].map((step) => words[(at * (step + 1) + list) % words.length]).join(' '),
    })),
  );
}

function Action({ label, run }: { label: string; run: () => unknown }) {
  return (
    <Pressable role="button" aria-label={label} onPress={run} style={styles.button}>
      <Text style={styles.text}>{label}</Text>
    </Pressable>
  );
}

function Addons() {
  const { addons, installAddon, queryAllStreams } = useAddons();
  const [text, setText] = useState('');
  const [lines, setLines] = useState<string[]>([]);
  const tell = (line: string) => setLines((before) => [...before, line]);
  const consents = useTrackingConsents({
    onInstalled: () => setText(''),
    onInstallFailed: (error) => tell(addonInstallMessage(addonInstallFailure(error))),
  });

  const install = () =>
    Promise.all(
      parseAddonList(text).urls.map(async (url) => {
        try {
          const manifest = await addonService.fetchManifest(url);
          if (manifestTracking(manifest).needsConsent) consents.ask(url, manifest);
          else tell(`${(await installAddon(url, manifest)).manifest.name} is installed`);
        } catch (error) {
          tell(`${url}: ${addonInstallMessage(addonInstallFailure(error))}`);
        }
      }),
    );

  const loadRows = async () => {
    clearCatalogCache();
    setLines([]);
    const began = performance.now();
    const since = () => Math.round(performance.now() - began);
    let last = 0;
    let count = 0;
    const rows = buildHomeCatalogRows(addons);
    const { failed } = await fetchCatalogRowsProgressive(rows, (key, items) => {
      last = since();
      count += 1;
      // One line a row would measure this list rather than the rows.
      if (rows.length < 100) tell(`${last} ms: ${key}, ${items.length} titles`);
    });
    tell(`${count} rows after ${last} ms, ${failed} failed after ${since()} ms`);
  };

  const search = async () => {
    const show = (found: CatalogItem[]) => setLines(found.map(({ id, name }) => `${name} (${id})`));
    setLines([]);
    show(await searchCatalogs(text, null, show));
  };

  const findSources = async () => {
    setLines([]);
    const streams = await queryAllStreams('movie', text);
    setLines([...streams.map(({ addonName, name }) => `${addonName}: ${name}`), `${streams.length} sources`]);
  };

  const rank = () => {
    const lists = manyHits();
    const began = performance.now();
    const { length } = rankSearchResults('the matrix', lists);
    tell(`${length} of ${HITS} hits ranked in ${(performance.now() - began).toFixed(1)} ms`);
  };

  return (
    <ScrollView contentContainerStyle={styles.page}>
      <TextInput multiline aria-label="Text" value={text} onChangeText={setText} style={[styles.text, styles.field]} />
      <View style={styles.actions}>
        <Action label="Install" run={install} />
        <Action label="Load rows" run={loadRows} />
        <Action label="Search" run={search} />
        <Action label="Sources" run={findSources} />
        <Action label="Rank" run={rank} />
      </View>
      <Text style={styles.text}>Installed: {addons.map(({ manifest, id }) => manifest.name ?? id).join(', ')}</Text>
      <View role="list">
        {lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added
          <Text key={index} role="listitem" style={styles.text}>
            {line}
          </Text>
        ))}
      </View>
      <TrackingConsentDialog {...consents.dialog} />
    </ScrollView>
  );
}

/** Add-ons without the screens around them: what their rows cost, and what becomes of bad ones. */
export default function AddonsPage() {
  return (
    <StateHolders>
      <OverlayProvider>
        <Addons />
      </OverlayProvider>
    </StateHolders>
  );
}

const styles = StyleSheet.create({
  page: { gap: 12, padding: 16 },
  actions: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  text: { color: '#ffffff', fontSize: 14 },
  field: { height: 90, borderWidth: 1, borderColor: '#5b6b80', padding: 8 },
  button: { padding: 12, borderRadius: 8, backgroundColor: '#1c2433' },
});
