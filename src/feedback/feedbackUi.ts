import { createStore } from 'zustand/vanilla';

export interface FeedbackFormRequest {
  kind: 'bug' | 'idea' | 'question';
  /** Where it was opened: "settings" or "player_error". */
  context: string;
  errorCode: string | null;
  /** Tells a new request from one that the form has already taken in. */
  seq: number;
}

export interface FeedbackUiState {
  form: FeedbackFormRequest | null;
}

const store = createStore<FeedbackUiState>(() => ({ form: null }));
let lastSeq = 0;

/** Which feedback overlay is open. */
export const feedbackUi = {
  subscribe: store.subscribe,
  get: store.getState,
  openForm({ kind = 'bug', context = 'settings', errorCode = null }: Partial<Omit<FeedbackFormRequest, 'seq'>> = {}) {
    store.setState({ form: { kind, context, errorCode, seq: ++lastSeq } });
  },
};
