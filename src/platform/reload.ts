// An outdated page reloads as soon as nothing holds it: a film, a watch party, a longer text and an open dialog each do.
import { isPlayerImmersive } from './device/fullScreen';
import { hasReloadLink } from './launchLink';

const CHECK_MS = 1000;

let isUpdateRequired = false;

/** The dialog for a required update can't be closed: behind it, nobody can end what holds the page. */
export function setUpdateRequired(isRequired: boolean): void {
  isUpdateRequired = isRequired;
}

/** What lies on a covered screen holds nothing. A single line is soon typed again. */
function isHeld(): boolean {
  const texts = [...document.querySelectorAll('textarea')].filter(({ value }) => value !== '');
  const dialogs = document.querySelectorAll('[aria-modal]');
  return isPlayerImmersive() || hasReloadLink() || [...texts, ...dialogs].some((element) => element.checkVisibility());
}

export function reloadWhenFree(): void {
  const check = setInterval(() => {
    if (isHeld() && !isUpdateRequired) return;
    clearInterval(check);
    location.reload();
  }, CHECK_MS);
}
