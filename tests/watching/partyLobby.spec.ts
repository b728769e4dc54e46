import type { Page } from '@playwright/test';
import { type AccountDevice, backendClient } from '../backend';
import { expect } from '../kinzo';
import { sampleServer } from '../mediaServers';
import { expectAccessible } from '../pages/accessibility';
import { signIn } from '../pages/enter';
import { sampleTitles } from '../pages/libraryPage';
import { button } from '../pages/locators';
import {
  expectPlaying,
  offerSources,
  openTitle,
  pauseAt,
  pressControl,
  pressPlay,
  sourceRow,
  videoState,
} from '../pages/playerPage';
import { linkServer } from '../pages/serverPages';
import { planStreams } from '../pages/sourcesPage';
import { planSample, resetSamples } from '../samples';
import { befriend, test } from '../twoPeople';

test.setTimeout(240_000);

const FILM = 'The Last Lamplighter';
const TIMEOUT = { timeout: 40_000 };

const shown = (page: Page, words: string | RegExp) => page.getByText(words).filter({ visible: true });
const tab = (page: Page, name: string | RegExp) => page.getByRole('tab', { name });
const dialog = (page: Page, name: string | RegExp) => page.getByRole('dialog', { name });

async function hostParty(page: Page, rules: string[] = [], title = FILM): Promise<string> {
  await openTitle(page, title);
  await button(page, 'Start a Watch Party').click();
  for (const rule of rules) await page.getByRole('radio', { name: rule }).click();
  await button(page, 'Start party').click();
  return page.getByTestId('room-code').innerText();
}

test('two people become friends by code, find each other’s party, and watch the file that the host picked', async ({
  people,
  world,
}) => {
  const [{ page: anna, errors }, { page: ben, errors: bensErrors, line }] = await Promise.all([
    people.arrive('anna'),
    people.arrive('ben', { viewport: { width: 1280, height: 800 } }),
  ]);
  const card = `${world.samples}/films/test-card/card.mp4`;
  const streams = [
    { name: 'Test', title: 'Gone 2160p', url: `${world.samples}/gone.mp4` },
    { name: 'Test', title: 'First 1080p', url: `${card}?first`, infoHash: 'a'.repeat(40), fileIdx: 0 },
    { name: 'Test', title: 'Second 720p', url: `${card}?second`, infoHash: 'b'.repeat(40), fileIdx: 0 },
  ];
  await planStreams(world, 'cinemeta', { body: { streams }, times: 100 });
  // Requests the sample film, since making it may take longer than a source probe's timeout.
  await anna.request.head(card);

  for (const page of [anna, ben]) await button(page, 'Friends').click();
  await expect(shown(ben, 'No friends yet')).toBeVisible();
  const code = (await shown(anna, /^Code: /).innerText()).slice(6).toLowerCase();
  await ben.getByRole('textbox', { name: "Friend's name or code" }).fill(code);
  await button(ben, 'Add friend').click();
  await dialog(ben, 'Request sent').getByRole('button', { name: 'OK' }).click();
  await button(anna, 'Accept ben').click();
  for (const page of [anna, ben]) {
    await expect(shown(page, 'All friends (1)')).toBeVisible();
    await expect(page.getByTestId('friend-card')).toContainText('Online');
  }
  await expect(shown(ben, 'No sent requests')).toBeVisible();

  await button(anna, 'Go back').click();
  await hostParty(anna);
  // The lobby has skipped "Gone", since that source can't be reached. The host can still select it.
  await expect(sourceRow(anna, 'First')).toContainText('Ready', TIMEOUT);
  await sourceRow(anna, 'Gone').click();
  await expect(shown(anna, 'That source could not be reached.')).toBeVisible(TIMEOUT);
  await expect(button(anna, 'Start party')).toBeDisabled();
  await expect(ben.getByRole('heading', { name: 'Watching now' })).toBeVisible();
  await expectAccessible(ben);
  await button(ben, /WATCH PARTY · LIVE.*Lamplighter/).click();

  await sourceRow(anna, 'Second').click();
  for (const page of [anna, ben]) {
    await expect(sourceRow(page, 'Second')).toContainText(/Same as host · perfect sync.*Ready/, TIMEOUT);
    await expect(sourceRow(page, 'First')).toContainText('Different file');
  }
  await expectAccessible(ben);
  // A double click counts as one press.
  await button(ben, 'Ready').dblclick();
  await expect(shown(anna, 'Everyone is ready.')).toBeVisible();
  await expect(button(ben, 'Not ready')).toBeVisible();
  // A visit to Friends changes neither the source nor who is ready.
  const cleo = await people.createAccount();
  await cleo.request('POST', '/friends/request', { username: 'ben' });
  await shown(ben, `${cleo.user.username} sent you a friend request`).click();
  await button(ben, 'Open').click();
  await expect(sourceRow(ben, 'Second')).toContainText('Ready');
  await expect(button(ben, 'Not ready')).toBeVisible();
  await expect(shown(anna, 'Everyone is ready.')).toBeVisible();
  const requests = [anna, ben].map((page) => page.waitForRequest(/second/, TIMEOUT));
  await button(anna, 'Start party').click();
  await Promise.all(requests);
  await Promise.all([anna, ben].map((page) => expectPlaying(page)));

  // After the film, the lobby opens again. Leaving it shows the screen from before the party.
  await pauseAt(anna, 116);
  await pressControl(anna, 'Play');
  await expect(button(anna, 'Start party')).toBeVisible(TIMEOUT);
  await expect(button(ben, 'Ready')).toBeVisible(TIMEOUT);
  await expect(dialog(anna, /./)).toHaveCount(0);
  await button(ben, 'Leave the party').click();
  await expect(ben.getByRole('heading', { name: 'Friends', level: 1 })).toBeVisible();

  // Ends the party while Ben's network is down, so that he isn't notified.
  line.cut();
  await button(anna, 'End the party').click();
  await button(anna, 'End party').click();
  line.mend();
  await ben.evaluate(() => dispatchEvent(new Event('online')));
  await expect(shown(ben, 'Watch party ended')).toBeVisible(TIMEOUT);
  await expect(button(ben, 'Rejoin')).toHaveCount(0);
  await ben.goto(`/add/${(await shown(ben, /^Code: /).innerText()).slice(6)}`);
  await expect(dialog(ben, 'This is your own friend link')).toBeVisible(TIMEOUT);
  expect([...errors, ...bensErrors]).toEqual([]);
});

