import { expect, test } from 'vitest';
import type { ServerPlayRef } from '#/core/servers/mediaServerTypes';
import { DEFAULT_SETTINGS } from '#/core/settings/profileSettings';
import { subtitleToTurnOn } from '#/subtitles/panel/trackPanelModel';
import type { OnlineSubtitle, PlayerSubtitleTrack } from '#/subtitles/trackTypes';
import {
  audioChange,
  audioListProps,
  automaticSubtitleKey,
  type PanelTracks,
  selectedSubtitleKey,
  subtitleChange,
  subtitleEntries,
} from './trackChoices';

const track = (index: number, language: string, isBitmap = false) =>
  ({ id: String(index), index, language, title: '', isBitmap, frames: null, cues: null }) as PlayerSubtitleTrack;

const tracks: PanelTracks = {
  audioTracks: [track(0, 'en')],
  selectedAudioTrackId: '0',
  subtitleTracks: [track(0, 'fre'), track(1, 'eng', true), track(2, 'eng'), track(3, 'ger')],
  selectedSubtitleId: '2',
  onlineSubtitles: [{ id: 'a:1', languageCode: 'eng' } as OnlineSubtitle],
  activeOnlineSubIdx: null,
};

const conversion = {
  method: 'transcode',
  audioStreams: [1, 2].map((index) => ({ index, label: `Sound ${index}`, language: null })),
  imageSubtitleStreams: [{ index: 5, label: 'Pictures', language: null }],
  audioStreamIndex: 2,
  subtitleStreamIndex: 5,
} as ServerPlayRef;

test("the server's subtitles come first, then the file's by language with text before pictures, then the add-ons'", () => {
  const keys = (server: ServerPlayRef) => subtitleEntries(tracks, server, ['de', 'en'], 600).map(({ key }) => key);
  const own = ['embedded:3', 'embedded:2', 'embedded:1', 'embedded:0', 'online:a:1'];
  expect(keys(conversion)).toEqual(['server-sub:5', ...own]);
  expect(keys({ ...conversion, method: 'direct' })).toEqual(own);
});

test("a media server's signs are marked as such", () => {
  const signs = { id: 'home:0', languageCode: 'eng', partialKind: 'signs' } as OnlineSubtitle;
  const entries = subtitleEntries({ ...tracks, onlineSubtitles: [signs] }, undefined, ['en'], 600);
  expect(entries.at(-1)).toMatchObject({ key: 'online:home:0', forced: false, tag: 'Signs' });
});

test.each(['eng', 'spa'])('the switch turns on the %s track that has all of the dialogue', (language) => {
  const subtitleTracks = ['Signs & Songs', 'Forced', 'Full'].map((title, index) => ({
    ...track(index, language),
    title,
    supported: true,
    isDefault: index === 0,
  }));
  const offered = { ...tracks, subtitleTracks, onlineSubtitles: [] };
  const automatic = automaticSubtitleKey(offered, { ...DEFAULT_SETTINGS, subtitlesOffByDefault: true }, 600);
  const entries = subtitleEntries(offered, undefined, ['en'], 600);
  expect(subtitleToTurnOn(entries, ['en'], automatic)?.key).toBe('embedded:2');
});

test('a transcoded stream determines the selected tracks, if it offers a choice', () => {
  expect([audioListProps(tracks, conversion).selected, selectedSubtitleKey(tracks, conversion)]).toEqual([
    'server-audio:2',
    'server-sub:5',
  ]);
  const plain = { ...conversion, audioStreams: conversion.audioStreams.slice(1), subtitleStreamIndex: undefined };
  expect([audioListProps(tracks, plain).selected, selectedSubtitleKey(tracks, plain)]).toEqual(['0', 'embedded:2']);
});

test.each([
  [audioChange, 'server-audio:1', conversion, { server: { audio: 1, subtitle: 5 } }],
  [audioChange, 'server-audio:2', conversion, {}],
  [subtitleChange, 'server-sub:5', conversion, { server: { audio: 2, subtitle: 5 } }],
  [subtitleChange, 'off', conversion, { server: { audio: 2 }, command: { type: 'selectSubtitle', id: null } }],
  [subtitleChange, 'embedded:3', undefined, { command: { type: 'selectSubtitle', id: '3' } }],
  [subtitleChange, 'online:a:1', undefined, { command: { type: 'selectOnlineSubtitle', idx: 0 } }],
])('choice %#: %o', (change, key, server, asked) => {
  expect(change(key, server, tracks)).toEqual(asked);
});
