/** The workspace's own modules. Each loads its screen on first use. */
import { ChartPie, Files, LayoutGrid, Percent, Send, Wallet } from 'lucide';
import { type ModuleDefinition, onFirstUse } from '#pages/navigation/modules';

/**
 * Titles, groups and icons are available at once, while each `import()` sits inside a function, so
 * building this list requests no screen. Keep the ids stable: a person's tab order and hidden tabs
 * are stored by id, and a renamed module would lose its saved place and show up again where it was
 * hidden. Each call returns a new array.
 */
export function workspaceModules(): ModuleDefinition[] {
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
      mount: onFirstUse(async () => (await import('./tax')).mountTax),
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
      mount: onFirstUse(async () => (await import('./home')).mountHome),
    },
  ];
}
