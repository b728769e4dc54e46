import type { AddonStream } from '#/addons/addonTypes';
import type { DownloadsState } from '#/downloads/downloadsState';
import { t } from '#/i18n/messages';
import { partyStreamsParams } from '#/library/episodes/partyEpisodes';
import { findServerSources } from '#/mediaservers/play/serverSources';
import { downloadKeyOf } from '#/sources/opening/downloadFromList';
import { downloadedRow } from '#/sources/screen/streamsStore';
import { createServerSearch } from '#/sources/search/serverSearch';
import type { PartyMedia } from '../partyProtocol';

/** Finds the title's download, and its files on the user's media servers. Resolves once all servers have responded. */
export async function findOwnFiles(
  media: PartyMedia,
  downloads: Pick<DownloadsState, 'getExistingDownload'>,
  onStreams: (streams: AddonStream[]) => void,
): Promise<void> {
  const params = { ...partyStreamsParams(media), title: media.title };
  async function addDownload(): Promise<void> {
    const saved = await downloads.getExistingDownload(downloadKeyOf(params));
    if (!saved?.filePath) return;
    const texts = { name: t('Saved for offline'), title: saved.streamName };
    onStreams([{ ...downloadedRow(saved.filePath), ...texts, size: saved.totalBytes }]);
  }
  const searchServers = new Promise<void>((resolve) => {
    const servers = createServerSearch(findServerSources, ({ serverOptions = [], serversPending }) => {
      onStreams([...serverOptions]);
      if (serversPending === false) resolve();
    });
    void servers.start(params, '', false);
  });
  await Promise.all([addDownload(), searchServers]);
}
