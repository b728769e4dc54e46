import { describe, expect, test } from 'vitest';
import type { AddonStream } from '#/addons/addonTypes';
import { audioLanguageFit } from './audioLanguageFit';
import { getParsedStreamInfo } from './parsedStreamInfo';
import { compareWatchPartyCandidates, parseRankFields } from './rankFields';
import { sourceCardLines } from './sourceCardText';
import { orderStreams, type StreamOrder } from './streamOrdering';

const GIB = 1024 ** 3;

test.each([
  [
    'Movie.2160p.WEB-DL.DDP5.1.Atmos.DV.HDR10.HEVC-GRP',
    '',
    { resolution: '2160p', source: 'WEB-DL', codec: 'HEVC', audio: 'Atmos', channels: '5.1', hdr: 'HDR_DV' },
  ],
  ['', '', { resolution: 'unknown', hdr: 'SDR', isJunk: false, sizeMb: null, seeders: null, cached: false }],
  ['HDR10+ DTS-HD.MA.7.1', '', { hdr: 'HDR10_PLUS', audio: 'DTS-HD MA', channels: '7.1' }],
  ['HDR10 SDR DD+ 5.1', '', { hdr: 'HDR10', audio: 'DD+' }],
  ['HDR SDR', '5.1 GB', { hdr: 'SDR', channels: 'unknown', sizeMb: 5222.4 }],
  ['Film', 'HD 1,5 gb Seeders: 12', { resolution: 'unknown', sizeMb: 1536, seeders: 12 }],
  ['HD', '12 seeds', { resolution: '720p', seeders: 12 }],
  ['【720p】', 'Full HD', { resolution: '720p' }],
  ['HITS 4KHDR', 'seedbox', { isJunk: false, resolution: 'unknown', seeders: null }],
  ['MPEG-TS [RD+]', '👤 7', { isJunk: true, cached: true, seeders: 7 }],
  ['[DD+] [HDR+]', '', { cached: false }],
  ['⚡️', '', { cached: true }],
  ['The.Kite.S01E02.1080p.WEB.H264-GRP', '', { source: 'WEB-DL' }],
  ["Charlotte's Web 1080p HDTV", '', { source: 'HDTV' }],
  ['Film.2160p.BDRemux', 'FLAC2.0', { source: 'Remux', audio: 'FLAC', channels: '2.0' }],
  ['Film.1080p.HDTC.x264', '', { isJunk: true }],
  ['[RD download] (not cached)', '👤 1,204 💾 11 GiB', { cached: false, seeders: 1204, sizeMb: 11264 }],
  ['Film [Pack 96 GB]', 'instant 2.6 GB, 1.204 seeds', { cached: true, seeders: 1204, sizeMb: 2662.4 }],
  ['Season 96 GB', '', { sizeMb: 98304 }],
  ['Film', '96 GB (pack) 25 MB/s 1,023.5 MB', { sizeMb: 1023.5 }],
  ['Film', '📦 8 GB / 75 GB', { sizeMb: 8192 }],
  ['Film', '💾 5,1 Go', { sizeMb: 5222.4, channels: 'unknown' }],
  ['Film', 'Размер: 5,1 ГБ, 7.1 Мбит/с', { sizeMb: 5222.4, channels: 'unknown' }],
  ['Film', '1.023,5 Mo', { sizeMb: 1023.5 }],
  ['3:10 to Yuma', 'Ready 2 Go', { sizeMb: null }],
  ['Film 1080p BluRay DDP5 1 H 265', '', { source: 'BluRay', codec: 'HEVC', audio: 'DD+', channels: '5.1' }],
  ['Film.1080p.WEB.Rip.Dolby.Digital.Plus', '', { source: 'WEBRip', audio: 'DD+' }],
  ['[Group] Film - 01 (BD 1080p)', '', { source: 'BluRay' }],
  ['Addon', 'Film.COMPLETE.UHD.BLURAY-GRP', { resolution: '2160p', source: 'BluRay' }],
  ['Addon', 'Film.1080p.UHD.BluRay', { resolution: '1080p' }],
  ['Match.1080p50.HDTV', '', { resolution: '1080p' }],
  ['Film 3840×1600 HEVC', '', { resolution: '2160p' }],
  ['Addon', 'Film.720p 👤 3.4k', { resolution: '720p', seeders: 3400 }],
  ['Addon 👥 5.1K', '2160 MB, 7.1k views, IMDb 7.1', { resolution: 'unknown', channels: 'unknown', seeders: 5100 }],
  ['Addon', '4K likes, 2160 seeds', { resolution: 'unknown', seeders: 2160 }],
  ['Film.3.4K.HDR', '', { resolution: '2160p' }],
  ['Addon 4K 👤 12', '', { resolution: '2160p', seeders: 12 }],
  ['Addon', '12 seeds 4K', { resolution: '2160p', seeders: 12 }],
  ['Addon', '4K Seeds: 12', { resolution: '2160p', seeders: 12 }],
  ['Addon', '47 seeds 9 peers', { seeders: 47 }],
  ['Film 2022 Seeds 12 Peers 9', '', { seeders: 12 }],
  ['Addon', '47 seeds 10.92 GB', { seeders: 47, sizeMb: 10.92 * 1024 }],
  ['Film DDP 5.1 / 10bit', '', { audio: 'DD+', channels: '5.1' }],
  ['Film', '5.1 MB/s, 7.1 Mbps, 5.1/10', { channels: 'unknown', sizeMb: null }],
  ['Film', 'Cached: No', { cached: false }],
  ['Film', 'Cached: ❌', { cached: false }],
  ['Cached - No', 'Film 1080p', { cached: false }],
  ['Film', 'cached=false', { cached: false }],
  ['Cached - No Country 1080p', '', { cached: true }],
  ['Film', 'Cached: Yes', { cached: true }],
  ['HQCAM', '', { isJunk: true }],
  ['PreDVDRip', '', { isJunk: true }],
  ['WEBSCR', '', { isJunk: true }],
  ['TeleSynch', '', { isJunk: true }],
  ['HDSCR', '', { isJunk: true }],
  ['Film.1080p.BluRay.4K.Remastered', '', { resolution: '1080p' }],
])('"%s" with "%s" is read', (name, description, fields) => {
  expect(parseRankFields({ name, description })).toMatchObject(fields);
});

