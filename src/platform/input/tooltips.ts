const WORD = /\p{L}{2}/u;

/** A control that shows a sign ("1x", an icon) and no word tells a resting mouse what it is called. */
function nameSign({ target, pointerType }: PointerEvent): void {
  const control = target instanceof Element ? target.closest('button, [role=tab], [role=link]') : null;
  const name = control?.ariaLabel;
  if (pointerType !== 'mouse' || !name || !WORD.test(name)) return;
  const shown = control.textContent ?? '';
  if (!WORD.test(shown) && (shown || control.querySelector('svg'))) control.setAttribute('title', name);
}

if (typeof document !== 'undefined') document.addEventListener('pointerover', nameSign, { passive: true });
