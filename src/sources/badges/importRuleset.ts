import { type BadgeRuleset, parseBadgeRuleset } from '#/core/settings/values/badgeRules';
import { t } from '#/i18n/messages';
import type { HttpFunction } from '#/platform/http';

const TIMEOUT_MS = 15_000;
const MAX_BYTES = 1024 * 1024;

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(t('Could not parse the ruleset. Expected valid JSON.'));
  }
}

/** Imports rules from JSON text or from a URL. Errors have a message for the user. */
export async function importRuleset(input: string, http: HttpFunction): Promise<BadgeRuleset> {
  if (/^http:\/\//i.test(input)) throw new Error(t('Only HTTPS URLs are supported.'));
  if (!/^https:\/\//i.test(input)) return parseBadgeRuleset(parseJson(input));
  const response = await http({ url: input, timeoutMs: TIMEOUT_MS, maxBytes: MAX_BYTES }).catch(() => {
    throw new Error(t('No server answered at that address. Check the address.'));
  });
  if (response.status < 200 || response.status > 299)
    throw new Error(t('Failed to fetch ruleset ({status})', { status: String(response.status) }));
  return { ...parseBadgeRuleset(parseJson(response.text())), source: input };
}
