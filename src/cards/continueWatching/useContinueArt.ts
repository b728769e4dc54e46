import { useEffect, useState } from 'react';
import { isImdbTitleId } from '#/library/items/libraryRowRules';
import { type ContinueArt, cardArtCache } from './cardArt';

/** After this time a card shows without its art. A late response is cached for the title's next card. */
const TIMEOUT_MS = 600;

function artAtHand(imdbId: string | undefined): ContinueArt {
  if (!imdbId) return null;
  const art = cardArtCache.peek(imdbId);
  return art === undefined ? 'pending' : art;
}

export function useContinueArt(imdbId: string | null | undefined): ContinueArt {
  const id = imdbId && isImdbTitleId(imdbId) ? imdbId : undefined;
  const [shown, setShown] = useState(() => ({ id, art: artAtHand(id) }));
  if (shown.id !== id) setShown({ id, art: artAtHand(id) });

  const isPending = shown.art === 'pending';
  useEffect(() => {
    if (!id || !isPending) return;
    let isCurrent = true;
    const settle = (art: ContinueArt) => {
      if (isCurrent) setShown({ id, art });
      isCurrent = false;
    };
    const timer = setTimeout(() => settle(null), TIMEOUT_MS);
    cardArtCache.load(id).then(settle);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [id, isPending]);
  return shown.art;
}
