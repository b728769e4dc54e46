import { currentAppState, onAppStateChange } from '#/platform/device/appState';

const LOCK = 'kinzo-store';
const TIMEOUT_MS = 3000;

/**
 * Messages between tabs. A tab that wants to run the app sends "wanted". The tab that runs it replies "saving", and
 * stops the app once everything is saved. If that tab hosts a watch party, it replies "hosting" instead, and only stops
 * the app after "insisted".
 */
type Message = 'wanted' | 'insisted' | 'saving' | 'hosting';

let hostsParty = false;

/** While this tab hosts a watch party, opening a link in another tab doesn't stop the app here. */
export function setHostsParty(hosts: boolean): void {
  hostsParty = hosts;
}

/** Shows a message in place of the app, with at most one button. Returns a function that removes it. */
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

/** Stops the app in this tab by reloading the page, which then waits until the user wants the app back here. */
function stopHere(): void {
  history.replaceState({ ...history.state, rests: true }, '');
  location.reload();
}

async function isTaken(): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query();
  return [...held, ...pending].some(({ name }) => name === LOCK);
}

async function untilVisible(): Promise<void> {
  if (currentAppState() === 'active') return;
  await new Promise<void>((resolve) => {
    const end = onAppStateChange(() => {
      end();
      resolve();
    });
  });
}

/**
 * Waits until the user wants the app in this tab. The browser may have loaded the page by itself: it loads all tabs
 * when it restarts, and a discarded tab when the user switches past it. Such a page must not stop the app in another
 * tab, where a film may be playing.
 */
async function untilWantedHere(): Promise<void> {
  const rests = history.state?.rests === true;
  if (rests || (await isTaken())) await untilVisible();
  if (!rests) return;
  const goOn = () => history.replaceState({ ...history.state, rests: false }, '');
  if (!(await isTaken())) return goOn();
  showNotice('Kinzo has moved to another tab.', {
    label: 'Continue here',
    run() {
      goOn();
      // Kinzo may have been updated since this page was loaded, and the new version may have changed the stored data.
      location.reload();
    },
  });
  await new Promise(() => {});
}

/**
 * Resolves once this tab is the only one that runs the app. The tab opened last may run it: the previous one calls
 * `finish`, stops, and offers a button that takes the app back. The running tab holds a lock, which the browser
 * releases only when the page has closed and its writes have ended. So two pages never write at the same time.
 */
export async function acquireTabLock(finish: () => Promise<void>): Promise<void> {
  await untilWantedHere();
  const others = new BroadcastChannel(LOCK);
  const emit = (message: Message) => others.postMessage(message);
  let hasReplied = false;
  let closeNotice = () => {};
  others.onmessage = ({ data }: MessageEvent<Message>) => {
    hasReplied ||= data === 'saving';
    if (data !== 'hosting') return;
    clearTimeout(timer);
    closeNotice();
    closeNotice = showNotice('You’re hosting a watch party in another tab. If you continue here, you can rejoin it.', {
      label: 'Continue here',
      run() {
        closeNotice();
        timer = setTimeout(explainWait, TIMEOUT_MS);
        emit('insisted');
      },
    });
  };
  const explainWait = () => {
    closeNotice = showNotice(
      hasReplied
        ? 'Kinzo is open in another tab and can’t save everything there yet. Keep that tab open. Kinzo will start here once there is space on the disk.'
        : // A tab that hangs can't release the app; only the user can close it.
          'Kinzo is open in another tab that isn’t responding. Close that tab to start Kinzo here.',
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
          void finish().then(stopHere);
        };
        // Tabs that already wait for the lock were opened later, so this tab stops for them. It wasn't listening yet
        // when they sent "wanted".
        const { pending = [] } = await navigator.locks.query();
        if (pending.some(({ name }) => name === LOCK)) stopHere();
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
