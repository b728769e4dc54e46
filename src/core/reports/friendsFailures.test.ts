import { expect, test } from 'vitest';
import { t } from '#/i18n/messages';
import { ackErrorFields, describeFriendsFailure, friendsErrorText, friendsReportFields } from './friendsFailures';

test.each([
  [ackErrorFields(' Room is full '), 'Room is full', 'limit', 'limit'],
  [ackErrorFields({ code: 'NOT_ALLOWED' }), 'You cannot join this party.', 'denied', 'denied'],
  [{ response: { status: 404, data: '{"error":"No such user"}' } }, 'No such user', 'not_found', 'http_404'],
  [{ response: { status: 400, data: { error: 'That is yourself' } } }, 'That is yourself', 'self', 'http_400'],
  [{ code: 'ERR_NETWORK' }, t('No connection. Check your internet and try again.'), 'network', 'network'],
  [{ message: "Friend isn't online" }, 'fallback', 'other', 'other'],
  [undefined, 'fallback', 'other', 'other'],
])('%j is shown as "%s" and reported as %s', (error, text, reason, errorCode) => {
  const failure = describeFriendsFailure(error);
  expect(friendsErrorText(failure, 'fallback')).toBe(text);
  expect(friendsReportFields('send', failure)).toMatchObject({ errorType: `friend_send_${reason}`, errorCode });
});
