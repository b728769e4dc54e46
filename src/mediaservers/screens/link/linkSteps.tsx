import { type ComponentRef, useEffect, useRef, useState } from 'react';
import { ActivityIndicator, Pressable, Text, type TextInput, View } from 'react-native';
import { useStore } from 'zustand';
import { flavorName } from '#/core/servers/mediaServerEntries';
import type { MediaServerFlavor } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { ChevronRight, KeyRound, LogIn, Plus, Smartphone } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { HANDOFF_TEXT, handoffCountdown } from '../../handoff/handoffText';
import type { DiscoveredServer } from '../../registry/mediaServerDiscovery';
import { addressParts } from '../../rules/serverAddresses';
import { MediaServerLogo } from '../MediaServerLogo';
import type { ServerLink, SignInOffer } from './linkStore';

const AS_TYPED = { autoCapitalize: 'none', autoCorrect: false } as const;

export const serverLine = (flavor: MediaServerFlavor, address: string): string =>
  `${flavorName(flavor)} · ${addressParts(address)?.authority ?? address}`;

function Waiting({ text }: { text: string }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <View style={styles.waiting}>
      <ActivityIndicator aria-hidden size="small" color={useThemeColors().primary} />
      <Text style={styles.note}>{text}</Text>
    </View>
  );
}

interface FoundServersProps {
  /** Null while the search runs. */
  found: DiscoveredServer[] | null;
  disabled: boolean;
  onPick: (address: string) => void;
}

export function FoundServers({ found, disabled, onPick }: FoundServersProps) {
  const styles = useThemedStyles(themedStyles);
  const { textMuted } = useThemeColors();
  return (
    <View style={styles.field}>
      <Text style={styles.label}>{t('~qthfmy')}</Text>
      {!found && <Waiting text={t('~1pqh41o')} />}
      {found?.length === 0 && <Text style={styles.note}>{t('~mbo046')}</Text>}
      {found?.map(({ address, name, flavor }) => (
        <Pressable
          key={address}
          role="button"
          aria-label={`${name}, ${flavorName(flavor)}`}
          disabled={disabled}
          onPress={() => onPick(address)}
          style={({ pressed }) => [styles.found, (pressed || disabled) && styles.dimmed]}
        >
          <MediaServerLogo flavor={flavor} />
          <View style={styles.foundTexts}>
            <Text numberOfLines={1} style={styles.name}>
              {name}
            </Text>
            <Text numberOfLines={1} style={styles.note}>
              {serverLine(flavor, address)}
            </Text>
          </View>
          <ChevronRight size={16} color={textMuted} />
        </Pressable>
      ))}
    </View>
  );
}

interface AddressStepProps {
  link: ServerLink;
  address: string;
  onChange: (address: string) => void;
}

export function AddressStep({ link, address, onChange }: AddressStepProps) {
  const styles = useThemedStyles(themedStyles);
  const isBusy = useStore(link.store, ({ busy }) => busy !== null);
  const submit = () => link.continueWith(address);
  return (
    <>
      <View style={styles.field}>
        <Text style={styles.label}>{t('~16gteuv')}</Text>
        <FormField
          {...AS_TYPED}
          label={t('~xav92d')}
          aria-label={t('~16gteuv')}
          inputMode="url"
          readOnly={isBusy}
          value={address}
          onChangeText={onChange}
          submitBehavior="submit"
          onSubmitEditing={submit}
        />
      </View>
      <NimboButton label={t('~q60omf')} busy={isBusy} onPress={submit} />
    </>
  );
}

interface UserTileProps {
  name: string;
  /** Stands for whoever is not listed. */
  isOther?: boolean;
  isChosen: boolean;
  disabled: boolean;
  onPress: () => void;
}

function UserTile({ name, isOther = false, isChosen, disabled, onPress }: UserTileProps) {
  const styles = useThemedStyles(themedStyles);
  const colors = useThemeColors();
  const color = isChosen ? colors.textDark : colors.text;
  return (
    <Pressable role="button" aria-label={name} aria-pressed={isChosen} {...{ disabled, onPress }} style={styles.tile}>
      <View style={[styles.badge, isChosen && styles.chosenBadge]}>
        {isOther ? (
          <Plus size={20} color={color} />
        ) : (
          <Text style={[styles.initial, { color }]}>{[...name][0]?.toUpperCase()}</Text>
        )}
      </View>
      <Text numberOfLines={1} style={[styles.note, isChosen && styles.chosenName]}>
        {name}
      </Text>
    </Pressable>
  );
}

