import { expect, onTestFinished, test, vi } from 'vitest';
import { type ApiResponse, RequestFailure } from '#/core/requests/requestClient';
import { accountFailureText, authErrorMessage } from '../failureText';
import { type AuthForm, describeFormProblem } from './authFieldRules';
import { cleanVerificationCode, verificationErrorMessage } from './emailVerification';
import { cooldownAfterSend, cooldownFromError, createResendCooldown } from './resendCooldown';
import { trimEmail } from './trimEmail';

const request = { method: 'POST', baseURL: '', url: '/auth/login' };
function refused(status: number, data: unknown = {}, headers: ApiResponse['headers'] = {}) {
  const failure = new RequestFailure('ERR_BAD_STATUS', `Request failed with status code ${status}`, request);
  return Object.assign(failure, { response: { status, data, headers } });
}

const good: AuthForm = { email: ' anna@kinzo.test ', password: 'Passw0rd', username: ' anna.m ', profileName: '' };
const fill = 'Please fill in all fields';
const characters = 'Usernames can only use letters, numbers, dots, dashes and underscores';

test.each<[Partial<AuthForm>, string | undefined]>([
  [{}, undefined],
  [{ email: ' ', username: '' }, fill],
  [{ email: `${'a'.repeat(250)}@kinzo.test` }, 'Email is too long'],
  [{ email: 'anna@kinzo' }, 'Enter a valid email address'],
  [{ email: 'a@b@kinzo.test' }, 'Enter a valid email address'],
  [{ email: 'a@b..c' }, undefined],
  [{ password: '   ', username: '' }, fill],
  [{ username: ' ' }, 'Username is required'],
  [{ username: 'a' }, 'Username must be at least 2 characters'],
  [{ username: 'a'.repeat(32) }, undefined],
  [{ username: 'a'.repeat(33) }, 'Username can be at most 32 characters'],
  [{ username: 'anna  maria!' }, 'Usernames cannot contain spaces. Try "anna_maria"'],
  [{ username: '! ?' }, 'Usernames cannot contain spaces'],
  [{ username: 'änna' }, characters],
  [{ password: 'Passw0r' }, 'Password must be at least 8 characters'],
  [{ password: 'a'.repeat(129) }, 'Password is too long'],
  [{ password: 'passw0rd' }, 'Password must contain at least one uppercase letter'],
  [{ password: 'PASSW0RD' }, 'Password must contain at least one lowercase letter'],
  [{ password: 'Password' }, 'Password must contain at least one number'],
])('a new account with %j', (typed, problem) => {
  expect(describeFormProblem({ ...good, ...typed }, true)).toBe(problem);
});

test('invisible characters around a pasted address are cut off', () => {
  expect(trimEmail(' \u202aanna@kinzo.test\u200b\n')).toBe('anna@kinzo.test');
  expect(describeFormProblem({ ...good, email: '\u200b' }, true)).toBe(fill);
});

test('whoever signs in may have a password from before the rules', () => {
  expect(describeFormProblem({ ...good, username: '', password: ' old' }, false)).toBeUndefined();
});

test.each([
  [refused(401, { error: 'From the backend' }), 'From the backend'],
  [refused(401), 'By status'],
  [refused(500), 'Fallback'],
  [refused(503), /^Couldn't reach Kinzo/],
  [new RequestFailure('ERR_NETWORK', 'Network Error', request), /^Couldn't reach Kinzo/],
  [new RequestFailure('ERR_NOT_SIGNED_IN', 'Not signed in', request), 'Not signed in'],
  [new Error('Only the main profile can create kids profiles'), /^Only the main profile/],
  ['no failure at all', 'Fallback'],
])('what a person reads about %s', (failure, text) => {
  expect(accountFailureText(failure, 'Fallback', { 401: 'By status' })).toEqual(expect.stringMatching(text));
});

test('a sign-in that times out says that nobody answered, and not that it was refused', () => {
  const timeout = new RequestFailure('ECONNABORTED', 'timeout of 30000ms exceeded', request);
  expect([timeout, refused(500)].map(authErrorMessage)).toEqual([
    "Couldn't reach Kinzo. Check your connection and try again.",
    'Authentication failed',
  ]);
});

test.each([
  [refused(429, { error: 'Too many requests. Please try again later.', retryAfterSeconds: 2401 }), /in 41 minutes\.$/],
  [refused(429), 'Too many requests. Please wait a moment and try again.'],
  [refused(400, { error: 'Wrong code' }), 'Wrong code'],
])('after %s for a code, a person reads how long to wait if the backend says it', (failure, text) => {
  expect(verificationErrorMessage(failure, 'Fallback')).toEqual(expect.stringMatching(text));
});

test('a code is found in what was pasted', () => {
  for (const typed of [' 534-07 89', '５３４０７８', '٥٣٤٠٧٨', 'The code for ada88@163.com is 534078'])
    expect(cleanVerificationCode(typed)).toBe('534078');
});

test.each([
  [{}, 60],
  [{ retryAfterSeconds: '90' }, 90],
  [{ retryAfterSeconds: 0 }, 60],
  [{ retryAfterSeconds: 5000 }, 3600],
  [{ retryAfterSeconds: 1.2 }, 2],
  [{ retryAfterMs: 1500 }, 2],
  [{ retryAfterMs: '1500', data: { retryAfterSeconds: 7 } }, 7],
])('after the reply %j the next code waits %i s', (reply, seconds) => {
  expect(cooldownAfterSend(reply)).toBe(seconds);
});

test.each([
  [refused(429, { retryAfterSeconds: 12 }, { 'retry-after': '120' }), 12],
  [refused(429, {}, { 'retry-after': '120' }), 120],
  [refused(429, {}, { 'retry-after': 'Wed, 21 Oct 2026 07:28:00 GMT' }), 60],
  [refused(400, { code: 'VERIFICATION_RESEND_COOLDOWN' }), 60],
  [refused(400, { error: 'Please wait before requesting another code' }), 60],
  [refused(500, { retryAfterSeconds: 12 }), undefined],
])('after %s it waits %s s', (failure, seconds) => {
  expect(cooldownFromError(failure)).toBe(seconds);
});

test('a wait counts down for whoever looks, each account its own, and then no timer runs', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const cooldown = createResendCooldown();
  cooldown.start('anna', 2);
  expect(vi.getTimerCount()).toBe(0);
  const seen: number[] = [];
  const end = cooldown.subscribe(() => seen.push(cooldown.secondsLeft('anna')));
  vi.advanceTimersByTime(10_000);
  expect([...new Set(seen)]).toEqual([2, 1, 0]);
  expect(vi.getTimerCount()).toBe(0);

  cooldown.start('anna', 60);
  cooldown.start('anna', Number.POSITIVE_INFINITY);
  expect(cooldown.secondsLeft('anna')).toBe(60);
  expect(cooldown.secondsLeft('ben')).toBe(0);
  expect(vi.getTimerCount()).toBe(1);
  end();
  expect(vi.getTimerCount()).toBe(0);
});
