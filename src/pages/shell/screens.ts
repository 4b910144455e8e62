/** Every screen that can fill the main panel. A tab without one is not shown. */
import {
  Anchor,
  Archive,
  Boxes,
  Building2,
  ChartColumn,
  ChartPie,
  Check,
  Coins,
  FileCheck2,
  Files,
  FileText,
  HandCoins,
  LayoutDashboard,
  LayoutGrid,
  Network,
  Percent,
  ReceiptText,
  Route,
  Send,
  Settings2,
  ShoppingBasket,
  Sparkles,
  Upload,
  Users,
  Wallet,
} from 'lucide';
import { renderCompanyCardInto } from '#pages/company/card/page';
import { registerHome } from '#pages/homes/registry';
import { type ModuleDefinition, onFirstUse, registerKindModule, registerModule } from '#pages/navigation/modules';

/** One entry for each screen, with `mount: onFirstUse(async () => (await import('#pages/…')).mountScreen)`. */
function screens(): ModuleDefinition[] {
  // The `id` is the module name that routes carry: `navigate({ mcId, module: 'dashboard' })` in
  // the search and the screen keys means the entry with that id here, so renaming one means
  // changing those literals too. Titles and icons are loaded with the shell, because the tabs need
  // them before any screen is opened, while the code of a screen sits behind its dynamic import. A
  // static import of a panel at the top of the file would undo that. Two entries may name the same
  // path, as To Pay and Records do; the module is then loaded once and gives a different mount to
  // each.
  return [
    {
      id: 'payments',
      title: 'Payments',
      group: 'Money',
      icon: Send,
      mount: onFirstUse(async () => (await import('#pages/payments/panel')).mountPayments),
    },
    {
      id: 'budget',
      title: 'Budget',
      group: 'Money',
      beta: true,
      icon: ChartPie,
      mount: onFirstUse(async () => (await import('#pages/budget/panel')).mountBudget),
    },
    {
      id: 'tax',
      title: 'VAT & tax',
      group: 'Money',
      icon: Percent,
      mount: onFirstUse(async () => (await import('#pages/tax/screen')).mountTax),
    },
    {
      id: 'payroll',
      title: 'Payroll',
      group: 'People',
      beta: true,
      icon: Wallet,
      mount: onFirstUse(async () => (await import('#pages/payroll/panel')).mountPayroll),
    },
    {
      id: 'documents',
      title: 'Documents',
      group: 'Records',
      icon: Files,
      mount: onFirstUse(async () => (await import('#pages/ledger/documents/panel')).mountDocuments),
    },
    {
      id: 'home',
      title: 'All companies',
      group: 'Records',
      icon: LayoutGrid,
      mount: onFirstUse(async () => (await import('#pages/homes/screen')).mountHome),
    },
    {
      id: 'dashboard',
      title: 'Overview',
      group: 'Records',
      icon: LayoutDashboard,
      mount: onFirstUse(async () => (await import('#pages/homes/dashboard/screen')).mountOverview),
    },
    {
      id: 'company',
      title: 'Company',
      group: 'Records',
      icon: Building2,
      mount: onFirstUse(async () => (await import('#pages/homes/dashboard/company-page')).mountCompany),
    },
    {
      id: 'statements',
      title: 'Statements',
      group: 'Records',
      icon: FileCheck2,
      mount: onFirstUse(async () => (await import('#pages/bank/statements/screen')).mountStatements),
    },
    {
      id: 'cash',
      title: 'Cash onboard',
      group: 'Money',
      icon: Coins,
      mount: onFirstUse(async () => (await import('#pages/cash/book/screen')).mountCashBook),
    },
    {
      id: 'topay',
      title: 'To Pay',
      group: 'Money',
      icon: ReceiptText,
      mount: onFirstUse(async () => (await import('#pages/payments/to-pay/screen')).mountToPay),
    },
    {
      id: 'records',
      title: 'Records',
      group: 'Records',
      icon: Archive,
      mount: onFirstUse(async () => (await import('#pages/payments/to-pay/screen')).mountRecords),
    },
    {
      id: 'invoices',
      title: 'Invoices',
      group: 'Money',
      icon: FileText,
      mount: onFirstUse(async () => (await import('#pages/invoicing/frame/screen')).mountInvoices),
    },
    {
      id: 'people',
      title: 'People',
      group: 'People',
      icon: Users,
      mount: onFirstUse(async () => (await import('#pages/people/list/screen')).mountPeople),
    },
    {
      id: 'structure',
      title: 'Structure',
      group: 'Records',
      icon: Network,
      mount: onFirstUse(async () => (await import('#pages/company/structure/screen')).mountStructure),
    },
    {
      id: 'assets',
      title: 'Assets',
      group: 'Records',
      icon: Boxes,
      mount: onFirstUse(async () => (await import('#pages/company/assets/screen')).mountAssets),
    },
    {
      id: 'voyage',
      title: 'Voyage',
      group: 'Operations',
      icon: Route,
      mount: onFirstUse(async () => (await import('#pages/vessel/voyage/screen')).mountVoyage),
    },
    {
      id: 'provisioning',
      title: 'Provisioning',
      group: 'Operations',
      icon: ShoppingBasket,
      mount: onFirstUse(async () => (await import('#pages/provisioning/frame/screen')).mountProvisioning),
    },
    {
      id: 'ask',
      title: 'Ask Tolvik',
      group: 'Records',
      icon: Sparkles,
      mount: onFirstUse(async () => (await import('#pages/ask/screen')).mountAsk),
    },
    {
      id: 'income',
      title: 'Income',
      group: 'Money',
      icon: HandCoins,
      mount: onFirstUse(async () => (await import('#pages/payments/personal')).mountIncome),
    },
    {
      id: 'approvals',
      title: 'Approvals',
      group: 'Money',
      icon: Check,
      mount: onFirstUse(async () => (await import('#pages/payments/approvals')).mountApprovals),
    },
    {
      id: 'fleetbudget',
      title: 'Fleet budget',
      group: 'Money',
      icon: ChartColumn,
      mount: onFirstUse(async () => (await import('#pages/fleet-budget')).mountFleetBudget),
    },
    {
      id: 'import',
      title: 'Import…',
      group: 'Records',
      icon: Upload,
      mount: onFirstUse(async () => {
        // Import needs two modules, so its loader is longer than the others. They are fetched side
        // by side, and nothing is registered unless both arrive: if either import fails,
        // Promise.all rejects before the kind is added. Keeping the provisioning wizard here, and
        // not among the static imports, means that it is fetched only with the Import screen.
        const [{ addImportKind, mountImport }, { provImportKind }] = await Promise.all([
          import('#pages/import/screen'),
          import('#pages/import/provisioning-wizard/kind'),
        ]);
        // Has to come before the mount is handed back, so that the provisioning kind is already
        // known when the Import screen is first drawn.
        addImportKind(provImportKind);
        return mountImport;
      }),
    },
    {
      id: 'settings',
      title: 'Settings',
      group: 'Records',
      icon: Settings2,
      mount: onFirstUse(async () => (await import('#pages/company-rules/screen')).renderSettingsRules),
    },
  ];
}

