export const PLAYER_SIDE_PANEL_GAP = 12;

/** Rows need this width for their text. On a heavily zoomed page, the panel therefore covers the whole width. */
const MIN_WIDTH = 300;

export function playerSidePanelWidthFor(windowWidth: number, windowHeight: number): number {
  const share = windowWidth * (windowWidth > windowHeight ? 0.46 : 0.86);
  return Math.min(460, Math.max(share, MIN_WIDTH), windowWidth - 2 * PLAYER_SIDE_PANEL_GAP);
}
