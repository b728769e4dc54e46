import { expect, test } from 'vitest';
import { t } from '#/i18n/messages';
import { groupBoard, parseBoardItems } from './boardModel';
import type { VoteResult } from './boardService';
import { createBoardStore } from './boardStore';

test('a board is parsed leniently, and remembered votes only fill gaps', () => {
  const entries = [
    { id: 'a', votes: '7', myVote: 0 },
    { id: 'b', votes: -3, status: 'not_planned' },
    { title: 'no id' },
  ];
  const items = parseBoardItems(
    { data: { items: entries } },
    new Map([
      ['a', 1],
      ['b', -1],
    ]),
  )!;
  expect(items).toMatchObject([
    { votes: 7, myVote: 0 },
    { votes: 0, myVote: -1 },
  ]);
  expect(groupBoard(items)).toMatchObject([{ id: 'new', items: [{ id: 'a' }] }]);
});

const FAILED: VoteResult = { ok: false, status: 500 };

test.each<[VoteResult, object]>([
  [FAILED, { votes: 3, downvotes: 0, myVote: 0 }],
  [
    { ok: true, response: null },
    { votes: 4, downvotes: 0, myVote: 1 },
  ],
])('when the second of two quick votes fails, the last confirmed counts show (%#)', async (first, counts) => {
  const results = [first, FAILED];
  const board = createBoardStore({
    fetchBoard: async () => parseBoardItems([{ id: 'a', votes: 3 }]),
    setVote: async () => results.shift()!,
  });
  const item = () => board.store.getState().items![0]!;
  await board.load('');
  const votes = [board.vote(item(), 1, true), board.vote(item(), -1, true)];
  expect(item()).toMatchObject({ votes: 3, downvotes: 1, myVote: -1 });
  await Promise.all(votes);
  expect(item()).toMatchObject(counts);
  expect(board.store.getState().note).toBe(t("Couldn't save your vote. Try again."));
});