test('a guest asks to join, is admitted and chats; an invite is shown over a film; the host removes them and ends the party', async ({
  people,
  world,
}) => {
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  const [host, guest] = await Promise.all([people.arrive('anna'), people.arrive('ben')]);
  const [anna, ben] = [host.page, guest.page];
  const code = await hostParty(anna, ['Anyone with the code', 'I approve each']);

  await ben.goto(`/party/${code}`);
  await dialog(ben, /Join/).getByRole('button', { name: /^Join/ }).click(TIMEOUT);
  await expect(shown(ben, 'Waiting for the host to let you in...')).toBeVisible();
  // Back withdraws the request, like the screen's back button, even during the dialog's exit animation.
  await ben.goBack();
  await expect(ben.getByRole('textbox', { name: 'Room code' })).toHaveValue(code);
  await expect(dialog(ben, /Join/)).toHaveCount(0);
  await button(ben, 'Join').click();
  await anna.getByRole('tab', { name: 'Room (1)', description: '1 new' }).click();
  await button(anna, 'Admit').click();
  await expect(shown(anna, 'In the room (2)')).toBeVisible();
  await expect(anna.getByRole('status').filter({ hasText: 'ben joined' })).toBeAttached();
  await expectAccessible(anna);

  await tab(ben, /^Chat/).click();
  const field = ben.getByRole('textbox', { name: 'Type a message…' });
  await field.fill('Popcorn is ready');
  await tab(ben, /^Room/).click();
  await tab(ben, /^Chat/).click();
  await field.focus();
  await button(ben, 'Send').click();
  await expect(field).toHaveValue('');
  await expect(field).toBeFocused();
  await button(ben, '😂').click();
  await anna.getByRole('tab', { name: 'Chat', description: /\d new/ }).click();
  await expect(anna.getByRole('log')).toContainText(/ben Popcorn is ready.*ben 😂/);

  // Back leads from the lobby to the room, and from there to the screen before.
  await ben.goBack();
  await expect(button(ben, `Copy room code ${code}`)).toBeVisible();
  await ben.getByRole('textbox', { name: 'Type a message...' }).fill('Still here');
  await button(ben, 'Send').click();
  await expect(anna.getByRole('log')).toContainText('ben Still here');
  await ben.getByRole('textbox', { name: 'Type a message...' }).fill('سلام Anna خوبی');
  await button(ben, 'Send').click();
  const [hello, howAreYou] = await shown(anna, /^سلام/).evaluate(({ firstChild: words }) =>
    [0, 10].map((start) => {
      const range = document.createRange();
      range.setStart(words!, start);
      range.setEnd(words!, start + 4);
      return range.getBoundingClientRect().x;
    }),
  );
  expect(hello).toBeGreaterThan(howAreYou!);
  await tab(anna, /^Room/).click();
  await expect(shown(anna, 'picking…')).toBeVisible();
  await button(ben, 'Leave the party').click();
  const roomCode = ben.getByRole('textbox', { name: 'Room code' });
  await roomCode.fill('Join my Watch Party on Kinzo: http://kinzo.example/party/zzzzzz (code zzzzzz)');
  await expect(roomCode).toHaveValue('ZZZZZZ');
  await button(ben, 'Join').click();
  await expect(ben.getByRole('alert')).toBeVisible();
  await expectAccessible(ben);
  await button(ben, 'Go back').click();
  await pressPlay(ben, 'The Quiet Machine');
  await sourceRow(ben, 'Test card').click();
  await expectPlaying(ben);

  await befriend(host, guest);
  await expect(shown(anna, 'ben accepted your friend request')).toBeVisible();
  await button(anna, 'ben Invite').click();
  await expect(shown(ben, 'anna invited you')).toBeVisible();
  // The first second of a film isn't saved.
  await expect.poll(async () => (await videoState(ben)).time).toBeGreaterThan(2);
  const { time } = await videoState(ben);
  await button(ben, 'Join').click();
  await expect(tab(ben, 'Room (2)')).toBeVisible();
  // The account gets the position at which the invite closed the film.
  const { profileId } = guest.account;
  await expect
    .poll(async () => {
      const { data } = await guest.account.request('GET', `/sync/snapshot?profileId=${profileId}`);
      return data.history[0]?.currentTime;
    })
    .toBeGreaterThanOrEqual(Math.floor(time));
  await expect(shown(ben, 'anna invited you')).toHaveCount(0);
  await expect(ben.locator('video')).toHaveCount(0);

  await button(anna, 'Remove ben').click();
  await button(anna, 'Remove').click();
  await expect(anna.locator(':focus'), 'the row is gone, and Tab goes on from there').toHaveText(/^In the room \(1\)/);
  await dialog(ben, 'Removed from the party').getByRole('button', { name: 'Back to home' }).click();
  await openTitle(ben, FILM);
  await button(ben, 'Start a Watch Party').click();
  await expect(dialog(ben, 'Host a Watch Party')).toBeVisible();
  await button(anna, 'ben Invite').click();
  await button(ben, 'Join').click();
  await expect(tab(ben, 'Room (2)')).toBeVisible();
  await expect(dialog(ben, 'Host a Watch Party'), 'the sheet would cover the lobby').toHaveCount(0);

  await anna.goBack();
  await button(anna, 'Keep it open').click();
  await button(anna, 'End the party').click();
  await button(anna, 'End party').click();
  await expect(dialog(ben, 'Watch party ended')).toBeVisible();
  // The new party keeps the rules of the last one, so the guest must ask to join again.
  await button(anna, 'Start a Watch Party').click();
  await button(anna, 'Start party').click();
  const nextCode = await anna.getByTestId('room-code').innerText();
  await expect(dialog(anna, 'Host a Watch Party')).toHaveCount(0);
  await button(anna, 'Start party').click(TIMEOUT);
  await expectPlaying(anna);
  // A late request to join is shown over the film.
  await ben.goto(`/party/${nextCode}`);
  await dialog(ben, /Join/).getByRole('button', { name: /^Join/ }).click(TIMEOUT);
  const request = anna.getByRole('alert').filter({ hasText: 'ben wants to join your party' });
  await button(request, 'Deny').click(TIMEOUT);
  await expect(anna.getByRole('status').filter({ hasText: 'ben was not admitted' })).toBeAttached();
  await dialog(ben, 'Not admitted').getByRole('button', { name: 'OK' }).click();
  await button(ben, 'Join').click();
  await expect(shown(ben, 'Waiting for the host to let you in...')).toBeVisible();
  await expect(request).toBeVisible();
  await anna.goBack();
  await button(anna, 'End party').click();
  await expect(dialog(ben, 'Not admitted')).toContainText('That party has ended');
  expect([...host.errors, ...guest.errors]).toEqual([]);
});

