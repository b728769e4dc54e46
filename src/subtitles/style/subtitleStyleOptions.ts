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

// Functions, so that the labels follow the app's language.

export const SUBTITLE_SAMPLE_CUE = (): CueText => ({ bottom: `${t('~d7ux5y')}\n${t('~cxvbgz')}`, top: null });

/** A family chosen on another device is offered beside the usual ones. */
export function subtitleFontOptions(current: string): StyleOption[] {
  const usual = [
    { value: 'sans-serif', label: t('~11ui7g6') },
    { value: 'bold', label: t('~yktk0p') },
    { value: 'serif', label: t('~liq0sr') },
    { value: 'monospace', label: t('~iw4hwx') },
    { value: 'condensed', label: t('~12uqy9z') },
    { value: 'script', label: t('~1x9mw0t') },
  ];
  if (!current || usual.some(({ value }) => value === current)) return usual;
  return [...usual, { value: current, label: current.split(',')[0]!.replace(/['"]/g, '').trim() || current }];
}

export const subtitleColorSwatches = (): StyleOption[] => [
  { value: '#FFFFFF', label: t('~1g44523') },
  { value: '#FFFF00', label: t('~hikp86') },
  { value: '#00FFFF', label: t('~134qnt9') },
  { value: '#00FF00', label: t('~n09vp5') },
  { value: '#FF00FF', label: t('~gni8g9') },
  { value: '#FF0000', label: t('~1aj3tmt') },
  { value: '#0000FF', label: t('~n5mrsm') },
  { value: '#000000', label: t('~1dbt5g9') },
];

export const subtitleEdgeOptions = (): StyleOption<SubtitleEdgeStyle>[] => [
  { value: 'none', label: t('~1x3ah2c') },
  { value: 'outline', label: t('~a5dww0') },
  { value: 'dropShadow', label: t('~zcuaqr') },
  { value: 'raised', label: t('~iipci') },
  { value: 'depressed', label: t('~1jc2lfl') },
];

export const subtitleEdgeThicknessOptions = (): StyleOption<SubtitleEdgeThickness>[] => [
  { value: 'thin', label: t('~lvvk71') },
  { value: 'normal', label: t('~1nynae5') },
  { value: 'thick', label: t('~18prztj') },
];

export const subtitleBackgroundOptions = (): StyleOption<SubtitleBackgroundStyle>[] => [
  { value: 'none', label: t('~fxhfhn') },
  { value: 'box', label: t('~10qysal') },
  { value: 'window', label: t('~ta9ulv') },
];
