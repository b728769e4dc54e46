import { t } from '#/i18n/messages';
import type { Icon } from '#/ui/icons/drawnIcon';
import {
  AtSign,
  AudioLines,
  BarChart3,
  Captions,
  CloudDownload,
  Info,
  Link2,
  Package,
  Play,
  SlidersHorizontal,
  Users,
} from '#/ui/icons/icons';

export type SettingsPageId =
  | 'general'
  | 'playback'
  | 'audio-video'
  | 'subtitles'
  | 'downloads'
  | 'social'
  | 'connections'
  | 'about'
  | 'account'
  | 'feedback';

/** A page in the tab, or a separate screen if `route` is set. */
type SettingsCategory = { title: string; subtitle: string; icon: Icon } & (
  | { id: SettingsPageId; route?: undefined }
  | { id: 'analytics' | 'addons'; route: 'Recap' | 'Addons' }
);

/** A function, so that the texts follow the language. */
export const CATEGORIES = (): SettingsCategory[] => [
  {
    id: 'general',
    title: t('General'),
    subtitle: t('Theme, the Home screen and how posters look.'),
    icon: SlidersHorizontal,
  },
  { id: 'playback', title: t('Playback'), subtitle: t('Autoplay, sources and streaming.'), icon: Play },
  {
    id: 'audio-video',
    title: t('Audio and video'),
    subtitle: t('Audio, video and how they reach your screen and speakers.'),
    icon: AudioLines,
  },
  {
    id: 'subtitles',
    title: t('Subtitles'),
    subtitle: t('When subtitles start, how they look and which languages to pick.'),
    icon: Captions,
  },
  {
    id: 'downloads',
    title: t('Downloads'),
    subtitle: t('Save titles to watch without internet.'),
    icon: CloudDownload,
  },
  { id: 'social', title: t('Social'), subtitle: t('Your username, friends and what they can see.'), icon: AtSign },
  {
    id: 'analytics',
    title: t('Analytics'),
    subtitle: t('Your month at a glance, shows to pick back up and when you watch.'),
    icon: BarChart3,
    route: 'Recap',
  },
  {
    id: 'addons',
    title: t('Addons'),
    subtitle: t('Your addons: install, order, switch off and remove.'),
    icon: Package,
    route: 'Addons',
  },
  { id: 'connections', title: t('Connections'), subtitle: t('Trackers and your own media servers.'), icon: Link2 },
  { id: 'about', title: t('About'), subtitle: t('Version, updates, feedback, help and licenses.'), icon: Info },
  {
    id: 'account',
    title: t('Account'),
    subtitle: t('Profiles, privacy, sign out, and clearing or deleting your data.'),
    icon: Users,
  },
];

/** Feedback is the only page that isn't in the list. */
export const pageTitle = (page: SettingsPageId): string =>
  CATEGORIES().find(({ id }) => id === page)?.title ?? t('Feedback');
