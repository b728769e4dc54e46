import { describe, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import type { AddonStream, InstalledAddon } from '#/addons/addonTypes';
import type { AddonsState } from '#/addons/list/addonStoreTypes';
import type { NetworkState } from '#/core/network';
import { DEFAULT_SETTINGS, type ProfileSettings } from '#/core/settings/profileSettings';
import type { HistoryItem } from '#/library/history/historyItem';
import type { ServerStreamOption } from '#/mediaservers/play/streamOptions';
import { createListeners } from '#/platform/subscription';
import { saveCachedLink } from '#/playback/linkCache';
import type { PlayerRouteParams, StreamsRouteParams } from '#/ui/navigation/routes';
import { createTestP2p } from '../../../tests/support/testP2p';
import { needsP2p, showsCover } from '../autoPicks/nextStep';
import { rememberBingeGroup } from '../bingeGroups';
import type { OpenStreamServices } from '../opening/openStream';
import { createP2pPick } from '../p2p/p2pPick';
import { computeMatchToken } from '../partySource';
import { rowKey } from '../search/rowHistory';
import { createSourceScan, shownRowsOf } from '../search/sourceScan';
import type { SourceNotice } from '../sourceNotices';
import { createStreamsStore } from './streamsStore';

const FILM = { id: 'tt0000001', type: 'movie' };
const [A, B] = ['a'.repeat(40), 'b'.repeat(40)];
const SERVER = { name: 'Your server', url: 'http://server', mediaServer: { entryId: 's' } } as ServerStreamOption;

const row = (name: string, more: AddonStream = {}): AddonStream => ({ name, url: `http://${name}`, ...more });
const addon = (id: string, sortOrder: number): InstalledAddon => ({
  id,
  sortOrder,
  enabled: true,
  manifestUrl: id,
  manifest: { id },
});
const following = (previousRelease: string) => ({ launch: { kind: 'best', previousRelease } }) as const;
const findAgain = (failedUrl: string) => ({ kind: 'findAgain', failedUrl, wasPickedByApp: false }) as const;
const settled = () => new Promise((resolve) => setImmediate(resolve));

interface Launch {
  params?: Partial<StreamsRouteParams>;
  settings?: Partial<ProfileSettings>;
  p2p?: Parameters<typeof createTestP2p>[0];
  before?: () => void;
  withSavedAudio?: OpenStreamServices['withSavedAudio'];
  serverResumePoint?: () => Promise<number>;
  savedFile?: Promise<string | undefined>;
  isInParty?: boolean;
}

/** The screen with the add-ons "a" and "b", which respond when the test calls `respond`. */
function openScreen(launch: Launch = {}) {
  const searches: ((id: string, rows: AddonStream[] | 'fails') => void)[] = [];
  const ids: unknown[] = [];
  const queryAllStreams: AddonsState['queryAllStreams'] = (_type, asked, onRows, onFailed, onOutcome) =>
    new Promise((resolve) => {
      ids.push(asked);
      const found: AddonStream[] = [];
      let waiting = addons.getState().activeAddons.length;
      searches.push((addonId, given) => {
        const rows = given === 'fails' ? [] : given.map((one) => ({ ...one, addonId }));
        found.push(...rows);
        if (given === 'fails') onFailed?.(addonId, 'network', addonId);
        if (rows.length > 0) onRows?.(rows, addonId);
        onOutcome?.(addonId, given === 'fails' ? 'failed' : 'answered');
        if (--waiting === 0) resolve(found);
      });
    });
  const installed = [addon('a', 0), addon('b', 1)];
  const addons = createStore(() => ({ addons: installed, activeAddons: installed, queryAllStreams }));
  const settings = createStore(() => ({ settings: { ...DEFAULT_SETTINGS, ...launch.settings } }));
  const network = createStore<NetworkState>(() => ({ isConnected: true, isWifi: true }));
  const reached = createListeners('test');
  const appStates = createListeners<['active']>('test');
  const { service, world } = createTestP2p(launch.p2p);
  launch.before?.();

  const notices: SourceNotice[] = [];
  const showNotice = (notice: SourceNotice) => void notices.push(notice);
  const players: PlayerRouteParams[] = [];
  const history: HistoryItem[] = [];
  let respondServers = (_options: ServerStreamOption[]) => {};
  let respondLate = respondServers;
  let params = { ...FILM, ...launch.params };
  const pick = createP2pPick(service, showNotice);
  const readNetwork = async () => network.getState();
  const scan = createSourceScan({ addons, settings, readNetwork, p2pAvailable: service.p2pAvailable });
  const openPlayer = (_route: string, player: PlayerRouteParams) => {
    players.push(player);
    queueMicrotask(() => streams.setRoute(params, false));
  };
  const party = createStore(() => ({
    screen: launch.isInParty ? 'film' : 'elsewhere',
    gate: { kind: 'arming' },
    media: { imdbId: FILM.id },
    isAwaited: true,
    emitPresent: (isAwaited: boolean) => party.setState({ isAwaited }),
  }));
  const streams = createStreamsStore(params, {
    scan,
    settings,
    showNotice,
    p2p: service,
    prepareP2p: pick.prepare,
    cancelP2p: pick.cancel,
    party,
    profileId: () => 'p',
    historyRow: () => history[0],
    findServerSources: (_title, onLate, _onError, onEnd) =>
      new Promise((resolve) => {
        respondServers = resolve;
        respondLate = (options) => {
          onLate?.(options);
          onEnd?.();
        };
      }),
    withSavedAudio: launch.withSavedAudio ?? (async (option) => option),
    stopServerPlay: async () => {},
    serverResumePoint: launch.serverResumePoint ?? (async () => 77),
    playVideoSiteId: async () => false,
    openLink: async () => {},
    savedFile: () => launch.savedFile ?? null,
    backendOnline: { subscribe: reached.add },
    onAppStateChange: appStates.add,
    navigation: { push: openPlayer, replace: openPlayer, isFocused: () => true },
  });
  const ends = [scan.connect(), streams.connect()];

  const then = async (act: () => unknown) => {
    act();
    await settled();
  };
  const state = streams.store.getState;
  const rows = () => shownRowsOf(state().scan, state().serverOptions);
  const respond = (id: string, given: AddonStream[] | 'fails') => then(() => searches.at(-1)!(id, given));
  return {
    streams,
    state,
    addons,
    network,
    comeBack: reached.emit,
    wake: () => appStates.emit('active'),
    world,
    searches,
    ids,
    players,
    notices,
    history,
    respond,
    then,
    respondAll: (given: AddonStream[]) => respond('a', given).then(() => respond('b', [])),
    servers: (options: ServerStreamOption[]) => then(() => respondServers(options)),
    lateServers: (options: ServerStreamOption[]) => then(() => respondLate(options)),
    tap: (name: string) => then(() => streams.choose(rows().find((one) => one.name === name)!)),
    /** The player closes, or sends the viewer back with other parameters. */
    back: (next?: Partial<StreamsRouteParams>) => {
      if (next) params = { ...FILM, ...next };
      return then(() => streams.setRoute(params, true));
    },
    close: () => then(() => ends.map((end) => end())),
    names: () => rows().map(({ name }) => name),
    opened: () => players.map(({ uri }) => uri.replace('http://', '')),
    isHidden: () => showsCover(state()),
    party,
    isAwaited: () => party.getState().isAwaited,
  };
}

vi.spyOn(console, 'log').mockImplementation(() => {});

describe('automatic picks', () => {
  const auto = { autoPlay: true };
  const inOrder = { autoPlay: true, streamSorting: 'addon' } as const;
  const torrent = { name: 'torrent', infoHash: A };
  const pack = [row('e1', { infoHash: A, fileIdx: 1 }), row('e2', { infoHash: A, fileIdx: 2 })];
  const token = { partyMatchKey: 'k', partyMatchToken: computeMatchToken('k', A, 2)! };
  const named = (url: string) => row('Reel', { title: 'Film.1080p-KITE', url: `http://${url}` });
  const saved = { torrentTitle: 'Reel\nFilm.1080p-KITE' };
  const described = [
    row('Reel', { url: 'http://sharper', description: 'Kite.S01E02.1080p-TERN\n👤 9' }),
    row('Reel', { description: 'Kite.S01E02.720p-KITE\n👤 8' }),
  ];
  const next = { launch: { kind: 'nextEpisode' } } as const;
  const episodes = [row('1080p'), row('720p', { behaviorHints: { bingeGroup: 'kite' } })];

  test.each<[string, Launch, AddonStream[], string | null, 'early'?]>([
    ['none without the setting', {}, [row('x')], null],
    [
      'none when the viewer wants to choose',
      { settings: auto, params: { launch: { kind: 'choose' }, ...token } },
      pack,
      null,
    ],
    ['the best row, after all have answered', { settings: auto }, [row('720p'), row('1080p')], '1080p'],
    [
      'the release of the episode before, though others are sharper',
      { params: following('Reel\nKite.S01E01.Dawn.720p.WEB.H264-KITE') },
      [row('Attic', { title: 'Kite.S01E02.1080p' }), row('Reel', { title: 'Kite.S01E02.Noon.720p.WEB.H264-KITE' })],
      'Reel',
    ],
    [
      'the release of the episode before, where only descriptions tell them apart',
      { params: following('Reel\nKite.S01E01.720p-KITE\n👤 7') },
      described,
      'Reel',
    ],
    [
      "the resolution of the episode before, though its group's release is sharper now",
      { params: following('Reel 720p\nReed.S01E01.720p.WEB-DL.H.264-KITE') },
      [
        row('Reel 1080p', { description: 'Reed.S01E02.1080p.WEB-DL.H.264-KITE' }),
        row('Reel 720p', { description: 'Reed.S01E02.720p.HDTV.x264-TERN' }),
      ],
      'Reel 720p',
    ],
    [
      'no dub that has the resolution of the episode before',
      { params: following('Reel 720p\nReed.S01E01.720p.WEB-DL.H.264-KITE') },
      [
        row('Reel 1080p', { description: 'Reed.S01E02.1080p.WEB-DL.H.264-KITE' }),
        row('Reel 720p', { description: 'Reed.S01E02.ITALIAN.720p.WEB-DL.H.264-TERN' }),
      ],
      'Reel 1080p',
    ],
    [
      'the cached release, though the episode before had yet to be cached',
      { params: following('[⏳] Reel 1080p\nReed.S01E01.1080p-KITE') },
      [
        row('[⏳] Reel 1080p', { description: 'Reed.S01E02.1080p-TERN' }),
        row('[⚡] Reel 1080p', { description: 'Reed.S01E02.1080p-KITE' }),
      ],
      '[⚡] Reel 1080p',
    ],
    [
      'a smaller file than the episode before, since the size limit was set',
      {
        settings: { maxFileSizeGb: 8 },
        params: following('Reel 1080p\nReed.S01E01.1080p-KITE 20 GB'),
      },
      [
        row('Reel 1080p', { description: 'Reed.S01E02.1080p-KITE 21 GB' }),
        row('Reel 720p', { description: 'Reed.S01E02.720p-TERN 1 GB' }),
      ],
      'Reel 720p',
    ],
    [
      'the resolution of the episode before, though its add-on names none and has another one',
      { params: following('Dove\nReed.S01E01.720p.WEB-KITE\n855 MB') },
      [
        row('Dove', { description: 'Reed.S01E02.2160p.WEB-WREN\n13.9 GB' }),
        row('Lark', { description: 'Reed.S01E02.720p.WEB-KITE\n722 MB' }),
      ],
      'Lark',
    ],
    [
      'no dub, though the release of the episode before is above the size limit now',
      {
        settings: { maxFileSizeGb: 5 },
        params: following('Reel\nReed.S01E01.2160p.HDTV-WREN 4.9 GB'),
      },
      [
        row('German', { name: 'Reel', description: 'Reed.S01E02.GERMAN.1080p.HDTV-WREN 2 GB' }),
        row('English', { name: 'Reel', description: 'Reed.S01E02.1080p.WEB-DL-DOVE 2 GB' }),
        row('2160p', { name: 'Reel', description: 'Reed.S01E02.2160p.HDTV-WREN 6 GB' }),
      ],
      'English',
    ],
    [
      'a file above the size limit before a recording',
      {
        settings: { maxFileSizeGb: 5 },
        params: following('Reel\nReed.S01E01-KITE 4.9 GB'),
      },
      [row('Reel', { description: 'Reed.S01E02-KITE 5.2 GB' }), row('DVDSCR 0.4 GB')],
      'Reel',
    ],
    [
      'the language that was chosen in the settings before the resolution',
      {
        settings: { audioLanguage: 'de' },
        params: following('Reel\nReed.S01E01.GERMAN.1080p-TERN'),
      },
      [row('German 2160p', { description: 'Reed.S01E02-TERN' }), row('1080p', { description: 'Reed.S01E02-TERN' })],
      'German 2160p',
    ],
    [
      'a cached file of a similar size, while that of the same group has yet to be cached',
      { params: following('[⚡] Reel\nReed.S01E01.1080p.x264-KITE 3 GB') },
      [
        row('Remux', { name: '[⚡] Reel', description: 'Reed.S01E02.1080p.Remux.x264-KITE 38 GB' }),
        row('WEB', { name: '[⚡] Reel', description: 'Reed.S01E02.1080p.WEB-DL-WREN 3 GB' }),
        row('[⏳] Reel', { description: 'Reed.S01E02.1080p.x264-KITE 3 GB' }),
      ],
      'WEB',
    ],
    [
      'the same release though it has yet to be cached, if the cached file is far larger',
      { params: following('[⚡] Reel\nReed.S01E01.1080p.WEB-KITE 2 GB') },
      [
        row('[⚡] Reel', { description: 'Reed.S01E02.1080p.Remux-TERN 14 GB' }),
        row('[⏳] Reel', { description: 'Reed.S01E02.1080p.WEB-KITE 2 GB' }),
      ],
      '[⏳] Reel',
    ],
    [
      'a cached file, though it is far smaller',
      { params: following('[⚡] Reel\nReed.S01E01.1080p.WEB-KITE 4 GB') },
      [
        row('[⏳] Reel', { description: 'Reed.S01E02.1080p.WEB-KITE 4 GB' }),
        row('[⚡] Reel', { description: 'Reed.S01E02.1080p.WEB-TERN 1.2 GB' }),
      ],
      '[⚡] Reel',
    ],
    [
      'the foreign language of the episode before, and no other',
      { params: following('Reel\nReed.S01E01.FRENCH.1080p-KITE') },
      [
        row('German', { description: 'Reed.S01E02.GERMAN.1080p-KITE' }),
        row('French', { description: 'Reed.S01E02.FRENCH.720p-TERN' }),
      ],
      'French',
    ],
    [
      'the same group after a file in several languages, of which any may have been heard',
      { params: following('Reel\n[Kite] Reed - 01 Dual Audio 🇯🇵') },
      [row('Reel', { title: '[Wren] Reed - 02 🇯🇵' }), row('Attic', { title: '[Kite] Reed - 02 Dual Audio' })],
      'Attic',
    ],
    [
      'no language that the file before lacked',
      { params: following('Reel\n[Kite] Reed - 01 1080p Multi-Subs 🇯🇵') },
      [row('Reel', { title: '[Wren] Reed - 02 1080p 🇷🇺' }), row('Attic', { title: '[Wren] Reed - 02 720p 🇯🇵' })],
      'Attic',
    ],
    [
      'the same group, though its earlier name stated neither resolution nor caching',
      { params: following('Reel\nReed.S01E01-KITE') },
      [row('[⚡] Attic', { description: 'Reed.S01E02' }), row('Reel', { description: 'Reed.S01E02.1080p-KITE' })],
      'Reel',
    ],
    [
      'the same name before a longer one, though the new episode has a title',
      {
        params: {
          title: 'Kite',
          episodeTitle: 'Noon',
          launch: { kind: 'best', previousRelease: 'Reel 4K\n.S01E01..2160p-TERN' },
        },
      },
      [
        row('HDR', { name: 'Reel 4K', description: 'Kite.S01E02.Noon.2160p.HDR-TERN' }),
        row('SDR', { name: 'Reel 4K', description: 'Kite.S01E02.Noon.2160p-TERN' }),
      ],
      'SDR',
    ],
    [
      'no dub of a series with a language in its title',
      { params: { title: 'Italian Kite', launch: { kind: 'best', previousRelease: 'Italian Kite S01E01 720p' } } },
      [row('Italian Kite S01E02 720p ITA'), row('Italian Kite S01E02 1080p')],
      'Italian Kite S01E02 1080p',
    ],
    [
      "the add-on's best for an episode whose description wasn't stored",
      { params: following('Reel') },
      [row('Attic 2160p'), ...described],
      'sharper',
    ],
    [
      "the same group's release of an anime, though number and checksum differ",
      { params: following('Reel\n[Kite] Reed - 01 (720p) [0A1B2C3D]') },
      [
        row('Attic', { title: '[Tern] Reed - 02 (1080p) [4E5F6071]' }),
        row('Reel', { title: '[Kite] Reed - 02v2 (720p) [8293A4B5] Dusk' }),
      ],
      'Reel',
    ],
    [
      'the same release, though its short name differs in size and seeders',
      { params: following('Reel\n[Kite] Reed - 01 (720p)\n👤 86 💾 711.51 MB') },
      [
        row('Attic', { title: '[Tern] Reed - 02 (1080p)\n👤 86 💾 1.4 GB' }),
        row('Reel', { title: '[Kite] Reed - 02 (720p)\n👤 9 💾 698.4 MB' }),
      ],
      'Reel',
    ],
    [
      'the file of a similar size with more seeders, where one add-on lists several under one name',
      {
        params: following('Reel\nKite S01E01 1080p 👤 45 💾 2.1 GB'),
        settings: { streamSorting: 'addon' },
      },
      [
        row('Reel', { title: 'Kite S01E02 1080p 👤 900 💾 21.3 GB', url: 'http://large' }),
        row('Reel', { title: 'Kite S01E02 1080p 👤 900 💾 5.2 GB', url: 'http://larger' }),
        row('Reel', { title: 'Kite S01E02 1080p 👤 3 💾 2.1 GB', url: 'http://equal' }),
        row('Reel', { title: 'Kite S01E02 1080p 👤 800 💾 2.2 GB', url: 'http://similar' }),
      ],
      'similar',
    ],
    [
      'the same release, though only its text states the size of the season',
      { params: following('Reel\nReed.S01.1080p.WEB-KITE 21 GB') },
      [
        row('Remux', { name: 'Reel', description: 'Reed.S01E02.1080p.Remux-TERN 17 GB' }),
        row('Reel', { description: 'Reed.S01.1080p.WEB-KITE 21 GB', behaviorHints: { videoSize: 2e9 } }),
      ],
      'Reel',
    ],
    [
      'a Russian release without a language, for a listener of Russian',
      { settings: { audioLanguage: 'ru' }, params: following('Reel\nРид 1x01 1080p KITE') },
      [row('Attic 1080p', { description: 'Reed.S01E02-KITE' }), row('Reel', { description: 'Рид 1x02 720p KITE' })],
      'Reel',
    ],
    [
      'the release in 4K for a listener of Russian, though another one has its size in Cyrillic',
      { settings: { audioLanguage: 'ru' }, params: following('Reel\nReed.S01E01.2160p-KITE 6,1 ГБ') },
      [row('Attic', { description: 'Reed.S01E02.2160p-KITE' }), row('Reel', { description: 'Reed.S01E02.720p 1 ГБ' })],
      'Attic',
    ],
    [
      'a cached file, though one that is not is nearer in size',
      { params: following('⏳ Reel 1080p\n1.1 GB') },
      [row('⏳ Reel 1080p', { title: '1.2 GB' }), row('⚡ Reel 1080p', { title: '2.2 GB' })],
      '⚡ Reel 1080p',
    ],
    ['no row without an address', { settings: auto }, [{ name: '2160p' }, row('720p')], '720p'],
    ['no outside link', { settings: auto }, [{ name: '2160p', externalUrl: 'http://x' }, row('720p')], null],
    ['no torrent without consent', { settings: auto, p2p: { enabled: false } }, [torrent], null],
    ["the first add-on's first row", { settings: inOrder }, [torrent, row('720p'), row('1080p')], '720p', 'early'],
    ['not early when resuming', { settings: inOrder, params: { resumeTime: 9 } }, [row('720p')], '720p'],
    ['the first playable row when Home asks', { params: { launch: { kind: 'best' } } }, [{ ytId: 'x' }, row('y')], 'y'],
    ['the saved file', { params: { torrentInfoHash: A.toUpperCase(), torrentFileIdx: 2 } }, pack, 'e2', 'early'],
    ['no other torrent of the saved name', { params: { ...saved, torrentInfoHash: B } }, [named('new')], null],
    [
      'no saved torrent that cannot play',
      { params: { torrentInfoHash: A }, p2p: { hasEngine: false } },
      [torrent, row('x')],
      null,
    ],
    ['the saved name', { params: saved }, [row('x'), named('new')], 'new', 'early'],
    [
      'the saved description, though its seeders have changed',
      { params: { torrentTitle: 'Reel\nKite.S01E02.720p-KITE\n👤 7' } },
      described,
      'Reel',
      'early',
    ],
    [
      'the saved name with the most similar description',
      { params: { torrentTitle: 'Reel\nKite.S01E02.720p-KITE, new' } },
      described,
      'Reel',
    ],
    [
      'the only row of the saved name, though its description has changed',
      { params: { torrentTitle: 'Reel 720p\nCached 1 h ago' } },
      [row('Reel 1080p'), row('Reel 720p', { description: 'Cached 9 h ago' })],
      'Reel 720p',
      'early',
    ],
    [
      'no row of another add-on that the saved description mentions',
      { params: { torrentTitle: 'Reel 720p\nKite.720p-KITE 🔎 Attic' } },
      [row('2160p', { addonName: 'Attic' }), row('Kite')],
      null,
    ],
    [
      "the saved add-on's file within the size limit, whose name begins with a line of symbols",
      { params: { torrentTitle: '[⚡]\nReel 720p\nKite.720p-KITE' }, settings: { maxFileSizeGb: 5 } },
      [
        row('2160p', { name: '[⚡]\nReel 2160p', addonName: 'Reel', description: '58 GB' }),
        row('HD', { name: '[⚡]\nReel HD', addonName: 'Reel', description: '1 GB' }),
      ],
      'HD',
    ],
    [
      'no other torrent of the saved name, though no other row has it',
      { params: { torrentTitle: 'Reel 720p\nKite.720p-KITE', torrentInfoHash: B } },
      [row('Reel 720p', { description: 'Kite.720p-TERN', url: `http://new?hash=${A}` })],
      null,
    ],
    [
      'the saved name, though a token in its link looked like a torrent',
      { params: { ...saved, torrentInfoHash: A } },
      [row('x'), named(`new?hash=${B}`)],
      `new?hash=${B}`,
      'early',
    ],
    ['not early when two rows have it', { params: saved }, [named('one'), named('two')], 'one'],
    [
      'not early when it has just failed',
      { params: { ...saved, launch: findAgain('http://old') } },
      [named('old')],
      'old',
    ],
    [
      'the file of an expired link, though all releases have one name',
      { params: { torrentTitle: '1080p', launch: findAgain('http://x/old/Kite%20B.mkv') } },
      [row('1080p', { url: 'http://x/new/Kite%20A.mkv' }), row('1080p', { url: 'http://x/new/Kite%20B.mkv' })],
      'x/new/Kite%20B.mkv',
      'early',
    ],
    [
      'no other file of that name while the failed link is still listed',
      { params: { torrentTitle: '1080p', launch: findAgain('http://x/a/film.mp4') } },
      [row('1080p', { url: 'http://x/a/film.mp4' }), row('1080p', { url: 'http://x/b/film.mp4' })],
      'x/a/film.mp4',
    ],
    [
      "the best of the saved add-on's",
      { params: { torrentTitle: 'Reel' } },
      [row('Reel 720p'), row('Reel 1080p')],
      'Reel 1080p',
    ],
    ['no stranger for a name in another script', { params: { torrentTitle: 'Фильм' } }, [row('Other')], null],
    ["the party host's file", { params: token }, pack, 'e2', 'early'],
    ['the best in a party without it', { params: token }, [row('720p', { infoHash: B }), row('1080p')], '1080p'],
    [
      'the best in a party where it is a torrent that cannot play',
      { params: token, p2p: { enabled: false } },
      [{ name: 'torrent', infoHash: A, fileIdx: 2 }, row('720p')],
      '720p',
    ],
    ['no next episode without the setting', { params: next }, episodes, null],
    [
      'the next episode of the same group',
      { params: next, settings: auto, before: () => rememberBingeGroup(FILM.id, 'kite') },
      episodes,
      '720p',
    ],
    [
      'the next episode of the same release, where the add-on groups all of one quality',
      {
        params: { launch: { ...next.launch, previousRelease: 'Reel\nKite.S01E01.720p.WEB.H264-KITE' } },
        settings: auto,
        before: () => rememberBingeGroup(FILM.id, '720p'),
      },
      ['BluRay-TERN', 'WEB.H264-KITE'].map((release) =>
        row(release, { title: `Kite.S01E02.720p.${release}`, behaviorHints: { bingeGroup: '720p' } }),
      ),
      'WEB.H264-KITE',
    ],
    [
      'the next episode of the same release, where the add-on groups nothing',
      {
        params: { launch: { ...next.launch, previousRelease: 'Reel\nKite.S01E01.720p.WEB.H264-KITE' } },
        settings: auto,
      },
      [row('Attic', { title: 'Kite.S01E02.1080p' }), row('Reel', { title: 'Kite.S01E02.720p.WEB.H264-KITE' })],
      'Reel',
    ],
  ])('%s', async (_case, launch, rows, expected, early) => {
    const screen = openScreen(launch);
    await screen.respond('a', rows);
    expect(screen.opened()).toEqual(early ? [expected] : []);
    await screen.respond('b', []);
    await screen.servers([]);
    expect(screen.opened()).toEqual(expected ? [expected] : []);
    expect(screen.isHidden()).toBe(expected !== null);
    await screen.back();
    expect([screen.isHidden(), screen.players.length]).toEqual([false, expected ? 1 : 0]);
  });

  test('files keep their size over a season, though their add-on states little else, and one has no size', async () => {
    let gb = 1;
    for (let episode = 2; episode <= 8; episode++) {
      const sizes = Array.from({ length: 12 }, (_, file) => 0.8 * 1.25 ** file * (1 + ((7 * file + episode) % 5) / 50));
      const screen = openScreen({ params: following(`Reel 1080p\n${gb} GB`) });
      const rows = sizes.map((size) => row('Reel 1080p', { title: `${size} GB`, url: `http://${size}` }));
      await screen.respondAll([row('Reel 1080p', { url: 'http://9' }), ...rows.toReversed()]);
      gb = Number(screen.opened()[0]);
    }
    expect(gb).toBeCloseTo(1, 0);
  });

  test('a cached link opens without a search, unless it is the one that failed', () => {
    const before = () => saveCachedLink('p', FILM.id, null, null, { url: 'http://kept', headers: { key: 'k' } });
    const params = { ...saved, launch: { kind: 'resume' }, resumeTime: 600 } as const;
    const screen = openScreen({ params, before });
    expect(screen.players).toMatchObject([
      { uri: 'http://kept', headers: { key: 'k' }, fromLinkCache: true, resumeTime: 600 },
    ]);
    expect(screen.searches).toHaveLength(0);
    expect(openScreen({ params: { ...params, launch: findAgain('http://kept') }, before }).players).toEqual([]);
  });

  test.each<Partial<StreamsRouteParams>>([{ launch: { kind: 'resume', chosenUrl: 'http://en' } }, token])(
    'a party plays what was chosen for it, whatever was played of the title before: %j',
    async (chosen) => {
      const french = { url: 'http://fr', title: 'Film', infoHash: B };
      const params = chosen.launch
        ? { ...chosen, torrentTitle: 'Film' }
        : { ...chosen, launch: { kind: 'best' } as const };
      const screen = openScreen({ params, before: () => saveCachedLink('p', FILM.id, null, null, french) });
      expect(screen.players).toEqual([]);
      await screen.respondAll([
        { ...french, name: 'Film' },
        row('Film', { url: 'http://en', infoHash: A, fileIdx: 2 }),
      ]);
      expect(screen.opened()).toEqual(['en']);
    },
  );

  test.each([
    ['that link plays', [row('link')], ['link']],
    ['the torrent plays if the link is gone', [], ['torrent']],
  ])('if the torrent of the link that was chosen for a party is found first, %s', async (_, rows, opened) => {
    const params = { torrentInfoHash: A, launch: { kind: 'resume', chosenUrl: 'http://link' } } as const;
    const screen = openScreen({ params });
    screen.world.statuses = { [A]: { phase: 'ready', url: 'http://torrent' } };
    await screen.respond('a', [{ name: 'torrent', infoHash: A }]);
    await screen.respond('b', rows);
    await expect.poll(screen.opened).toEqual(opened);
  });

  test("a late media server is picked if nothing else was, at the server's resume position, but not after a tap", async () => {
    const outside = { name: 'outside', externalUrl: 'http://x' };
    const [waiting, tapped] = [openScreen({ settings: auto }), openScreen({ settings: auto })];
    for (const screen of [waiting, tapped]) await screen.respondAll([outside]);
    await tapped.tap('outside');
    for (const screen of [waiting, tapped]) await screen.servers([SERVER]);
    expect(waiting.players).toMatchObject([{ mediaServer: SERVER.mediaServer, resumeTime: 77 }]);
    expect([tapped.opened(), tapped.names()]).toEqual([[], ['Your server', 'outside']]);
  });

  test.each([
    ['Home · 720p', '720p'],
    ['Home', '4k.HDR'],
  ])(
    'after "%s", the next episode waits for the same media server, and starts its %s version at 0',
    async (release, version) => {
      const launch = { kind: 'nextEpisode', previousRelease: `Your server\n${release}` } as const;
      const other = { ...SERVER, url: 'http://other', mediaServer: { ...SERVER.mediaServer, entryId: 'other' } };
      const versions = ['4k.HDR', '720p'].map((name) => ({
        ...SERVER,
        title: `Home · ${name}`,
        url: `http://${name}`,
      }));
      const screen = openScreen({ settings: auto, params: { launch, preferServer: 's' } });
      await screen.respondAll([row('x')]);
      await screen.servers([other, ...versions]);
      expect(screen.opened()).toEqual([version]);
      expect(screen.players[0]).not.toHaveProperty('resumeTime');
    },
  );

  test("a title that starts over ignores a media server's resume position until it was watched further", async () => {
    const serverResumePoint = vi.fn(async () => 77);
    const screen = openScreen({ params: { launch: { kind: 'startOver' } }, serverResumePoint });
    await screen.servers([SERVER]);
    await screen.tap('Your server');
    const watchedAt = new Date(Date.now() + 1000).toISOString();
    screen.history.push({ imdbId: FILM.id, currentTime: 60, duration: 6000, watchedAt });
    await screen.back();
    await screen.tap('Your server');
    expect(screen.players.map(({ resumeTime }) => resumeTime)).toEqual([undefined, 77]);
    expect(serverResumePoint, 'a slow server delays only films that need it').toHaveBeenCalledOnce();
  });

  test('further taps on a row whose media server is slow keep the wait for it', async () => {
    const waits: ((seconds: number) => void)[] = [];
    const serverResumePoint = () => new Promise<number>((resolve) => waits.push(resolve));
    const screen = openScreen({ serverResumePoint });
    await screen.servers([SERVER]);
    for (const _tap of [1, 2, 3]) await screen.tap('Your server');
    waits[0]!(60);
    await settled();
    expect(screen.opened()).toEqual(['server']);
  });

  test('the previous playback ends at once, not after a slow conversion, when another one may have begun', async () => {
    const serverResumePoint = vi.fn(async () => 0);
    const screen = openScreen({ serverResumePoint, withSavedAudio: () => new Promise(() => {}) });
    await screen.servers([SERVER]);
    await screen.tap('Your server');
    expect(serverResumePoint).toHaveBeenCalled();
  });

  test.each<[string, Partial<StreamsRouteParams>, AddonStream[]]>([
    ['was played from it last time', { torrentTitle: 'Your server' }, [row('x')]],
    ['is in progress on it', { launch: { kind: 'best' }, preferServer: 's' }, [row('x')]],
    ['follows an episode from it', { ...next, preferServer: 's' }, [row('x')]],
    ['follows one, from Home', { launch: { kind: 'best', previousRelease: 'Your server\nHome' } }, [row('x')]],
    ['no add-on has', { launch: { kind: 'best' } }, [row('x', { url: undefined })]],
  ])('a server that is slower than the add-ons still plays what %s', async (_, params, rows) => {
    const screen = openScreen({ params });
    await screen.respondAll(rows);
    expect(screen.isHidden()).toBe(true);
    await screen.servers([SERVER]);
    expect(screen.opened()).toEqual(['server']);
  });

  test('a server that is too slow for the search still plays the next episode if there is nothing else', async () => {
    const screen = openScreen({ params: { ...next, preferServer: 's' } });
    await screen.respondAll([]);
    await screen.servers([]);
    expect(screen.isHidden()).toBe(false);
    await screen.lateServers([SERVER]);
    expect(screen.opened()).toEqual(['server']);
  });

  test("a media server's file has no size limit", async () => {
    const previousRelease = 'Reel\nKite.S01E01-KITE 4 GB';
    const screen = openScreen({
      settings: { maxFileSizeGb: 5 },
      params: { launch: { kind: 'best', previousRelease } },
    });
    await screen.servers([{ ...SERVER, size: 60 * 1024 ** 3 }]);
    await screen.respondAll([row('Reel', { description: 'Kite.S01E02-KITE 6 GB' })]);
    expect(screen.opened()).toEqual(['server']);
  });

  test('while offline, the list is only hidden for the preferred server', async () => {
    const followsServer = { launch: { kind: 'best', previousRelease: 'Your server\nHome' } } as const;
    for (const params of [next, followsServer, { ...next, preferServer: 's' }]) {
      const screen = openScreen({ params, settings: auto });
      screen.network.setState({ isConnected: false });
      for (const id of ['a', 'b']) await screen.respond(id, 'fails');
      expect(screen.isHidden()).toBe('preferServer' in params);
      await screen.servers([SERVER]);
      expect(screen.opened()).toEqual(['server']);
    }
  });

  test.each(['nextEpisode', 'best'] as const)(
    'a torrent starts by itself for "%s" where there is nothing else',
    async (kind) => {
      for (const [options, played] of [
        [[], 'engine'],
        [[SERVER], 'server'],
      ] as const) {
        const screen = openScreen({ params: { launch: { kind } }, settings: auto });
        screen.world.statuses = { [A]: { phase: 'ready', url: 'http://engine' } };
        await screen.respondAll([torrent]);
        expect(screen.opened(), 'while the servers are asked').toEqual([]);
        await screen.servers([...options]);
        expect(screen.opened()).toEqual([played]);
      }
    },
  );

  test('after a torrent without peers the next one is tried, and after the last one the list is shown', async () => {
    const torrents = [torrent, { name: 'z', infoHash: B, fileIdx: 4 }];
    const [lucky, alone] = [openScreen({ settings: auto }), openScreen({ settings: auto })];
    lucky.world.statuses = { [A]: { verdict: 'no_sharers' }, [B]: { phase: 'ready', url: 'http://engine' } };
    alone.world.statuses = { [A]: { verdict: 'no_sharers' }, [B]: { verdict: 'no_sharers' } };
    for (const screen of [lucky, alone]) await screen.respondAll(torrents);
    expect(lucky.players).toMatchObject([{ uri: 'http://engine', torrentInfoHash: B, torrentFileIdx: 4 }]);
    expect([alone.opened(), alone.isHidden(), alone.notices]).toEqual([[], false, []]);
  });

  test.each([
    ['a similar one', ['Show.1080p.x265-OTHER', 'Show.720p.x264-GROUP', 'Show.720p.x264-NEW'], 'Show.720p.x264-NEW'],
    ['the one below', ['Show.2160p.x265-BIG', 'Show.720p.x264-GROUP', 'Show.480p.AV1-SMALL'], 'Show.480p.AV1-SMALL'],
    ['the one above', ['Show.4K.x265-BIG', 'Show.1080p.x265-OTHER', 'Show.720p.x264-GROUP'], 'Show.1080p.x265-OTHER'],
    ['the first one', ['Show.x264-GROUP', 'Show.1080p.x265-OTHER', 'Show.480p.AV1-SMALL'], 'Show.1080p.x265-OTHER'],
    ['no similar dub', ['Show.4K-BIG', 'Show.720p.x264-GROUP', 'Show.720p.x264.ITALIAN'], 'Show.4K-BIG'],
    ['no recording', ['Show.4K-BIG', 'Show.720p.x264-GROUP', 'Show.HDCAM-SMALL'], 'Show.4K-BIG'],
    ['a dub like it', ['Show.720p-BIG', 'Show.ITALIAN.720p.x264-GROUP', 'Show.480p.ITALIAN'], 'Show.480p.ITALIAN'],
  ])("if the last episode's release has no peers, %s is tried", async (_, releases, played) => {
    const previousRelease = releases.find((name) => name.endsWith('GROUP'))!;
    const screen = openScreen({ settings: auto, params: { launch: { ...next.launch, previousRelease } } });
    const hashOf = (index: number) => String(index).repeat(40);
    screen.world.statuses = Object.fromEntries(
      releases.map((name, index) => [
        hashOf(index),
        name.endsWith('GROUP') ? { verdict: 'no_sharers' } : { phase: 'ready', url: 'http://engine' },
      ]),
    );
    await screen.respondAll(releases.map((name, index) => ({ name, infoHash: hashOf(index) })));
    await screen.servers([]);
    expect(screen.players).toMatchObject([{ torrentTitle: played }]);
  });

  test.each([
    ['saved-source-off', { enabled: false }],
    ['saved-source-missing', { hasEngine: false }],
  ])('a torrent to resume that cannot play is "%s" with %j', async (status, p2p) => {
    const screen = openScreen({ params: { torrentInfoHash: A }, p2p });
    await screen.respondAll([torrent, row('x')]);
    await screen.servers([]);
    expect(screen.state().pickStatus).toBe(status);
  });

  test('a resumed torrent opens nothing if the viewer leaves while waiting for it', async () => {
    const screen = openScreen({ params: { torrentInfoHash: A } });
    await screen.respondAll([torrent]);
    expect([screen.isHidden(), screen.world.open.size]).toEqual([true, 1]);
    await screen.close();
    screen.world.statuses[A] = { phase: 'ready', url: 'http://engine' };
    await expect.poll(() => screen.world.open.size).toBe(0);
    expect(screen.opened()).toEqual([]);
  });
});

describe('back from the player', () => {
  test('the next untried source opens from the existing list, until none is left', async () => {
    const screen = openScreen({ settings: { autoPlay: true } });
    await screen.respondAll([row('1', { infoHash: A }), row('2', { infoHash: A }), row('3')]);
    const failed = { urls: ['http://1'], keys: [`${A}:`], reason: 'Gone. Try again.' };
    await screen.back({ launch: { kind: 'nextSource', failed } });
    expect(screen.players[1]).toMatchObject({
      uri: 'http://3',
      failedSources: failed,
      sourcePick: { index: 2, byViewer: false },
    });
    await screen.back({ launch: { kind: 'nextSource', failed: { ...failed, urls: ['http://1', 'http://3'] } } });
    expect(screen.notices).toMatchObject([
      { title: 'Could not play', message: expect.stringMatching(/^Gone\. No other/) },
    ]);
    expect([screen.searches.length, screen.players.length, screen.isHidden()]).toEqual([1, 2, false]);
  });

  test('after hours the list is refreshed before the next source opens from it', async () => {
    const screen = openScreen();
    await screen.respondAll([row('1', { url: 'http://1?old' }), row('2', { url: 'http://2?old' })]);
    await screen.tap('1');
    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 8 * 3_600_000);
    await screen.back({ launch: { kind: 'nextSource', failed: { urls: ['http://1?old'], keys: [] } } });
    expect([screen.searches.length, screen.names(), screen.opened()]).toEqual([2, ['1', '2'], ['1?old']]);
    await screen.respondAll([row('1', { url: 'http://1?new' }), row('2', { url: 'http://2?new' })]);
    now.mockRestore();
    expect(screen.opened()).toEqual(['1?old', '1?new']);
  });

  test('a release that is searched again is taken from the new responses, not from the old ones', async () => {
    const screen = openScreen();
    await screen.respondAll([row('old', { infoHash: A })]);
    await screen.tap('old');
    await screen.back({ torrentInfoHash: A, launch: findAgain('http://old') });
    expect(screen.isHidden()).toBe(true);
    await screen.respondAll([row('new', { infoHash: A })]);
    expect(screen.opened()).toEqual(['old', 'new']);
  });

  test('another source resumes at the last position, with the same subtitles', async () => {
    const screen = openScreen({ params: { resumeTime: 60, initialSubtitleId: 'off' } });
    await screen.respondAll([row('1'), row('2')]);
    await screen.tap('1');
    await screen.tap('2');
    screen.history.push({
      imdbId: FILM.id,
      currentTime: 900,
      duration: 6000,
      watchedAt: new Date(Date.now() + 1).toISOString(),
      subtitleId: 'embedded:en',
    });
    await screen.back();
    expect(screen.state().resumeTime).toBe(900);
    await screen.tap('2');
    expect(screen.players).toMatchObject([
      { resumeTime: 60, initialSubtitleId: 'off' },
      { resumeTime: 900, initialSubtitleId: 'embedded:en' },
    ]);
  });

  test.each([
    ['ahead', 1],
    ['behind', -1],
  ])(
    'playback starts at the requested position, and later resumes from a device whose clock is a day %s',
    async (_, days) => {
      const leftAt = (currentTime: number) => {
        const watchedAt = new Date(Date.now() + days * 86_400_000 + currentTime).toISOString();
        return { imdbId: FILM.id, currentTime, duration: 6000, watchedAt };
      };
      const screen = openScreen();
      screen.history[0] = leftAt(900);
      await screen.back({});
      await screen.respondAll([row('1')]);
      // History from another device, which arrives only now.
      screen.history[0] = leftAt(1200);
      await screen.tap('1');
      screen.history[0] = leftAt(1800);
      await screen.back();
      await screen.tap('1');
      expect(screen.players.map(({ resumeTime }) => resumeTime)).toEqual([undefined, 1800]);
    },
  );
});

