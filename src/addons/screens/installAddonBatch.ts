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

/**
 * Installs links one after the other. Failures are part of the result. If the account changes, stops and returns nothing:
 * the next user must neither get the remaining links nor see the result.
 */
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
      if (error instanceof AccountChangedError) return [];
      reportInstallFailure(error, url);
      outcomes.push(failedLink(url, error));
    }
  }
  return outcomes;
}
