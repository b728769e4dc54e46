const LOCK = 'kinzo-store';
const SILENT_AFTER_MS = 3000;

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

async function untilWantedHere(): Promise<void> {
  if (!history.state?.rests) return;
  history.replaceState({ ...history.state, rests: false }, '');
  await new Promise<void>((resolve) => {
    const close = showNotice('Kinzo has moved to another tab.', {
      label: 'Go on here',
      run() {
        close();
        resolve();
      },
    });
  });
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
  // A tab that hangs can't hand the app over; only the user can end it.
  let closeNotice = () => {};
  const timer = setTimeout(() => {
    closeNotice = showNotice(
      'Kinzo is open in another tab that does not answer. Close that tab, and Kinzo starts here.',
    );
  }, SILENT_AFTER_MS);
  try {
    await new Promise<void>((resolve, reject) => {
      const held = navigator.locks.request(LOCK, async () => {
        others.onmessage = () => void finish().then(restHere);
        // Whoever waits by now was opened later, and asked before this page could answer.
        const { pending = [] } = await navigator.locks.query();
        if (pending.some(({ name }) => name === LOCK)) restHere();
        else resolve();
        await new Promise(() => {});
      });
      held.catch(reject);
      others.postMessage('wanted');
    });
  } finally {
    clearTimeout(timer);
    closeNotice();
  }
}
