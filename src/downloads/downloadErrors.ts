import { orRestartHint } from '#/core/requests/restartHint';
import { t } from '#/i18n/messages';
import { isCompanionOnline } from '#/platform/launch';

// Values of a record's `error`. `downloadErrorMessage` turns them into the text for the user.
export const PLACEHOLDER_MESSAGE =
  'This source is not ready yet: your debrid service is still fetching it. Try again later or pick another source.';
export const TRANSFER_FAILED = 'Download failed';
export const START_FAILED = 'Could not start the download.';
export const START_TIMED_OUT = 'Could not start the download. Check your connection and try again.';
export const STALLED = 'Download stalled. Tap to retry.';
export const INTERRUPTED = 'Interrupted';
export const FILE_MISSING = 'File missing';
export const RETRY_SOURCE_GONE = 'Source unavailable';
export const RETRY_NO_SPACE = 'No space';
export const RETRY_START_FAILED = 'Start failed';

interface Failure {
  text: string;
  code: number;
  /** 0 when neither the code nor the text names an HTTP status. */
  status: number;
}

const says = (pattern: RegExp) => (failure: Failure) => pattern.test(failure.text);

/** The first match wins. Codes of the download engine: 1001 file error, 1006 no space, 1007 no storage device. */
const MESSAGES: [fits: (failure: Failure) => boolean, message: () => string][] = [
  [says(/^source unavailable$/i), () => t('Source no longer available. Pick another one.')],
  [says(/^start failed$/i), () => t('Could not start. Tap retry.')],
  [says(/not ready yet|still fetching/i), () => t('Source not ready yet. Try again later.')],
  [
    ({ code, text }) => code === 1006 || /no space|enospc|insufficient|not enough (free )?(space|storage)/i.test(text),
    () => t('Not enough storage space.'),
  ],
  [says(/file missing/i), () => t('File no longer on this device.')],
  [says(/interrupted/i), () => t('Download interrupted. Tap retry.')],
  [says(/stalled/i), () => t('Download stalled. Tap retry.')],
  [says(/could not start/i), () => t('Could not start. Check your connection.')],
  [says(/cancel/i), () => t('Download canceled')],
  [
    ({ status, text }) => [401, 403, 410].includes(status) || /forbidden|expired/i.test(text),
    () => t('Link expired. Tap retry for a fresh one.'),
  ],
  [({ status }) => status === 404, () => t('Source no longer available. Pick another one.')],
  [({ status }) => status >= 500, () => t('Source server error. Try again later.')],
  [
    says(/timed? ?out|unable to resolve host|unknownhost|ssl|certificate|handshake|connection|socket|network|econn/i),
    () => t('Connection problem. Tap retry.'),
  ],
  [({ code }) => code === 1001 || code === 1007, () => t('Could not write the file. Check your storage.')],
];

export function downloadErrorMessage(error: string | undefined, errorCode?: number): string {
  const text = String(error ?? '');
  const code = errorCode ?? 0;
  const named = /\b(?:http|status|code)\D{0,3}([45]\d\d)\b/i.exec(text)?.[1];
  const failure = { text, code, status: code >= 400 && code <= 599 ? code : Number(named ?? 0) };
  return MESSAGES.find(([fits]) => fits(failure))?.[1]() ?? t('Download failed. Tap retry.');
}

export const fileMissingText = () => ({
  title: isCompanionOnline() ? t('File missing') : t('Downloads unavailable'),
  message: orRestartHint(t('This download is no longer on your device.')),
});

/** Removes URLs from an error's text, since a source's URL works like a password. */
export const redactUrls = (text: string): string => text.replace(/\b[a-z][a-z\d+.-]*:\/\/\S*/gi, '<url>');

export const loggableText = (error: unknown): string =>
  redactUrls(error instanceof Error ? error.message : String(error));