test('a host who returns from another tab rejoins the room, even if it is full, but not after the party has ended', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  await signIn(page, await backend.createAccount());
  const code = await hostParty(page, ['Anyone with the code', 'Join straight in']);
  const guests = await Promise.all(
    Array.from({ length: 9 }, async () => (await backend.createAccount()).connect('party')),
  );
  for (const guest of guests) await guest.emitWithAck('room:join', { code });
  await expect(tab(page, 'Room (10)')).toBeVisible();

  const other = await page.context().newPage();
  await other.goto('/');
  await expect(other.getByText('You’re hosting a watch party in another tab.')).toBeVisible();
  await expect(tab(page, 'Room (10)')).toBeVisible();
  await button(other, 'Continue here').click();
  await expect(other.getByRole('tab', { name: 'Home' })).toBeVisible();
  // This reloads the page, which then offers the way back into the room.
  await button(page, 'Continue here').click();
  const invite = page.getByRole('alert').filter({ hasText: 'You left this party' });
  await button(invite, 'Join').click(TIMEOUT);
  await button(page, 'End the party').click();
  await button(page, 'End party').click();
  await expect(page.getByTestId('room-code')).toHaveCount(0);
  for (const guest of guests) guest.close();

  await page.reload();
  await openTitle(page, FILM);
  await button(page, 'Start a Watch Party').click();
  await expect(button(page, 'Start party')).toBeVisible();
  await expect(invite).toHaveCount(0);
});

