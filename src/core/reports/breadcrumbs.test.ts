import { expect, test } from 'vitest';
import { feedbackTrail, PlaybackBreadcrumbs, PlaybackRecovery } from './breadcrumbs';

function dropped(drop: (crumbs: PlaybackBreadcrumbs) => void): string {
  const crumbs = new PlaybackBreadcrumbs();
  drop(crumbs);
  return crumbs.snapshot();
}

test.each([
  [(crumbs: PlaybackBreadcrumbs) => crumbs.playPressed('Resume'), 'play(resume)'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.playPressed('two words'), 'play(other)'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.addonStreams(3, 'fail', 0, 'http_503'), 'addon#3 fail(http_503)'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.addonStreams(3, 'fail', 0), 'addon#3 fail(error)'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.addonStreams(2, 'ok', 17.9), 'addon#2 ok 17'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.addonStreams(Number.NaN, 'ok', 0), 'addon#0 empty'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.gaveUp('all-tried'), 'gave-up:all-tried'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.gaveUp(''), 'gave-up:other'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.playbackFailed('network'), 'fail network'],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.playbackFailed('http', 403), 'fail http 403'],
  [
    (crumbs: PlaybackBreadcrumbs) => crumbs.mediaServer('media_server:Users/Items:OFFLINE'),
    'media_server:Users/Items:OFFLINE',
  ],
  [(crumbs: PlaybackBreadcrumbs) => crumbs.mediaServer('http://192.168.1.20/Users'), ''],
])('%s adds "%s"', (drop, expected) => {
  expect(dropped(drop)).toBe(expected);
});

test('a full buffer keeps the newest tokens, oldest first', () => {
  const crumbs = new PlaybackBreadcrumbs(3);
  for (const token of ['a', 'b', 'c']) crumbs.outcome(token);
  expect(crumbs.snapshot()).toBe('a · b · c');
  for (const token of ['d', 'e']) crumbs.outcome(token);
  expect(crumbs.snapshot()).toBe('c · d · e');
});

test('the feedback trail keeps the newest entries and the summary', () => {
  const attempt = Array.from({ length: 10 }, (_, index) => `a${index}`).join(' · ');
  const playback = Array.from({ length: 15 }, (_, index) => `p${index}`).join(' · ');
  const trail = feedbackTrail(['screen A', 'screen B', 'screen C'], attempt, playback, ' 3 add-ons ');
  expect(trail).toHaveLength(20);
  expect([trail[0], trail[18], trail[19]]).toEqual(['a6', 'p14', '3 add-ons']);
});

test('a recovery is reported once, with the first failure', () => {
  const recovery = new PlaybackRecovery();
  expect(recovery.frameRendered()).toBeNull();
  recovery.failed('network');
  recovery.failed('decoder');
  expect([recovery.frameRendered(), recovery.frameRendered()]).toEqual(['network', null]);
});
