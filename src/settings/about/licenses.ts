import { t } from '#/i18n/messages';

interface LicenseEntry {
  name: string;
  license: string;
  description: string;
  sourceUrl: string;
  /** The installed packages that this entry covers. A test compares them and their licences with package.json. */
  packages: readonly string[];
}

const library = (
  name: string,
  license: string,
  repository: string,
  description: string,
  ...packages: string[]
): LicenseEntry => ({
  name,
  license,
  description,
  sourceUrl: `https://github.com/${repository}`,
  packages,
});

/** Software that Kinzo ships or runs. The peer-to-peer engine is listed only where it runs. */
export const licenseEntries = (hasP2p: boolean): LicenseEntry[] => [
  library('Shaka Player', 'Apache-2.0', 'shaka-project/shaka-player', t('Plays HLS and DASH streams.'), 'shaka-player'),
  {
    name: 'FFmpeg',
    license: 'LGPL-2.1-or-later or GPL-2.0-or-later, depending on the build',
    description: t(
      "Converts videos that the browser cannot play. Kinzo uses the copy installed on this computer and doesn't include its own.",
    ),
    sourceUrl: 'https://ffmpeg.org/download.html',
    packages: [],
  },
  library('React', 'MIT', 'react/react', t('The user interface library.'), 'react', 'react-dom'),
  library('React Native', 'MIT', 'react/react-native', t('The app framework.'), 'react-native'),
  library(
    'React Native for Web',
    'MIT',
    'react/react-native-web',
    t('Draws the app in the browser.'),
    'react-native-web',
  ),
  library(
    'React Navigation',
    'MIT',
    'react-navigation/react-navigation',
    t('Moves between screens.'),
    '@react-navigation/native',
  ),
  library(
    'Reanimated and Worklets',
    'MIT',
    'software-mansion/react-native-reanimated',
    t('Animations.'),
    'react-native-reanimated',
    'react-native-worklets',
  ),
  library(
    'Gesture Handler',
    'MIT',
    'software-mansion/react-native-gesture-handler',
    t('Touch gestures.'),
    'react-native-gesture-handler',
  ),
  library('React Native SVG', 'MIT', 'software-mansion/react-native-svg', t('Vector drawing.'), 'react-native-svg'),
  library(
    'Safe Area Context',
    'MIT',
    'appandflow/react-native-safe-area-context',
    t('Keeps content clear of the edges of the screen.'),
    'react-native-safe-area-context',
  ),
  library('Legend List', 'MIT', 'LegendApp/legend-list', t('Long lists.'), '@legendapp/list'),
  library('Zustand', 'MIT', 'pmndrs/zustand', t('Holds the state of the app.'), 'zustand'),
  library('FormatJS', 'BSD-3-Clause', 'formatjs/formatjs', t('Formats texts in every language.'), 'intl-messageformat'),
  library('Socket.IO', 'MIT', 'socketio/socket.io', t('Live sync and watch parties.'), 'socket.io', 'socket.io-client'),
  library('Hono', 'MIT', 'honojs/hono', t('Serves the app and the account backend.'), 'hono', '@hono/node-server'),
  library('Valibot', 'MIT', 'open-circle/valibot', t('Checks incoming data.'), 'valibot'),
  library('tsx', 'MIT', 'privatenumber/tsx', t('Runs the companion and the account backend.'), 'tsx'),
  library('libSQL', 'MIT', 'tursodatabase/libsql-js', t('Keeps the accounts in a database.'), 'libsql'),
  library('idb', 'ISC', 'jakearchibald/idb', t('Storage in the browser.'), 'idb'),
  library('fflate', 'MIT', '101arrowz/fflate', t('Unpacks compressed subtitles.'), 'fflate'),
  library('noble-hashes', 'MIT', 'paulmillr/noble-hashes', t('Checksums.'), '@noble/hashes'),
  library('parse-xml', 'ISC', 'rgrove/parse-xml', t('Reads the playlists of DASH films.'), '@rgrove/parse-xml'),
  library('Lucide', 'ISC', 'lucide-icons/lucide', t('The shapes that the icons are based on.'), '@iconify-json/lucide'),
  library(
    'Figtree font',
    'OFL-1.1',
    'erikdkennedy/figtree',
    t('Copyright 2022 The Figtree Project Authors. The typeface used across the app.'),
    '@fontsource-variable/figtree',
  ),
  library(
    'Noto Color Emoji font',
    'OFL-1.1',
    'googlefonts/noto-emoji',
    t('Copyright 2021 Google Inc. Emoji for systems that have none.'),
    '@fontsource/noto-color-emoji',
  ),
  library(
    'Jellyfin logo',
    'CC-BY-SA-4.0',
    'jellyfin/jellyfin-ux',
    t('Redrawn after the Jellyfin logo by the Jellyfin contributors, CC BY-SA 4.0. Shown for Jellyfin servers.'),
  ),
  library('Simple Icons', 'CC0-1.0', 'simple-icons/simple-icons', t('The shapes of the Discord and Reddit marks.')),
  ...(hasP2p
    ? [
        library(
          'WebTorrent',
          'MIT',
          'webtorrent/webtorrent',
          t('The peer-to-peer transfer engine behind P2P sources.'),
          'webtorrent',
          'bencode',
        ),
      ]
    : []),
];

const licenseText = (id: string, label: string) => ({ id, label, url: `https://spdx.org/licenses/${id}.html` });

export const licenseTextLinks = () => [
  licenseText('MIT', t('MIT License')),
  licenseText('ISC', t('ISC License')),
  licenseText('BSD-3-Clause', t('BSD 3-Clause License')),
  licenseText('Apache-2.0', t('Apache License 2.0')),
  licenseText('OFL-1.1', t('SIL Open Font License 1.1')),
  licenseText('CC-BY-SA-4.0', t('CC BY-SA 4.0')),
  licenseText('LGPL-2.1-or-later', t('LGPL v2.1')),
  licenseText('GPL-2.0-or-later', t('GPL v2')),
];
