import { episodeOf } from '../lobby/lobbyHandOver';
import { shareLinkService } from '../share/shareLinkService';
import { partyShareText } from '../share/shareLinks';
import type { RoomState } from '../state/roomState';

export function shareParty({ roomCode: code, media, participants }: RoomState): void {
  if (!code) return;
  const hostName = participants.find(({ isHost }) => isHost)?.username;
  shareLinkService.shareText(partyShareText({ title: media?.title, ...(media && episodeOf(media)), hostName, code }));
}