describe('the order of the list', () => {
  const usual: StreamOrder = {
    streamSorting: 'quality',
    maxFileSizeGb: 0,
    audioLanguage: 'en',
    addons: [],
    activeBingeGroup: null,
  };
  const namesOf = (streams: AddonStream[], order: Partial<StreamOrder> = {}) =>
    orderStreams(streams, { ...usual, ...order }).map(({ name }) => name);

  test.each([
    [
      'resolution, then cached; junk and foreign sound last',
      ['2160p', '1080p [RD+]', '1080p Remux', '720p ⚡', '2160p CAM', '2160p 🇫🇷'],
    ],
    ['source before picture', ['Remux', 'BluRay HDR10+', 'WEB-DL HDR10+', 'WEBRip', 'HDTV', 'a']],
    [
      'HDR as the device shows it',
      ['WEB-DL HDR10+', 'WEB-DL HDR10', 'WEB-DL DV HDR', 'WEB-DL HLG', 'WEB-DL', 'WEB-DL DV'],
    ],
    ["a disc's Dolby Vision has HDR10 under it", ['Remux DV', 'Remux HLG']],
    ['codec, sound, channels', ['x265', 'x264 TrueHD', 'x264 AAC 5.1', 'x264 AAC 2.0']],
    ['seeders and sizes in bands', ['z 👤 50 8 GB', 'y 👤 60 1 GB', 'a 👤 40 9 GB', 'b 👤 40 10 GB']],
  ])('%s', (_rule, names) => {
    expect(namesOf(names.toReversed().map((name) => ({ name })))).toEqual(names);
  });

  test("a language in the film's title is not its audio language", () => {
    const path = 'The Italian Clockmaker (2020)/The.Italian.Clockmaker.2020.2160p.Remux.mkv';
    const remux = { name: 'Addon 4K', title: `${path}\n👤 7` };
    const dubbed = {
      name: 'Addon',
      description: 'The Italian Clockmaker (2020)\nThe.Italian.Clockmaker.1080p.ITA.mkv',
    };
    const rows = [dubbed, { name: 'CAM' }, remux].map((row) => ({ ...row, foundFor: ["The Italian Clock'maker"] }));
    expect(namesOf(rows)).toEqual(['Addon 4K', 'CAM', 'Addon']);
    const german = ['German 1080p German', 'German 480p'].map((name) => ({ name, foundFor: ['German'] }));
    expect(namesOf(german)[0]).toMatch('480p');
  });

  test('the title of a film or an episode is not read as a release tag', () => {
    const film = { name: 'Addon', title: 'Cam.Seed.2018.1080p.WEB-DL', foundFor: ['Cam Seed'] };
    const episode = { name: '480p', title: 'Kite.S01E02.The.French.Exit', foundFor: ['Kite', 'The French Exit'] };
    expect(namesOf([{ name: '720p' }, episode, film])).toEqual(['Addon', '720p', '480p']);
    expect(getParsedStreamInfo(film)).toMatchObject({ source: 'WEB-DL', isJunk: false, seeds: '' });
  });

  test.each([
    ['9', '9.2009.1080p.mkv\n👤 9 💾 1.9 GB', { seeds: '9', fileSize: '1.9 GB', resBadge: '1080p' }],
    ['9', '9 seeds\n9 GB', { seeds: '9', fileSize: '9 GB' }],
    ['9', '9 👤 1.9 GB', { seeds: '9', fileSize: '1.9 GB' }],
    ['Ray', '📄 Ray.2004.Blu-Ray.mkv', { source: 'BluRay' }],
    ['Cam', '[Group] Cam - 2018 (WEB-DL)', { source: 'WEB-DL', isJunk: false }],
    ['Cam', 'Cam (2018)/Cam.2018.WEB-DL.mkv', { source: 'WEB-DL', isJunk: false }],
    ['7', '7 (2019).mkv\nDTS 5.1 / 7.1', { audioChannels: '7.1' }],
    ['Cam', 'www.site.test - Cam (2018) WEB-DL', { source: 'WEB-DL', isJunk: false }],
  ])('what is found for "%s" is read as a person would: %s', (film, title, info) => {
    expect(getParsedStreamInfo({ title, foundFor: [film] })).toMatchObject(info);
  });

  test('a recording from television may end in "ts"', () => {
    const recording = { name: '1080p', url: 'http://x/Film.1080i.HDTV.ts' };
    expect(namesOf([{ name: '720p' }, recording])).toEqual(['1080p', '720p']);
  });

  test('the release group of the last episode wins only among equals', () => {
    const behaviorHints = { bingeGroup: 'kite' };
    const streams = [{ name: 'a 720p' }, { name: 'z 720p', behaviorHints }, { name: '1080p' }];
    expect(namesOf(streams, { activeBingeGroup: 'kite' })).toEqual(['1080p', 'z 720p', 'a 720p']);
  });

  test("the first of two copies stays, unless the add-ons' own order is wanted", () => {
    const streams = [
      { name: 'b1', addonId: 'b', url: 'http://x/1' },
      { name: 'b2', addonId: 'b', infoHash: '0'.repeat(40) },
      { name: 'a1', addonId: 'a', infoHash: 'A'.repeat(32) },
      { name: 'a2', addonId: 'a', url: 'http://x/1' },
    ];
    const addons = [
      { id: 'b', sortOrder: 1 },
      { id: 'a', sortOrder: 0 },
    ];
    expect(namesOf(streams)).toEqual(['b1', 'b2']);
    expect(namesOf(streams, { streamSorting: 'addon', addons })).toEqual(['a2', 'b1', 'a1', 'b2']);
  });

  test('with a size limit, larger files follow, then junk, then torrents', () => {
    const streams = [
      { name: 'torrent', infoHash: 'x' },
      { name: 'CAM' },
      { name: 'hinted 1 GB', size: 0, behaviorHints: { videoSize: 10 * GIB, audioSize: 1 } },
      { name: '10.1 GB' },
      { name: 'exact 99 GB', size: 10 * GIB },
      { name: 'unknown' },
    ];
    const limited = namesOf(streams, { streamSorting: 'addon', maxFileSizeGb: 10 });
    expect(limited).toEqual(['exact 99 GB', 'unknown', 'hinted 1 GB', '10.1 GB', 'CAM', 'torrent']);
    expect(namesOf(streams, { streamSorting: 'addon' })[0]).toBe('CAM');
  });

  test("a party prefers the host's file, then cached streams", () => {
    const candidates = ['1080p', '720p ⚡', '480p'].map((name) => ({
      matched: name === '480p',
      rank: parseRankFields({ name }),
    }));
    expect(candidates.sort(compareWatchPartyCandidates).map(({ rank }) => rank.name)).toEqual([
      '480p',
      '720p ⚡',
      '1080p',
    ]);
  });
});

