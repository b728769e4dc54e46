const WIDE = 600;

/** Sizes of the profile grid. `columns` is the number of columns that other grids have at this window width. */
export function pickerLayout(width: number, columns: number) {
  const isWide = width >= WIDE;
  const third = Math.max(0, Math.floor((width - 92) / 3));
  const tileWidth = Math.min(third, isWide ? 168 : 100);
  return {
    columns: isWide ? Math.min(columns, 5) : 3,
    tileWidth,
    avatarSize: Math.min(tileWidth - 10, isWide ? 128 : 74),
  };
}
