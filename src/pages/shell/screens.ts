/** Every screen that can fill the main panel. A tab without one is not shown. */
import {
  Anchor,
  Archive,
  Boxes,
  Building2,
  ChartColumn,
  Check,
  Coins,
  FileCheck2,
  FileText,
  HandCoins,
  LayoutDashboard,
  Network,
  ReceiptText,
  Route,
  Settings2,
  ShoppingBasket,
  Sparkles,
  Upload,
  Users,
} from 'lucide';
import { renderCompanyCardInto } from '#pages/company/card/page';
import { registerHome } from '#pages/homes/registry';
import { type ModuleDefinition, onFirstUse, registerKindModule, registerModule } from '#pages/navigation/modules';
import { workspaceModules } from './workspace';

/** One entry for each screen, with `mount: onFirstUse(async () => (await import('#pages/…')).mountScreen)`. */
function screens(): ModuleDefinition[] {
  return [
    ...workspaceModules(),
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
      mount: onFirstUse(async () => (await import('#pages/bank/statements/module')).mountStatements),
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
      mount: onFirstUse(async () => (await import('#pages/payments/to-pay/module')).mountToPay),
    },
    {
      id: 'records',
      title: 'Records',
      group: 'Records',
      icon: Archive,
      mount: onFirstUse(async () => (await import('#pages/payments/to-pay/module')).mountRecords),
    },
    {
      id: 'invoices',
      title: 'Invoices',
      group: 'Money',
      icon: FileText,
      mount: onFirstUse(async () => (await import('#pages/invoicing/module/screen')).mountInvoices),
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
      mount: onFirstUse(async () => (await import('#pages/payments/inbox')).mountApprovals),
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
        const [{ addImportKind, mountImport }, { provImportKind }] = await Promise.all([
          import('#pages/import/module'),
          import('#pages/import/provisioning-wizard/kind'),
        ]);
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

export function registerScreens(): void {
  registerHomes();
  for (const screen of screens()) registerModule(screen);
  registerKindModule('vessel', {
    id: 'company',
    title: 'Company',
    group: 'Records',
    icon: Anchor,
    mount: onFirstUse(async () =>
      (await import('#pages/vessel/yacht/module')).vesselCompanyMount(renderCompanyCardInto),
    ),
  });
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
  registerHome('owner', async () => (await import('#pages/homes/owner')).drawOwnerHome);
  registerHome('fleet', async () => (await import('#pages/homes/fleet')).drawFleetHome);
  registerHome('today', async () => (await import('#pages/homes/today')).drawTodayHome);
  registerHome('close', async () => (await import('#pages/homes/close')).drawCloseHome);
}
