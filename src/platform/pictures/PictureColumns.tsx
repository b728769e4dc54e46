import { View } from 'react-native';

interface PictureColumn {
  address: string;
  left: number;
  /** Vertical position of the picture, which is repeated above and below. */
  start: number;
}

interface PictureColumnsProps {
  columns: readonly PictureColumn[];
  width: number;
  height: number;
}

/**
 * Columns of pictures at their original size, each repeated vertically. All are backgrounds of a single view, so they
 * are drawn together.
 */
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
