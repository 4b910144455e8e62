/** The payroll companies through which a company's crew is paid. */
import { sql, transaction } from '#core/store/db';
import { periodLabel } from '#shared/payroll/periods';
import type { NamedAmount, Provider, ProviderInput } from '#shared/payroll/records';
import { idOf, numberOr, parseJson, records } from '#shared/values';
import { accountOf, assertAccount, namedAmountsOf, textOf, upperOf } from './fields';
import { type Columns, deleteRow, isNamedIn, saveForm } from './rows';

const TABLE = 'payroll_providers';

/**
 * Fees are stored as JSON text, so each row is rebuilt with a parsed list that passes the same
 * cleaning as on a save. Names sort without regard to case, and the id settles equal names so that
 * the order is stable.
 */
export function listProviders(mcId: number): Provider[] {
  return sql<Omit<Provider, 'otherFees'> & { otherFees: string | null }>(
    `SELECT id, managed_client_id AS managedClientId, name, address, country, vat_number AS vatNumber, iban, bic,
       bank_name AS bankName, intermediary_bic AS intermediaryBic, currency, fee_per_employee AS feePerEmployee,
       management_fee AS managementFee, other_fees_json AS otherFees, rule_pack AS rulePack, notes
     FROM payroll_providers WHERE managed_client_id = ? ORDER BY name COLLATE NOCASE, id`,
  )
    .all(mcId)
    .map((row) => ({ ...row, otherFees: otherFeesOf(parseJson(row.otherFees)) }));
}

/**
 * Looks only through this company's own list, so another company's id gives null just as an
 * unknown one does.
 */
export function getProvider(mcId: number, id: number): Provider | null {
  return listProviders(mcId).find((provider) => provider.id === id) ?? null;
}

/** A fee whose amount was left empty is 0. */
function otherFeesOf(value: unknown): NamedAmount[] {
  return namedAmountsOf(
    records(value).map((fee) => (fee.amount === '' || fee.amount === null ? { ...fee, amount: 0 } : fee)),
  );
}

/**
 * `saveForm` runs this over the form as typed, as opened and as now stored, so that all three are
 * compared in the same cleaned shape. A currency left out becomes EUR.
 */
function columnsOf(input: ProviderInput): Columns {
  return {
    name: textOf(input.name),
    address: textOf(input.address),
    country: upperOf(input.country),
    vat_number: textOf(input.vatNumber),
    iban: accountOf(input.iban),
    bic: upperOf(input.bic),
    bank_name: textOf(input.bankName),
    intermediary_bic: upperOf(input.intermediaryBic),
    currency: upperOf(input.currency) ?? 'EUR',
    fee_per_employee: numberOr(input.feePerEmployee, 0),
    management_fee: numberOr(input.managementFee, 0),
    other_fees_json: JSON.stringify(otherFeesOf(input.otherFees)),
    rule_pack: textOf(input.rulePack),
    notes: textOf(input.notes),
  };
}

/** Null when the id names no provider of the company. */
export function saveProvider(mcId: number, input: ProviderInput): Provider | null {
  // Both checks come before the transaction, so a refused form writes nothing.
  if (!textOf(input.name)) throw new Error('Provider name is required');
  assertAccount(input);
  // Null for a new provider and for one deleted meanwhile; `saveForm` makes the latter again if
  // the form carries what it was opened with.
  const stored = getProvider(mcId, idOf(input.id));
  return transaction(() => getProvider(mcId, saveForm(TABLE, mcId, { input, stored, columnsOf })));
}

export function removeProvider(mcId: number, id: number): void {
  // Refused while a contract still names the provider, since its `provider_id` would then point at
  // no row.
  if (isNamedIn('payroll_contracts', 'provider_id', mcId, id)) {
    throw new Error('Contracts reference this provider — reassign them first');
  }
  // A draft month is computed anew without them.
  const owed = sql<string>(
    `SELECT settlement.period FROM payroll_settlements AS settlement JOIN payroll_runs AS run ON run.id = run_id
     WHERE provider_id = ? AND (settlement.status = 'issued' OR (settlement.status = 'computed' AND run.status = 'approved'))`,
  );
  // `pluck` gives the bare period, or undefined when no settlement is issued or stands computed in
  // an approved run.
  const period = owed.pluck().get(id);
  if (period) throw new Error(`Their settlement for ${periodLabel(period)} is still to be paid — pay it first`);
  deleteRow(TABLE, mcId, id);
}
