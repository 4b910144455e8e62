/** Reads the stored transactions that can be one side of a transfer between own accounts. */
import type { Steps } from '#core/base/steps';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { roundMoney } from '#shared/money';
import { collapseSpaces } from '#shared/text';
import { text } from '#shared/values';
import { inSlices } from '../slices';
import { parseStoredOrNull, type TransactionRow } from '../transactions';
import { walletAccounts } from '../wallets';
import type { TransferSide } from './matching';

type SideRow = Pick<TransferSide, 'mcId' | 'transferId' | 'date' | 'direction'> &
  Pick<TransactionRow, 'amount' | 'currency' | 'data'>;

const ACCOUNT_NUMBER = /\d{8,}/g;

function digitsOf(number: unknown): string {
  return text(number).replace(/\D/g, '');
}

/** The managed client by account number. */
function listedAccounts(): Map<string, number> {
  const owners = new Map<string, number>();
  for (const mcId of sql<number>('SELECT managed_client_id FROM bank_wallets ORDER BY rowid').pluck().all()) {
    const numbers = walletAccounts(mcId).flatMap(({ number }) => digitsOf(number).match(ACCOUNT_NUMBER) ?? []);
    for (const number of numbers) owners.set(number, mcId);
  }
  return owners;
}

/** An account that is no longer listed is still known by its transactions' label. Finding them reads the whole ledger. */
function formerAccounts(): Map<string, number> {
  const owners = new Map<string, number>();
  const labels = sql<{ mcId: number; label: string | null }>(
    "SELECT DISTINCT managed_client_id AS mcId, wallet_label AS label FROM bank_transactions WHERE wallet_kind = 'account'",
  ).all();
  for (const { mcId, label } of labels) {
    for (const number of label?.match(ACCOUNT_NUMBER) ?? []) {
      if (!owners.has(number)) owners.set(number, mcId);
    }
  }
  return owners;
}

function accountOwners(): (number: string) => number | null {
  const listed = listedAccounts();
  let former: Map<string, number> | undefined;
  return (number) => {
    if (!number) return null;
    const owner = listed.get(number);
    if (owner !== undefined) return owner;
    former ??= formerAccounts();
    return former.get(number) ?? null;
  };
}

/** Of every connection, in the order in which they were stored. */
export function* readSides(): Steps<TransferSide[]> {
  const ownerOf = accountOwners();
  const kinds = new Map(managed.list().map((client) => [client.id, reportedKind(client)]));
  const sides: TransferSide[] = [];
  const columns = 'managed_client_id AS mcId, transfer_id AS transferId, date, direction, amount, currency, data';
  // Looking for the word first spares parsing nearly all of the ledger.
  const where = { sql: `direction IN ('in', 'out') AND date <> '' AND instr(data, '"INTERNAL"')`, args: [] };
  yield* inSlices<SideRow>(
    (lines) => `SELECT ${columns} FROM ${lines}`,
    where,
    ({ data, amount, currency, ...row }) => {
      const txn = parseStoredOrNull(data);
      if (txn?.type !== 'INTERNAL') return;
      sides.push({
        ...row,
        amount: roundMoney(Math.abs(amount ?? 0), currency || 'EUR'),
        currency: currency || 'EUR',
        narrative: collapseSpaces(text(txn.narrative)),
        partnerMc: ownerOf(digitsOf(txn.partnerAccount)),
        bankKind: kinds.get(row.mcId) ?? null,
      });
    },
  );
  return sides;
}