test('a friend request stays in the lobby until it is answered, while other notices disappear', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const [host, ben, cleo] = await Promise.all([
    backend.createAccount(),
    backend.createAccount(),
    backend.createAccount(),
  ]);
  const ask = (from: AccountDevice, { user: { username } }: AccountDevice) =>
    from.request('POST', '/friends/request', { username });
  await ask(host, cleo);
  await page.clock.install();
  await signIn(page, host);
  await hostParty(page);
  await ask(ben, host);
  const request = shown(page, `${ben.user.username} sent you a friend request`);
  await expect(request).toBeVisible();
  await ask(cleo, host);
  await expect(shown(page, `${cleo.user.username} accepted your friend request`)).toBeVisible();
  await expect(request).toHaveCount(0);
  // First the other notice's time passes, and then the same time for the request.
  for (let count = 0; count < 2; count++) {
    await page.clock.runFor(10_000);
    await expect(request).toBeVisible();
  }
  await ask(host, ben);
  await expect(request).toHaveCount(0);
});

test('a lobby that is still open searches again for the next party, also if that is about the same title', async ({
  page,
  world,
}) => {
  const backend = backendClient(world.backend);
  const guest = await backend.createAccount();
  const [film] = await sampleTitles(world, FILM);
  const media = { mediaImdbId: film!.imdbId, mediaType: film!.type, mediaTitle: film!.title };
  await signIn(page, guest);
  for (const source of ['First', 'Second']) {
    await resetSamples(world);
    await offerSources(world, { [source]: '/films/test-card/card.mp4' });
    const host = await backend.createAccount();
    const room = { ...media, settings: { friendsOnly: false } };
    const { roomCode } = (await host.request('POST', '/watchparty/rooms', room)).data;
    await (await host.connect('party')).emitWithAck('room:join', { code: roomCode });
    // The notice opens Friends, the second time above the lobby.
    await host.request('POST', '/friends/request', { username: guest.user.username });
    await shown(page, `${host.user.username} sent you a friend request`).click();
    await button(page, 'Join a watch party with a code').click();
    await page.getByRole('textbox', { name: 'Watch party code' }).fill(roomCode);
    await button(page, 'Join watch party').click();
    await expect(sourceRow(page, source)).toContainText('Ready', TIMEOUT);
  }
});

