import { useEffect, useSyncExternalStore } from 'react';
import { authService } from '#/core/session/authService';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { type FinishableCard, isCardFinished, needsImdbResolve } from './cardFinished';
import { imdbResolver, resolveKey } from './imdbResolver';
import { useFinishedTitles } from './useFinishedTitles';

const subscribeToResolver = (onChange: () => void) => imdbResolver().subscribe(onChange);
const subscribeToNothing = () => () => {};

/** `keys` has one "type|id" on each line. */
const readKeys = (keys: string) =>
  keys === ''
    ? []
    : keys.split('\n').map((key) => {
        const bar = key.indexOf('|');
        return { key, type: key.slice(0, bar), id: key.slice(bar + 1) };
      });

const resolvedIds = (keys: string) =>
  readKeys(keys)
    .map(({ type, id }) => imdbResolver().get(type, id) ?? '')
    .join('\n');

/** Whether the active profile has finished a card's title. Resolves ids of other catalogues to IMDb ids. */
export function useCardFinished(cards: readonly FinishableCard[]): (card: FinishableCard) => boolean {
  const finished = useFinishedTitles();
  const isSignedIn = useSyncExternalStore(subscribeAccessToken, authService.isAuthenticated);
  const unknown = isSignedIn && finished.size > 0 ? cards.filter((card) => card.id && needsImdbResolve(card)) : [];
  const keys = [...new Set(unknown.map(({ type, id }) => resolveKey(type, id)))].join('\n');
  useEffect(() => {
    for (const { type, id } of readKeys(keys)) imdbResolver().request(type, id);
  }, [keys]);
  // A single string, so that only changed ids cause a render.
  const results = useSyncExternalStore(keys ? subscribeToResolver : subscribeToNothing, () => resolvedIds(keys));
  const found = results.split('\n');
  const resolved = new Map(readKeys(keys).map(({ key }, index) => [key, found[index]]));
  return (card) => isCardFinished(finished, card, resolved.get(resolveKey(card.type, card.id)));
}
