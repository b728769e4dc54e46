import { createContext, type ReactNode, useContext } from 'react';
import { useWinter } from './winterSeason';

const FestiveContext = createContext(false);

/** Marks a screen on which accents may wear candy-cane stripes. */
export function FestiveScope({ children }: { children: ReactNode }) {
  return <FestiveContext value={true}>{children}</FestiveContext>;
}

export function useChristmasTouches(): boolean {
  const { render } = useWinter();
  return useContext(FestiveContext) && render;
}
