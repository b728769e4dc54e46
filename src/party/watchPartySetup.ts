import type { KeyValueStorage } from '#/core/storage';
import { asRecord } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { DEFAULT_PARTY_SETTINGS } from './partyDefaults';
import type { PartySettings } from './partyProtocol';

interface PartySetupOption {
  value: string;
  label: string;
  description: string;
}

interface PartySetupRow {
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

export const partyRulesSummary = ({ pauseMode, friendsOnly }: PartySettings): string =>
  `${pauseMode === 'host' ? t('~fc2t4') : t('~1q3mh2a')} · ${friendsOnly ? t('~135a7dx') : t('~1qpzgtq')}`;

export interface LobbyActionState {
  isHost: boolean;
  hostHasSource: boolean;
  guestCount: number;
  readyGuestCount: number;
  joinedInProgress: boolean;
  sourceReady: boolean;
  iAmReady: boolean;
}

interface LobbyPrimaryAction {
  kind: 'start' | 'ready' | 'join-now';
  label: string;
  enabled: boolean;
  note: string;
}

function hostNote({ hostHasSource, guestCount, readyGuestCount }: LobbyActionState): string {
  if (!hostHasSource) return t('~y53bn7');
  if (guestCount === 0) return t('~11m7rx3');
  if (readyGuestCount >= guestCount) return t('~ltpsa1');
  return t('~imsmd', { ready: String(readyGuestCount + 1), members: String(guestCount + 1) });
}

/** The host may start while guests are not ready yet. */
export function lobbyPrimaryAction(state: LobbyActionState): LobbyPrimaryAction {
  const { sourceReady, iAmReady } = state;
  if (state.isHost) return { kind: 'start', label: t('~crbfnu'), enabled: state.hostHasSource, note: hostNote(state) };
  if (state.joinedInProgress) {
    const label = sourceReady ? t('~s22q0q') : t('~sxas7v');
    return { kind: 'join-now', label, enabled: sourceReady, note: t('~6c54wc') };
  }
  if (iAmReady) return { kind: 'ready', label: t('~19xp67m'), enabled: true, note: t('~12wi5ff') };
  return {
    kind: 'ready',
    label: t('~1mfi971'),
    enabled: sourceReady,
    note: sourceReady ? t('~1lme1u0') : t('~9oaik3'),
  };
}

export function sourceMatchLine(matched: boolean, hostMatchable: boolean): string | undefined {
  if (matched) return t('~8v1bag');
  return hostMatchable ? t('~galsl4') : undefined;
}

interface LobbyPill {
  label: string;
  tone: 'muted' | 'warning' | 'accent';
}

export function lobbyCurrentPill(probe: string): LobbyPill {
  if (probe === 'probing') return { label: t('~12cct4r'), tone: 'muted' };
  if (probe === 'unavailable') return { label: t('~ep2k7k'), tone: 'warning' };
  return { label: probe === 'ready' ? t('~1mfi971') : t('~1t3yugi'), tone: 'accent' };
}

export function hostCardEyebrow(isHost: boolean, probe: string): string {
  if (!isHost) return t('~jzkagt');
  return probe === 'unavailable' ? t('~77pjaa') : t('~1u9tqwv');
}
