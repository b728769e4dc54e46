// Reloads an outdated page as soon as nothing prevents it: a playing film, a watch party or an open dialog.
import { isPlayerImmersive } from './device/fullScreen';

const CHECK_MS = 1000;

let isUpdateRequired = false;
let isInParty = false;

export function setInParty(isMember: boolean): void {
  isInParty = isMember;
}

/**
 * While an update is required, the page reloads even during a film or a party. The user couldn't end either, since the
 * update's dialog can't be closed.
 */
export function setUpdateRequired(isRequired: boolean): void {
  isUpdateRequired = isRequired;
}

/** Text fields outside dialogs don't prevent a reload: they have a single line, which is quickly typed again. */
function isHeld(): boolean {
  const dialogs = [...document.querySelectorAll('[aria-modal]')];
  return isPlayerImmersive() || isInParty || dialogs.some((dialog) => dialog.checkVisibility());
}

export function reloadWhenFree(): void {
  const check = setInterval(() => {
    if (isHeld() && !isUpdateRequired) return;
    clearInterval(check);
    location.reload();
  }, CHECK_MS);
}
