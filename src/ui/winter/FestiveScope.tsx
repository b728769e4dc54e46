import { createContext, type ReactNode, useContext } from 'react';
import { useWinter } from './winterSeason';

const FestiveContext = createContext(false);

/** Lets the screens inside draw their accents as candy canes while the winter look is on. */
export function FestiveScope({ children }: { children: ReactNode }) {
  return <FestiveContext value={true}>{children}</FestiveContext>;
}

export function useChristmasTouches(): boolean {
  const { render } = useWinter();
  return useContext(FestiveContext) && render;
}
