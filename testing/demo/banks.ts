import { BANK_PASSWORD } from '#sandbox/demo/banks';
import type { DemoCompanyName } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import type { Visit } from './visit';

/** Signs in to each company's bank with the form, and reads what the Bank tab shows. */
export async function connectBanks(
  { bridge, mcIdOf }: Visit,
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
    await enterCompanyFacts(bridge, id);
  }
}

/** Statements and returns name the holder from the company's own record, which is filled in as the bank has it. */
async function enterCompanyFacts(bridge: Visit['bridge'], id: number): Promise<void> {
  const holder = await bridge.bankHolderIdentity(id);
  await bridge.updateManagedClient(id, {
    legal_name: holder?.companyName,
    registration_number: holder?.registrationNumber,
    vat_number: holder?.vatNumber,
  });
}
