interface Sizes {
  fontSize: number;
  /** The least share of it. */
  smallest: number;
}

const texts = new Map<HTMLElement, Sizes>();
let isDue = false;

function fittingSize(element: HTMLElement, { fontSize, smallest }: Sizes): number {
  const content = document.createRange();
  content.selectNodeContents(element);
  const needed = content.getBoundingClientRect().width;
  const room = element.getBoundingClientRect().width;
  return needed > room ? fontSize * Math.max(smallest, Math.floor((room / needed) * 100) / 100) : fontSize;
}

/**
 * All are measured at their full size and at once. Texts in one row take room from each other, so that one by one,
 * each at the size that the last round left, they may never settle.
 */
function fitAll(): void {
  isDue = false;
  for (const [element, { fontSize }] of texts) element.style.fontSize = `${fontSize}px`;
  const fitted = [...texts].map(([element, sizes]) => ({ element, size: fittingSize(element, sizes) }));
  for (const { element, size } of fitted) element.style.fontSize = `${size}px`;
}

function fitBeforePaint(): void {
  if (!isDue) queueMicrotask(fitAll);
  isDue = true;
}

/** Keeps the element's one line within its room, until the answer is called. */
export function shrinkToFit(element: HTMLElement, sizes: Sizes): () => void {
  // A frame later: an observer must not change the sizes that it is being told about.
  const refit = () => requestAnimationFrame(fitBeforePaint);
  const room = new ResizeObserver(refit);
  if (element.parentElement) room.observe(element.parentElement);
  document.fonts.addEventListener('loadingdone', refit);
  texts.set(element, sizes);
  fitBeforePaint();
  return () => {
    texts.delete(element);
    room.disconnect();
    document.fonts.removeEventListener('loadingdone', refit);
  };
}
