import { useLayoutEffect } from 'react';
import { Text, View } from 'react-native';
import { useStore } from 'zustand';
import { useAuth } from '#/core/session/AuthProvider';
import { type Message, message, t } from '#/i18n/messages';
import { KinzoSwitch } from '#/ui/controls/KinzoSwitch';
import { NimboButton } from '#/ui/controls/NimboButton';
import { SegmentedPills } from '#/ui/controls/SegmentedPills';
import { CheckCircle2 } from '#/ui/icons/icons';
import { SettingsModal } from '#/ui/settingRows/SettingsModal';
import { spacing } from '#/ui/theme/layoutTokens';
import { useThemeColors, useThemedStyles } from '#/ui/theme/useThemedStyles';
import { feedbackStyles } from '../feedbackStyles';
import { type FeedbackFormRequest, feedbackUi } from '../feedbackUi';
import { DraftField, Expander, PlatformChoice, ScreenshotRow } from './FormRows';
import {
  FEEDBACK_CONTACT_MAX,
  FEEDBACK_CREDIT_MAX,
  FEEDBACK_KINDS,
  FEEDBACK_TEXT_MAX,
  FEEDBACK_TITLE_MAX,
  type FeedbackKind,
  fieldProblem,
  formProblem,
} from './feedbackRules';
import { canPickImage, editDraft, formStore, prepareDraft, sendDraft, touchField } from './formStore';

const DETAILS_PLACEHOLDER: Readonly<Record<FeedbackKind, Message>> = {
  bug: message('What happened? What did you expect?'),
  idea: message('What would you like, and why?'),
  question: message('What do you want to know?'),
};

export function FeedbackForm({ request }: { request: FeedbackFormRequest | null }) {
  const isSent = useStore(formStore, (state) => state.phase === 'sent');
  const userId = useAuth(({ user }) => user?.id);
  useLayoutEffect(() => {
    if (request) prepareDraft(request, userId);
  }, [request, userId]);
  return (
    <SettingsModal
      visible={request !== null}
      title={t('Send feedback')}
      onClose={feedbackUi.closeForm}
      dismissOnScrimPress={false}
    >
      {isSent ? <Thanks /> : request && <Fields request={request} />}
    </SettingsModal>
  );
}

function Fields({ request }: { request: FeedbackFormRequest }) {
  const styles = useThemedStyles(feedbackStyles);
  const { draft, whatWeSendOpen, moreOpen, phase, error } = useStore(formStore);
  const toggleMore = () => {
    // An invalid address stays visible with its error, since it disables "Send".
    const isInvalid = fieldProblem(draft, 'contact') !== null;
    if (isInvalid) touchField('contact');
    formStore.setState({ moreOpen: !moreOpen || isInvalid });
  };
  return (
    <View style={styles.column}>
      <SegmentedPills
        aria-label={t('Feedback')}
        options={FEEDBACK_KINDS.map(({ kind, label }) => ({ value: kind, label: label() }))}
        value={draft.kind}
        commitOnPress={() => true}
        onChange={(kind) => editDraft({ kind: kind as FeedbackKind })}
      />
      <Text role="status" style={draft.kind === 'idea' ? [styles.hint, styles.tinted, styles.notice] : styles.hint}>
        {draft.kind === 'idea'
          ? t(
              'Ideas are public. Everyone can read the title and details on the ideas board, but not your name, email, screenshot or diagnostics.',
            )
          : t('Only Kinzo reads this at first. The title and details may later be shown on the public ideas board.')}
      </Text>
      {request.errorCode ? (
        <Text style={styles.hint}>{t('Error code {errorCode} is attached.', { errorCode: request.errorCode })}</Text>
      ) : null}
      <DraftField field="title" label={t('Title')} placeholder={t('Short summary')} maxLength={FEEDBACK_TITLE_MAX} />
      <DraftField
        field="text"
        multiline
        label={t('Details')}
        placeholder={t(DETAILS_PLACEHOLDER[draft.kind])}
        maxLength={FEEDBACK_TEXT_MAX}
      />
      <PlatformChoice />
      {canPickImage && <ScreenshotRow />}
      <View style={styles.line}>
        <View style={styles.grow}>
          <Text style={styles.label}>{t('Attach diagnostics')}</Text>
          <Text style={styles.hint}>{t('Helps us find the problem.')}</Text>
        </View>
        <KinzoSwitch
          label={t('Attach diagnostics')}
          value={draft.diagnostics}
          onChange={(diagnostics) => editDraft({ diagnostics })}
        />
      </View>
      <Expander
        label={t('What we send')}
        isOpen={whatWeSendOpen}
        onPress={() => formStore.setState({ whatWeSendOpen: !whatWeSendOpen })}
      />
      {whatWeSendOpen && (
        <Text style={styles.hint}>
          {t(
            "App version, Android version, device model, language, the screen you were on, this run's error report id and the last steps the app took (no titles, links, addons or account details). Without diagnostics we only send the app version and platform.",
          )}
        </Text>
      )}
      <Expander
        label={t('More')}
        isOpen={moreOpen}
        onPress={toggleMore}
        style={[styles.ruled, { paddingTop: spacing.md }]}
      />
      {moreOpen && (
        <>
          <DraftField
            field="creditName"
            label={t('Name for the thank-you in release notes (optional)')}
            placeholder={t('For example your Reddit or Discord name')}
            maxLength={FEEDBACK_CREDIT_MAX}
          />
          <DraftField
            field="contact"
            label={t('Email for a reply (optional)')}
            placeholder={t('you@example.com')}
            help={t('Only used to reply to you.')}
            maxLength={FEEDBACK_CONTACT_MAX}
            inputMode="email"
            autoComplete="email"
            autoCapitalize="none"
            autoCorrect={false}
          />
        </>
      )}
      {error && (
        <Text role="alert" style={styles.error}>
          {error}
        </Text>
      )}
      <NimboButton
        label={phase === 'sending' ? t('Sending...') : t('Send')}
        busy={phase === 'sending'}
        disabled={formProblem(draft) !== null}
        onPress={() => sendDraft(request)}
      />
    </View>
  );
}

function showReports(): void {
  feedbackUi.closeForm();
  feedbackUi.openReports();
}

function Thanks() {
  const styles = useThemedStyles(feedbackStyles);
  const { primary } = useThemeColors();
  return (
    <View style={styles.column}>
      <View role="alert" style={styles.centred}>
        <CheckCircle2 size={36} color={primary} />
        <Text style={styles.heading}>{t("Thanks, it's in.")}</Text>
        <Text style={[styles.hint, styles.middle]}>{t("You'll see the answer in My reports.")}</Text>
      </View>
      <NimboButton label={t('My reports')} onPress={showReports} />
      <NimboButton kind="secondary" label={t('Done')} onPress={feedbackUi.closeForm} />
    </View>
  );
}
