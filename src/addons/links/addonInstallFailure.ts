import { orRestartHint } from '#/core/requests/restartHint';
import { sha256Hex } from '#/core/values/sha256';
import { message, t } from '#/i18n/messages';
import { InvalidManifestError } from '../list/manifestParsing';
import { AddonRequestFailure } from '../protocol/addonHttp';

/** A code for the error: "http_" and the status, "manifest_invalid", "timeout", "network" or "other". */
export function addonInstallFailure(error: unknown): string {
  if (error instanceof InvalidManifestError || error instanceof SyntaxError) return 'manifest_invalid';
  if (!(error instanceof AddonRequestFailure)) return 'other';
  if (error.status !== undefined && error.status >= 400) return `http_${error.status}`;
  if (error.code === 'timeout' || error.isCancelled) return 'timeout';
  return error.code === 'network' ? 'network' : 'other';
}

const MESSAGES = new Map([
  ['http_404', message('No addon was found at this link.')],
  ['manifest_invalid', message("This link doesn't lead to an addon.")],
  ['timeout', message('The addon did not answer in time. Try again later.')],
  ['network', message('Could not connect. Check your connection and try again.')],
]);

export function addonInstallMessage(code: string): string {
  const text =
    MESSAGES.get(code) ??
    (code.startsWith('http_')
      ? message('The addon could not be loaded right now. Try again later.')
      : message('The addon could not be added. Try again later.'));
  return orRestartHint(t(text));
}

/** For error reports: the status and a hash of the link's host. */
export function addonInstallContext(error: unknown, url: string): string | undefined {
  const status = error instanceof AddonRequestFailure ? error.status : undefined;
  const host = /^[a-z][a-z\d+.-]*:\/\/(?:[^/?#\s@]*@)?([^/?#:\s]+)/i.exec(url.trim())?.[1]?.toLowerCase();
  const parts = [
    status !== undefined && `status=${status}`,
    host !== undefined && `host=${sha256Hex(host).slice(0, 8)}`,
  ].filter(Boolean);
  return parts.length > 0 ? parts.join(' ') : undefined;
}