/** It stays through a wait, hidden, so that what was typed is there afterwards. */
export function SignInStep({
  link,
  server,
  lastUser,
}: {
  link: ServerLink;
  server: SignInOffer;
  lastUser?: string | undefined;
}) {
  const styles = useThemedStyles(themedStyles);
  const { busy, waiting, offersHandoff } = useStore(link.store);
  const { users } = server;
  const [userName, setUserName] = useState(lastUser ?? (users.length === 1 ? users[0]!.name : ''));
  const [isOtherUser, setOtherUser] = useState(!!lastUser && !users.some(({ name }) => name === lastUser));
  const [password, setPassword] = useState('');
  const passwordField = useRef<ComponentRef<typeof TextInput>>(null);
  const isBusy = busy !== null;
  const signIn = () => link.signInByPassword(server, userName, password);
  const choose = (name: string | null) => {
    setOtherUser(name === null);
    setUserName(name ?? '');
    if (name !== null) passwordField.current?.focus();
  };
  if (waiting) return null;
  return (
    <>
      {offersHandoff && (
        <NimboButton
          label={HANDOFF_TEXT.request}
          icon={Smartphone}
          busy={busy === 'handoff'}
          disabled={isBusy}
          onPress={() => link.startHandoff(server)}
        />
      )}
      {users.length > 0 && (
        <View style={styles.field}>
          <Text style={styles.label}>{t('~t4pi6j')}</Text>
          <View style={styles.tiles}>
            {users.map(({ id, name }) => (
              <UserTile
                key={id}
                name={name}
                isChosen={!isOtherUser && userName === name}
                disabled={isBusy}
                onPress={() => choose(name)}
              />
            ))}
            <UserTile
              isOther
              name={t('~2zoq5r')}
              isChosen={isOtherUser}
              disabled={isBusy}
              onPress={() => choose(null)}
            />
          </View>
        </View>
      )}
      {(users.length === 0 || isOtherUser) && (
        <View style={styles.field}>
          <Text style={styles.label}>{t('~1lnx2sa')}</Text>
          <FormField
            {...AS_TYPED}
            label=""
            aria-label={t('~1lnx2sa')}
            readOnly={isBusy}
            value={userName}
            onChangeText={setUserName}
            enterKeyHint="next"
            submitBehavior="submit"
            onSubmitEditing={() => passwordField.current?.focus()}
          />
        </View>
      )}
      <View style={styles.field}>
        <Text style={styles.label}>{t('~jec6b7')}</Text>
        <FormField
          {...AS_TYPED}
          ref={passwordField}
          label=""
          aria-label={t('~jec6b7')}
          secureTextEntry
          readOnly={isBusy}
          value={password}
          onChangeText={setPassword}
          submitBehavior="submit"
          onSubmitEditing={signIn}
        />
      </View>
      <NimboButton
        kind={offersHandoff ? 'secondary' : 'primary'}
        label={t('~tz43yg')}
        icon={LogIn}
        busy={busy === 'password'}
        disabled={isBusy}
        onPress={signIn}
      />
      {server.hasQuickConnect && (
        <NimboButton
          kind="secondary"
          label={t('~1g2hmvq')}
          icon={KeyRound}
          busy={busy === 'quick'}
          disabled={isBusy}
          onPress={() => link.startQuickConnect(server)}
        />
      )}
    </>
  );
}

export function QuickStep({ code, onCancel }: { code: string; onCancel: () => void }) {
  const styles = useThemedStyles(themedStyles);
  return (
    <>
      <View role="status" aria-label={t('~7athvw', { split: [...code].join(' ') })} style={styles.codeBox}>
        <Text selectable style={styles.code}>
          {code}
        </Text>
      </View>
      <Waiting text={t('~15k62nu')} />
      <NimboButton kind="secondary" label={t('~9c5ydp')} onPress={onCancel} />
    </>
  );
}

export function HandoffStep(props: { expiresAt: number; serverName: string; onCancel: () => void }) {
  const styles = useThemedStyles(themedStyles);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <>
      <Waiting text={HANDOFF_TEXT.waiting(handoffCountdown(props.expiresAt - now))} />
      <Text style={styles.note}>{HANDOFF_TEXT.hint(props.serverName)}</Text>
      <NimboButton kind="secondary" label={HANDOFF_TEXT.cancel} onPress={props.onCancel} />
    </>
  );
}

const themedStyles = themed((colors) => ({
  field: { gap: 8 },
  label: { color: colors.text, fontSize: 13, fontWeight: '700' },
  note: { flexShrink: 1, maxWidth: '100%', color: colors.textSecondary, fontSize: 13, lineHeight: 18 },
  waiting: { flexDirection: 'row', alignItems: 'center', gap: 10, minHeight: 24 },
  found: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingVertical: 10,
    paddingHorizontal: 14,
    borderRadius: radius.lg,
    backgroundColor: 'rgba(255, 255, 255, 0.055)',
  },
  foundTexts: { flex: 1, minWidth: 0 },
  name: { color: colors.text, fontSize: 15, fontWeight: '600' },
  dimmed: { opacity: 0.6 },
  tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  tile: { width: 80, alignItems: 'center', gap: 6, paddingVertical: 4, borderRadius: radius.md },
  badge: {
    width: 52,
    height: 52,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.full,
    backgroundColor: colors.buttonSlate,
  },
  chosenBadge: { backgroundColor: colors.primary },
  chosenName: { color: colors.text, fontWeight: '700' },
  initial: { fontSize: 20, fontWeight: '800' },
  codeBox: { paddingVertical: 20, borderRadius: radius.lg, backgroundColor: colors.primaryMuted },
  code: { color: colors.text, fontSize: 36, fontWeight: '800', letterSpacing: 8, textAlign: 'center' },
}));
