import AxeBuilder from '@axe-core/playwright';
import { expect, type Page } from '@playwright/test';

const rules = {
  // Checks that a control's name contains its visible text. Experimental, so disabled by default.
  'label-content-name-mismatch': { enabled: true },
  // Can't be measured over images.
  'color-contrast': { enabled: false },
};

/** Retries until axe reports no violations, since the page may still be changing. */
export async function expectAccessible(page: Page): Promise<void> {
  const findings = async () => {
    // Legacy mode analyses the page without opening a second window, which only pages with frames need.
    const axe = new AxeBuilder({ page }).setLegacyMode().options({ resultTypes: ['violations'], rules });
    const { violations } = await axe.analyze();
    return violations.map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`);
  };
  await expect.poll(findings).toEqual([]);
}
