import type {
  SubtitleBackgroundStyle,
  SubtitleEdgeStyle,
  SubtitleEdgeThickness,
} from '#/core/settings/values/subtitleStyle';
import { t } from '#/i18n/messages';
import type { CueText } from '../cues/subtitleCues';

export interface StyleOption<Value extends string = string> {
  value: Value;
  label: string;
}

// These are functions, so that the labels follow the app's language.

export const SUBTITLE_SAMPLE_CUE = (): CueText => ({
  bottom: `${t('This is how your subtitles will look.')}\n${t('A second line, as in a real film.')}`,
  top: null,
});

/** Also lists the current font, which may have been chosen on a device with other fonts. */
export function subtitleFontOptions(current: string): StyleOption[] {
  const usual = [
    { value: 'sans-serif', label: t('Sans serif') },
    { value: 'bold', label: t('Bold') },
    { value: 'serif', label: t('Serif') },
    { value: 'monospace', label: t('Monospace') },
    { value: 'condensed', label: t('Condensed') },
    { value: 'script', label: t('Script') },
  ];
  if (!current || usual.some(({ value }) => value === current)) return usual;
  return [...usual, { value: current, label: current.split(',')[0]!.replace(/['"]/g, '').trim() || current }];
}

export const subtitleColorSwatches = (): StyleOption[] => [
  { value: '#FFFFFF', label: t('White') },
  { value: '#FFFF00', label: t('Yellow') },
  { value: '#00FFFF', label: t('Cyan') },
  { value: '#00FF00', label: t('Green') },
  { value: '#FF00FF', label: t('Magenta') },
  { value: '#FF0000', label: t('Red') },
  { value: '#0000FF', label: t('Blue') },
  { value: '#000000', label: t('Black') },
];

export const subtitleEdgeOptions = (): StyleOption<SubtitleEdgeStyle>[] => [
  { value: 'none', label: t('None') },
  { value: 'outline', label: t('Outline') },
  { value: 'dropShadow', label: t('Drop shadow') },
  { value: 'raised', label: t('Raised') },
  { value: 'depressed', label: t('Depressed') },
];

export const subtitleEdgeThicknessOptions = (): StyleOption<SubtitleEdgeThickness>[] => [
  { value: 'thin', label: t('Thin') },
  { value: 'normal', label: t('Normal') },
  { value: 'thick', label: t('Thick') },
];

export const subtitleBackgroundOptions = (): StyleOption<SubtitleBackgroundStyle>[] => [
  { value: 'none', label: t('Off') },
  { value: 'box', label: t('Behind each line') },
  { value: 'window', label: t('One box') },
];
