/*
 * Shows one topic of UI components at a time, in a look chosen by chips or by the query. The topic
 * files are found at build time and loaded when first drawn. Gallery holds the chosen topic and
 * look, and supplies the palette and theme contexts itself instead of using the app's theme
 * provider, so a choice here isn't saved. Page, Choice and the topics read their colours from
 * these contexts.
 */
import { type ComponentType, lazy, type ReactNode, Suspense, useEffect, useState } from 'react';
import { Pressable, ScrollView, Text, View } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { DialogProvider } from '#/ui/dialogs/DialogProvider';
import { OverlayProvider } from '#/ui/overlay/OverlayProvider';
import { recolorPalette, THEME_CATALOG } from '#/ui/theme/palettes';
import { DEFAULT_THEME } from '#/ui/theme/themeCache';
import { THEME_IDS } from '#/ui/theme/themeIds';
import { PaletteContext, screenColors, ThemeContext, themed, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { WINTER_PALETTE } from '#/ui/winter/winterLogic';
import { setWinterRender } from '#/ui/winter/winterSeason';

/** Every file in topics/ is a topic. Its default export is rendered in the chosen theme. */
const files = import.meta.glob<{ default: ComponentType }>('./topics/*.tsx');
/**
 * The pattern strips everything up to the last slash and the ending, so ./topics/avatars.tsx
 * becomes avatars; the g flag is needed for both to go. The lazy components are made once here, as
 * new ones at each render would load and mount again.
 */
const topics = new Map(
  Object.entries(files).map(([path, load]) => [path.replace(/^.*\/|\.tsx$/g, ''), lazy(load)] as const),
);

/**
 * Winter isn't in the theme catalog: it is the nimbo palette recoloured, put beside the themes so
 * that it can be picked like one.
 */
const looks = {
  ...THEME_CATALOG,
  winter: recolorPalette(THEME_CATALOG.nimbo, WINTER_PALETTE),
};
/**
 * As a constant tuple it yields the union type Look, which must match the keys of looks for the
 * palette lookup to compile.
 */
const lookNames = [...THEME_IDS, 'winter'] as const;
type Look = (typeof lookNames)[number];

/** All UI components in every theme. `&topic=` and `&theme=` open one directly. */
export default function Gallery({ query }: { query: URLSearchParams }) {
  // An unknown topic name is kept as it is: no topic is drawn, but the chips are there to choose
  // another. Without the parameter the first topic opens.
  const [topicName, setTopicName] = useState(query.get('topic') ?? [...topics.keys()][0] ?? '');
  // Checked against the known names, unlike the topic, because the palette is looked up by it and
  // everything needs one. An unknown or absent theme gives nimbo.
  const [look, setLook] = useState<Look>(() => lookNames.find((name) => name === query.get('theme')) ?? 'nimbo');
  const Topic = topics.get(topicName);
  const palette = looks[look];

  // Switches the season too, since brand images, snow and candy canes don't depend on the palette.
  useEffect(() => setWinterRender(look === 'winter' || topicName === 'winter', false), [look, topicName]);

  // Both contexts get the same palette, so that components reading either one agree. The theme
  // entry stays the default whichever look is chosen; just the colours change.
  return (
    <PaletteContext value={palette}>
      <ThemeContext
        value={{
          colors: screenColors(palette),
          isDark: true,
          palette,
          theme: DEFAULT_THEME,
          // Does nothing, so a component that sets a theme can be pressed here without effect. The
          // look changes through the chips alone.
          setThemeId: async () => {},
          refreshTheme: () => {},
        }}
      >
        <Roots>
          <Page>
            <Choice label="Topic" names={[...topics.keys()]} chosen={topicName} onChoose={setTopicName} />
            <Choice label="Theme" names={lookNames} chosen={look} onChoose={setLook} />
            <Suspense>{Topic && <Topic />}</Suspense>
          </Page>
        </Roots>
      </ThemeContext>
    </PaletteContext>
  );
}

/** The app's root providers, as far as the UI components need them. */
function Roots({ children }: { children: ReactNode }) {
  return (
    <SafeAreaProvider>
      <DialogProvider>
        <OverlayProvider>{children}</OverlayProvider>
      </DialogProvider>
    </SafeAreaProvider>
  );
}

function Page({ children }: { children: ReactNode }) {
  // Read here and not in Gallery, because a component doesn't see a context that it provides
  // itself.
  const styles = useThemedStyles(themedStyles);
  return (
    <ScrollView style={styles.page} contentContainerStyle={styles.content}>
      {children}
    </ScrollView>
  );
}

/**
 * Name is inferred from the names passed in, so the theme chips can hand setLook nothing but a
 * Look, while topics stay plain strings.
 */
interface ChoiceProps<Name extends string> {
  label: string;
  names: readonly Name[];
  chosen: Name;
  onChoose: (name: Name) => void;
}

function Choice<Name extends string>({ label, names, chosen, onChoose }: ChoiceProps<Name>) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View role="tablist" aria-label={label} style={styles.choice}>
      {names.map((name) => (
        <Pressable
          key={name}
          role="tab"
          aria-selected={name === chosen}
          style={[styles.chip, name === chosen && styles.chosen]}
          onPress={() => onChoose(name)}
        >
          <Text style={[styles.chipText, name === chosen && styles.chosenText]}>{name}</Text>
        </Pressable>
      ))}
    </View>
  );
}

const themedStyles = themed((colors) => ({
  page: { flex: 1, backgroundColor: colors.darkBackground },
  content: { padding: 16, gap: 12 },
  choice: { flexDirection: 'row', flexWrap: 'wrap', gap: 6 },
  chip: { paddingHorizontal: 12, paddingVertical: 6, borderRadius: 9999, backgroundColor: colors.buttonSlate },
  chosen: { backgroundColor: colors.primary },
  chipText: { color: colors.text, fontFamily: 'Figtree', fontSize: 13, fontWeight: '600' },
  chosenText: { color: colors.textDark },
}));
