import type { SetupKey } from '#core/homes/records';
import { openSettingsModal } from '#pages/account/settings/window';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';

const MODULES = { mmsi: 'company', vat: 'tax', budget: 'budget' } as const;

/** Opens the place where a company's set-up step is done. It never starts a bank sign-in by itself. */
export function goSetup(key: SetupKey, mcId: number): void {
  if (key === 'tolvik') openSettingsModal();
  else if (key === 'bank') openBanking(mcId);
  else if (key === 'invoices') navigate({ mcId, module: 'documents', params: { tab: 'library' } });
  // Contracts come later: the crew are added and invited among the people.
  else if (key === 'crew' || key === 'payroll') navigate({ mcId, module: 'payroll', params: { tab: 'people' } });
  else navigate({ mcId, module: MODULES[key] });
}