test.each([
  ['🇫🇷', 'en', true],
  ['🇫🇷🇬🇧', 'en', false],
  ['TRUEFRENCH', 'fre', false],
  ['🇧🇷', 'pt-BR', false],
  ['Multi', 'en', false],
  ['Multi ITA', 'en', true],
  ['ITA Original', 'en', false],
  ['DUBBED', 'en', true],
  ['Фильм', 'en', true],
  ['Фильм rus', 'ru', false],
  ['Фильм Дубляж Dub', 'ru', false],
  ['MVO', 'uk', false],
  ['Фильм ENG', 'ru', true],
  ['Tamil', 'ta', false],
  ['Tamil', 'te', true],
  ['Slovak Dubbed', 'sk', false],
  ['Dubbed, no extras', 'no', true],
  ['Portable Items', 'en', false],
  ['Sub Ita', 'en', false],
  ['Arabic.Subs', 'en', false],
  ['ITA Sub Ita Spa', 'en', true],
  ['ITA Sub ENG', 'en', false],
  ['[English Subbed]', 'ja', false],
  ['[English Subbed]', 'fr', true],
  ['Hindi Dubbed [English Subbed]', 'ja', true],
  ['[Multiple Subtitle] [ENG][POR-BR]', 'ja', false],
  ['DUTCH', 'en', true],
])('"%s" for a listener of %s is foreign only: %s', (text, language, expected) => {
  expect(audioLanguageFit(text, language) === 'foreign').toBe(expected);
});

