import { t } from '#/i18n/messages';

export const FEEDBACK_PLATFORM = 'phone';
const FEEDBACK_TITLE_MIN = 3;
export const FEEDBACK_TITLE_MAX = 80;
const FEEDBACK_TEXT_MIN = 10;
export const FEEDBACK_TEXT_MAX = 2000;
export const FEEDBACK_CONTACT_MAX = 254;
export const FEEDBACK_CREDIT_MAX = 40;
const FEEDBACK_BREADCRUMBS_MAX = 20;

export type FeedbackKind = 'bug' | 'idea' | 'question';

export const FEEDBACK_KINDS: readonly { kind: FeedbackKind; label: () => string }[] = [
  { kind: 'bug', label: () => t('Problem') },
  { kind: 'idea', label: () => t('Idea') },
  { kind: 'question', label: () => t('Question') },
];

export const kindLabel = (kind: string | undefined) => FEEDBACK_KINDS.find((one) => one.kind === kind)?.label();

export const FEEDBACK_PLATFORMS = [
  { key: 'tv', label: () => t('TV') },
  { key: 'phone', label: () => t('Phone') },
  { key: 'pc', label: () => t('PC') },
  { key: 'web', label: () => t('Web') },
];

const PLATFORM_KEYS = FEEDBACK_PLATFORMS.map(({ key }) => key);

export interface FeedbackDraft {
  kind: FeedbackKind;
  title: string;
  text: string;
  platformMode: 'this' | 'all' | 'pick';
  picked: string[];
  creditName: string;
  contact: string;
  diagnostics: boolean;
}

export interface FeedbackInput extends Omit<FeedbackDraft, 'platformMode' | 'picked'> {
  platforms: string[];
  context: string;
  errorCode: string | null;
  screenshot: { mime: string; data: string } | null;
}

const ERROR_TEXTS = {
  title_short: () =>
    t('Please add a title of at least {FEEDBACK_TITLE_MIN} characters.', {
      FEEDBACK_TITLE_MIN: String(FEEDBACK_TITLE_MIN),
    }),
  title_long: () =>
    t('Please keep the title to {FEEDBACK_TITLE_MAX} characters or less.', {
      FEEDBACK_TITLE_MAX: String(FEEDBACK_TITLE_MAX),
    }),
  text_short: () =>
    t('Please write at least {FEEDBACK_TEXT_MIN} characters in Details.', {
      FEEDBACK_TEXT_MIN: String(FEEDBACK_TEXT_MIN),
    }),
  text_long: () =>
    t('Please keep the details to {FEEDBACK_TEXT_MAX} characters or less.', {
      FEEDBACK_TEXT_MAX: String(FEEDBACK_TEXT_MAX),
    }),
  platforms_invalid: () => t('Please pick at least one platform.'),
  contact_invalid: () => t("That email doesn't look right."),
  credit_long: () =>
    t('The name can be at most {FEEDBACK_CREDIT_MAX} characters.', {
      FEEDBACK_CREDIT_MAX: String(FEEDBACK_CREDIT_MAX),
    }),
};

type FeedbackError = keyof typeof ERROR_TEXTS;
export type TextFieldName = 'title' | 'text' | 'contact' | 'creditName';
type CheckedFields = Pick<FeedbackInput, TextFieldName | 'platforms'>;

export const feedbackErrorMessage = (code: FeedbackError | null) => (code ? ERROR_TEXTS[code]() : null);

function platformsInvalid(list: readonly string[]): boolean {
  if (list.includes('all')) return list.length !== 1;
  return list.length === 0 || new Set(list).size < list.length || list.some((key) => !PLATFORM_KEYS.includes(key));
}

const isAddress = (contact: string) =>
  contact.length <= FEEDBACK_CONTACT_MAX && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(contact);

