import type { Sandbox } from '#sandbox/sandbox';
import { seedBanks } from './banks';
import { seedBills, seedSupplier } from './bills';
import { seedBudgets } from './budget';
import { seedCashBook } from './cash-book';
import { seedCompanyCards } from './company-cards';
import { seedFunding } from './funding';
import { seedInvoices } from './invoices';
import { seedMaintenance } from './maintenance';
import { seedNewcomers } from './newcomers';
import { seedPeople } from './people';
import { seedProvisioning } from './provisioning';
import { seedRevolut } from './revolut';
import { seedVatNumbers } from './vat-numbers';
import { seedVoyage } from './voyage';
import { seedWise } from './wise';

/** Fills stand-ins through their handles, and answers any lines that the person needs, such as a sign-in. */
type Seed = (sandbox: Sandbox) => string[] | Promise<string[]>;

/** The demo, one line for each feature's share, in the order in which they build on each other. */
const SEEDS: Record<string, Seed> = {
  people: seedPeople,
  banks: seedBanks,
  companyCards: seedCompanyCards,
  vatNumbers: seedVatNumbers,
  revolut: seedRevolut,
  wise: seedWise,
  voyage: seedVoyage,
  bills: seedBills,
  supplier: seedSupplier,
  cashBook: seedCashBook,
  budgets: seedBudgets,
  provisioning: seedProvisioning,
  funding: seedFunding,
  invoices: seedInvoices,
  maintenance: seedMaintenance,
  newcomers: seedNewcomers,
};

/**
 * Runs each seed that this sandbox has not had yet, so a kept demo gains what was added since.
 * Answers the lines to print, on every start.
 */
export async function seedDemo(sandbox: Sandbox): Promise<string[]> {
  const done = sandbox.keep('demo', () => new Map<string, string[]>());
  for (const [name, seed] of Object.entries(SEEDS)) {
    if (!done.has(name)) done.set(name, await seed(sandbox));
  }
  sandbox.save();
  return [...done.values()].flat();
}
