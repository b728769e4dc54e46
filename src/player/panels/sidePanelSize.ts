/** Between a panel and the screen's edges. */
export const PLAYER_SIDE_PANEL_GAP = 12;

export const playerSidePanelWidthFor = (windowWidth: number, windowHeight: number): number =>
  Math.min(460, windowWidth * (windowWidth > windowHeight ? 0.46 : 0.86));
