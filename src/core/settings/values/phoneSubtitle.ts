import { isRecord } from '#/core/values/records';
import {
  DEFAULT_SUBTITLE_STYLE,
  defaultSubtitleLayout,
  normalizeSubtitleStyle,
  positionPercentForGap,
  readSubtitleLayout,
  type SubtitleLayout,
  type SubtitleStyle,
  type SubtitleStyleWire,
  sizePercentForEm,
  subtitleStyleToWire,
} from './subtitleStyle';

/**
 * A profile's subtitle style, with fields of earlier versions. Those are still synced, and define the layout if none
 * is stored.
 */
export interface SubtitleAppearance extends Partial<SubtitleStyle> {
  color?: string;
  shadowEnabled?: boolean;
  fontSize?: number;
  bottomOffset?: number;
  position?: string;
}

interface PhoneSubtitleLayout extends Partial<SubtitleLayout> {
  fontSize?: number;
  bottomPosition?: number;
}

/** Layouts by kind of screen. This app uses `phone` and keeps the others unchanged. */
export interface SubtitleLayouts {
  phone?: PhoneSubtitleLayout;
  [screen: string]: unknown;
}

export interface PhoneSubtitleSettings {
  subtitleAppearance: SubtitleAppearance;
  subtitleLayout?: SubtitleLayouts;
}

const PHONE_OLD_DEFAULT_FONT_SIZE = 17;
const PHONE_OLD_DEFAULT_BOTTOM_OFFSET = 32;

/** Defaults of versions without subtitle styles, for appearances that lack a field. */
export const PHONE_LEGACY_APPEARANCE: Readonly<SubtitleAppearance> = {
  fontSize: PHONE_OLD_DEFAULT_FONT_SIZE,
  fontFamily: 'sans-serif',
  color: '#FFFFFF',
  backgroundColor: '#000000',
  backgroundOpacity: 0.5,
  shadowEnabled: true,
  lineHeight: 1.4,
  position: 'bottom',
  bottomOffset: PHONE_OLD_DEFAULT_BOTTOM_OFFSET,
};

export function appearanceWithStyle(appearance: SubtitleAppearance, style: SubtitleStyle): SubtitleAppearance {
  return { ...appearance, ...style, color: style.textColor, shadowEnabled: style.edgeStyle !== 'none' };
}

export const PHONE_DEFAULT_APPEARANCE: Readonly<SubtitleAppearance> = appearanceWithStyle(
  PHONE_LEGACY_APPEARANCE,
  DEFAULT_SUBTITLE_STYLE,
);

export function phoneSubtitleStyle(appearance: unknown): SubtitleStyle {
  return normalizeSubtitleStyle(appearance);
}

/** Replaces the first default look, which was too small and had no background. Users who changed it keep theirs. */
export function migrateOldPhoneDefaults(appearance: SubtitleAppearance): SubtitleAppearance {
  const isOldDefault =
    appearance.fontSize === 12 &&
    typeof appearance.backgroundOpacity === 'number' &&
    Math.abs(appearance.backgroundOpacity) <= 0.001 &&
    String(appearance.backgroundColor).toLowerCase() === '#000000';
  if (!isOldDefault) return appearance;
  return {
    ...appearance,
    fontSize: PHONE_OLD_DEFAULT_FONT_SIZE,
    backgroundOpacity: 0.5,
    bottomOffset: PHONE_OLD_DEFAULT_BOTTOM_OFFSET,
  };
}

const numberOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;

/** The old default size becomes the current default, whatever the screen's height. */
function migratePhoneSubtitleLayout(appearance: SubtitleAppearance, playerHeight: number): SubtitleLayout {
  const fontSize = numberOr(appearance.fontSize, PHONE_OLD_DEFAULT_FONT_SIZE);
  const isDefaultSize = Math.abs(fontSize - PHONE_OLD_DEFAULT_FONT_SIZE) <= 0.001;
  return {
    sizePercent: isDefaultSize ? 100 : sizePercentForEm(fontSize, playerHeight, 'phone'),
    positionPercent: positionPercentForGap(
      numberOr(appearance.bottomOffset, PHONE_OLD_DEFAULT_BOTTOM_OFFSET),
      playerHeight,
    ),
  };
}

