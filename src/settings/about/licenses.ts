import { t } from '#/i18n/messages';

interface LicenseEntry {
  name: string;
  license: string;
  description: string;
  sourceUrl: string;
  /** The installed packages that it stands for. A test holds them and their licences against package.json. */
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

/** What Kinzo ships or runs. The peer-to-peer engine is named only where it runs. */
export const licenseEntries = (hasP2p: boolean): LicenseEntry[] => [
  library('Shaka Player', 'Apache-2.0', 'shaka-project/shaka-player', t('~17adax1'), 'shaka-player'),
  {
    name: 'FFmpeg',
    license: 'LGPL-2.1-or-later or GPL-2.0-or-later, depending on the build',
    description: t('~19j7zsv'),
    sourceUrl: 'https://ffmpeg.org/download.html',
    packages: [],
  },
  library('React', 'MIT', 'react/react', t('~gj0lrp'), 'react', 'react-dom'),
  library('React Native', 'MIT', 'react/react-native', t('~1pbuwq9'), 'react-native'),
  library('React Native for Web', 'MIT', 'react/react-native-web', t('~1uamp4k'), 'react-native-web'),
  library('React Navigation', 'MIT', 'react-navigation/react-navigation', t('~blmjff'), '@react-navigation/native'),
  library(
    'Reanimated and Worklets',
    'MIT',
    'software-mansion/react-native-reanimated',
    t('~1c89jks'),
    'react-native-reanimated',
    'react-native-worklets',
  ),
  library(
    'Gesture Handler',
    'MIT',
    'software-mansion/react-native-gesture-handler',
    t('~1oen6ej'),
    'react-native-gesture-handler',
  ),
  library('React Native SVG', 'MIT', 'software-mansion/react-native-svg', t('~1x8z1b1'), 'react-native-svg'),
  library(
    'Safe Area Context',
    'MIT',
    'appandflow/react-native-safe-area-context',
    t('~hwzvad'),
    'react-native-safe-area-context',
  ),
  library('Legend List', 'MIT', 'LegendApp/legend-list', t('~6rsyzy'), '@legendapp/list'),
  library('Zustand', 'MIT', 'pmndrs/zustand', t('~vu8289'), 'zustand'),
  library('FormatJS', 'BSD-3-Clause', 'formatjs/formatjs', t('~6d1lj'), 'intl-messageformat'),
  library('Socket.IO', 'MIT', 'socketio/socket.io', t('~15na2ij'), 'socket.io', 'socket.io-client'),
  library('Hono', 'MIT', 'honojs/hono', t('~gcif2w'), 'hono', '@hono/node-server'),
  library('Valibot', 'MIT', 'open-circle/valibot', t('~4cy8qk'), 'valibot'),
  library('tsx', 'MIT', 'privatenumber/tsx', t('~1cptvuv'), 'tsx'),
  library('idb', 'ISC', 'jakearchibald/idb', t('~i7ojv3'), 'idb'),
  library('fflate', 'MIT', '101arrowz/fflate', t('~1eq4954'), 'fflate'),
  library('noble-hashes', 'MIT', 'paulmillr/noble-hashes', t('~vim620'), '@noble/hashes'),
  library('Lucide', 'ISC', 'lucide-icons/lucide', t('~nxp4dz'), 'lucide-react-native'),
  library('Figtree font', 'OFL-1.1', 'erikdkennedy/figtree', t('~poyhi'), '@fontsource-variable/figtree'),
  library('Jellyfin logo', 'CC-BY-SA-4.0', 'jellyfin/jellyfin-ux', t('~1e3ys9u')),
  library('Simple Icons', 'CC0-1.0', 'simple-icons/simple-icons', t('~7hdypv')),
  ...(hasP2p ? [library('WebTorrent', 'MIT', 'webtorrent/webtorrent', t('~xbp52l'), 'webtorrent')] : []),
];

const licenseText = (id: string, label: string) => ({ id, label, url: `https://spdx.org/licenses/${id}.html` });

export const licenseTextLinks = () => [
  licenseText('MIT', t('~y4e1eb')),
  licenseText('ISC', t('~3qznau')),
  licenseText('BSD-3-Clause', t('~e0kqae')),
  licenseText('Apache-2.0', t('~65hnje')),
  licenseText('OFL-1.1', t('~1jqgjjb')),
  licenseText('CC-BY-SA-4.0', t('~1bgz2sv')),
  licenseText('LGPL-2.1-or-later', t('~w6qib1')),
  licenseText('GPL-2.0-or-later', t('~1v3jtq8')),
];
