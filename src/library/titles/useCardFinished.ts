import { useEffect, useSyncExternalStore } from 'react';
import { authService } from '#/core/session/authService';
import { subscribeAccessToken } from '#/core/session/tokenStore';
import { type FinishableCard, isCardFinished, needsImdbResolve } from './cardFinished';
import { imdbResolver, resolveKey } from './imdbResolver';
import { useFinishedTitles } from './useFinishedTitles';

const followAnswers = (onChange: () => void) => imdbResolver().subscribe(onChange);
const followNothing = () => () => {};

/** Type and id, one title a line. */
const readKeys = (keys: string) =>
  keys === ''
    ? []
    : keys.split('\n').map((key) => {
        const bar = key.indexOf('|');
        return { key, type: key.slice(0, bar), id: key.slice(bar + 1) };
      });

const answersTo = (keys: string) =>
  readKeys(keys)
    .map(({ type, id }) => imdbResolver().get(type, id) ?? '')
    .join('\n');

/** Tells of a row's cards whether the active profile has finished them, also those under a catalogue's own ids. */
export function useCardFinished(cards: readonly FinishableCard[]): (card: FinishableCard) => boolean {
  const finished = useFinishedTitles();
  const isSignedIn = useSyncExternalStore(subscribeAccessToken, authService.isAuthenticated);
  const unknown = isSignedIn && finished.size > 0 ? cards.filter((card) => card.id && needsImdbResolve(card)) : [];
  const keys = [...new Set(unknown.map(({ type, id }) => resolveKey(type, id)))].join('\n');
  useEffect(() => {
    for (const { type, id } of readKeys(keys)) imdbResolver().request(type, id);
  }, [keys]);
  // As one text, so that only another answer is a change.
  const results = useSyncExternalStore(keys ? followAnswers : followNothing, () => answersTo(keys));
  const found = results.split('\n');
  const resolved = new Map(readKeys(keys).map(({ key }, place) => [key, found[place]]));
  return (card) => isCardFinished(finished, card, resolved.get(resolveKey(card.type, card.id)));
}
