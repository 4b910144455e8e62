/** Transactions as the portal sends them. */
import { compareText } from '#shared/text';
import { isPositiveInteger, type JsonRecord } from '#shared/values';
import { type ApiContext, money, refuse } from './api';
import type { Holder } from './holder';
import type { Attachment, Row } from './records';

/**
 * A larger limit is refused with 400 and not cut down to this size.
 */
const LARGEST_PAGE = 200;

/**
 * Leaves out the bytes, so a list of rows carries only the id and name of each document.
 */
export function describeAttachment({ id, name }: Attachment) {
  return { id, name, type: 'INVOICE' };
}

/**
 * The sign of the amount turns into the role: -12.5 is sent as 12.5 with the role SENDER, and zero
 * counts as incoming. A card row of -12.5 without a type becomes DEBIT_CARD_OUTGOING. Undefined
 * fields vanish in JSON. `raw` is spread last, so its fields replace those worked out here.
 */
export function describeRow(holder: Holder, row: Row): JsonRecord {
  const { number, name, currency } = holder.account(row.account);
  const isOut = row.amount < 0;
  return {
    id: row.id,
    create_time: `${row.date.split('-').reverse().join('.')} ${row.time}`,
    payment_type: row.type ?? `${row.card ? 'DEBIT_CARD' : 'SEPA'}_${isOut ? 'OUTGOING' : 'INCOMING'}`,
    payment_role: isOut ? 'SENDER' : 'RECIPIENT',
    payment_state: 'COMPLETED',
    amount: money(Math.abs(row.amount), currency),
    fee: row.fee === undefined ? undefined : money(row.fee, currency),
    account_balance: row.balanceAfter === undefined ? undefined : money(row.balanceAfter, currency),
    partner_name: row.partnerName,
    partner_account: row.partnerAccount,
    same_profile: holder.state.accounts.some((own) => own.number === row.partnerAccount),
    narrative: row.narrative,
    reference: row.reference,
    account_name: `${number} ${name}`,
    account_type: row.card ? 'CARD' : 'CURRENT',
    card_l4d: row.card,
    documents: row.documents.map(describeAttachment),
    ...row.raw,
  };
}

/** The period of the query as days "YYYY-MM-DD". */
export function periodOf({ req }: ApiContext): { from?: string; to?: string } {
  // Turns 05.03.2024 into 2024-03-05, a form whose text order is its date order. A missing bound
  // stays undefined and leaves that side of the period open.
  function day(bankDate: string | undefined): string | undefined {
    if (bankDate !== undefined && !/^\d\d\.\d\d\.\d{4}$/.test(bankDate)) refuse(400, 'DATE', 'Invalid date');
    return bankDate?.split('.').reverse().join('-');
  }
  return { from: day(req.query('periodFrom')), to: day(req.query('periodTo')) };
}

/** The page that the query asks for, newest first. */
export function pageOf(context: ApiContext, isWanted: (row: Row) => boolean = () => true) {
  const { holder } = context.var;
  const [page, limit] = [Number(context.req.query('page')), Number(context.req.query('limit'))];
  if (!isPositiveInteger(page) || !isPositiveInteger(limit) || limit > LARGEST_PAGE)
    refuse(400, 'PAGE', 'Invalid page');
  const { from, to } = periodOf(context);
  // Both ends of the period count. A missing bound is replaced by the row's own date, which makes
  // that comparison true. `filter` makes a new array, so the sort leaves the holder's own list
  // alone. Rows of the same minute go by the higher id first.
  const all = holder.state.rows
    .filter((row) => isWanted(row) && row.date >= (from ?? row.date) && row.date <= (to ?? row.date))
    .sort((one, other) => compareText(other.date + other.time, one.date + one.time) || other.id - one.id);
  // Page 2 with a limit of 50 takes positions 50 to 99. A page past the end is empty, while
  // `total_records` still counts every match.
  const rows = all.slice((page - 1) * limit, page * limit).map((row) => describeRow(holder, row));
  return { rows, counts: { records: rows.length, total_records: all.length } };
}
