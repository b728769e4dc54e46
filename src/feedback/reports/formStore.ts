import { createStore } from 'zustand/vanilla';
import { newRequestId } from '#/core/requests/apiFailure';
import { t } from '#/i18n/messages';
import { nativeModules } from '#/platform/device/nativeModules';
import type { FeedbackFormRequest } from '../feedbackUi';
import {
  type FeedbackDraft,
  formProblem,
  initialFeedbackForm,
  platformsFor,
  type TextFieldName,
} from './feedbackRules';
import { type SendResult, sendFeedback } from './feedbackService';

interface FormState {
  id: string;
  draft: FeedbackDraft;
  screenshot: { mime: string; data: string; width: number; height: number; bytes: number } | null;
  /** Fields that may show their error. */
  touched: readonly TextFieldName[];
  whatWeSendOpen: boolean;
  moreOpen: boolean;
  picking: boolean;
  phase: 'editing' | 'sending' | 'sent';
  error: string | null;
}

const freshState = (): FormState => ({
  id: newRequestId(),
  draft: initialFeedbackForm('settings'),
  screenshot: null,
  touched: [],
  whatWeSendOpen: false,
  moreOpen: false,
  picking: false,
  phase: 'editing',
  error: null,
});

function failureText({ status, message }: Extract<SendResult, { ok: false }>): string {
  if (status === null) return t("Couldn't reach Kinzo. Your text is kept, try again in a moment.");
  if (status === 429 || status === 503) return t('Too many reports right now, please try again later.');
  return message ?? t('Something went wrong. Your text is kept, please try again.');
}

/**
 * The draft is kept when the form closes or fails to send. It is reset when the form opens again after it was sent, or
 * for another account.
 */
export const formStore = createStore(freshState);
const { getState: get, setState: set } = formStore;
let lastSeq = 0;
/** User id of the draft's author. A guest's draft is kept when they sign in. */
let writer: string | undefined;

export const canPickImage = nativeModules.KinzoImagePicker !== undefined;

export const editDraft = (change: Partial<FeedbackDraft>) => set({ draft: { ...get().draft, ...change } });

export const touchField = (field: TextFieldName) => set({ touched: [...new Set([...get().touched, field])] });

export function prepareDraft({ kind, context, seq }: FeedbackFormRequest, userId: string | undefined): void {
  if (seq === lastSeq) return;
  lastSeq = seq;
  const isOthers = writer !== undefined && writer !== userId;
  writer = userId;
  set(get().phase === 'sent' || isOthers ? freshState() : { error: null, touched: [] });
  editDraft({ kind, ...(!get().draft.title.trim() && { title: initialFeedbackForm(context).title }) });
}

export async function pickScreenshot(): Promise<void> {
  set({ picking: true, error: null });
  try {
    const screenshot = await nativeModules.KinzoImagePicker?.pickImage();
    if (screenshot) set({ screenshot });
  } catch {
    set({ error: t("Couldn't use that image. Try another one.") });
  }
  set({ picking: false });
}

export async function sendDraft({ context, errorCode }: FeedbackFormRequest): Promise<void> {
  const { id, draft, screenshot, phase } = get();
  if (phase !== 'editing' || formProblem(draft)) return;
  set({ phase: 'sending', error: null });
  const platforms = platformsFor(draft.platformMode, draft.picked);
  const result = await sendFeedback({ ...draft, platforms, context, errorCode, screenshot }, id);
  if (get().id !== id) return;
  set(result.ok ? { phase: 'sent' } : { phase: 'editing', error: failureText(result) });
}
