import { useEffect, useState } from 'react';
import { type HeroArtState, heroArtResolver, heroArtUrl, isImdbId, SETTLE_MS } from './heroArt';

/** The poster for a hero, looked up if `enabled` and not cached. Gives up after `SETTLE_MS`. */
export function useHeroArt(
  imdbId: string | null | undefined,
  type: string,
  enabled: boolean,
  pixelWidth: number,
): HeroArtState {
  const key = enabled && isImdbId(imdbId) ? imdbId : null;
  const remembered = key === null ? undefined : heroArtResolver.peek(key);
  const isKnown = remembered !== undefined;
  const [result, setResult] = useState<{ key: string; path: string | null }>();

  useEffect(() => {
    if (key === null || isKnown) return;
    let isOver = false;
    const settle = (path: string | null) => {
      if (!isOver) setResult({ key, path });
      isOver = true;
    };
    const { promise, startedAt } = heroArtResolver.start(key, type);
    const timer = setTimeout(() => settle(null), startedAt + SETTLE_MS - Date.now());
    promise.then((path) => settle(path ?? null));
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [key, type, isKnown]);

  if (key === null) return { uri: null, settled: true };
  const settled = remembered ?? (result?.key === key ? result : undefined);
  if (!settled) return { uri: null, settled: false };
  return { uri: settled.path && heroArtUrl(settled.path, pixelWidth), settled: true };
}
