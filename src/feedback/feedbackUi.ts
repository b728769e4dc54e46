import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { apiClient } from '#/core/requests/apiClient';
import type { FeedbackKind } from './reports/feedbackRules';
import { feedbackReceipts } from './reports/receiptStore';
import { unseenReplyCount, unseenReplyHashes } from './reports/replies';
import type { FeedbackCard, FeedbackStatusItem } from './reports/statusRules';

export interface FeedbackFormRequest {
  kind: FeedbackKind;
  /** Where the form was opened: "settings" or "player_error". */
  context: string;
  errorCode: string | null;
  /** Distinguishes a new request from one that the form has already handled. */
  seq: number;
}

interface FeedbackUiState {
  form: FeedbackFormRequest | null;
  reportsOpen: boolean;
  boardOpen: boolean;
  card: FeedbackCard;
  /** Number of unseen replies from Kinzo to the user's reports. */
  replyCount: number;
}

const countReplies = () => unseenReplyCount(feedbackReceipts.pendingReplies(), feedbackReceipts.replySeen());

const store = createStore<FeedbackUiState>(() => ({
  form: null,
  reportsOpen: false,
  boardOpen: false,
  card: { kind: 'none' },
  replyCount: countReplies(),
}));
let lastSeq = 0;

function acknowledgeItems(items: readonly FeedbackStatusItem[], status: 'fixed' | 'not_planned'): void {
  const all = items.map(({ id }) => id);
  feedbackReceipts.ack(all, status);
  const receipts = all.flatMap((id) => feedbackReceipts.receiptFor(id) ?? []);
  const ids = all.filter((id) => !feedbackReceipts.receiptFor(id));
  // Errors are ignored: this device has stored the acknowledgement, so it doesn't show the card again.
  apiClient.post('/feedback/ack', { receipts, ids, status }).catch(() => {});
}

/** State of the feedback overlays, and the number of unseen replies to the user's reports. */
export const feedbackUi = {
  get: store.getState,
  openForm({ kind = 'bug', context = 'settings', errorCode = null }: Partial<Omit<FeedbackFormRequest, 'seq'>> = {}) {
    store.setState({ form: { kind, context, errorCode, seq: ++lastSeq } });
  },
  closeForm: () => store.setState({ form: null }),
  openReports() {
    feedbackReceipts.setPendingReplies({});
    store.setState({ reportsOpen: true, replyCount: 0 });
  },
  closeReports: () => store.setState({ reportsOpen: false }),
  openBoard: () => store.setState({ boardOpen: true }),
  closeBoard: () => store.setState({ boardOpen: false }),
  markRepliesSeen(items: readonly FeedbackStatusItem[]) {
    feedbackReceipts.markRepliesSeen(unseenReplyHashes(items));
    store.setState({ replyCount: countReplies() });
  },
  /** Publishes the result of a status check. Without a new card, the open one stays. */
  publishCheck(card: FeedbackCard) {
    store.setState({ ...(card.kind !== 'none' && { card }), replyCount: countReplies() });
  },
  dismissCard() {
    const { card } = store.getState();
    if (card.kind === 'none') return;
    if (card.kind !== 'reply') acknowledgeItems(card.items, card.kind);
    // A card about several reports shows none of their replies, so these stay unseen.
    if (card.items.length === 1) feedbackReceipts.markRepliesSeen(unseenReplyHashes(card.items));
    store.setState({ card: { kind: 'none' }, replyCount: countReplies() });
  },
};

export const useFeedbackUi = (): FeedbackUiState => useStore(store);
export const useFeedbackReplyCount = (): number => useStore(store, (state) => state.replyCount);
