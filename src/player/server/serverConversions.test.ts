import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import type { ConvertedPlay } from '#/mediaservers/play/serverPlay';
import { MS_TEXT } from '#/mediaservers/rules/serverTexts';
import type { PlayerError } from '#/playback/engineTypes';
import { createSimulatedTime } from '../../../tests/simulation/simulatedTime';
import { deferred } from '../../../tests/support/fakeBackend';
import { createServerConversions } from './serverConversions';

const error: PlayerError = { code: 'format', message: 'No', next: 'shown' };
const CONVERSION = { url: 'converted' } as ConvertedPlay;

function setUp(method: ServerPlayRef['method']) {
  const time = createSimulatedTime(0);
  const engine = createStore(() => ({ loaded: false, error: null as PlayerError | null }));
  const result = deferred<ConvertedPlay | null>();
  const done: string[] = [];
  const world = { isSignedOut: false };
  const note = async (word: string) => void done.push(word);
  const conversions = createServerConversions({
    plays: {
      convertedPlay: (_ref, { startMs, audio }) => note(`ask ${startMs} sound ${audio}`).then(() => result.promise),
      failServerPlay: () => note('fail'),
      stopActiveServerPlay: () => note('stop'),
    },
    clock: time.clock,
    engine,
    position: () => 40,
    play: ({ url }) => note(url),
    onSwitchFailed: () => note('dialog'),
    reportFailure: (_area, code) => note(code),
    isServerSignedOut: () => world.isSignedOut,
  });
  const leave = conversions.follow({ method, preferredAudioIndex: 1 } as ServerPlayRef);
  async function outcome() {
    await time.pass(60_000);
    return [done.join(', '), conversions.store.getState().message];
  }
  return { ...conversions, world, engine, result, leave, outcome };
}

test.each([
  ['direct', [{ error }, { error: { ...error } }], CONVERSION, 'fail, ask 40000 sound 1, stop, converted', null],
  ['direct', [{ error }], null, 'fail, ask 40000 sound 1, RETRY_FAILED', MS_TEXT.playerNoAnswer],
  ['direct', [{ loaded: true }, { loaded: false, error }], CONVERSION, '', null],
  ['direct', [{ error: { ...error, code: 'signed_out' } }], CONVERSION, '', null],
  ['direct', [], CONVERSION, '', null],
  ['transcode', [{ loaded: true }], CONVERSION, '', null],
  ['transcode', [], CONVERSION, 'NO_FIRST_FRAME, fail', MS_TEXT.noCompatible],
  ['transcode', [{ error }], CONVERSION, 'fail', MS_TEXT.noCompatible],
] as const)('a %s playback whose engine goes through %j', async (method, states, conversion, done, message) => {
  const { engine, result, outcome } = setUp(method);
  for (const state of states) engine.setState(state);
  result.resolve(conversion);
  expect(await outcome()).toEqual([done, message]);
});

test('a conversion that fails because of a sign-out says so', async () => {
  const { world, engine, result, outcome } = setUp('direct');
  world.isSignedOut = true;
  engine.setState({ error });
  result.resolve(null);
  expect((await outcome())[1]).toMatch(/signed you out/);
});

test('if the server cannot switch the track, playback continues unchanged', async () => {
  const { switchServerTracks, result, outcome } = setUp('direct');
  result.resolve(null);
  await switchServerTracks({ audio: 2 });
  expect(await outcome()).toEqual(['ask 40000 sound 2, TRACK_SWITCH_FAILED, dialog', null]);
});

test('a response after the playback has ended is ignored', async () => {
  const { switchServerTracks, result, leave, outcome } = setUp('transcode');
  void switchServerTracks({ audio: 2 });
  leave();
  result.resolve(CONVERSION);
  expect(await outcome()).toEqual(['ask 40000 sound 2', null]);
});
