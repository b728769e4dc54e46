const SILENT_AFTER_MS = 3000;

/** Words in the place of the app, with at most one thing to do. Answers how to take them away again. */
function showNotice(text: string, action?: { label: string; run: () => void }): () => void {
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
export function restHere(): void {
  history.replaceState({ ...history.state, rests: true }, '');
  location.reload();
}

export async function untilWantedHere(): Promise<void> {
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

/** A tab that hangs can't hand the app over; only the user can end it. Call the answer when the wait is over. */
export function sayWhenOtherTabIsSilent(): () => void {
  let close = () => {};
  const timer = setTimeout(() => {
    close = showNotice('Kinzo is open in another tab that does not answer. Close that tab, and Kinzo starts here.');
  }, SILENT_AFTER_MS);
  return () => {
    clearTimeout(timer);
    close();
  };
}
