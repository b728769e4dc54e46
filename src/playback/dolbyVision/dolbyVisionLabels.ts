import type { Fields } from '#/core/values/records';
import { t } from '#/i18n/messages';

const DISPLAY_FORMATS = { displayDv: 'DV', displayHdr10: 'HDR10', displayHdr10Plus: 'HDR10+' };

const hasFlags = (status: Fields, ...names: string[]) => names.every((field) => typeof status[field] === 'boolean');
/** The device's own text, shown for a status that the app can't describe. */
const deviceLabel = (label: unknown) => (typeof label === 'string' ? label : '');

/** Describes the formats that display and decoder support. `status` is from the native module `KinzoDolbyVision`. */
export function dvCapabilitiesLabel(status: Fields): string {
  if (!hasFlags(status, ...Object.keys(DISPLAY_FORMATS), 'codecHasDvDecoder', 'supportsProfile7', 'canConvertP7')) {
    return deviceLabel(status.capabilitiesLabel);
  }
  const shown = Object.entries(DISPLAY_FORMATS).flatMap(([field, name]) => (status[field] ? [name] : []));
  const formats = shown.join(' · ') || t('SDR only');
  const profiles = status.supportsProfile7 ? t('P7-capable DV decoder') : t('P8-only DV decoder');
  const decoder = status.codecHasDvDecoder ? profiles : t('no DV decoder');
  return status.canConvertP7
    ? t('{formats} ({decoder} · P7→DV8.1 ready)', { formats, decoder })
    : t('{formats} ({decoder})', { formats, decoder });
}

/** What the option "Auto" of the setting "Dolby Vision handling" does on this device. */
export function dvDecisionLabel(status: Fields): string {
  if (!hasFlags(status, 'displayHdr10', 'displayHdr10Plus', 'codecHasDvDecoder'))
    return deviceLabel(status.decisionLabel);
  const withHdr10 = (decision: string) =>
    status.displayHdr10 || status.displayHdr10Plus
      ? t('{decision}; Profiles 7 and 8 as HDR10', { decision })
      : decision;
  switch (status.decision) {
    case 'NATIVE':
      return withHdr10(
        status.codecHasDvDecoder ? t('Native: display + decoder support DV') : t('Native: display supports DV'),
      );
    case 'CONVERT_TO_DV81':
      return withHdr10(t('Converted to DV8.1: P8 decoder, no P7'));
    case 'STRIP_TO_HDR10':
      return t('Stripped to HDR10: no DV display');
    case 'STRIP_AND_TONEMAP':
      return t('Stripped: display caps unknown');
    default:
      return deviceLabel(status.decisionLabel);
  }
}
