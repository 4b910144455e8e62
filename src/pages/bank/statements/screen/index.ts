/** The Statements module. Opening it reads only what this computer holds. */
import { can } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { fill } from '#pages/kit/el';
import { failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { storedHolder } from '#pages/navigation/stored';
import { bankName } from '#shared/bank-kinds';
import type { ManagedClient } from '#shared/managed-client';
import type { StatementBank, StatementFacts } from '../records';
import { renderStatementsFlow } from './desk';
import { renderExportSurface } from './export-surface';

const ISSUING_OPERATIONS = ['statementsIssue', 'statementsIssued'];

/**
 * Shows the loading state, reads the facts, then hands the surface to one of two screens: the
 * issuing flow, or the export window when the bridge lacks either issuing operation.
 */
export async function mountStatements(surface: Surface, context: MountContext): Promise<void> {
  const { mcId, params, signal } = context;
  fill(surface.root, loadingState('Reading the stored history…'));
  try {
    const facts = await readFacts(mcId);
    if (signal.aborted) return;
    // Both calls are awaited inside the try, so a failure while a screen is being prepared also
    // ends in the failed state below.
    if (ISSUING_OPERATIONS.every((name) => name in bridge)) await renderStatementsFlow(surface, facts);
    else await renderExportSurface(surface, facts, Number(params.bank));
  } catch (error) {
    // A history that could not be read must not pass for an empty one: that could be signed.
    const onRetry = () => mountStatements(surface, context);
    // After an abort the error is dropped, since the root may already show something else. A retry
    // runs the whole mount again with the same context.
    if (!signal.aborted)
      fill(surface.root, failedState(error, { title: 'The stored history could not be read', onRetry }));
  }
}

async function readFacts(companyId: number): Promise<StatementFacts> {
  const clients = await bridge.listManagedClients();
  const company = clients.find(({ id }) => id === companyId);
  // The other clients that name this company as their primary, sorted by label. The company itself
  // goes in front of them below, which makes it the first bank and so the default in the export
  // window.
  const others = clients
    .filter(({ id, entity_primary_id }) => id !== companyId && entity_primary_id === companyId)
    .sort((left, right) => left.label.localeCompare(right.label));
  const [holder, banks] = await Promise.all([
    storedHolder(companyId),
    readBanks(company ? [company, ...others] : others),
  ]);
  return { companyId, companyLabel: company?.label || 'Tolvik', holder, banks, mayIssue: can(companyId, 'docs.add') };
}

function readBanks(clients: readonly ManagedClient[]): Promise<StatementBank[]> {
  const read = async (mc: ManagedClient): Promise<StatementBank> => {
    // A sync state that cannot be read costs only the date of the bank data. Stored days or
    // accounts that cannot be read reject everything, so that they do not pass for empty ones.
    const [days, accounts, state] = await Promise.all([
      bridge.bankStoredDays(mc.id),
      bridge.statementsAccounts(mc.id),
      bridge.bankSyncState(mc.id).catch(() => null),
    ]);
    // A reading made before a payment takes precedence over the last answer, and sets paidSince as
    // well. With neither, bankAt is null.
    return {
      mc,
      name: bankName(mc.bank_kind),
      days,
      accounts,
      bankAt: state?.readBeforePayment ?? state?.answeredAt ?? null,
      paidSince: Boolean(state?.readBeforePayment),
    };
  };
  return Promise.all(clients.map(read));
}
