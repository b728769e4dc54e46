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

/** Options that the host chooses for a room. Autoplay is only for series. */
export function setupRowsFor(isSeries: boolean): PartySetupRow[] {
  const rows: PartySetupRow[] = [
    {
      key: 'pause',
      label: t('Who can pause'),
      options: [
        { value: 'everyone', label: t('Everyone'), description: t('Anyone in the room can pause for everyone.') },
        { value: 'host', label: t('Only me'), description: t('Only you can pause and seek.') },
      ],
      valueOf: ({ pauseMode }) => pauseMode,
      apply: (settings, value) => ({ ...settings, pauseMode: value === 'host' ? 'host' : 'everyone' }),
    },
    {
      key: 'join',
      label: t('Who can join'),
      options: [
        { value: 'anyone', label: t('Anyone with the code'), description: t('Anyone who has the code can join.') },
        {
          value: 'friends',
          label: t('Friends only'),
          description: t('Only your friends can join, even with the code.'),
        },
      ],
      valueOf: ({ friendsOnly }) => (friendsOnly ? 'friends' : 'anyone'),
      apply: (settings, value) => ({ ...settings, friendsOnly: value === 'friends' }),
    },
    {
      key: 'approve',
      label: t('New guests'),
      options: [
        { value: 'open', label: t('Join straight in'), description: t('Anyone allowed in joins right away.') },
        { value: 'approve', label: t('I approve each'), description: t('You get a knock before anyone new comes in.') },
      ],
      valueOf: ({ approveJoins }) => (approveJoins ? 'approve' : 'open'),
      apply: (settings, value) => ({ ...settings, approveJoins: value === 'approve' }),
    },
    {
      key: 'autoplay',
      label: t('Autoplay next episode'),
      options: [
        { value: 'on', label: t('On'), description: t('The party rolls into the next episode together.') },
        { value: 'off', label: t('Off'), description: t('The party stops after this episode.') },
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

/** Shared by all users of the device. */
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
  `${pauseMode === 'host' ? t('Only the host pauses') : t('Anyone can pause')} · ${friendsOnly ? t('Friends only') : t('Anyone with the code')}`;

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

function hostNote({ hostHasSource, joinedInProgress, guestCount, readyGuestCount }: LobbyActionState): string {
  if (!hostHasSource) return t('Pick a source to start.');
  if (joinedInProgress) return t('The party is already playing.');
  if (guestCount === 0) return t('Share the code, or start now.');
  if (readyGuestCount >= guestCount) return t('Everyone is ready.');
  return t('{ready} of {members} ready', { ready: String(readyGuestCount + 1), members: String(guestCount + 1) });
}

/** The host can start before all guests are ready. */
export function lobbyPrimaryAction(state: LobbyActionState): LobbyPrimaryAction {
  const { sourceReady, iAmReady } = state;
  if (state.isHost)
    return { kind: 'start', label: t('Start party'), enabled: state.hostHasSource, note: hostNote(state) };
  if (state.joinedInProgress) {
    const label = sourceReady ? t('Join now') : t('Getting your source ready…');
    return { kind: 'join-now', label, enabled: sourceReady, note: t('The party is already playing.') };
  }
  if (iAmReady)
    return { kind: 'ready', label: t('Not ready'), enabled: true, note: t('Waiting for the host to start.') };
  return {
    kind: 'ready',
    label: t('Ready'),
    enabled: sourceReady,
    note: sourceReady ? t('Your source is good.') : t('Pick a source to get ready.'),
  };
}

export function sourceMatchLine(matched: boolean, hostMatchable: boolean): string | undefined {
  if (matched) return t('Same as host · perfect sync');
  return hostMatchable ? t('Different file · may be offset') : undefined;
}

interface LobbyPill {
  label: string;
  tone: 'muted' | 'warning' | 'accent';
}

export function lobbyCurrentPill(probe: string): LobbyPill {
  if (probe === 'probing') return { label: t('Checking'), tone: 'muted' };
  if (probe === 'unavailable') return { label: t('Unavailable'), tone: 'warning' };
  return { label: probe === 'ready' ? t('Ready') : t('Selected'), tone: 'accent' };
}

export function hostCardEyebrow(isHost: boolean, probe: string): string {
  if (!isHost) return t('Host is watching');
  return probe === 'unavailable' ? t("Your source can't be reached") : t('You are sharing');
}