test('without a source from an add-on, the host plays from a media server, and a guest their download', async ({
  people,
  world,
}) => {
  const [{ page: anna }, { page: ben }] = await Promise.all([people.arrive('anna'), people.arrive('ben')]);
  await offerSources(world, { 'Test card': '/films/test-card/card.mp4' });
  await pressPlay(ben, FILM);
  await button(ben, 'Download').click();
  await dialog(ben, 'Saving offline').getByRole('button', { name: 'OK' }).click();
  await expect(button(ben, 'Play offline')).toBeVisible(TIMEOUT);

  await resetSamples(world);
  await planStreams(world, 'cinemeta', { status: 503, times: 100 });
  const server = await sampleServer(world, 'jellyfin');
  await linkServer(anna, server);
  await server.set({ condition: 'off', playsTestCard: true });
  const code = await hostParty(anna, ['Anyone with the code', 'Join straight in']);
  await expect(shown(anna, 'Nothing to play')).toBeVisible(TIMEOUT);
  await expectAccessible(anna);
  await server.set({ condition: 'up' });
  await button(anna, 'Retry').click();
  await expect(sourceRow(anna, 'Your server')).toContainText('Ready', TIMEOUT);

  await ben.goto(`/party/${code}`);
  await dialog(ben, /Join/).getByRole('button', { name: /^Join/ }).click(TIMEOUT);
  await expect(sourceRow(ben, 'Saved for offline')).toContainText('Ready', TIMEOUT);
  await button(ben, 'Ready').click();
  await expect(shown(anna, 'Everyone is ready.')).toBeVisible();
  await button(anna, 'Start party').click();
  await Promise.all([anna, ben].map((page) => expectPlaying(page)));
});

test('a party about an anime plays sources of an add-on that only knows IMDb ids', async ({ page, world }) => {
  const anime = { id: 'kitsu:7', type: 'series', name: 'Reed', imdb_id: 'tt9920007' };
  const videos = [{ id: 'kitsu:7:1', season: 1, episode: 1, imdbSeason: 2, imdbEpisode: 3 }];
  const streams = [{ name: 'Test', title: 'Test card', url: `${world.samples}/films/test-card/card.mp4` }];
  for (const [path, body] of Object.entries({
    'catalog/movie/top': { metas: [anime] },
    'meta/series/kitsu:7': { meta: { ...anime, videos } },
    'stream/series/kitsu:7:1': { streams: [] },
    'stream/series/tt9920007:2:3': { streams },
  })) {
    await planSample(world, { path: `/cinemeta/${path}`, body, times: 100 });
  }
  await signIn(page, await backendClient(world.backend).createAccount());
  await hostParty(page, [], anime.name);
  await expect(sourceRow(page, 'Test card')).toContainText('Ready', TIMEOUT);
  // The screen that opened the lobby has a button of the same name, and disappears after the transition.
  await expect(button(page, 'Start party')).toHaveCount(1);
  await button(page, 'Start party').click();
  await expectPlaying(page);
});

