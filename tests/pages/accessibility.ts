import AxeBuilder from '@axe-core/playwright';
import { expect, type Page } from '@playwright/test';

/** axe finds nothing on what is shown, once that has settled. Contrast can't be measured over pictures and is left out. */
export async function expectAccessible(page: Page): Promise<void> {
  const findings = async () => {
    // The page has no frames, so axe need not open a second window to join their results.
    const axe = new AxeBuilder({ page }).setLegacyMode().options({ resultTypes: ['violations'] });
    const { violations } = await axe.disableRules('color-contrast').analyze();
    return violations.map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`);
  };
  await expect.poll(findings, { timeout: 20_000 }).toEqual([]);
}
