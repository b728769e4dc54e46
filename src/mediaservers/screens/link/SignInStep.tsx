import { type ComponentRef, useRef, useState } from 'react';
import { Pressable, Text, type TextInput, View } from 'react-native';
import { useStore } from 'zustand';
import { t } from '#/i18n/messages';
import { MASKED_FIELD } from '#/platform/views/viewStyles';
import { NimboButton } from '#/ui/controls/NimboButton';
import { FormField } from '#/ui/form/FormField';
import { KeyRound, LogIn, Plus, Smartphone } from '#/ui/icons/icons';
import { radius } from '#/ui/theme/layoutTokens';
import { themed, useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import type { LinkStore, SignInTarget } from './linkStore';
import { NO_AUTOCORRECT, stepStyles } from './stepStyles';

interface UserTileProps {
  name: string;
  /** Whether this option is for users who aren't listed. */
  isOther?: boolean;
  isChosen: boolean;
  disabled: boolean;
  onPress: () => void;
}

function UserTile({ name, isOther = false, isChosen, disabled, onPress }: UserTileProps) {
  const styles = useThemedStyles(themedStyles);
  const step = useThemedStyles(stepStyles);
  const colors = useThemeColors();
  const color = isChosen ? colors.textDark : colors.text;
  return (
    <Pressable role="button" aria-pressed={isChosen} disabled={disabled} onPress={onPress} style={styles.tile}>
      <View aria-hidden style={[styles.badge, isChosen && styles.chosenBadge]}>
        {isOther ? (
          <Plus size={20} color={color} />
        ) : (
          <Text style={[styles.initial, { color }]}>{[...name][0]?.toUpperCase()}</Text>
        )}
      </View>
      <Text numberOfLines={1} style={[step.note, isChosen && styles.chosenName]}>
        {name}
      </Text>
    </Pressable>
  );
}

interface Credentials {
  userName: string;
  password: string;
}

interface SignInStepProps {
  link: LinkStore;
  server: SignInTarget;
  credentials: Credentials;
  onChange: (changed: Partial<Credentials>) => void;
}

export function SignInStep({ link, server, credentials, onChange }: SignInStepProps) {
  const styles = useThemedStyles(themedStyles);
  const step = useThemedStyles(stepStyles);
  const { busy, offersHandoff } = useStore(link.store);
  const { users } = server;
  const { userName: typedName, password } = credentials;
  const [isOtherUser, setOtherUser] = useState(!!typedName && !users.some(({ name }) => name === typedName));
  const userName = typedName || (users.length === 1 && !isOtherUser ? users[0]!.name : '');
  const passwordField = useRef<ComponentRef<typeof TextInput>>(null);
  const isBusy = busy !== null;
  const signIn = () => link.signInByPassword(server, userName, password);
  const choose = (name: string | null) => {
    setOtherUser(name === null);
    onChange({ userName: name ?? '' });
    if (name !== null) passwordField.current?.focus();
  };
  return (
    <>
      {offersHandoff && (
        <NimboButton
          label={t('Sign in with my other device')}
          icon={Smartphone}
          busy={busy === 'handoff'}
          disabled={isBusy}
          onPress={() => link.startHandoff(server)}
        />
      )}
      {users.length > 0 && (
        <View style={step.field}>
          <Text style={step.label}>{t('Who is signing in?')}</Text>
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
              name={t('Other user')}
              isChosen={isOtherUser}
              disabled={isBusy}
              onPress={() => choose(null)}
            />
          </View>
        </View>
      )}
      {(users.length === 0 || isOtherUser) && (
        <View style={step.field}>
          <Text style={step.label}>{t('User name')}</Text>
          <FormField
            {...NO_AUTOCORRECT}
            label=""
            aria-label={t('User name')}
            readOnly={isBusy}
            value={userName}
            onChangeText={(text) => onChange({ userName: text })}
            enterKeyHint="next"
            onSubmitEditing={() => passwordField.current?.focus()}
          />
        </View>
      )}
      <View style={step.field}>
        <Text style={step.label}>{t('Password')}</Text>
        <FormField
          // In a password field, the browser would fill in the saved Kinzo password, or offer to replace it.
          {...MASKED_FIELD}
          ref={passwordField}
          label=""
          aria-label={t('Password')}
          readOnly={isBusy}
          value={password}
          onChangeText={(text) => onChange({ password: text })}
          onSubmitEditing={signIn}
        />
      </View>
      <NimboButton
        kind={offersHandoff ? 'secondary' : 'primary'}
        label={t('Sign in')}
        icon={LogIn}
        busy={busy === 'password'}
        disabled={isBusy}
        onPress={signIn}
      />
      {server.hasQuickConnect && (
        <NimboButton
          kind="secondary"
          label={t('Use Quick Connect')}
          icon={KeyRound}
          busy={busy === 'quick'}
          disabled={isBusy}
          onPress={() => link.startQuickConnect(server)}
        />
      )}
    </>
  );
}

const themedStyles = themed((colors) => ({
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
}));
