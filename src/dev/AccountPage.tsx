import { useEffect, useState, useSyncExternalStore } from 'react';
import { Pressable, ScrollView, StyleSheet, Switch, Text, TextInput, View } from 'react-native';
import { useProfiles } from '#/account/ProfileProvider';
import { StateHolders } from '#/app/providers';
import { applyStoredTelemetryConsent, installCrashReporter, reportAppLaunch } from '#/core/reports/telemetry';
import { apiErrorMessage } from '#/core/requests/apiErrorMessage';
import { useAuth } from '#/core/session/AuthProvider';
import { getAccessToken, subscribeAccessToken } from '#/core/session/tokenStore';
import { useSettings } from '#/core/settings/SettingsProvider';
import { keyValueStorage } from '#/core/storage';

/** What the app's start does before the first screen. */
function start(profileId: string | null): void {
  if (profileId) keyValueStorage.setItem('activeProfileId', profileId);
  applyStoredTelemetryConsent();
  installCrashReporter();
  reportAppLaunch();
}

const SWITCHES = ['autoPlay', 'errorReportingEnabled'] as const;

function Action({ label, run }: { label: string; run: () => void }) {
  return (
    <Pressable role="button" aria-label={label} onPress={run} style={styles.button}>
      <Text style={styles.text}>{label}</Text>
    </Pressable>
  );
}

function Session() {
  const auth = useAuth();
  const hasSession = useSyncExternalStore(subscribeAccessToken, () => getAccessToken() !== null);
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  const [result, setResult] = useState('');
  const attempt = (operation: () => Promise<unknown>) => async () => {
    setResult('');
    try {
      await operation();
    } catch (error) {
      setResult(apiErrorMessage(error, 'It did not work'));
    }
  };
  return (
    <View style={styles.group}>
      <Text role="heading" style={styles.text}>
        {auth.user?.username ?? (auth.isGuest ? 'Guest' : 'Signed out')}
      </Text>
      <Text style={styles.text}>{hasSession ? 'With a session' : 'Without a session'}</Text>
      <TextInput aria-label="E-mail" value={email} onChangeText={setEmail} style={styles.text} />
      <TextInput
        aria-label="Password"
        value={password}
        onChangeText={setPassword}
        secureTextEntry
        style={styles.text}
      />
      <Action label="Sign in" run={attempt(() => auth.login({ email, password }))} />
      <Action label="Continue without account" run={auth.continueWithoutAccount} />
      <Action label="Sign out" run={attempt(auth.logout)} />
      <Action
        label="Fail"
        run={() => {
          throw new Error(`Failed for ${email}`);
        }}
      />
      <Text role="status" style={styles.text}>
        {result}
      </Text>
    </View>
  );
}

/** Of several profiles the one that the address names is watching, as if it had been chosen. */
function useProfile(id: string | null): void {
  const { profiles, activeProfile, switchProfile } = useProfiles();
  const isAnother = profiles.some((profile) => profile.id === id) && activeProfile?.id !== id;
  useEffect(() => {
    if (id && isAnother) switchProfile(id);
  }, [id, isAnother, switchProfile]);
}

function Settings({ profileId }: { profileId: string | null }) {
  useProfile(profileId);
  const { settings, hydrated, updateSettings } = useSettings();
  return (
    <View style={styles.group}>
      <Text style={styles.text}>{hydrated ? 'The account has told its settings' : "This device's settings"}</Text>
      {SWITCHES.map((name) => (
        <Switch
          key={name}
          aria-label={name}
          value={settings[name]}
          onValueChange={(isOn) => updateSettings({ [name]: isOn })}
        />
      ))}
    </View>
  );
}

/** The sign-in session and a profile's settings, without the app's screens: /dev.html?page=account&profile=ID */
export default function AccountPage({ query }: { query: URLSearchParams }) {
  const profileId = query.get('profile');
  useState(() => start(profileId));
  return (
    <StateHolders>
      <ScrollView>
        <Session />
        <Settings profileId={profileId} />
      </ScrollView>
    </StateHolders>
  );
}

const styles = StyleSheet.create({
  group: { padding: 12, gap: 12 },
  text: { color: '#ffffff', fontSize: 14 },
  button: { padding: 12, borderRadius: 8, backgroundColor: '#1c2433' },
});
