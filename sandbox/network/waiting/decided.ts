/** What was decided in a company today: by the person, and by others on what the person asked for. */
import type { MoveBody } from '#shared/budget/plan/records';
import { bareUid } from '#shared/provisioning/ids';
import type { OrderRow } from '#shared/provisioning/records';
import { isOneOf, type JsonRecord, text } from '#shared/values';
import type { Bill } from '../bills/bills';
import type { Year } from '../budget/budgets';
import type { Books } from '../provisioning/books';

/**
 * The common shape that orders, bills and moves are brought to, so that decidedToday can filter
 * them alike. asker and decider are compared with the viewer's uid, at decides the day, and row is
 * the part that goes out.
 */
interface Decided {
  asker: string;
  decider: string;
  at: string;
  row: JsonRecord;
}

/**
 * Turns the stamps on one order into entries, one per approval plus one each for a send-back and a
 * rejection. An order with two approvals and a later rejection gives three entries that share the
 * same facts.
 */
function ordersDecided(books: Books, { qzid, body }: OrderRow): Decided[] {
  const facts = {
    kind: 'order',
    object: qzid,
    ref: body.number,
    title: books.find('prov.supplier', body.supplier)?.body.name ?? body.supplier_name,
    for: body.for?.label,
    amount_minor: body.est_minor,
    currency: body.currency,
    sent: Boolean(body.send),
  };
  const approvals = (body.approvals ?? []).map(({ move, ...stamp }) => ({
    ...stamp,
    more: { decision: 'approved', move: Boolean(move) },
  }));
  // Either stamp may be missing. Spreading undefined adds nothing, so such an entry has no by or
  // at and is dropped below. Here sent: false wins over the fact of that name, because more is
  // spread after facts.
  const others = [
    { ...body.review, more: { decision: 'sent back', note: body.review?.comment, sent: false } },
    { ...body.rejected, more: { decision: 'rejected', note: body.rejected?.reason, sent: false } },
  ];
  return [...approvals, ...others].flatMap(({ by, at, more }) =>
    by && at ? [{ asker: bareUid(body.submitted?.by), decider: bareUid(by), at, row: { ...facts, ...more, at } }] : [],
  );
}

/**
 * The history names the decider by label, so the uid is found by comparing that label with the
 * names in the directory. A bill with two 'decide' steps gives two entries.
 */
function billsDecided({ office: { network } }: Books, bill: Bill): Decided[] {
  const { payee, money } = bill.body;
  return bill.history
    .filter(({ action }) => action === 'decide')
    .map(({ at, to, by_label, note }) => ({
      asker: bill.createdBy?.uid ?? '',
      decider: [...network.directory.people.values()].find(({ name }) => name === by_label)?.uid ?? '',
      at: text(at),
      row: {
        ...{ kind: 'bill', object: bill.id, title: payee.name, ref: money.invoice_number, due: money.due },
        ...{ amount_minor: Number(money.amount ?? 0), currency: money.currency, decision: to, at, note },
      },
    }));
}

function movesDecided(books: Books, { plan, lines }: Year): Decided[] {
  const nameOf = (line: string) => lines.find(({ qzid }) => qzid === line)?.body.name;
  const moves = books.office.budget.rows<MoveBody>(books.company.uid, 'rec.budget_move');
  return moves.flatMap(({ qzid, body }) => {
    const { decided, asked, from, to, amount_minor, state, reason } = body;
    // The rows cover the whole company and this runs once for each year, so without the plan check
    // a move would be listed again under other years.
    const isAnswered = body.plan === plan.qzid && isOneOf(state, ['applied', 'declined']);
    if (!decided?.at || !isAnswered) return [];
    const money = { amount_minor, currency: plan.body.currency, from_name: nameOf(from), to_name: nameOf(to) };
    const words = { decision: state, reason, note: decided.note, asked_by_label: books.nameOf(asked.by) };
    const row = { kind: 'move', object: qzid, ...money, ...words, at: decided.at };
    return [{ asker: bareUid(asked.by), decider: bareUid(decided.by), at: decided.at, row }];
  });
}

export function decidedToday(books: Books) {
  const { bills, budget } = books.office;
  const companyUid = books.company.uid;
  const me = books.viewer.uid;
  const today = [
    ...books.all('prov.order').flatMap((order) => ordersDecided(books, order)),
    ...bills.of(companyUid).flatMap((bill) => billsDecided(books, bill)),
    ...budget.years(companyUid).flatMap((year) => movesDecided(books, year)),
  ].filter(({ at }) => books.dayOf(at) === books.today());
  // The decider's label is added here, after the filtering, so names are looked up just for rows
  // that are shown.
  const rowsOf = (decided: Decided[]) =>
    decided.map(({ decider, row }) => ({ ...row, by_label: books.nameOf(decider) }));
  // Someone who decides their own request finds it under done and not under answered, so no entry
  // appears in both lists.
  return {
    done: rowsOf(today.filter(({ decider }) => decider === me)),
    answered: rowsOf(today.filter(({ decider, asker }) => asker === me && decider !== me)),
  };
}
