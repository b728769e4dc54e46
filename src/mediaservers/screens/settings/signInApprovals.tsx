import { useEffect, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { createLatestRun } from '#/core/latestRun';
import { reportMediaServerFailure } from '#/core/reports/telemetry';
import type { MediaServerEntry } from '#/core/servers/mediaServerTypes';
import { t } from '#/i18n/messages';
import { onHandoffNotice } from '#/library/libraryEvents';
import { NimboButton } from '#/ui/controls/NimboButton';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { FormField } from '#/ui/form/FormField';
import { FormNotice } from '#/ui/form/FormNotice';
import { Unlink } from '#/ui/icons/icons';
import { SettingsGroup } from '#/ui/settingRows/SettingsGroup';
import { colors } from '#/ui/theme/colors';
import type { MediaServerClient } from '../../client/mediaServerClient';
import { type HandoffRequest, pendingForEntry, promptText } from '../../handoff/handoffText';
import { mediaServerHandoff } from '../../handoff/mediaServerHandoff';
import { signInOtherDevice } from '../../handoff/signInOtherDevice';
import { MS_TEXT, quickConnectProblem } from '../../rules/serverTexts';
import { useMediaServers } from '../../useMediaServers';
import { httpStatusOf } from '../link/approvalWaits';

function RequestCard({
  request,
  entry,
  onAnswered,
}: {
  request: HandoffRequest;
  entry: MediaServerEntry;
  onAnswered: () => void;
}) {
  const { profileId } = useMediaServers();
  const { showDialog } = useDialog();
  const [answer, setAnswer] = useState<'approve' | 'deny'>();
  const give = async (given: 'approve' | 'deny') => {
    setAnswer(given);
    if (given === 'deny') await mediaServerHandoff.denyHandoff(request.requestId);
    else if (!(await signInOtherDevice(profileId, entry, request))) {
      showDialog({ title: MS_TEXT.offline, message: MS_TEXT.playerNoAnswer, icon: Unlink });
    }
    onAnswered();
  };
  const button = (kind: 'approve' | 'deny') => ({
    label: kind === 'approve' ? t('Approve') : t('Deny'),
    busy: answer === kind,
    disabled: !!answer,
    onPress: () => give(kind),
    style: styles.half,
  });
  return (
    <View style={styles.card}>
      <Text style={styles.prompt}>{promptText(request, entry.name)}</Text>
      <View style={styles.buttons}>
        <NimboButton {...button('approve')} />
        <NimboButton kind="secondary" {...button('deny')} />
      </View>
    </View>
  );
}

/** Requests of the account's other devices to be signed in to this server. */
export function SignInRequests({ entry }: { entry: MediaServerEntry }) {
  const [requests, setRequests] = useState<HandoffRequest[]>([]);
  useEffect(() => {
    const loads = createLatestRun();
    async function load() {
      const isCurrent = loads.begin();
      // On failure, the list stays as it is.
      const all = await mediaServerHandoff.listHandoffRequests().catch(() => null);
      if (all && isCurrent())
        setRequests(pendingForEntry(all, entry.id, mediaServerHandoff.settledRequests, Date.now()));
    }
    void load();
    const stop = onHandoffNotice(load);
    return () => {
      loads.end();
      stop();
    };
  }, [entry.id]);
  useEffect(() => {
    if (requests.length === 0) return;
    const firstEnd = Math.min(...requests.map(({ expiresAt }) => Date.parse(expiresAt)));
    const dropEnded = () => setRequests(requests.filter(({ expiresAt }) => Date.parse(expiresAt) > firstEnd));
    const timer = setTimeout(dropEnded, firstEnd - Date.now());
    return () => clearTimeout(timer);
  }, [requests]);

  if (requests.length === 0) return null;
  return (
    <SettingsGroup title={t('Sign-in requests')}>
      {requests.map((request) => (
        <RequestCard
          key={request.requestId}
          request={request}
          entry={entry}
          onAnswered={() => setRequests((last) => last.filter(({ requestId }) => requestId !== request.requestId))}
        />
      ))}
    </SettingsGroup>
  );
}

/** Returns null if the code was approved. */
async function approvalProblem(client: MediaServerClient | null, code: string): Promise<string | null> {
  if (!client) return MS_TEXT.approveSignedOut;
  try {
    return (await client.quickConnectAuthorize(code)) ? null : MS_TEXT.approveUnknown;
  } catch (error) {
    reportMediaServerFailure('handoff', error, 'step=approve_code');
    const http = httpStatusOf(error);
    if (http === 403 && !(await client.quickConnectEnabled())) return MS_TEXT.quickConnectOff;
    return quickConnectProblem('authorize', http);
  }
}

/** Approves the Quick Connect code that another device shows. */
export function QuickConnectApproval({ entry }: { entry: MediaServerEntry }) {
  const { getClient } = useMediaServers();
  const [text, setText] = useState('');
  const [isApproving, setApproving] = useState(false);
  const [result, setResult] = useState<{ kind: 'good' | 'error'; text: string }>();
  const approve = async () => {
    const code = text.replace(/[\s-]/g, '');
    if (!code || isApproving) return;
    setApproving(true);
    setResult(undefined);
    const problem = await approvalProblem(await getClient(entry.id), code);
    setResult(
      problem
        ? { kind: 'error', text: problem }
        : { kind: 'good', text: t('Approved. The other device is signing in now.') },
    );
    if (!problem) setText('');
    setApproving(false);
  };
  return (
    <View style={styles.card}>
      <FormField
        autoFocus
        label={t('Code')}
        aria-label={t('Quick Connect code')}
        inputMode="numeric"
        maxLength={12}
        value={text}
        onChangeText={setText}
        onSubmitEditing={approve}
      />
      <NimboButton label={t('Approve')} busy={isApproving} onPress={approve} />
      {result && <FormNotice {...result} />}
      <Text style={styles.hint}>
        {t(
          "The other device signs in as {userName} with its own sign-in. You can remove it any time in your server's settings.",
          { userName: entry.userName },
        )}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 12, padding: 20 },
  prompt: { color: colors.text, fontSize: 15, lineHeight: 21, fontWeight: '600' },
  buttons: { flexDirection: 'row', gap: 10 },
  half: { flex: 1 },
  hint: { color: colors.textSecondary, fontSize: 12, lineHeight: 17 },
});
