import type { SetupKey } from '#core/homes/records';
import { openSettingsModal } from '#pages/account/settings/window';
import { can } from '#pages/companies/access';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { isKeyOf } from '#shared/values';

const MODULES = { mmsi: 'company', vat: 'tax', budget: 'budget' } as const;
const ABILITIES = { bank: 'bank.hold', crew: 'payroll.run', payroll: 'payroll.run', budget: 'budget.edit' } as const;

/** Whether the person may do the step, rather than only see its place. */
export function canSetUp(key: SetupKey, mcId: number): boolean {
  return !isKeyOf(key, ABILITIES) || can(mcId, ABILITIES[key]);
}

/** Opens the place where a company's set-up step is done. It never starts a bank sign-in by itself. */
export function goSetup(key: SetupKey, mcId: number): void {
  if (key === 'tolvik') openSettingsModal();
  else if (key === 'bank') openBanking(mcId);
  else if (key === 'invoices') navigate({ mcId, module: 'documents', params: { tab: 'library' } });
  // Contracts come later: the crew are added and invited among the people.
  else if (key === 'crew' || key === 'payroll') navigate({ mcId, module: 'payroll', params: { tab: 'people' } });
  else navigate({ mcId, module: MODULES[key] });
}
