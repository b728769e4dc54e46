import { expect, test } from 'vitest';
import { safeScrubStack, scrubContext, scrubMessage, scrubStack } from './scrub';

const hash = 'ABCDEF0123456789ABCDEF0123456789ABCDEF01';

test.each([
  ['GET https://host.example/a?token=1 failed', 'GET <url> failed'],
  ['play magnet:?xt=urn:btih:abc&dn=x now', 'play <magnet> now'],
  ['mail to jo.doe+x@mail.example.org bounced', 'mail to <email> bounced'],
  ['open C:\\Users\\jo\\film.mkv', 'open <path>'],
  ['open /home/jo/film.mkv failed', 'open <path> failed'],
  ['password: hunter2 rejected', 'password=<redacted> rejected'],
  ['{"password":"two words","id":1}', '{"password=<redacted>,"id":1}'],
  ["'secret' = 'two words' rejected", "'secret=<redacted> rejected"],
  ['"{\\"apiKey\\":\\"two words\\"}"', '"{\\"apiKey=<redacted>}"'],
  ['{"password":"my \\"own\\" words","id":1}', '{"password=<redacted>,"id":1}'],
  ['{"refreshToken":"two words"}', '{"refreshToken=<redacted>}'],
  ['{"token":"cut off in the mid', '{"token=<redacted>'],
  ['Authorization: Basic am86aHVudGVy sent', 'Authorization=<redacted> sent'],
  ['auth=Bearer abc.def', 'auth=<redacted>'],
  ['header Bearer abc.def', 'header Bearer <redacted>'],
  ["header 'Bearer' 'abc.def'", "header 'Bearer <redacted>'"],
  ['header Basic am86aHVudGVy', 'header Basic <redacted>'],
  ['Unexpected token in a basic request', 'Unexpected token in a basic request'],
  ['jwt eyJhbGciOiJI.eyJzdWIi.sig', 'jwt <token>'],
  [`hash ${hash}`, 'hash <hash>'],
  ['peer 192.168.1.20 gone', 'peer [x] gone'],
  ['peer 2001:db8::ff00:42:8329 gone', 'peer [x] gone'],
  ['peer ::ffff:192.168.1.20 gone', 'peer [x] gone'],
  ['host media.jo-home.net down', 'host [x] down'],
  ['file Some.Film.2024.mkv stays', 'file Some.Film.2024.mkv stays'],
  ['id abcdefghijkl0123456789mnop gone', 'id [x] gone'],
  ['z'.repeat(40), 'z'.repeat(40)],
  [`${'z'.repeat(40)}1`, '<redacted>'],
])('a message: %s', (text, expected) => {
  expect(scrubMessage(text)).toBe(expected);
});

test('a context keeps known tokens and loses secrets', () => {
  expect(scrubContext('host=192.168.1.20 engine=exo password: x')).toBe(
    'host=192.168.1.20 engine=exo password=<redacted>',
  );
});

test('each kind of text has a maximum length, and empty texts stay empty', () => {
  const long = 'word '.repeat(2000);
  expect([scrubMessage(long), scrubStack(long), scrubContext(long)].map((text) => text?.length)).toEqual([
    300, 4000, 400,
  ]);
  expect([scrubMessage(''), scrubMessage('  '), scrubStack('  '), scrubContext('  ')]).toEqual([
    undefined,
    '',
    undefined,
    undefined,
  ]);
  const failing = () => {
    throw new Error('broken');
  };
  expect(safeScrubStack('at x', failing)).toBeUndefined();
});

test('a whole response in a message does not block the app', () => {
  const timeFor = (length: number) => {
    const began = process.cpuUsage();
    scrubMessage('a-'.repeat(length));
    return process.cpuUsage(began).user;
  };
  // If texts weren't truncated first, ten times the text would take a hundred times as long.
  expect(timeFor(1_000_000)).toBeLessThan(10 * timeFor(100_000));
});
