import { createContext, type ReactNode, useContext } from 'react';
import { useWinter } from './winterSeason';

const FestiveContext = createContext(false);

/** Screens inside it may draw accents as candy canes. */
export function FestiveScope({ children }: { children: ReactNode }) {
  return <FestiveContext value={true}>{children}</FestiveContext>;
}

export function useChristmasTouches(): boolean {
  const { render } = useWinter();
  return useContext(FestiveContext) && render;
}
