/** The workspace's own modules. Each loads its screen on first use. */
import { Files, LayoutGrid, Percent, Send } from 'lucide';
import { type ModuleDefinition, onFirstUse } from '#pages/navigation/modules';

export function workspaceModules(): ModuleDefinition[] {
  return [
    {
      id: 'payments',
      title: 'Payments',
      group: 'Money',
      icon: Send,
      mount: onFirstUse(async () => (await import('#pages/payments/panel')).mountPayments),
    },
    // TODO(budget): the module "Budget" (Money, beta): the panel on the guarded surface with budgetOpening of the context (renderBudgetPanel, budgetDeptOf)
    {
      id: 'tax',
      title: 'VAT & tax',
      group: 'Money',
      icon: Percent,
      mount: onFirstUse(async () => (await import('./tax')).mountTax),
    },
    // TODO(payroll): the module "Payroll" (People, beta): the panel on the guarded surface with the route's person and bankOnScreen (renderPayrollPanel)
    {
      id: 'documents',
      title: 'Documents',
      group: 'Records',
      icon: Files,
      mount: onFirstUse(async () => (await import('./documents')).mountDocuments),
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
