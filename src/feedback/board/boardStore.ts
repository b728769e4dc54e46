import { createStore } from 'zustand/vanilla';
import { createLatestRun } from '#/core/latestRun';
import { createOptimisticValue, type OptimisticValue } from '#/core/optimisticValue';
import { t } from '#/i18n/messages';
import { applyVote, type BoardItem, nextVote, type VoteResponse } from './boardModel';
import type { BoardService } from './boardService';

interface BoardState {
  /** Null until the first response. */
  items: BoardItem[] | null;
  failed: boolean;
  note: string | null;
  openId: string | null;
}

/** An entry with pending vote requests. */
interface Voting {
  counts: OptimisticValue<VoteResponse>;
  confirmed: VoteResponse;
  pendingCount: number;
}

const countsOf = ({ votes, downvotes, myVote }: VoteResponse): VoteResponse => ({ votes, downvotes, myVote });

export function createBoardStore(service: Pick<BoardService, 'fetchBoard' | 'setVote'>) {
  const store = createStore<BoardState>(() => ({ items: null, failed: false, note: null, openId: null }));
  const loads = createLatestRun();
  const votings = new Map<string, Voting>();
  /** Counts that are newer than the list that is loading. */
  const newerCounts = new Map<string, VoteResponse>();

  const withNewerCounts = (items: BoardItem[]) => items.map((item) => ({ ...item, ...newerCounts.get(item.id) }));

  function beginVoting(item: BoardItem): Voting {
    const voting: Voting = {
      confirmed: countsOf(item),
      pendingCount: 0,
      counts: createOptimisticValue(countsOf(item), (shown, confirmed) => {
        voting.confirmed = confirmed;
        newerCounts.set(item.id, shown);
        store.setState(({ items }) => ({ items: items && withNewerCounts(items) }));
      }),
    };
    votings.set(item.id, voting);
    return voting;
  }

  return {
    store,
    async load(searchTerm: string): Promise<void> {
      const isCurrent = loads.begin();
      for (const id of newerCounts.keys()) if (!votings.has(id)) newerCounts.delete(id);
      store.setState(({ failed, items }) => ({ failed: false, items: failed ? null : items }));
      const items = await service.fetchBoard(searchTerm);
      if (isCurrent()) store.setState({ items: withNewerCounts(items ?? []), failed: !items });
    },
    open: (openId: string | null) => store.setState({ openId }),
    hide(): void {
      loads.end();
      store.setState({ note: null, openId: null });
    },

    /** Shows the vote at once. If the request fails, the counts last confirmed by the backend are shown again. */
    async vote(item: BoardItem, pressed: 1 | -1, signedIn: boolean): Promise<void> {
      store.setState({ note: signedIn ? null : t('Sign in to vote.') });
      if (!signedIn) return;
      const value = nextVote(item.myVote, pressed);
      const voting = votings.get(item.id) ?? beginVoting(item);
      voting.pendingCount += 1;
      await voting.counts.move(applyVote(item, value), async () => {
        const result = await service.setVote(item.id, value);
        if (result.ok) return result.response ?? applyVote(voting.confirmed, value);
        store.setState({
          note: result.status === 401 ? t('Sign in to vote.') : t("Couldn't save your vote. Try again."),
        });
        return voting.confirmed;
      });
      voting.pendingCount -= 1;
      if (voting.pendingCount === 0) votings.delete(item.id);
    },
  };
}
