import { expect, test } from 'vitest';
import type { OnlineSubtitle, PlayerSubtitleTrack } from '../trackTypes';
import { classifyEmbeddedSubtitleTrack } from './embeddedTrackKind';
import { decideStartSubtitle, type SubtitleDecisionInput, subtitleDecisionBreadcrumb } from './subtitleRanking';
import { readSubtitleAutoLoad, subtitleStartModeFromFlags, subtitleStartPatch } from './subtitleStartMode';

type Track = Partial<PlayerSubtitleTrack>;

const tracks = (list: Track[]) =>
  list.map(
    (track, index) =>
      ({
        id: String(index),
        language: 'eng',
        title: '',
        supported: true,
        frames: null,
        lastCueSec: null,
        cues: null,
        ...track,
      }) as PlayerSubtitleTrack,
  );

test.each<[Track[], number | null, string]>([
  [[{ title: 'Signs & Songs' }], null, 'signs words'],
  [[{ title: 'Designs' }], null, 'full none'],
  [[{ title: '日本Signs' }], null, 'signs words'],
  [[{ title: 'Надписи' }], null, 'signs words'],
  [[{ title: 'Full Subs (Signs)' }], null, 'full none'],
  [[{ title: 'Français (Forcés)' }], null, 'forced words'],
  [[{ title: 'Audio Description' }], null, 'commentary words'],
  [[{ isForced: true }], null, 'forced flags'],
  [[{ frames: 0, title: 'Full' }], null, 'empty stats'],
  [[{ frames: 250 }, { frames: 1200 }], null, 'sparse stats'],
  [[{ frames: 250 }, { frames: 1200, language: 'fre' }], null, 'full none'],
  [[{ frames: 100 }], 7200, 'sparse stats'],
  [[{ frames: 100, title: 'Full' }], 7200, 'full none'],
  [[{ cues: 0 }, { cues: 9 }], null, 'empty cues'],
  [[{ cues: 0 }, { cues: 0 }], null, 'full none'],
])('the kind of the first track of %j in a film of %s seconds', (list, duration, expected) => {
  const all = tracks(list);
  const { kind, evidence } = classifyEmbeddedSubtitleTrack(all[0]!, all, duration);
  expect(`${kind} ${evidence}`).toBe(expected);
});

function decide(embedded: Track[], addons: string[], more: Partial<SubtitleDecisionInput> = {}) {
  return decideStartSubtitle({
    offByDefault: false,
    allowAddon: true,
    embedded: tracks(embedded),
    addons: addons.map((code) => {
      const flags = { hearing_impaired: code.includes('+'), partialKind: code.endsWith('!') ? 'forced' : undefined };
      const sourceAddonId = code.endsWith('@') ? 'mediaserver:home' : 'a';
      return { languageCode: code.slice(0, 3), sourceAddonId, ...flags } as OnlineSubtitle;
    }),
    preferredLanguage: 'en',
    secondaryLanguage: '',
    preferHearingImpaired: false,
    fileDurationSec: null,
    ...more,
  });
}

test.each<[Track[], string[], Partial<SubtitleDecisionInput>, string]>([
  [[{}], ['eng'], {}, 'track 0: embedded wins'],
  [
    [{ isBitmap: true }, { title: 'SDH' }, { supported: false }, {}, { isDefault: true }],
    [],
    {},
    'track 4: embedded only',
  ],
  [[{ language: 'fre' }], ['eng+', 'eng'], {}, 'file 1: no usable embedded track'],
  [[], ['eng!', 'eng'], {}, 'file 1: no usable embedded track'],
  [[], ['eng+@', 'eng'], {}, 'file 0: no usable embedded track'],
  [[{}], ['fre'], { preferredLanguage: 'fr' }, 'file 0: addon in a better language'],
  [[{}], ['ger'], { preferredLanguage: 'fr', secondaryLanguage: 'de' }, 'file 0: addon in a better language'],
  [[], ['pob', 'por'], { preferredLanguage: 'pt' }, 'file 1: no usable embedded track'],
  [[], ['eng', 'pob'], { preferredLanguage: 'pt' }, 'file 1: no usable embedded track'],
  [[{ language: '', isDefault: true }], ['eng'], {}, 'file 0: addon in a better language'],
  [[{ language: 'und' }, { language: 'und', title: 'English' }], ['eng'], {}, 'track 1: embedded wins'],
  [[{ title: 'English (CC)' }], ['eng'], {}, 'file 0: embedded is hearing-impaired only'],
  [[{}, { title: 'SDH' }], ['eng'], { preferHearingImpaired: true }, 'track 1: embedded wins'],
  [[], ['eng'], { allowAddon: false }, 'none: nothing usable'],
])('the choice between %j and %j with %j', (embedded, addons, more, expected) => {
  const pick = decide(embedded, addons, more);
  const name =
    pick.kind === 'embedded' ? `track ${pick.track.id}` : pick.kind === 'addon' ? `file ${pick.index}` : 'none';
  expect(`${name}: ${pick.rule}`).toBe(expected);
});

test('the breadcrumb contains what ruled out embedded tracks', () => {
  const decision = decide([{ title: 'Signs' }, { frames: 0 }], ['eng']);
  expect(subtitleDecisionBreadcrumb(decision)).toBe('sub_pick:stats+words:chosen=addon');
});

test.each(['off', 'builtin', 'best'] as const)('the start mode %s is restored from its stored flags', (mode) => {
  const stored = subtitleStartPatch(mode, { subtitlesOffByDefault: true, subtitles: { autoLoad: false } });
  expect(stored.subtitles.autoLoad).toBe(mode === 'best');
  expect(subtitleStartModeFromFlags({ ...stored, autoLoad: readSubtitleAutoLoad(stored.subtitles) })).toBe(mode);
});
