/*
 * Defines the app's themes: each has a fixed id, a translated name and description, and a set of
 * colours. `makePalette` builds the catalog entries and `recolorPalette` derives variants from
 * them. Names are looked up when read, not when the module loads, so one catalog serves every
 * language. `buildColors` turns these raw colours into the roles that components use.
 */
import { type Message, message, t } from '#/i18n/messages';
import type { ThemeId } from './themeIds';

/** Colours in the form "#rrggbb", in lower case. */
export interface PaletteColors {
  /** Deepest background: the screen root and the system bars. */
  readonly background0: string;
  /**
   * Becomes the `background` role, a step lighter than `background0` in every theme.
   */
  readonly background1: string;
  /**
   * The surfaces grow lighter from 0 to 2. This one is used for cards, dark surfaces and the base
   * of the player panels.
   */
  readonly surface0: string;
  readonly surface1: string;
  /**
   * The lightest surface, used for elevated backgrounds.
   */
  readonly surface2: string;
  /**
   * Brand colour. `buildColors` also makes see-through versions of it and mixes a little into the
   * player panels.
   */
  readonly primary: string;
  /** Partner of `primary` in gradients. */
  readonly secondary: string;
  /** Text and icons on `primary`. */
  readonly onPrimary: string;
  /** A lighter `primary` for hover and focus. */
  readonly focus: string;
}

export interface ThemePalette extends PaletteColors {
  /**
   * Identifies the theme in the catalog and in requests. It can differ from the shown name, as
   * with `prism`, which is shown as "Nebula".
   */
  readonly id: ThemeId;
  readonly name: string;
  readonly description: string;
}

/**
 * Takes untranslated messages, since the catalog is built at load and the language can change
 * afterwards.
 */
function makePalette(id: ThemeId, name: Message, description: Message, colors: PaletteColors): ThemePalette {
  return {
    id,
    // Translates on each read. A plain `name: t(name)` would keep the language that was active at
    // load.
    get name() {
      return t(name);
    },
    get description() {
      return t(description);
    },
    ...colors,
  };
}

/** Copies a theme with other colours. Its name stays a getter, since it depends on the language. */
export function recolorPalette(palette: ThemePalette, colors: PaletteColors): ThemePalette {
  // The fields are listed one by one because `...palette` would run the getters and store their
  // results as fixed strings. `colors` is spread last, so it should carry colours only: an `id` or
  // `name` in it would replace the ones above.
  return {
    id: palette.id,
    // Reads through to the source palette, whose own getter does the translation.
    get name() {
      return palette.name;
    },
    get description() {
      return palette.description;
    },
    ...colors,
  };
}

/**
 * The `Record` type demands an entry for every `ThemeId`, so a new id doesn't compile until it has
 * a palette here. The key and the first argument must be the same id, which the types don't check.
 * Write colours with all six digits: `channels` reads them in pairs, and a short form such as
 * "#fff" would give NaN for the last channel. The `nimbo` entry also supplies the static `colors`
 * used outside themed styles.
 */
export const THEME_CATALOG: Readonly<Record<ThemeId, ThemePalette>> = {
  nimbo: makePalette('nimbo', message('Nimbo'), message('The original Kinzo look'), {
    background0: '#05080f',
    background1: '#0a1220',
    surface0: '#0c111b',
    surface1: '#121b28',
    surface2: '#182537',
    primary: '#00e5ff',
    secondary: '#3b82f6',
    onPrimary: '#041014',
    focus: '#7befff',
  }),
  graphite: makePalette('graphite', message('Graphite'), message('Quiet slate and crisp white'), {
    background0: '#0a0b0e',
    background1: '#161a20',
    surface0: '#13161b',
    surface1: '#1b2027',
    surface2: '#252b34',
    primary: '#d8dee9',
    secondary: '#94a3b8',
    onPrimary: '#0a0c0f',
    focus: '#f8fafc',
  }),
  aurora: makePalette('aurora', message('Aurora'), message('Northern lights in teal and emerald'), {
    background0: '#04100f',
    background1: '#071c1d',
    surface0: '#0e181a',
    surface1: '#142326',
    surface2: '#1b2d30',
    primary: '#2dd4bf',
    secondary: '#34d399',
    onPrimary: '#07110f',
    focus: '#82f2e3',
  }),
  prism: makePalette('prism', message('Nebula'), message('Deep indigo drifting into violet'), {
    background0: '#0a0818',
    background1: '#14112c',
    surface0: '#121222',
    surface1: '#19182e',
    surface2: '#22203a',
    primary: '#818cf8',
    secondary: '#c084fc',
    onPrimary: '#080914',
    focus: '#a5b4fc',
  }),
  ember: makePalette('ember', message('Ember'), message('Warm orange glowing into coral'), {
    background0: '#130806',
    background1: '#20100b',
    surface0: '#18100f',
    surface1: '#261715',
    surface2: '#321e1a',
    primary: '#fb923c',
    secondary: '#fb7185',
    onPrimary: '#160a03',
    focus: '#fdba74',
  }),
  grove: makePalette('grove', message('Grove'), message('Forest green with fresh lime'), {
    background0: '#05110a',
    background1: '#0a1d13',
    surface0: '#101812',
    surface1: '#17241b',
    surface2: '#203025',
    primary: '#4ade80',
    secondary: '#a3e635',
    onPrimary: '#061109',
    focus: '#86efac',
  }),
  blossom: makePalette('blossom', message('Blossom'), message('Soft pink fading into orchid'), {
    background0: '#12070e',
    background1: '#1f0d1a',
    surface0: '#180e15',
    surface1: '#24141f',
    surface2: '#301a29',
    primary: '#f472b6',
    secondary: '#e879f9',
    onPrimary: '#16040d',
    focus: '#f9a8d4',
  }),
  gilded: makePalette('gilded', message('Gold'), message('Warm gold on deep amber'), {
    background0: '#0f0b04',
    background1: '#1b1408',
    surface0: '#16120a',
    surface1: '#221b10',
    surface2: '#2d2416',
    primary: '#f5c04a',
    secondary: '#f59e0b',
    onPrimary: '#1d1404',
    focus: '#ffd98a',
  }),
};
