import { asRecord } from '#/core/records';
import type { KeyValueStorage } from '#/core/storage';
import { t } from '#/i18n/messages';
import { DEFAULT_PARTY_SETTINGS } from './partyDefaults';
import type { PartySettings } from './partyProtocol';

export interface PartySetupOption {
  value: string;
  label: string;
  description: string;
}

export interface PartySetupRow {
  key: 'pause' | 'join' | 'approve' | 'autoplay';
  label: string;
  options: [PartySetupOption, PartySetupOption];
  valueOf(settings: PartySettings): string;
  apply(settings: PartySettings, value: string): PartySettings;
}

/** The rules that a host chooses for a room. Only a series has a next episode to go on to. */
export function setupRowsFor(isSeries: boolean): PartySetupRow[] {
  const rows: PartySetupRow[] = [
    {
      key: 'pause',
      label: t('~ik5gd6'),
      options: [
        { value: 'everyone', label: t('~9am3vb'), description: t('~3vznno') },
        { value: 'host', label: t('~q2clni'), description: t('~1ppl3ih') },
      ],
      valueOf: ({ pauseMode }) => pauseMode,
      apply: (settings, value) => ({ ...settings, pauseMode: value === 'host' ? 'host' : 'everyone' }),
    },
    {
      key: 'join',
      label: t('~1sis2mg'),
      options: [
        { value: 'anyone', label: t('~1qpzgtq'), description: t('~1nonfql') },
        { value: 'friends', label: t('~135a7dx'), description: t('~14whjv') },
      ],
      valueOf: ({ friendsOnly }) => (friendsOnly ? 'friends' : 'anyone'),
      apply: (settings, value) => ({ ...settings, friendsOnly: value === 'friends' }),
    },
    {
      key: 'approve',
      label: t('~3h7vcx'),
      options: [
        { value: 'open', label: t('~1io96dn'), description: t('~1c61jbh') },
        { value: 'approve', label: t('~33zsl3'), description: t('~1jmkf80') },
      ],
      valueOf: ({ approveJoins }) => (approveJoins ? 'approve' : 'open'),
      apply: (settings, value) => ({ ...settings, approveJoins: value === 'approve' }),
    },
    {
      key: 'autoplay',
      label: t('~vyoy7f'),
      options: [
        { value: 'on', label: t('~1gxcrk7'), description: t('~16gwx5z') },
        { value: 'off', label: t('~fxhfhn'), description: t('~1bbd6ob') },
      ],
      valueOf: ({ autoplayNext }) => (autoplayNext ? 'on' : 'off'),
      apply: (settings, value) => ({ ...settings, autoplayNext: value === 'on' }),
    },
  ];
  return rows.filter(({ key }) => isSeries || key !== 'autoplay');
}

export function describeRow(row: PartySetupRow, settings: PartySettings): string {
  return (row.options.find(({ value }) => value === row.valueOf(settings)) ?? row.options[0]).description;
}

/** One for the device, whoever is signed in. */
const LAST_SETUP_KEY = 'watchParty.lastSetup';

export function loadLastSetup(storage: KeyValueStorage): PartySettings {
  const stored = asRecord(storage.getJSON(LAST_SETUP_KEY));
  const flag = (name: Exclude<keyof PartySettings, 'pauseMode'>) =>
    typeof stored[name] === 'boolean' ? stored[name] : DEFAULT_PARTY_SETTINGS[name];
  return {
    pauseMode: stored.pauseMode === 'host' ? 'host' : DEFAULT_PARTY_SETTINGS.pauseMode,
    friendsOnly: flag('friendsOnly'),
    approveJoins: flag('approveJoins'),
    autoplayNext: flag('autoplayNext'),
  };
}

export function saveLastSetup(storage: KeyValueStorage, settings: PartySettings): void {
  storage.setJSON(LAST_SETUP_KEY, settings);
}