/**
 * Fills the registries in one go: the homes of the roles, then the screens shared by all kinds of
 * company, then those for a single kind. The ids `company` and `structure` occur in the shared
 * list and again below, where a vessel and a personal company bring their own title, icon or
 * mount. A change to one of the shared pair therefore does not reach its namesake.
 */
export function registerScreens(): void {
  registerHomes();
  for (const screen of screens()) registerModule(screen);
  // The mount here is the result of a call, not an export taken as it is. vesselCompanyMount is
  // handed the function that renders the ordinary company card, which is why that function is
  // imported statically at the top, unlike the screens themselves.
  registerKindModule('vessel', {
    id: 'company',
    title: 'Company',
    group: 'Records',
    icon: Anchor,
    mount: onFirstUse(async () =>
      (await import('#pages/vessel/yacht/screen')).vesselCompanyMount(renderCompanyCardInto),
    ),
  });
  // Keeps the id `structure`, so a route to that module needs no special case for a personal
  // company, though the tab reads “My companies”. Its code shares a module with the Income screen.
  registerKindModule('personal', {
    id: 'structure',
    title: 'My companies',
    group: 'Records',
    icon: Building2,
    mount: onFirstUse(async () => (await import('#pages/payments/personal')).mountMyCompanies),
  });
}

/** The first screen of each role. */
function registerHomes(): void {
  // The first argument is the key under which a home is registered, not a module id, so these four
  // are no tabs of their own. Each loader is passed bare, without onFirstUse, and resolves to a
  // function that draws the home.
  registerHome('owner', async () => (await import('#pages/homes/owner')).drawOwnerHome);
  registerHome('fleet', async () => (await import('#pages/homes/fleet')).drawFleetHome);
  registerHome('today', async () => (await import('#pages/homes/today')).drawTodayHome);
  registerHome('close', async () => (await import('#pages/homes/close')).drawCloseHome);
}
