import AxeBuilder from '@axe-core/playwright';
import { expect, type Page } from '@playwright/test';

/** axe finds nothing on what is shown, once that has settled. Contrast can't be measured over pictures and is left out. */
export async function expectAccessible(page: Page): Promise<void> {
  const findings = async () => {
    const { violations } = await new AxeBuilder({ page }).disableRules('color-contrast').analyze();
    return violations.map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`);
  };
  await expect.poll(findings, { timeout: 20_000 }).toEqual([]);
}
