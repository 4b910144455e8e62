/** Brings the network service's copy of a company's ledger to a device that did not read the bank itself. */
import { setLanternwickPassphrase } from '#core/archive/encrypted-store/passphrases';
import { personModeFor } from '#core/identity/access';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { passphraseOf, uidOf } from '#core/network/company-calls';
import { getToken } from '#core/network/endpoint';
import * as managed from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { list, numberOr, record, records, textOrNull } from '#shared/values';
import { NEEDS_UID } from '../ledger-push';
import type { RestoreCounts } from '../restore/documents';
import { type HydratedLane, hydrateLane, type LaneCounts } from './hydrate';
import { routeLanes } from './lanes';
import { type PageReader, type PulledLedger, PullRefused, passphraseReader, personReader, readLedger } from './pages';
import { recordPullState } from './state';

export interface PullOptions {
  /** Without it the pull is a preview, which only counts. */
  apply?: boolean;
  /** Asks only for the transactions changed since this time. */
  since?: string;
  /** The sync passphrase as the person typed it, for the older keys. */
  passphrase?: string;
  /** False leaves the documents out. */
  documents?: boolean;
}

interface NetworkCounts {
  companyName: string | null;
  transactions: number;
  withPayload: number;
  bankAccounts: number;
  expenses: number;
  documents: number;
  links: number;
  directoryPublishedAt: string | null;
}

/**
 * A failed pull has `ok` false, the error text and zero counts, and leaves `restored` out. A
 * preview has `ok` true and `applied` false.
 */
export interface PullResult {
  ok: boolean;
  applied: boolean;
  error?: string;
  restored?: RestoreCounts | null;
  network: NetworkCounts;
  local: LaneCounts & { documentsNotHydrated: number };
  pages: number;
  pulledAt: string;
}

/**
 * Lets a failed pull go through the same counting as a good one, so callers get every field, with
 * zeros and nulls.
 */
const NOTHING_READ: PulledLedger = { first: {}, transactions: [], withPayload: 0, pages: 0 };

/**
 * Everything but the transactions is counted from the first page. The network's own total is
 * preferred, and the number of rows read stands in when it gives none.
 */
function networkCounts({ first, withPayload, transactions }: PulledLedger): NetworkCounts {
  return {
    companyName: textOrNull(record(first.company).name),
    transactions: numberOr(record(first.meta).total_transactions, transactions.length),
    withPayload,
    bankAccounts: list(first.bank_accounts).length,
    expenses: list(first.expenses).length,
    documents: list(first.documents).length,
    links: list(first.txn_documents).length,
    directoryPublishedAt: textOrNull(record(first.directory).published_at),
  };
}

function restoredOver(lanes: HydratedLane[]): RestoreCounts | null {
  // Lanes without a restore vanish here, so the answer is null only when no lane restored
  // documents, and not a set of zeros.
  const restores = lanes.flatMap((lane) => lane.restored ?? []);
  const [first] = restores;
  if (!first) return null;
  const total = (count: Exclude<keyof RestoreCounts, 'errors'>) => sumBy(restores, (each) => each[count]);
  return {
    documentsSeen: total('documentsSeen'),
    documentsAdded: total('documentsAdded'),
    documentsAlready: total('documentsAlready'),
    documentsFailed: total('documentsFailed'),
    linksAdded: total('linksAdded'),
    linksAlready: total('linksAlready'),
    errors: first.errors,
  };
}

function countsOf(ledger: PulledLedger, lanes: HydratedLane[]): Pick<PullResult, 'network' | 'local' | 'pages'> {
  const network = networkCounts(ledger);
  const restored = restoredOver(lanes);
  const total = (count: keyof LaneCounts) => sumBy(lanes, (lane) => lane[count]);
  // With 10 documents seen, 6 added and 3 already here, `documentsNotHydrated` is 1. When no lane
  // restored any, as in a preview, it is every document the network listed.
  const local = {
    added: total('added'),
    alreadyLocal: total('alreadyLocal'),
    skipped: total('skipped'),
    categoriesApplied: total('categoriesApplied'),
    walletsSeeded: total('walletsSeeded'),
    documentsNotHydrated: restored
      ? restored.documentsSeen - restored.documentsAdded - restored.documentsAlready
      : network.documents,
  };
  return { network, local, pages: ledger.pages };
}

/**
 * Checks everything that can be known before the first request, and throws a PullRefused with
 * words meant for the person. In person mode the uid is enough; the older way also needs the older
 * keys allowed, a token and a passphrase.
 */
function readerFor(mcId: number, asPerson: boolean, typedPassphrase = ''): PageReader {
  if (!managed.get(mcId)) throw new PullRefused('Unknown client');
  const uid = uidOf(mcId);
  if (!uid) throw new PullRefused(NEEDS_UID);
  if (asPerson) return personReader(uid);
  if (!legacyKeysAllowed()) throw new PullRefused('Sign in to Tolvik to bring this account from Tolvik.');
  if (!getToken()) throw new PullRefused('Set the Tolvik ingest key first.');
  // A typed passphrase wins over the stored one. One made of spaces alone is trimmed to nothing
  // and falls back to the stored one.
  const passphrase = typedPassphrase.trim() || passphraseOf(mcId);
  if (!passphrase) throw new PullRefused('Enter the account’s sync passphrase — it proves ownership to the network.');
  return passphraseReader(uid, passphrase);
}

/** Nothing is written unless every page was read. */
export async function pullFromNetwork(mcId: number, options: PullOptions = {}): Promise<PullResult> {
  // Taken once, so all lanes and the result carry the same time.
  const pulledAt = nowIso();
  const asPerson = personModeFor(mcId);
  let ledger: PulledLedger;
  try {
    ledger = await readLedger(readerFor(mcId, asPerson, options.passphrase), options.since);
  } catch (failure) {
    const error = errorText(failure, 400);
    // A refusal goes back to the caller without being noted as a failed pull; other errors are
    // recorded in the pull state as well.
    if (!(failure instanceof PullRefused)) recordPullState(mcId, false, 0, 0, error);
    return { ok: false, applied: false, error, ...countsOf(NOTHING_READ, []), pulledAt };
  }
  const typed = options.passphrase?.trim();
  // Stored only now that the ledger was read with it, so a typed passphrase that led to a failed
  // read does not replace the stored one. In person mode it was not used, and is not saved.
  if (!asPerson && typed && typed !== passphraseOf(mcId)) setLanternwickPassphrase(mcId, typed);

  const { connections, bank_accounts, documents, txn_documents } = ledger.first;
  const lanes = routeLanes(mcId, asPerson, connections, {
    txns: ledger.transactions,
    bankAccounts: records(bank_accounts),
    docRows: records(documents),
    linkRows: records(txn_documents),
  });
  // Only a literal true writes, so leaving the option out gives a preview.
  const apply = options.apply === true;
  const hydrated: HydratedLane[] = [];
  for (const [target, lane] of lanes) {
    // The lanes run one after another, each with its own transaction. If a later one throws, those
    // before it stay applied.
    hydrated.push(await hydrateLane(target, lane, { apply, pulledAt, withDocuments: options.documents !== false }));
  }
  // Each lane records its own pull state, so without any lane the successful pull would leave no
  // trace for this client.
  if (lanes.size === 0) recordPullState(mcId, true, 0, 0, null);
  return { ok: true, applied: apply, restored: restoredOver(hydrated), ...countsOf(ledger, hydrated), pulledAt };
}
