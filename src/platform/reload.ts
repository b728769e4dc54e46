// An outdated page reloads as soon as nothing holds it: a film, a watch party and an open dialog each do.
import { isPlayerImmersive } from './device/fullScreen';
import { hasReloadLink } from './launchLink';

const CHECK_MS = 1000;

let isUpdateRequired = false;

/** The dialog for a required update can't be closed: behind it, nobody can end what holds the page. */
export function setUpdateRequired(isRequired: boolean): void {
  isUpdateRequired = isRequired;
}

/** Longer texts are typed in dialogs, and a single line is soon typed again. */
function isHeld(): boolean {
  const dialogs = [...document.querySelectorAll('[aria-modal]')];
  return isPlayerImmersive() || hasReloadLink() || dialogs.some((dialog) => dialog.checkVisibility());
}

export function reloadWhenFree(): void {
  const check = setInterval(() => {
    if (isHeld() && !isUpdateRequired) return;
    clearInterval(check);
    location.reload();
  }, CHECK_MS);
}
