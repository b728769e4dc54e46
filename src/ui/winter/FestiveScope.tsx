import { createContext, type ReactNode, useContext } from 'react';
import { useWinter } from './winterSeason';

const FestiveContext = createContext(false);

/** Inside it, accents may have candy-cane stripes. */
export function FestiveScope({ children }: { children: ReactNode }) {
  return <FestiveContext value={true}>{children}</FestiveContext>;
}

export function useChristmasTouches(): boolean {
  const { render } = useWinter();
  return useContext(FestiveContext) && render;
}
