import { AxeBuilder } from '@axe-core/playwright';
import type { Page } from '@playwright/test';

/** What axe finds serious or critical on the page as it stands, in Night and in Day, a line for each element. */
export async function seriousAxeFindings(page: Page): Promise<string[]> {
  // Colours are judged at rest, not halfway through a fade.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const findings: string[] = [];
  for (const theme of ['light', 'dark']) {
    await page.evaluate((value) => document.documentElement.setAttribute('data-theme-resolved', value), theme);
    // The legacy mode needs no second page, which an app window cannot open.
    const { violations } = await new AxeBuilder({ page }).setLegacyMode().analyze();
    for (const { id, impact, nodes } of violations) {
      if (impact !== 'serious' && impact !== 'critical') continue;
      findings.push(...nodes.map((node) => `${theme} ${id} at ${node.target}: ${node.failureSummary}`));
    }
  }
  return findings;
}
