import { currentAppState, onAppStateChange } from '#/platform/device/appState';

const LOCK = 'kinzo-store';
const TIMEOUT_MS = 3000;

/**
 * What pages tell each other: one wants the app, and the one that has it hands it over as soon as all is saved. While it
 * hosts a watch party, it does so only once the user insists.
 */
type Message = 'wanted' | 'insisted' | 'saving' | 'hosting';

let hostsParty = false;

/** The others wait for their host, and a link that is opened in another tab is no wish to leave them. */
export function setHostsParty(hosts: boolean): void {
  hostsParty = hosts;
}

/** Words in the place of the app, with at most one thing to do. Answers how to take them away again. */
export function showNotice(text: string, action?: { label: string; run: () => void }): () => void {
  const notice = document.body.appendChild(document.createElement('main'));
  notice.className = 'notice';
  notice.appendChild(document.createElement('p')).textContent = text;
  if (action) {
    const button = notice.appendChild(document.createElement('button'));
    button.textContent = action.label;
    button.addEventListener('click', action.run);
  }
  return () => notice.remove();
}

/** Ends everything that the app does in this page; it starts again when the user asks for it. */
function restHere(): void {
  history.replaceState({ ...history.state, rests: true }, '');
  location.reload();
}

async function isTaken(): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query();
  return [...held, ...pending].some(({ name }) => name === LOCK);
}

async function untilInSight(): Promise<void> {
  if (currentAppState() === 'active') return;
  await new Promise<void>((resolve) => {
    const end = onAppStateChange(() => {
      end();
      resolve();
    });
  });
}

/**
 * A browser that starts again loads all its tabs, and it drops tabs that were long out of sight and loads them when the
 * user passes by. Neither may take the app, and with it a film, from the page that has it.
 */
async function untilWantedHere(): Promise<void> {
  const rests = history.state?.rests === true;
  if (rests || (await isTaken())) await untilInSight();
  if (!rests) return;
  const goOn = () => history.replaceState({ ...history.state, rests: false }, '');
  if (!(await isTaken())) return goOn();
  showNotice('Kinzo has moved to another tab.', {
    label: 'Go on here',
    run() {
      goOn();
      // Kinzo may have been updated since this page was loaded, and the new version has written to the store.
      location.reload();
    },
  });
  await new Promise(() => {});
}

/**
 * Waits until this page alone has the app. It goes to the page opened last: the one before it calls `finish`, rests and
 * offers to go on there, and until the user takes that offer this does not end.
 *
 * The lock is free only when the page that had it is gone with all its writes: two pages never write at the same time.
 */
export async function becomeOnlyPage(finish: () => Promise<void>): Promise<void> {
  await untilWantedHere();
  const others = new BroadcastChannel(LOCK);
  const emit = (message: Message) => others.postMessage(message);
  let isAnswered = false;
  let closeNotice = () => {};
  others.onmessage = ({ data }: MessageEvent<Message>) => {
    isAnswered ||= data === 'saving';
    if (data !== 'hosting') return;
    clearTimeout(timer);
    closeNotice();
    closeNotice = showNotice('You host a watch party in another tab. If you go on here, you can join it again.', {
      label: 'Go on here',
      run() {
        closeNotice();
        timer = setTimeout(explainWait, TIMEOUT_MS);
        emit('insisted');
      },
    });
  };
  const explainWait = () => {
    closeNotice = showNotice(
      isAnswered
        ? 'Kinzo is open in another tab and can’t save everything there yet. Keep that tab open: once there is room on the disk, Kinzo starts here.'
        : // One that hangs can't hand the app over; only the user can end it.
          'Kinzo is open in another tab that does not answer. Close that tab, and Kinzo starts here.',
    );
  };
  let timer = setTimeout(explainWait, TIMEOUT_MS);
  try {
    await new Promise<void>((resolve, reject) => {
      const held = navigator.locks.request(LOCK, async () => {
        others.onmessage = ({ data }: MessageEvent<Message>) => {
          if (data !== 'wanted' && data !== 'insisted') return;
          if (data === 'wanted' && hostsParty) return emit('hosting');
          emit('saving');
          void finish().then(restHere);
        };
        // Whoever waits by now was opened later, and asked before this page could answer.
        const { pending = [] } = await navigator.locks.query();
        if (pending.some(({ name }) => name === LOCK)) restHere();
        else resolve();
        await new Promise(() => {});
      });
      held.catch(reject);
      emit('wanted');
    });
  } finally {
    clearTimeout(timer);
    closeNotice();
  }
}
