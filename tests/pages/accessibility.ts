import AxeBuilder from '@axe-core/playwright';
import { expect, type Page } from '@playwright/test';

const rules = {
  // Experimental and so off by default: a control's name holds the words that it shows.
  'label-content-name-mismatch': { enabled: true },
  // It can't be measured over pictures.
  'color-contrast': { enabled: false },
};

/** axe finds nothing on what is shown, once that has settled. */
export async function expectAccessible(page: Page): Promise<void> {
  const findings = async () => {
    // The page has no frames, so axe need not open a second window to join their results.
    const axe = new AxeBuilder({ page }).setLegacyMode().options({ resultTypes: ['violations'], rules });
    const { violations } = await axe.analyze();
    return violations.map(({ id, nodes }) => `${id}: ${nodes[0]?.html}`);
  };
  await expect.poll(findings).toEqual([]);
}
