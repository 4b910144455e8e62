/** Every screen that can fill the main panel. A tab without one is not shown. */
import {
  Anchor,
  Archive,
  Boxes,
  Building2,
  Coins,
  FileCheck2,
  HandCoins,
  Network,
  ReceiptText,
  Route,
  Sparkles,
  Users,
} from 'lucide';
import { type ModuleDefinition, onFirstUse, registerKindModule, registerModule } from '#pages/navigation/modules';
import { workspaceModules } from './workspace';
import { renderCompanyCardInto } from './workspace/company-card';

/** One entry for each screen, with `mount: onFirstUse(async () => (await import('#pages/…')).mountScreen)`. */
function screens(): ModuleDefinition[] {
  return [
    ...workspaceModules(),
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
  ];
}

export function registerScreens(): void {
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
