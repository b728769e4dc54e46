import { expect, test } from 'vitest';
import {
  codeInMessage,
  decideClipboardOffer,
  findShareLinkInText,
  normalizePartyCode,
  parsePartyPreview,
  parseShareLink,
  partyConfirmCopy,
  partyShareText,
} from './shareLinks';

test.each([
  ['HTTPS://www.localhost/Party/abc-123/?from=chat', 'ABC123'],
  ['kinzo://add/abcd%202345', 'ABCD2345'],
  ['http://localhost:81/party/ABC123', undefined],
  ['http://localhost@other.example/party/ABC123', undefined],
  ['http://localhost/party/ABC123/more', undefined],
  ['kinzo://party/ABC12', undefined],
  ['kinzo://add/ABCD.2345', undefined],
  ['kinzo://add/ABCD2340', undefined],
  ['kinzo://party/ABC%zz', undefined],
])('%s gives %s', (text, code) => expect(parseShareLink(text)?.code).toBe(code));

test('a shared text contains the link to its party', () => {
  const text = partyShareText({ title: 'Dune', season: 1, episode: 2, hostName: 'Sam', code: 'abc-123' });
  expect(text).toBe('Watch Dune S1 E2 with Sam on Kinzo: http://localhost/party/ABC123 (code ABC123)');
  expect(findShareLinkInText(`kinzo://party/no ${text}`)).toEqual({ kind: 'party', code: 'ABC123' });
  expect(findShareLinkInText(' '.repeat(2000) + text)).toBeNull();
});

test.each([
  ['Watch Dune on Kinzo: http://localhost:81/party/ABC123 (code ABC123)', 'party', 'ABC123'],
  ['Add me on Kinzo: https://kinzo.example/add/ABCD2345 (friend code ABCD2345)', undefined, 'ABCD2345'],
  ['Add me on Kinzo: https://kinzo.example/add/ABCD2345 (friend code ABCD2345)', 'party', undefined],
  ['ABC123', 'party', undefined],
  ['Code: BN3C-B3N7', undefined, 'BN3CB3N7'],
  ['Hey, my code is bn3cb3n7.', undefined, 'BN3CB3N7'],
  ['code 3M4Y7A', 'party', '3M4Y7A'],
  ['code.margaret', undefined, undefined],
] as const)('the message %s, pasted where a code of the kind %s belongs, leaves %s', (text, kind, code) =>
  expect(codeInMessage(text, kind)).toBe(code),
);

test.each([
  ['XH5 683', 'XH5683'],
  ['xh-56-83!', 'xh5683'],
  ['Watch with me: kinzo://party/XH5683', 'XH5683'],
])('from %s the party code field keeps %s', (typed, code) => expect(normalizePartyCode(typed, 6)).toBe(code));

test.each([
  [{}, true],
  [{ context: 'join' as const }, false],
  [{ offered: ['friend:ABCD2345'] }, false],
  [{ ownFriendCode: 'abcd-2345' }, false],
])('a copied friend link with %o is offered: %s', (more, isOffered) => {
  expect(
    decideClipboardOffer({ link: { kind: 'friend', code: 'ABCD2345' }, context: 'home', offered: [], ...more }),
  ).toBe(isOffered);
});

test.each([
  [{ data: { status: 'full' } }, true],
  [{ status: 'unknown' }, true],
  [{ status: 'closed' }, false],
  [null, false],
])('the preview %o blocks: %s', (body, blocked) =>
  expect(partyConfirmCopy('abc123', parsePartyPreview(body)).blocked).toBe(blocked),
);
