import { reportOperationFailure } from '#/core/reports/telemetry';
import { omitNullish } from '#/core/values/records';
import { t } from '#/i18n/messages';
import { resumeSecondsFor } from '#/library/history/historyProgressRules';
import { useLibraryStore } from '#/library/LibraryProvider';
import { confirmation } from '#/ui/dialogs/confirmation';
import { useDialog } from '#/ui/dialogs/DialogProvider';
import { AlertTriangle, Trash2, WifiOff } from '#/ui/icons/icons';
import { useRootNavigation } from '#/ui/navigation/routes';
import { useDownloadsStore } from '../DownloadProvider';
import { fileMissingText } from '../downloadErrors';
import type { DownloadGroup } from '../downloadPresentation';
import { type DownloadRecord, titleRouteParams } from '../downloadTypes';

const counted = ({ length }: readonly DownloadRecord[]) => ({ count: String(length), countCount: length });

export function useDownloadActions() {
  const downloads = useDownloadsStore();
  const library = useLibraryStore();
  const navigation = useRootNavigation();
  const { showDialog } = useDialog();

  const positionOf = ({ imdbId, season, episode }: DownloadRecord) =>
    resumeSecondsFor(library.getState().getProgress(imdbId, season, episode));

  async function play({ key }: DownloadRecord): Promise<void> {
    const saved = await downloads.getState().getExistingDownload(key);
    if (!navigation.isFocused()) return;
    if (!saved) {
      reportOperationFailure('other', 'download_play', { type: 'missing', code: 'file' });
      showDialog({ ...fileMissingText(), icon: AlertTriangle });
      return;
    }
    navigation.navigate('Player', {
      uri: saved.filePath,
      ...titleRouteParams(saved),
      imdbId: saved.imdbId,
      videoType: 'progressive',
      ...omitNullish({ resumeTime: positionOf(saved) }),
      ...omitNullish({ torrentInfoHash: saved.infoHash, torrentFileIdx: saved.fileIdx }),
    });
  }

  async function retry(record: DownloadRecord): Promise<void> {
    const { key } = record;
    const result = await downloads.getState().retryDownload(key);
    const isOfInterest = navigation.isFocused() && downloads.getState().getDownload(key);
    if (result === 'started' || result === 'queued' || !isOfInterest) return;
    if (result === 'no-space')
      showDialog({
        title: t('Not enough space'),
        message: t('There is not enough free storage to download this. Free some space and try again.'),
        icon: AlertTriangle,
      });
    else if (result === 'wifi-only')
      showDialog({
        title: t('Wi-Fi only'),
        message: t(
          'Downloads are set to Wi-Fi only. Connect to Wi-Fi, or turn off “Download on Wi-Fi only” in Settings.',
        ),
        icon: WifiOff,
      });
    else {
      const resumed = omitNullish({ resumeTime: positionOf(record) });
      // "choose" prevents automatic playback: the user wants to pick another source.
      navigation.navigate('Streams', { ...titleRouteParams(record), ...resumed, launch: { kind: 'choose' } });
    }
  }

  async function remove(items: readonly DownloadRecord[]): Promise<void> {
    if (await downloads.getState().removeDownloads(items.map(({ key }) => key))) return;
    showDialog({
      title: t('Not deleted'),
      message: t('Some files could not be deleted. Try again.'),
      icon: AlertTriangle,
    });
  }

  function confirmDeletion(items: readonly DownloadRecord[], title: string, message: string, label: string): void {
    showDialog(confirmation({ title, message, icon: Trash2 }, label, () => void remove(items)));
  }

  return {
    play,
    retry,
    pause: ({ key }: DownloadRecord) => downloads.getState().pauseDownload(key),
    resume: ({ key }: DownloadRecord) => downloads.getState().resumeDownload(key),
    deleteOne: (record: DownloadRecord) =>
      confirmDeletion(
        [record],
        t('Delete download?'),
        t('This removes the offline file from this device. Your watch progress is kept.'),
        t('Delete'),
      ),
    deleteSeason: (title: string, heading: string, items: DownloadRecord[]) =>
      confirmDeletion(
        items,
        t('Delete {value}?', { value: heading }),
        t(
          'This removes {count} downloaded {countCount, plural, one {episode} other {episodes}} of {title} from this device. Your watch progress is kept.',
          { ...counted(items), title },
        ),
        t('Delete'),
      ),
    deleteTitle: ({ title, items }: DownloadGroup) =>
      confirmDeletion(
        items,
        t('Delete all of {title}?', { title }),
        t(
          'This removes {count} downloaded {countCount, plural, one {episode} other {episodes}} from this device. Your watch progress is kept.',
          counted(items),
        ),
        t('Delete all'),
      ),
  };
}
