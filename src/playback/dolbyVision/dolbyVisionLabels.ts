import type { Fields } from '#/core/values/records';
import { t } from '#/i18n/messages';

const DISPLAY_FORMATS = { displayDv: 'DV', displayHdr10: 'HDR10', displayHdr10Plus: 'HDR10+' };

const tells = (status: Fields, ...facts: string[]) => facts.every((fact) => typeof status[fact] === 'boolean');
/** The device's own words, for one that does not tell the facts. */
const ownWords = (label: unknown) => (typeof label === 'string' ? label : '');

/** What the screen shows and the decoder takes, from the status of `KinzoDolbyVision`. */
export function dvCapabilitiesLabel(status: Fields): string {
  if (!tells(status, ...Object.keys(DISPLAY_FORMATS), 'codecHasDvDecoder', 'supportsProfile7', 'canConvertP7')) {
    return ownWords(status.capabilitiesLabel);
  }
  const shown = Object.entries(DISPLAY_FORMATS).flatMap(([fact, name]) => (status[fact] ? [name] : []));
  const formats = shown.join(' · ') || t('~1qtuzi3');
  const profiles = status.supportsProfile7 ? t('~1ttsxqe') : t('~tfuu2e');
  const decoder = status.codecHasDvDecoder ? profiles : t('~1uy52ay');
  return status.canConvertP7 ? t('~j22n2z', { formats, decoder }) : t('~1ggc3c0', { formats, decoder });
}

/** What "Auto" does with a Dolby Vision film on this device. */
export function dvDecisionLabel(status: Fields): string {
  if (!tells(status, 'displayHdr10', 'displayHdr10Plus', 'codecHasDvDecoder')) return ownWords(status.decisionLabel);
  const withHdr10 = (decision: string) =>
    status.displayHdr10 || status.displayHdr10Plus ? t('~ca4ud2', { decision }) : decision;
  switch (status.decision) {
    case 'NATIVE':
      return withHdr10(status.codecHasDvDecoder ? t('~ymw19s') : t('~10sirdo'));
    case 'CONVERT_TO_DV81':
      return withHdr10(t('~1qq8rae'));
    case 'STRIP_TO_HDR10':
      return t('~5jf73i');
    case 'STRIP_AND_TONEMAP':
      return t('~nvrsu9');
    default:
      return ownWords(status.decisionLabel);
  }
}
