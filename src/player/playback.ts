import type { PlayerCommand, PlayerEngine } from '#/playback/engineTypes';

/** The engine as the screen's pieces get it: their commands pass the screen first. One object for the screen's life. */
export interface Playback extends Omit<PlayerEngine, 'send' | 'view'> {
  sendCommand(command: PlayerCommand): void;
}
