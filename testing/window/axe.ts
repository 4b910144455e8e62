import { AxeBuilder } from '@axe-core/playwright';
import type { Page } from '@playwright/test';

/** Of all the rules only these look at colours. */
const COLOUR_RULES = ['color-contrast', 'link-in-text-block'];

/** What axe finds serious or critical on the page as it stands, in Night and in Day, a line for each element. */
export async function seriousAxeFindings(page: Page): Promise<string[]> {
  // Colours are judged at rest, not halfway through a fade.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const findings: string[] = [];
  const resultTypes = ['violations' as const];
  // The themes differ in their colours alone. Axe is large, and the first look leaves it in the page.
  const looks = {
    light: new AxeBuilder({ page }).options({ resultTypes }),
    dark: new AxeBuilder({ page, axeSource: ';' }).options({ resultTypes, runOnly: COLOUR_RULES }),
  };
  for (const [theme, look] of Object.entries(looks)) {
    await page.evaluate((value) => document.documentElement.setAttribute('data-theme-resolved', value), theme);
    // The legacy mode needs no second page, which an app window cannot open.
    const { violations } = await look.setLegacyMode().analyze();
    for (const { id, impact, nodes } of violations) {
      if (impact !== 'serious' && impact !== 'critical') continue;
      findings.push(...nodes.map((node) => `${theme} ${id} at ${node.target}: ${node.failureSummary}`));
    }
  }
  return findings;
}