/** Returns the first error, in the order of the form. */
export function validateFeedback(input: CheckedFields): FeedbackError | null {
  const [title, text, contact] = [input.title.trim(), input.text.trim(), input.contact.trim()];
  if (title.length < FEEDBACK_TITLE_MIN) return 'title_short';
  if (title.length > FEEDBACK_TITLE_MAX) return 'title_long';
  if (text.length < FEEDBACK_TEXT_MIN) return 'text_short';
  if (text.length > FEEDBACK_TEXT_MAX) return 'text_long';
  if (platformsInvalid(input.platforms)) return 'platforms_invalid';
  if (contact && !isAddress(contact)) return 'contact_invalid';
  return input.creditName.trim().length > FEEDBACK_CREDIT_MAX ? 'credit_long' : null;
}

const PASSING: CheckedFields = {
  title: 'x'.repeat(FEEDBACK_TITLE_MIN),
  text: 'x'.repeat(FEEDBACK_TEXT_MIN),
  platforms: [FEEDBACK_PLATFORM],
  contact: '',
  creditName: '',
};

/** Returns a field's error regardless of the other fields. */
export const fieldProblem = (form: FeedbackDraft, field: TextFieldName) =>
  validateFeedback({ ...PASSING, [field]: form[field] });

export const formProblem = (form: FeedbackDraft) =>
  validateFeedback({ ...form, platforms: platformsFor(form.platformMode, form.picked) });

export function initialFeedbackForm(context: string): FeedbackDraft {
  return {
    kind: 'bug',
    title: context === 'player_error' ? t("Video won't play") : '',
    text: '',
    platformMode: 'this',
    picked: [FEEDBACK_PLATFORM],
    creditName: '',
    contact: '',
    diagnostics: true,
  };
}

export function platformsFor(mode: FeedbackDraft['platformMode'], picked: readonly string[]): string[] {
  if (mode === 'pick') return PLATFORM_KEYS.filter((key) => picked.includes(key));
  return mode === 'all' ? ['all'] : [FEEDBACK_PLATFORM];
}

type PlatformChoice = Pick<FeedbackDraft, 'platformMode' | 'picked'>;

export function togglePlatform(form: PlatformChoice, key: string): PlatformChoice {
  const current = { this: [FEEDBACK_PLATFORM], all: [] as string[], pick: form.picked }[form.platformMode];
  const picked = current.includes(key) ? current.filter((other) => other !== key) : [...current, key];
  return { platformMode: picked.length === 1 && picked[0] === FEEDBACK_PLATFORM ? 'this' : 'pick', picked };
}

const INFO_NAMES = ['os', 'osVersion', 'device', 'locale', 'screen', 'sessionId'] as const;
type DeviceInfo = Partial<Record<(typeof INFO_NAMES)[number], string | undefined>> & { breadcrumbs: string[] };

/** Returns everything that is sent with a report. Device info is included only if `diagnostics` is true. */
export function buildFeedbackBody(input: FeedbackInput, appVersion: string, info: DeviceInfo) {
  const { kind, platforms, diagnostics, context, errorCode, screenshot } = input;
  const [contact, creditName] = [input.contact.trim(), input.creditName.trim()];
  return {
    kind,
    title: input.title.trim(),
    text: input.text.trim(),
    platforms,
    platform: FEEDBACK_PLATFORM,
    appVersion,
    diagnostics,
    context,
    ...(contact && { contact }),
    ...(creditName && { creditName }),
    ...(errorCode && { errorCode: errorCode.slice(0, 80) }),
    ...(screenshot && { screenshot: { mime: screenshot.mime, data: screenshot.data } }),
    ...(diagnostics && Object.fromEntries(INFO_NAMES.filter((name) => info[name]).map((name) => [name, info[name]]))),
    ...(diagnostics &&
      info.breadcrumbs.length > 0 && { breadcrumbs: info.breadcrumbs.slice(-FEEDBACK_BREADCRUMBS_MAX) }),
  };
}

export const localExcerpt = (text: string) => text.trim().replace(/\s+/g, ' ').slice(0, 80);