test('a party’s code can be entered with an input method, or pasted with the surrounding message', async ({
  page,
  world,
}) => {
  await signIn(page, await backendClient(world.backend).createAccount());
  await button(page, 'Friends').click();
  await button(page, 'Join a watch party with a code').click();
  const field = page.getByRole('textbox', { name: 'Watch party code' });
  await field.focus();
  const keyboard = await page.context().newCDPSession(page);
  for (const text of ['a', 'ab', 'abc']) {
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await keyboard.send('Input.insertText', { text: 'abc' });
  await expect(field).toHaveValue(/^abc$/i);
  await expect(field).toHaveCSS('text-transform', 'uppercase');
  const message = 'Watch The Quiet Machine with anna on Kinzo: http://kinzo.example/party/K7M2QX (code K7M2QX)';
  for (const input of [field, page.getByRole('textbox', { name: "Friend's name or code" })]) {
    await input.fill(message);
    await expect(input).toHaveValue('K7M2QX');
  }
});

test("a kid’s profile can't join a party with a grown-up title", async ({ page, browser, world }) => {
  const backend = backendClient(world.backend);
  const [host, family] = await Promise.all([backend.createAccount(), backend.createAccount()]);
  await family.request('POST', '/profiles', { name: 'Tim', isKid: true });
  const anna = await browser.newPage({ baseURL: world.app });
  await Promise.all([signIn(anna, host), signIn(page, family, 'Tim')]);
  const code = await hostParty(anna, ['Anyone with the code'], 'The Quiet Machine');

  await button(page, 'Friends').click();
  await button(page, 'Join a watch party with a code').click();
  await page.getByRole('textbox', { name: 'Watch party code' }).fill(code.toLowerCase());
  await button(page, 'Join watch party').click();
  await dialog(page, 'Not available on this profile').getByRole('button', { name: 'OK' }).click();
  await expect(page.getByRole('heading', { name: 'Friends', level: 1 })).toBeVisible();
  await expect(page.getByText('The Quiet Machine')).toHaveCount(0);
  await expect(tab(anna, 'Room (1)')).toBeVisible();
  await anna.close();

  await page.goto(`/party/${code}`);
  await expect(dialog(page, `Join party ${code}?`)).toContainText('Join this Watch Party?');
});

test("a kid doesn't see what a friend watches from an add-on that only the friend has", async ({ page, world }) => {
  const backend = backendClient(world.backend);
  const [friend, family] = await Promise.all([backend.createAccount(), backend.createAccount()]);
  await friend.request('POST', '/friends/request', { username: family.user.username });
  await family.request('POST', '/friends/request', { username: friend.user.username });
  await family.request('POST', '/profiles', { name: 'Tim', isKid: true });
  const devices = await Promise.all([1, 2].map(() => friend.connect('party')));
  await signIn(page, family, 'Tim');
  await button(page, 'Friends').click();

  const [forKids] = await sampleTitles(world, 'Pip and the Cloud Whale');
  devices[0]!.emit('activity:update', { imdbId: 'only-there', mediaType: 'movie', title: 'Midnight Club' });
  const lookUps = async () => (await fetch(`${world.samples}/test/requests`)).text();
  await expect.poll(lookUps).toContain('only-there');
  devices[1]!.emit('activity:update', { ...forKids, mediaType: 'movie' });
  // The friend's card shows the first title that is allowed for kids.
  await expect(page.getByTestId('friend-card')).toContainText('Pip and the Cloud Whale');
  await expect(page.getByText('Midnight Club')).toHaveCount(0);
  for (const device of devices) device.close();
});

test('a kid can’t end the party on another device of the account, and a grown-up has to confirm', async ({
  page,
  browser,
  world,
}) => {
  const family = await backendClient(world.backend).createAccount();
  const [television, phone] = await Promise.all([1, 2].map(() => browser.newPage({ baseURL: world.app })));
  await Promise.all([television!, phone!].map((device) => signIn(device, family)));
  await family.request('POST', '/profiles', { name: 'Tim', isKid: true });
  await signIn(page, family, 'Tim');
  await hostParty(television!);

  for (const device of [page, phone!]) {
    await openTitle(device, FILM);
    await button(device, 'Start a Watch Party').click();
    await button(device, 'Start party').click();
  }
  await expect(dialog(page, 'Could not start party')).toContainText('in a watch party on another device', TIMEOUT);
  await expect(tab(television!, 'Room (1)')).toBeVisible();
  const question = dialog(phone!, 'Continue here?');
  await question.getByRole('button', { name: 'Cancel' }).click(TIMEOUT);
  await expect(question).toBeHidden();
  await button(phone!, 'Start party').click();
  await button(phone!, 'Continue here').click(TIMEOUT);
  await expect(tab(phone!, 'Room (1)')).toBeVisible(TIMEOUT);
  await expect(dialog(television!, 'Watch party ended')).toBeVisible(TIMEOUT);
  await Promise.all([television!.close(), phone!.close()]);
});
