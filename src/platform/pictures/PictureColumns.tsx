import { View } from 'react-native';

interface PictureColumn {
  address: string;
  /** From the view's left edge. */
  left: number;
  /** How far below the view's top a copy begins; the space above it holds the end of another. */
  start: number;
}

interface PictureColumnsProps {
  columns: readonly PictureColumn[];
  width: number;
  height: number;
}

/** Pictures at their own size, side by side and each repeated downwards, in a single view: it is drawn as one. */
export function PictureColumns({ columns, width, height }: PictureColumnsProps) {
  return (
    <View
      style={{
        width,
        height,
        backgroundImage: columns.map(({ address }) => `url("${address}")`).join(', '),
        backgroundRepeat: 'repeat-y',
        backgroundPosition: columns.map(({ left, start }) => `${left}px ${start}px`).join(', '),
      }}
    />
  );
}
