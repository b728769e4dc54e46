import type { ScreenVisibility } from '../navigation/screenVisibility';

interface Sizes {
  fontSize: number;
  /** Smallest allowed share of `fontSize`. */
  minScale: number;
}

interface FittedText extends Sizes {
  visibility: ScreenVisibility;
}

const texts = new Map<HTMLElement, FittedText>();
let isDue = false;

function fittingSize(element: HTMLElement, { fontSize, minScale }: Sizes): number {
  const content = document.createRange();
  content.selectNodeContents(element);
  const needed = content.getBoundingClientRect().width;
  const room = element.getBoundingClientRect().width;
  return needed > room ? fontSize * Math.max(minScale, Math.floor((room / needed) * 100) / 100) : fontSize;
}

/** Prevents line breaks within words, so that a long word is measured at its full width. */
function prepare(element: HTMLElement, { fontSize }: Sizes): void {
  element.style.fontSize = `${fontSize}px`;
  element.style.overflowWrap = 'normal';
}

/**
 * Measures all texts at full size before it changes any. Texts in one row share its width, so fitting them one by one
 * might never settle. Texts on hidden screens wait, since measuring one would lay out its whole screen.
 */
function fitAll(): void {
  isDue = false;
  const visible = [...texts].filter(([, { visibility }]) => !visibility.isHidden());
  for (const [element, sizes] of visible) prepare(element, sizes);
  const fitted = visible.map(([element, sizes]) => ({ element, size: fittingSize(element, sizes) }));
  for (const { element, size } of fitted) {
    element.style.fontSize = `${size}px`;
    element.style.overflowWrap = '';
  }
}

function fitBeforePaint(): void {
  if (!isDue) queueMicrotask(fitAll);
  isDue = true;
}

/** Fits the element's text into its width, until the returned function is called. */
export function shrinkToFit(element: HTMLElement, sizes: Sizes, visibility: ScreenVisibility): () => void {
  // In the next frame, since a `ResizeObserver` callback must not change the sizes that it observes.
  const refit = () => requestAnimationFrame(fitBeforePaint);
  const room = new ResizeObserver(refit);
  if (element.parentElement) room.observe(element.parentElement);
  document.fonts.addEventListener('loadingdone', refit);
  texts.set(element, { ...sizes, visibility });
  const stopListening = visibility.onShown(fitBeforePaint);
  fitBeforePaint();
  return () => {
    texts.delete(element);
    stopListening();
    room.disconnect();
    document.fonts.removeEventListener('loadingdone', refit);
  };
}
