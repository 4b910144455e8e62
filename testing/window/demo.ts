/** The real window, signed in on the demo and open at a company's tab. */
import { DEMO_COMPANIES, type DemoCompanyName, type DemoPersonName } from '#sandbox/demo/people';
import type { AppFlavor } from '#shared/edition';
import { type SignedInCompanies, signIn } from '../password-sign-in';
import type { AppWindow } from './app';

export interface Place {
  /** The yacht Aurelia unless given; null for a screen without a company. */
  company?: DemoCompanyName | null;
  /** The module's id: "dashboard" unless given, and "home" without a company. */
  tab?: string;
  params?: Record<string, string>;
}

/** Signs a demo person in behind the page's back. The page shows it after the next `openTab`. */
export async function signInToDemo(app: AppWindow, as?: DemoPersonName): Promise<SignedInCompanies> {
  await skipIntro(app);
  return signIn(app, app.sandbox, as);
}

/** Loads the main page anew at a place, and waits until the shell has booted. The screen may still be loading. */
export async function openTab(app: AppWindow, { company = 'aurelia', tab, params }: Place = {}): Promise<void> {
  const mcId = company && (await companyId(app, company));
  if (company && mcId) await offerTab(app, company, mcId, tab);
  const route = { mcId, module: tab ?? (company ? 'dashboard' : 'home'), params };
  await skipIntro(app);
  // Written from a page without a shell, whose own boot would write its route over this one.
  await app.page.goto(new URL('/icon.svg', app.page.url()).href);
  await app.page.evaluate((stored) => {
    localStorage.setItem('tc.route.v1', stored);
    sessionStorage.setItem('tc.started.v1', '1');
  }, JSON.stringify(route));
  await app.open('shell');
  await shellBooted(app);
}

/** To Pay and Records take the place of Payments and Documents, so the service switches to the pair asked for. */
async function offerTab(app: AppWindow, company: DemoCompanyName, mcId: number, tab = ''): Promise<void> {
  const { off } = app.sandbox.network.bills.settings;
  const { uid } = DEMO_COMPANIES[company];
  if (tab === 'payments' || tab === 'documents') off.add(uid);
  else if (tab === 'topay' || tab === 'records') off.delete(uid);
  else return;
  await app.bridge.toPaySummary([mcId], true);
}

/** Shows the main page as another edition would, from its next load to the one after. */
export async function loadNextAs({ page }: AppWindow, edition: AppFlavor): Promise<void> {
  await page.addInitScript(() => {
    // The page is parsed, and its modules have not run yet.
    document.addEventListener('readystatechange', () => {
      const app = document.contentType === 'text/html' && sessionStorage.getItem('edition');
      if (!app) return;
      sessionStorage.removeItem('edition');
      Object.assign(Reflect.get(window, 'quendrill').capabilities, { app });
    });
  });
  await page.evaluate((app) => sessionStorage.setItem('edition', app), edition);
}

export async function shellBooted({ page }: AppWindow): Promise<void> {
  await page.locator('#tc-main:not([aria-busy])').waitFor();
}

export async function companyId(app: AppWindow, company: DemoCompanyName): Promise<number> {
  const access = await app.bridge.accountAccessList();
  const mcId = access.find(({ companyUid }) => companyUid === DEMO_COMPANIES[company].uid)?.managedClientId;
  if (!mcId) throw new Error(`The company "${company}" is not on this device.`);
  return mcId;
}

/** With reduced motion there is no intro, and nothing to wait for in a sheet's entrance. */
export function skipIntro({ page }: AppWindow): Promise<void> {
  return page.emulateMedia({ reducedMotion: 'reduce' });
}
