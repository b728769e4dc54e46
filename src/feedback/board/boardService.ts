import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { type KeyValueStorage, storage } from '#/core/storage';
import { asRecord, textsIn } from '#/core/values/records';
import { errorResponseOf } from '../externalData';
import {
  type BoardItem,
  boardPath,
  isVote,
  parseBoardItems,
  parseVoteResponse,
  type Vote,
  type VoteResponse,
} from './boardModel';

/** Ids of upvoted entries, in the previous format. Read-only. */
const OLDER_VOTES_KEY = 'board_votes_v1';
const VOTES_KEY = 'board_votes_v2';
const VOTES_KEPT = 500;

export type VoteResult = { ok: true; response: VoteResponse | null } | { ok: false; status: number | null };

function createBoardService(api: Pick<ApiClient, 'get' | 'post' | 'delete'>, device: KeyValueStorage) {
  let probe: Promise<boolean> | undefined;

  const storedVotes = () =>
    Object.entries(asRecord(device.getJSON(VOTES_KEY))).filter((entry): entry is [string, Vote] => isVote(entry[1]));

  const localVotes = () =>
    new Map([...textsIn(device.getJSON(OLDER_VOTES_KEY)).map((id): [string, Vote] => [id, 1]), ...storedVotes()]);

  function rememberVote(id: string, value: Vote): void {
    const votes = [...storedVotes().filter(([other]) => other !== id), [id, value]];
    device.setJSON(VOTES_KEY, Object.fromEntries(votes.slice(-VOTES_KEPT)));
  }

  return {
    /** Returns null on failure. */
    fetchBoard: (query: string): Promise<BoardItem[] | null> =>
      api.get(boardPath(query), { timeout: 12_000 }).then(
        ({ data }) => parseBoardItems(data, localVotes()),
        () => null,
      ),

    /** Asks the backend once per session, and again only if there was no response. */
    boardAvailable(): Promise<boolean> {
      probe ??= api.get(boardPath(''), { timeout: 8000 }).then(
        ({ data }) => parseBoardItems(data) !== null,
        (error) => {
          if (!errorResponseOf(error)) probe = undefined;
          return false;
        },
      );
      return probe;
    },

    async setVote(id: string, value: Vote): Promise<VoteResult> {
      const path = `/board/${encodeURIComponent(id)}/vote`;
      let response: VoteResponse | null = null;
      try {
        response = parseVoteResponse((await (value === 0 ? api.delete(path) : api.post(path, { value }))).data);
      } catch (error) {
        const status = errorResponseOf(error)?.status ?? null;
        const isAlreadySo = status === (value === 0 ? 404 : 409);
        if (!isAlreadySo) return { ok: false, status };
      }
      rememberVote(id, value);
      return { ok: true, response };
    },
  };
}

export type BoardService = ReturnType<typeof createBoardService>;

export const boardService = createBoardService(apiClient, storage);
