import type { ScreenVisibility } from '../navigation/screenVisibility';

interface Sizes {
  fontSize: number;
  /** The least share of it. */
  smallest: number;
}

interface FittedText extends Sizes {
  cover: ScreenVisibility;
}

const texts = new Map<HTMLElement, FittedText>();
let isDue = false;

function fittingSize(element: HTMLElement, { fontSize, smallest }: Sizes): number {
  const content = document.createRange();
  content.selectNodeContents(element);
  const needed = content.getBoundingClientRect().width;
  const room = element.getBoundingClientRect().width;
  return needed > room ? fontSize * Math.max(smallest, Math.floor((room / needed) * 100) / 100) : fontSize;
}

/** With no word broken, what is then wider than its room is the one line, or in several lines a word. */
function prepare(element: HTMLElement, { fontSize }: Sizes): void {
  element.style.fontSize = `${fontSize}px`;
  element.style.overflowWrap = 'normal';
}

/**
 * All are measured at their full size and at once. Texts in one row take room from each other, so that one by one,
 * each at the size that the last round left, they may never settle. Those of a covered screen wait until it is seen:
 * to measure one would lay out all of that screen.
 */
function fitAll(): void {
  isDue = false;
  const seen = [...texts].filter(([, { cover: visibility }]) => !visibility.isHidden());
  for (const [element, sizes] of seen) prepare(element, sizes);
  const fitted = seen.map(([element, sizes]) => ({ element, size: fittingSize(element, sizes) }));
  for (const { element, size } of fitted) {
    element.style.fontSize = `${size}px`;
    element.style.overflowWrap = '';
  }
}

function fitBeforePaint(): void {
  if (!isDue) queueMicrotask(fitAll);
  isDue = true;
}

/** Keeps what the element shows within its room, until the answer is called. */
export function shrinkToFit(element: HTMLElement, sizes: Sizes, visibility: ScreenVisibility): () => void {
  // A frame later: an observer must not change the sizes that it is being told about.
  const refit = () => requestAnimationFrame(fitBeforePaint);
  const room = new ResizeObserver(refit);
  if (element.parentElement) room.observe(element.parentElement);
  document.fonts.addEventListener('loadingdone', refit);
  texts.set(element, { ...sizes, cover: visibility });
  const endCover = visibility.onShown(fitBeforePaint);
  fitBeforePaint();
  return () => {
    texts.delete(element);
    endCover();
    room.disconnect();
    document.fonts.removeEventListener('loadingdone', refit);
  };
}
