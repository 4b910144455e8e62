/** Every screen that can fill the main panel. A tab without one is not shown. */
import { Archive, Building2, FileCheck2, HandCoins, ReceiptText } from 'lucide';
import { type ModuleDefinition, onFirstUse, registerKindModule, registerModule } from '#pages/navigation/modules';
import { workspaceModules } from './workspace';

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
  registerKindModule('personal', {
    id: 'structure',
    title: 'My companies',
    group: 'Records',
    icon: Building2,
    mount: onFirstUse(async () => (await import('#pages/payments/personal')).mountMyCompanies),
  });
}
