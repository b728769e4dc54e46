const WORD = /\p{L}{2}/u;

/** Gives controls without a text label (an icon, "1x") a tooltip with their accessible name. */
function addTooltip({ target, pointerType }: PointerEvent): void {
  const control = target instanceof Element ? target.closest('button, [role=tab], [role=link]') : null;
  const name = control?.ariaLabel;
  if (pointerType !== 'mouse' || !name || !WORD.test(name)) return;
  const shown = control.textContent ?? '';
  if (!WORD.test(shown) && (shown || control.querySelector('svg'))) control.setAttribute('title', name);
}

if (typeof document !== 'undefined') document.addEventListener('pointerover', addTooltip, { passive: true });