test.each<[AddonStream, object]>([
  [{ size: 1.5 * GIB }, { fileSize: '1.5 GB', addonName: 'Unknown', resBadge: null }],
  [{ size: 150 * GIB }, { fileSize: '150 GB' }],
  [
    { name: '1440p BluRay UHD', description: '💾 1,5 gb' },
    { fileSize: '1.5 GB', resBadge: '1080p', source: 'UHD BD' },
  ],
  [
    { name: 'DVDSCR', url: 'http://x/film.2160p.mkv' },
    { source: 'Screener', isJunk: true, resBadge: null },
  ],
  [
    { name: 'Remux DDPA x264' },
    { source: null, isRemux: true, audioCodec: 'Atmos', hasAtmos: false, videoCodec: 'H.264' },
  ],
])('%j is shown', (stream, info) => {
  expect(getParsedStreamInfo(stream)).toMatchObject(info);
});

test.each<[AddonStream, string, string[]]>([
  [{ name: '[RD] Label @ host.test/ ' }, 'Unknown Stream', []],
  [{ name: 'A\n\n B ', title: ' A\n\nB', description: 'C\r\n\n\nD\n' }, 'A · B', ['C', '', 'D']],
  [{ title: 'T', description: 'T' }, 'T', []],
  [{ name: 'N', title: '1\n2\n3\n4', description: '5' }, 'N', ['1', '2', '3', '4…']],
  [{ name: 'N', title: '1\n2\n3\n4\n5' }, 'N', ['1', '2', '3', '4', '5']],
])('the card of %j', (stream, head, body) => {
  expect(sourceCardLines(stream)).toEqual({ head, body });
});
