import { reportError } from '#/core/reports/telemetry';
import { addonInstallContext, addonInstallFailure, addonInstallMessage } from '../links/addonInstallFailure';
import type { ParsedAddonList } from '../links/addonLinks';
import { type AddonInstallOutcome, addonFailureWord, notAnAddonLinkReason } from '../links/addonSummaries';
import { AccountChangedError, type AddonsState } from '../list/addonStoreTypes';

/** Sends an error report, and returns the message for the user. */
export function reportInstallFailure(error: unknown, link: string): string {
  const errorCode = addonInstallFailure(error);
  reportError({
    category: 'addon',
    errorType: 'install_failed',
    errorCode,
    message: 'addon install failed',
    context: addonInstallContext(error, link),
  });
  return addonInstallMessage(errorCode);
}

const nameOfLink = (link: string): string => (URL.canParse(link) ? new URL(link).host : link.slice(0, 40));

const failedLink = (link: string, error: unknown): AddonInstallOutcome => ({
  name: nameOfLink(link),
  status: 'failed',
  reason: addonFailureWord(addonInstallFailure(error)),
});

/** Installs links one after the other. Failures are part of the result. */
export async function installAddonBatch(
  { urls, invalid }: ParsedAddonList,
  installAddonWithOutcome: AddonsState['installAddonWithOutcome'],
): Promise<AddonInstallOutcome[]> {
  const outcomes = invalid.map(
    (name): AddonInstallOutcome => ({ name, status: 'failed', reason: notAnAddonLinkReason() }),
  );
  for (const url of urls) {
    try {
      outcomes.push(await installAddonWithOutcome(url));
    } catch (error) {
      // The whole batch fails: its first add-ons were installed for the previous account, and the remaining links may
      // contain that account's API keys.
      if (error instanceof AccountChangedError) return urls.map((link) => failedLink(link, error));
      reportInstallFailure(error, url);
      outcomes.push(failedLink(url, error));
    }
  }
  return outcomes;
}
