/** A control that shows an icon and no word tells a resting mouse what it is called. */
function nameIcon({ target, pointerType }: PointerEvent): void {
  const control = target instanceof Element ? target.closest('button, [role=tab]') : null;
  const name = control?.ariaLabel;
  if (pointerType !== 'mouse' || !name || !control.querySelector('svg')) return;
  if (!/\p{L}/u.test(control.textContent ?? '')) control.setAttribute('title', name);
}

if (typeof document !== 'undefined') document.addEventListener('pointerover', nameIcon, { passive: true });
