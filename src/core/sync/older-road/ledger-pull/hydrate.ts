/** Merges the pulled rows of one bank connection into what this device has of it. */
import { log } from '#core/base/log';
import { isRebuilt } from '#core/identity/pulled-rows';
import { keyOf, setCategory, type TransactionRow, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { sql, transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import { type JsonRecord, parseJson, text } from '#shared/values';
import { type RestoreCounts, restoreDocuments } from '../restore/documents';
import { planWallet } from './accounts';
import type { PullLane } from './lanes';
import { type PulledTransaction, pulledTransaction } from './rows';
import { recordAppliedPull, recordPullState } from './state';

export interface LaneCounts {
  /** Rows added or replaced, also in a preview. */
  added: number;
  alreadyLocal: number;
  skipped: number;
  categoriesApplied: number;
  walletsSeeded: number;
}

export interface HydratedLane extends LaneCounts {
  /**
   * Null in a preview, when documents are left out, when the lane has no document rows, and when
   * restoring them failed.
   */
  restored: RestoreCounts | null;
}

interface Hydration {
  apply: boolean;
  pulledAt: string;
  withDocuments: boolean;
}

type LocalRow = Pick<TransactionRow, 'transfer_id' | 'data' | 'category' | 'category_source'>;

/**
 * The replaced rows are also in `added`, so `replaced` is a part of that list and not a further
 * number. The categories are held by transaction key.
 */
interface RowPlan {
  added: PulledTransaction[];
  categories: Map<string, string>;
  replaced: number;
  alreadyLocal: number;
  skipped: number;
}

function localRows(mcId: number): Map<string, LocalRow> {
  const query =
    'SELECT transfer_id, data, category, category_source FROM bank_transactions WHERE managed_client_id = ?';
  const rows = sql<LocalRow>(query).all(mcId);
  return new Map(rows.map((row) => [row.transfer_id, row]));
}

/** A stored row gives way only when it was rebuilt and the bank's own has come. A category set by hand never does. */
function planRows(mcId: number, rows: JsonRecord[], accounts: Map<string, JsonRecord>): RowPlan {
  const plan: RowPlan = { added: [], categories: new Map(), replaced: 0, alreadyLocal: 0, skipped: 0 };
  // Read once before the loop, so two pulled rows with the same key are both judged against the
  // same stored row.
  const local = localRows(mcId);
  for (const row of rows) {
    const pulled = pulledTransaction(row, accounts);
    if (!pulled) {
      plan.skipped++;
      continue;
    }
    const { txn, category } = pulled;
    const stored = local.get(keyOf(txn));
    // All three must hold: the row is stored, the pulled one is the bank's own, and the stored one
    // was rebuilt. Two rebuilt versions leave the stored one in place.
    const replaces = stored !== undefined && !isRebuilt(txn) && isRebuilt(parseJson(stored.data));
    if (replaces) plan.replaced++;
    // Take three pulled rows: one unknown here, one whose rebuilt copy gives way, and one stored
    // as the bank gave it. The plan then has 2 added, 1 replaced and 1 already local.
    if (!stored || replaces) plan.added.push(pulled);
    else plan.alreadyLocal++;
    // Judged apart from the row itself, so a transaction that is already local can still get a new
    // category. For an unknown row `stored` is undefined, and any category passes.
    if (category && category !== stored?.category && stored?.category_source !== 'manual') {
      plan.categories.set(keyOf(txn), category);
    }
  }
  return plan;
}

function planWords({ added, replaced, alreadyLocal, skipped, categories }: RowPlan): string {
  const rebuilt = (why: PulledTransaction['source']) => added.filter(({ source }) => source === why).length;
  return (
    `${added.length} added (rebuilt: ${rebuilt('no-payload')} without a bank row, ${rebuilt('key-mismatch')} key mismatch), ` +
    `${replaced} rebuilt replaced by the bank’s, ${alreadyLocal} already local, ${skipped} skipped, ${categories.size} categories`
  );
}

async function restoreLaneDocuments(mcId: number, { docRows, linkRows }: PullLane): Promise<RestoreCounts | null> {
  try {
    return docRows.length > 0 ? await restoreDocuments(mcId, docRows, linkRows) : null;
  } catch (error) {
    // The ledger rows are already committed at this point, so a failure here is logged and
    // answered as null and does not fail the pull.
    log.warn(`[reconcileSync] pull mc=${mcId}: documents not restored — ${errorText(error, 200)}`);
    return null;
  }
}

/**
 * Both plans are made from reads alone, before anything is written. A preview runs the same
 * planning as a real pull, so its counts are those that applying would give on the same data.
 */
export async function hydrateLane(
  mcId: number,
  lane: PullLane,
  { apply, pulledAt, withDocuments }: Hydration,
): Promise<HydratedLane> {
  const accounts = new Map(lane.bankAccounts.map((account) => [text(account.external_ref), account]));
  const plan = planRows(mcId, lane.txns, accounts);
  const wallet = planWallet(mcId, accounts, pulledAt);
  const added = plan.added.map(({ txn }) => txn);
  if (apply) {
    // One transaction, so rows, categories and balances change together. The rows go in before the
    // categories, since a category may belong to a row that was only just added.
    transaction(() => {
      recordAppliedPull(mcId, lane.txns);
      upsertTransactions(mcId, added);
      for (const [key, category] of plan.categories) setCategory(mcId, key, category, 'network');
      if (wallet.seeded + wallet.refreshed > 0) saveWalletAccounts(mcId, wallet.accounts);
    });
    log.info(
      `[reconcileSync] pull mc=${mcId}: ${lane.txns.length} network rows, ${planWords(plan)}, ${wallet.seeded} wallets seeded, ${wallet.refreshed} balances refreshed`,
    );
  }
  // Recorded for a preview too, but then with 0 added rows, as nothing was stored.
  recordPullState(mcId, true, lane.txns.length, apply ? added.length : 0, null);
  return {
    added: added.length,
    alreadyLocal: plan.alreadyLocal,
    skipped: plan.skipped,
    categoriesApplied: plan.categories.size,
    walletsSeeded: wallet.seeded,
    restored: apply && withDocuments ? await restoreLaneDocuments(mcId, lane) : null,
  };
}
