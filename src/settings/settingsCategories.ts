import { FEEDBACK_COPY } from '#/feedback/reports/feedbackCopy';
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

/** A page within the tab, or with `route` a screen of its own. */
type SettingsCategory = { title: string; subtitle: string; icon: Icon } & (
  | { id: SettingsPageId; route?: undefined }
  | { id: 'analytics' | 'addons'; route: 'Recap' | 'Addons' }
);

/** A function, so that the texts follow the language. */
export const CATEGORIES = (): SettingsCategory[] => [
  { id: 'general', title: t('~1hww7op'), subtitle: t('~1ne53dx'), icon: SlidersHorizontal },
  { id: 'playback', title: t('~15f4uso'), subtitle: t('~1mfshlx'), icon: Play },
  { id: 'audio-video', title: t('~11tkkrr'), subtitle: t('~w08jxe'), icon: AudioLines },
  { id: 'subtitles', title: t('~1ewkygb'), subtitle: t('~7k990c'), icon: Captions },
  { id: 'downloads', title: t('~1nown3z'), subtitle: t('~6txt88'), icon: CloudDownload },
  { id: 'social', title: t('~pfb6s2'), subtitle: t('~1u8vlu2'), icon: AtSign },
  { id: 'analytics', title: t('~13k3wkm'), subtitle: t('~1dyejui'), icon: BarChart3, route: 'Recap' },
  { id: 'addons', title: t('~araic1'), subtitle: t('~1bk8y6s'), icon: Package, route: 'Addons' },
  { id: 'connections', title: t('~1a4jzwc'), subtitle: t('~1yi6koj'), icon: Link2 },
  { id: 'about', title: t('~oq2gpz'), subtitle: t('~e1nalb'), icon: Info },
  { id: 'account', title: t('~isz31z'), subtitle: t('~unx4j5'), icon: Users },
];

/** Feedback is the one page that the list does not show. */
export const pageTitle = (page: SettingsPageId): string =>
  CATEGORIES().find(({ id }) => id === page)?.title ?? FEEDBACK_COPY.hubLabel;