describe('searching again', () => {
  test('during a refresh an add-on keeps its rows until it responds, and when it fails', async () => {
    const screen = openScreen();
    await screen.respond('a', [row('a1')]);
    screen.streams.refresh();
    await screen.respond('b', [row('b1')]);
    screen.streams.refresh();
    expect([screen.searches.length, screen.names()]).toEqual([2, ['a1', 'b1']]);
    await screen.respond('a', [row('a2')]);
    await screen.respond('b', 'fails');
    expect(screen.names()).toEqual(['a2', 'b1']);
  });

  test('a list that is shown again after hours is refreshed, even if the network comes later, and starts nothing', async () => {
    const screen = openScreen({ settings: { autoPlay: true } });
    await screen.respondAll([row('1')]);
    await screen.back();
    screen.wake();
    expect(screen.searches).toHaveLength(1);
    screen.network.setState({ isConnected: false });
    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
    screen.wake();
    now.mockRestore();
    for (const id of ['a', 'b']) await screen.respond(id, 'fails');
    screen.comeBack();
    expect([screen.searches.length, screen.names()]).toEqual([3, ['1']]);
    await screen.respondAll([row('2')]);
    expect([screen.names(), screen.opened()]).toEqual([['2'], ['1']]);
  });

  test('a row that is found again keeps its key under a new URL, and a removed add-on has no rows', async () => {
    const screen = openScreen();
    const listed = () => shownRowsOf(screen.state().scan).map((one) => `${one.url} ${rowKey(one)}`);
    const offer = (token: string) => ['1080p', '720p'].map((name) => row(name, { url: `http://${name}?${token}` }));
    await screen.respond('a', offer('old'));
    await screen.respond('b', [row('480p')]);
    const before = listed();
    screen.streams.refresh();
    await screen.respond('a', offer('new'));
    expect(listed()).toEqual(before.map((one) => one.replace('old', 'new')));
    screen.addons.setState(({ activeAddons }) => ({ activeAddons: activeAddons.slice(1) }));
    expect(screen.names()).toEqual(['480p']);
    await screen.respond('b', []);
    screen.addons.setState(({ addons }) => ({ activeAddons: addons.slice(0, 1) }));
    expect(screen.state().scan).toMatchObject({ end: { kind: 'found' } });
    screen.addons.setState(({ addons }) => ({ activeAddons: addons.slice(1) }));
    expect([screen.names(), screen.state().scan.end?.kind]).toEqual([[], 'empty']);
  });

  test('a refresh also searches the media servers, which keep their rows until they respond', async () => {
    const screen = openScreen();
    await screen.servers([row('at home')] as ServerStreamOption[]);
    await screen.respondAll([]);
    screen.streams.refresh();
    await screen.servers([]);
    expect(screen.names()).toEqual(['at home']);
    await screen.lateServers([row('new at home')] as ServerStreamOption[]);
    expect(screen.names()).toEqual(['new at home']);
  });

  test('a new add-on is searched once, and late results of the older search are dropped', async () => {
    const screen = openScreen();
    screen.addons.setState(({ activeAddons }) => ({ activeAddons: [...activeAddons, addon('c', 2)] }));
    for (const id of ['a', 'b']) screen.searches[0]!(id, [row('stale')]);
    await screen.respond('c', [row('c1')]);
    expect([screen.searches.length, screen.names(), screen.state().scan.scanning]).toEqual([2, ['c1'], true]);
  });

  test('the next episode plays from its download, whatever the add-ons return', async () => {
    const params = { launch: { kind: 'nextEpisode' } } as const;
    const saved = openScreen({ params, savedFile: Promise.resolve('file://saved.mp4') });
    await saved.respond('a', [row('x')]);
    expect(saved.players.map(({ uri }) => uri)).toEqual(['file://saved.mp4']);

    const gone = openScreen({ params, settings: { autoPlay: true }, savedFile: Promise.resolve(undefined) });
    await gone.respondAll([row('x')]);
    expect(gone.players.map(({ uri }) => uri)).toEqual(['http://x']);
  });

  test('a party waits for a guest while something is searched, opened or can play', async () => {
    const launch = { isInParty: true, p2p: { enabled: false }, params: { launch: { kind: 'best' } } } as const;
    const screen = openScreen(launch);
    await screen.respondAll([{ externalUrl: 'http://site' }]);
    await screen.servers([]);
    expect(screen.isAwaited(), 'for a slow server').toBe(true);
    await screen.lateServers([]);
    expect(screen.isAwaited()).toBe(false);
    for (const change of [{ gate: { kind: 'starting' } }, { gate: { kind: 'arming' }, media: { imdbId: 'tt2' } }]) {
      screen.party.setState(change);
      expect(screen.isAwaited(), 'for the next film').toBe(true);
    }
    screen.party.setState({ media: { imdbId: FILM.id } });
    expect(screen.isAwaited()).toBe(false);
    await screen.then(screen.streams.retry);
    expect(screen.isAwaited()).toBe(true);
    await screen.respondAll([]);
    await screen.lateServers([SERVER]);
    expect([screen.isAwaited(), screen.opened()]).toEqual([true, ['server']]);

    const torrents = openScreen(launch);
    await torrents.respondAll([{ infoHash: A }]);
    await torrents.lateServers([]);
    expect([torrents.isAwaited(), torrents.opened()], 'one press allows the torrent').toEqual([true, []]);
  });

  test("in a party, an anime's IMDb id is searched for add-ons that don't know its own", () => {
    const params = { id: 'kitsu:7', trackingImdbId: FILM.id };
    const idsOf = (isInParty: boolean) => openScreen({ params, isInParty }).ids;
    expect([idsOf(false), idsOf(true)]).toEqual([[['kitsu:7']], [['kitsu:7', FILM.id]]]);
  });

  test('in a party, a download starts by itself if nothing else is found, but only once', async () => {
    const savedFile = Promise.resolve('file://saved.mp4');
    const screen = openScreen({ isInParty: true, params: { launch: { kind: 'best' } }, savedFile });
    await screen.respondAll([]);
    expect(screen.opened()).toEqual([]);
    await screen.servers([]);
    await screen.lateServers([]);
    expect([screen.isAwaited(), screen.opened()]).toEqual([true, ['file://saved.mp4']]);
    await screen.back();
    expect([screen.isAwaited(), screen.players.length]).toEqual([false, 1]);
  });

  test.each([true, false])(
    'a restored connection starts a search only if the screen is focused (%s), and picks again',
    async (isFocused) => {
      const screen = openScreen({ settings: { autoPlay: true } });
      screen.network.setState({ isConnected: false });
      for (const id of ['a', 'b']) await screen.respond(id, 'fails');
      expect([screen.state().scan.end?.kind, screen.isHidden()]).toEqual(['offline', false]);
      await screen.servers([]);
      screen.streams.setRoute(screen.state().params, isFocused);
      screen.comeBack();
      await screen.back();
      expect([screen.searches.length, screen.isHidden()]).toEqual([isFocused ? 2 : 1, isFocused]);
    },
  );

  test.each([true, false])('torrents alone are nothing to play unless there is an engine (%s)', async (hasEngine) => {
    const screen = openScreen({ p2p: { hasEngine, enabled: false } });
    await screen.respondAll([{ infoHash: A }]);
    expect(needsP2p(screen.state())).toBe(!hasEngine);
  });
});