export function phoneSubtitleLayout(settings: PhoneSubtitleSettings, playerHeight: number): SubtitleLayout {
  return (
    readSubtitleLayout(settings.subtitleLayout?.phone) ??
    migratePhoneSubtitleLayout(settings.subtitleAppearance, playerHeight)
  );
}

export function withPhoneSubtitleLayout<Settings extends PhoneSubtitleSettings>(
  settings: Settings,
  { sizePercent, positionPercent }: SubtitleLayout,
): Settings {
  const phone = { ...settings.subtitleLayout?.phone, sizePercent, positionPercent };
  return { ...settings, subtitleLayout: { ...settings.subtitleLayout, phone } };
}

export function resetPhoneSubtitle<Settings extends PhoneSubtitleSettings>(settings: Settings): Settings {
  return withPhoneSubtitleLayout(
    { ...settings, subtitleAppearance: appearanceWithStyle(settings.subtitleAppearance, DEFAULT_SUBTITLE_STYLE) },
    defaultSubtitleLayout('phone'),
  );
}

/** The format in which the look is synced to other devices. */
interface PhoneSubtitleWire {
  subtitleAppearance: SubtitleStyleWire;
  subtitleLayout: {
    phone: SubtitleLayout & { fontSize: number | undefined; bottomPosition: number | undefined };
  };
}

export function phoneSubtitleWire(settings: PhoneSubtitleSettings, playerHeight: number): PhoneSubtitleWire {
  const { subtitleAppearance: appearance } = settings;
  return {
    subtitleAppearance: subtitleStyleToWire(phoneSubtitleStyle(appearance)),
    subtitleLayout: {
      phone: {
        fontSize: appearance.fontSize,
        bottomPosition: appearance.bottomOffset,
        ...phoneSubtitleLayout(settings, playerHeight),
      },
    },
  };
}

/**
 * Merges the subtitle look from the backend into the settings. Missing or invalid fields keep their local values.
 * `needsLayoutWrite` means that the backend sent no valid layout for phones: the caller must add one to the settings.
 */
export function applyPulledPhoneSubtitle<Settings extends PhoneSubtitleSettings>(
  settings: Settings,
  pulledAppearance: unknown,
  pulledLayout: unknown,
): { settings: Settings; needsLayoutWrite: boolean } {
  const { subtitleAppearance: local } = settings;
  const appearance = isRecord(pulledAppearance)
    ? appearanceWithStyle(local, normalizeSubtitleStyle(pulledAppearance, phoneSubtitleStyle(local)))
    : { ...local };
  const layouts = isRecord(pulledLayout) ? pulledLayout : undefined;
  const pulledPhone = isRecord(layouts?.phone) ? layouts.phone : undefined;
  if (pulledPhone) {
    if (typeof pulledPhone.fontSize === 'number') appearance.fontSize = pulledPhone.fontSize;
    if (typeof pulledPhone.bottomPosition === 'number') appearance.bottomOffset = pulledPhone.bottomPosition;
  }
  const localPhone = settings.subtitleLayout?.phone;
  const { sizePercent: _size, positionPercent: _position, ...phone } = { ...localPhone, ...pulledPhone };
  const pulledPercents = readSubtitleLayout(pulledPhone);
  return {
    settings: {
      ...settings,
      subtitleAppearance: appearance,
      subtitleLayout: {
        ...(layouts ?? settings.subtitleLayout),
        phone: { ...phone, ...(pulledPercents ?? readSubtitleLayout(localPhone)) },
      },
    },
    needsLayoutWrite: !pulledPercents,
  };
}
