import { expect, test } from 'vitest';
import {
  buildFeedbackBody,
  type FeedbackInput,
  initialFeedbackForm,
  togglePlatform,
  validateFeedback,
} from './feedbackRules';
import { editDraft, formStore, prepareDraft } from './formStore';
import { feedbackReceipts } from './receiptStore';
import { noteHash } from './replies';
import { decideFeedbackCard, STATUS_CHECK_INTERVAL_MS, statusCheckDue } from './statusRules';

const INPUT: FeedbackInput = {
  ...initialFeedbackForm('settings'),
  title: 'No sound',
  text: 'Silent after a seek.',
  platforms: ['phone'],
  context: 'settings',
  errorCode: null,
  screenshot: null,
};

test.each([
  [{ contact: '  ' }, null],
  [{ title: ' ab ', contact: 'x' }, 'title_short'],
  [{ text: 'x'.repeat(2001) }, 'text_long'],
  [{ platforms: ['all', 'tv'] }, 'platforms_invalid'],
  [{ contact: 'me@home' }, 'contact_invalid'],
])('validation, case %#', (change, code) => expect(validateFeedback({ ...INPUT, ...change })).toBe(code));

test('the phone alone is "this device"', () => {
  expect(togglePlatform({ platformMode: 'all', picked: ['tv'] }, 'phone').platformMode).toBe('this');
  expect(togglePlatform(initialFeedbackForm(''), 'phone')).toEqual({ platformMode: 'pick', picked: [] });
});

test('without diagnostics nothing about the device is sent', () => {
  const body = buildFeedbackBody({ ...INPUT, diagnostics: false }, '1.0', {
    os: 'android',
    breadcrumbs: ['screen Home'],
  });
  expect(Object.keys(body).join()).toBe('kind,title,text,platforms,platform,appVersion,diagnostics,context');
});

test('cards come in order, once each, and a fix waits for its version', () => {
  const items = [
    { id: 'r', ownerNote: 'abc' },
    { id: 'n', status: 'not_planned' },
    { id: 'f', status: 'fixed', fixedIn: { phone: '1.10' } },
  ];
  const acks = { f: 'fixed', n: 'not_planned' };
  expect(noteHash(' abc ')).toBe('1a47e90b');
  expect(decideFeedbackCard(items, '1.10.0', {}, {}).kind).toBe('fixed');
  expect(decideFeedbackCard(items, '1.9', {}, {}).kind).toBe('not_planned');
  expect(decideFeedbackCard(items, '2', acks, { r: noteHash('older') }).kind).toBe('reply');
  expect(decideFeedbackCard(items, '2', acks, { r: noteHash('abc') }).kind).toBe('none');
});

test.each([
  ['x', 0, true],
  ['5', 4, true],
  ['5', STATUS_CHECK_INTERVAL_MS + 4, false],
  ['5', STATUS_CHECK_INTERVAL_MS + 5, true],
])('last checked at %s, a check at %d is due: %s', (last, now, isDue) =>
  expect(statusCheckDue(last, now, true, false)).toBe(isDue),
);

test('the newest 50 valid receipts are kept, and pruning keeps their acknowledgements', () => {
  const receipt = { receipt: 'a'.repeat(43), kind: 'bug', title: '', excerpt: '', createdAt: '' };
  const ids = Array.from({ length: 100 }, (_, index) => `r${index}`);
  for (const id of ids) feedbackReceipts.add({ ...receipt, id });
  feedbackReceipts.add({ ...receipt, id: 'short', receipt: 'a' });
  feedbackReceipts.ack(ids, 'fixed');
  feedbackReceipts.ack(['other'], 'fixed');
  expect(Object.keys(feedbackReceipts.acks())).toEqual([...ids.slice(50), 'other']);
});

test('an unsent draft is kept for its author, and never shown to another account', () => {
  let seq = 0;
  const titleFor = (userId?: string) => {
    prepareDraft({ kind: 'bug', context: 'settings', errorCode: null, seq: ++seq }, userId);
    return formStore.getState().draft.title;
  };
  titleFor();
  editDraft({ title: 'Subtitles drift' });
  expect([undefined, 'anna', 'anna', 'ben', 'anna'].map(titleFor)).toEqual([
    'Subtitles drift',
    'Subtitles drift',
    'Subtitles drift',
    '',
    '',
  ]);
});
