import type { BridgeOperations } from '#bridge/page-bridge';
import { BANK_PASSWORD } from '#sandbox/demo/banks';
import type { DemoCompanyName } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import type { Visit } from './visit';

/** Signs in to each company's bank with the form, and reads what the Bank tab shows and the card that names its holder. */
export async function connectBanks(
  { bridge, mcIdOf }: Pick<Visit, 'mcIdOf'> & { bridge: BridgeOperations },
  companies: DemoCompanyName[],
  { takeOver = false } = {},
): Promise<void> {
  for (const company of companies) {
    const id = mcIdOf(company);
    if (takeOver) await bridge.bankLeaseTakeover(id);
    await bridge.bankLoginProgrammatic(id, company, BANK_PASSWORD, '');
    const login = await bridge.bankLoginProgrammatic(id, company, BANK_PASSWORD, PORTAL_CODE);
    if (login.status !== 'ok') throw new Error(`The bank of ${company} was not connected: ${JSON.stringify(login)}`);
    await bridge.bankSyncHistory(id);
    await bridge.bankAccounts(id);
    await bridge.bankCards(id);
    await bridge.companyCardRefresh(id);
  }
}
