/** The accountant's home: how far a month is from being closed, and what was asked about it. */
import { promptly, type Steps } from '#core/base/steps';
import { quarterOf } from '#core/company/overview/needs';
import { mayRead } from '#core/identity/access';
import type { TransactionRow } from '#core/ledger/transactions';
import { isMine, type NoteRow } from '#core/reconcile/notes';
import { databaseTime, fromSnapshot, placeholders, sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import { get } from '#core/store/managed-clients';
import { sumBy } from '#shared/collections';
import { COMPANY_THREAD } from '#shared/company/thread';
import { addDays, addMonths, endOfMonth, localDay, startOfMonth } from '#shared/days';
import { maxIso, parseStamp } from '#shared/stamps';
import { monthName } from '#shared/written-days';
import { arrivalOf, bankAtOf, endedBanksOf, homeCompanies } from '../reads/companies';
import { vatOf } from '../reads/vat';
import type {
  CloseCompanyFacts,
  CloseHomeFacts,
  CloseMonth,
  DaySpan,
  HomeCompany,
  HomeOptions,
  NoteThread,
  VatGlance,
} from '../records';

/**
 * The limit is for all companies together, not for each.
 */
const MAX_THREADS = 3;

/** A thread whose transaction has not been looked up yet. */
interface Conversation {
  /**
   * The company as a whole; the notes may lie on any of its banks.
   */
  company: HomeCompany;
  /** The oldest first. */
  notes: [NoteRow, ...NoteRow[]];
  /**
   * The newest note, which is also the first if there is only one. It decides the order of the
   * threads and whether a question is open.
   */
  last: NoteRow;
}

/**
 * Any time in March gives 1 February to the end of February. Going to the first of the month
 * before stepping back avoids days that the shorter month lacks.
 */
function previousMonth(time: number): CloseMonth {
  const from = addMonths(startOfMonth(localDay(time)), -1);
  return { from, to: endOfMonth(from), name: monthName(from) };
}

/** Midnight on this Mac's clock, as the database writes it. */
function startOf(day: string): string {
  return databaseTime(new Date(`${day}T00:00`).getTime());
}

/**
 * The end is written as before the next day, since a date with a time on the last day sorts after
 * the bare date and would be lost with `<=`.
 */
function documentsOf(ids: readonly number[], { from, to }: DaySpan): CloseCompanyFacts['documents'] {
  // `IS` gives 0 for a row without a wallet kind, where `=` would give null. The rows fall into
  // four groups at most.
  const query = `
    SELECT compliance_status = 'complete' AS done, wallet_kind IS 'card' AS card, count(*) AS count FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(ids)}) AND date >= ? AND date < ?
      AND compliance_status IN ('complete', 'partial', 'missing', 'unverified')
    GROUP BY done, card`;
  const groups = guarded('the documents of the month', () =>
    sql<{ done: number; card: number; count: number }>(query).all(...ids, from, addDays(to, 1)),
  );
  // Adds up the groups that fit; zero when the query gave nothing.
  const countWhere = (isCounted: (group: { done: number; card: number }) => boolean) =>
    sumBy((groups ?? []).filter(isCounted), ({ count }) => count);
  const missing = countWhere(({ done }) => !done);
  const done = countWhere((group) => Boolean(group.done));
  // `cards` counts only what is missing. With 40 done, 4 missing elsewhere and 6 missing on cards,
  // `total` is 50, `missing` 10 and `cards` 6.
  return { done, total: done + missing, missing, cards: countWhere((group) => !group.done && Boolean(group.card)) };
}

/**
 * Has no lower bound, so the date may lie before the month. Each bank gives its own latest;
 * written year first, they sort by time as text, and the last is the newest.
 */
function lastTxnOf(ids: readonly number[], until: string): string | null {
  const latest = `SELECT date FROM bank_transactions WHERE managed_client_id = ? AND date < ? ORDER BY date DESC LIMIT 1`;
  const dates = guarded('the last transaction', () =>
    ids.flatMap((id) => sql<string>(latest).pluck().get(id, addDays(until, 1)) ?? []),
  );
  return dates?.sort().at(-1) ?? null;
}

/**
 * Takes notes on transactions of the month, and notes written since the month began on any
 * transaction. On an older transaction, only those later notes come along. The left join keeps a
 * note whose transaction is not stored, for which only the second condition can hold. The
 * company's own thread is left to `askedAtOf`.
 */
function conversationsOf(company: HomeCompany, { from, to }: DaySpan): Conversation[] {
  const query = `
    SELECT note.* FROM transaction_notes AS note
    LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE note.managed_client_id IN (${placeholders(company.ids)}) AND note.deleted_at IS NULL AND note.transfer_id <> ?
      AND ((txn.date >= ? AND txn.date < ?) OR datetime(note.client_created_at) >= ?)
    ORDER BY note.client_created_at, note.rowid`;
  // The values follow the order of the question marks: a transaction's date is compared with plain
  // days, a note's stamp with midnight in the database's form.
  const notes = guarded('the notes', () =>
    sql<NoteRow>(query).all(...company.ids, COMPANY_THREAD, from, addDays(to, 1), startOf(from)),
  );
  // The bank is part of the key, so equal transfer ids at two banks stay apart. Grouping keeps the
  // order of the query, oldest first.
  const threads = Map.groupBy(notes ?? [], (note) => `${note.managed_client_id} ${note.transfer_id}`);
  return [...threads.values()].flatMap(([first, ...rest]) =>
    first ? [{ company, notes: [first, ...rest], last: rest.at(-1) ?? first }] : [],
  );
}

/** When the person last asked the company's people about the month, which one does once it is over. */
function askedAtOf(mcId: number, { to }: DaySpan): string | null {
  // For January this looks from midnight on 1 February. With the newest first, the first note that
  // is the person's own is the latest one asked.
  const query = `
    SELECT * FROM transaction_notes
    WHERE managed_client_id = ? AND transfer_id = ? AND deleted_at IS NULL AND datetime(client_created_at) >= ?
    ORDER BY client_created_at DESC`;
  const notes = guarded('the questions to the company', () =>
    sql<NoteRow>(query).all(mcId, COMPANY_THREAD, startOf(addDays(to, 1))),
  );
  return maxIso(notes?.find(isMine)?.client_created_at);
}

type ThreadTxn = Pick<TransactionRow, 'date' | 'amount' | 'currency' | 'direction'> & { partner: string | null };

/**
 * Without the right to read transactions, or without a stored row, the notes are still shown,
 * beside a transaction with no date or partner, an amount of 0, EUR and `out`.
 */
function threadOf({ company, notes }: Conversation): NoteThread {
  // All notes of a thread share these two ids, so the first one is enough. `mcId` is the bank that
  // holds the transaction, `companyMcId` the company it belongs to.
  const [{ managed_client_id: mcId, transfer_id: transferId }] = notes;
  // The check comes first because SQLite raises an error when `->>` meets malformed JSON, which
  // would cost the whole row.
  const query = `
    SELECT date, amount, currency, direction, iif(json_valid(data), data ->> 'partnerName', NULL) AS partner
    FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?`;
  const isShown = mayRead(mcId, 'txn.read');
  const txn = isShown
    ? guarded('the transaction of a thread', () => sql<ThreadTxn>(query).get(mcId, transferId))
    : null;
  // The amount loses its sign; `direction` alone tells which way the money went.
  return {
    mcId,
    companyMcId: company.mcId,
    company: company.label,
    transferId,
    txn: {
      date: txn?.date ?? null,
      amount: Math.abs(txn?.amount ?? 0),
      currency: txn?.currency || 'EUR',
      direction: txn?.direction ?? 'out',
      partner: txn?.partner ?? null,
    },
    notes: notes.map((note) => ({
      own: isMine(note),
      author: note.author_label ?? '',
      body: note.body,
      at: maxIso(note.client_created_at) ?? note.client_created_at,
    })),
  };
}

/** The VAT of the month's quarter. Until that ends, the return of the quarter before comes first if it is still to be made. */
function* vatToClose(company: HomeCompany, { to }: DaySpan): Steps<VatGlance | null> {
  // For March the quarter ends with the month, so its own VAT is taken. For February the last
  // quarter of the year before is looked at first.
  const quarter = quarterOf(to);
  if (quarter.to === to) return yield* vatOf(company, quarter, { glance: true });
  const last = yield* vatOf(company, quarterOf(addDays(quarter.from, -1)), { glance: true });
  // Still to be made means not kept and with something left: two items to check and no returns or
  // refunds are enough.
  const isOpen = last && !last.kept && last.toCheck + last.returns.length + last.refunds.length > 0;
  return isOpen ? last : yield* vatOf(company, quarter);
}

function* companyFacts(
  company: HomeCompany,
  month: DaySpan,
  conversations: readonly Conversation[],
): Steps<CloseCompanyFacts> {
  const { mcId, label, ids } = company;
  // A question is open while the person's own note is the last in its thread; any reply from
  // someone else closes it.
  return {
    mcId,
    label,
    ...arrivalOf(mcId),
    bankAt: bankAtOf(ids, month.from),
    endedBanks: endedBanksOf(ids, month.from),
    lastTxn: lastTxnOf(ids, month.to),
    documents: documentsOf(ids, month),
    vat: yield* vatToClose(company, month),
    openQuestions: conversations.filter(({ last }) => isMine(last)).length,
    askedAt: askedAtOf(mcId, month),
    bankKind: get(mcId)?.bank_kind ?? null,
  };
}

/**
 * `time` picks the month only when none was asked for, but always stamps the answer.
 */
export function closeFacts({ mcIds, month: asked }: HomeOptions, time: number): Promise<CloseHomeFacts> {
  const month = asked ?? previousMonth(time);
  // Everything is read within one `fromSnapshot`, so the figures of the companies and the threads
  // belong together.
  return promptly(
    fromSnapshot(
      (function* () {
        const companies: CloseCompanyFacts[] = [];
        const all: Conversation[] = [];
        for (const company of homeCompanies(mcIds)) {
          // Used twice: the company counts its open questions over all its conversations, before
          // the list is cut to the newest few.
          const conversations = conversationsOf(company, month);
          all.push(...conversations);
          companies.push(yield* companyFacts(company, month, conversations));
          yield;
        }
        // A stamp that gives no number counts as 0 and goes last; a comparison that returned NaN
        // would leave the order unreliable.
        const newestFirst = all.sort(
          (a, b) => (parseStamp(b.last.client_created_at) || 0) - (parseStamp(a.last.client_created_at) || 0),
        );
        // Transactions are looked up only for the threads that are kept, so the number of these
        // queries does not grow with the notes.
        const threads = newestFirst.slice(0, MAX_THREADS).map(threadOf);
        return { generatedAt: new Date(time).toISOString(), month, companies, threads };
      })(),
    ),
  );
}
