import { normalizeTransaction } from '#core/bank/portal/normalize';
import { perRun } from '#core/base/lifecycle';
import { placeholders } from '#core/store/db';
import type { BankTransaction, TransactionFilter } from '#shared/bank-records';
import { NOT_CATEGORISED } from '#shared/categories';
import { unique } from '#shared/collections';
import { folded } from '#shared/text';
import { typedInAnyMarks } from '#shared/typed-amount';
import { isKeyOf, text } from '#shared/values';

export interface SqlCondition {
  where: string;
  params: (string | number)[];
}

const UNDOCUMENTED = "(compliance_status IS NULL OR compliance_status IN ('missing', 'partial', 'unverified'))";

/** Unlike one whose document is still to be checked, such a payment has none. */
export const WITHOUT_DOCUMENT = "compliance_status IN ('missing', 'partial')";

const COMPLIANCE_GROUPS = { undocumented: UNDOCUMENTED, without_document: WITHOUT_DOCUMENT };

/** Wise says that a card has paid, and mostly not which. */
export const BY_UNNAMED_CARD = `iif(json_valid(data),
  data ->> 'cardSettlement' = 'debit' AND coalesce(data ->> 'cardLast4', '') = '' AND wallet_kind IS NOT 'card', FALSE)`;

/** A debit card's payments are booked on the account behind it; only the record names the card. */
const PAID_BY_CARD = `((wallet_kind = 'card' AND wallet_label LIKE ?)
  OR (json_valid(data) AND json_extract(data, '$.cardLast4') = ?))`;

const HAS_VALUE = '(NOT json_valid(data) OR EXISTS (SELECT 1 FROM json_tree(data) WHERE atom LIKE ?))';

/** A payment also belongs to each category that its invoice splits it into, unless a person chose another. */
const IN_CATEGORY = `(category = ? OR (category_source IS NOT 'manual' AND (managed_client_id, transfer_id) IN (
  SELECT managed_client_id, transfer_id FROM category_allocations WHERE category = ?)))`;

const condition = (where: string, ...params: SqlCondition['params']): SqlCondition => ({ where, params });

/** What the text of every record may hold besides its values: the names of the fields, such as "fee" and "bankName". */
const fieldNames = perRun(() => {
  const blank: Required<BankTransaction> = { ...normalizeTransaction({}), bankGone: '', restoredFromColumns: true };
  return JSON.stringify(blank).toLowerCase();
});

const NAMES =
  "iif(json_valid(data), concat_ws(' ', data ->> 'partnerName', data ->> 'merchant', data ->> 'narrative'), '')";

/**
 * `LIKE` takes "é", "É" and "E" for three letters, and banks write a name with any of them. Folding takes long, so only
 * the names with such letters are folded, which an index holds.
 */
const NAMES_FOLDED = `rowid IN (
  SELECT rowid FROM bank_transactions WHERE octet_length(${NAMES}) <> length(${NAMES}) AND folded(${NAMES}) LIKE ?)`;

/** "€1,260.00" and "1.260,00", which are 1260 in the record. */
const WRITTEN_AMOUNT = /^(?:[-−+]|\p{Lu}{0,2}\p{Sc})*(\d[\d.,'’]*)\p{Sc}?$/u;

function hasAmount(term: string): SqlCondition[] {
  const [, figure = ''] = WRITTEN_AMOUNT.exec(term) ?? [];
  const cents = typedInAnyMarks(figure, 'EUR');
  return cents === null ? [] : [condition('abs(amount) = ?', cents / 100)];
}

function hasTerm(term: string): SqlCondition {
  const plain = folded(term);
  const joined = term.replace(/\s/g, '');
  const spellings = unique([term, joined, /^[ -~]*$/.test(term) ? term : plain]);
  const found = [...spellings.map(hasSpelling), condition(NAMES_FOLDED, `%${plain}%`), ...hasAmount(joined)];
  return condition(`(${found.map(({ where }) => where).join(' OR ')})`, ...found.flatMap(({ params }) => params));
}

/** A term that may stand outside the values has to be looked for in each of them, which takes several times as long. */
function hasSpelling(term: string): SqlCondition {
  const like = `%${term}%`;
  const isOnlyInValues = !/[%_"\\,:{}[\]]/.test(term) && !fieldNames().includes(term.toLowerCase());
  return isOnlyInValues
    ? condition('(data LIKE ? OR wallet_label LIKE ?)', like, like)
    : condition(`((data LIKE ? AND ${HAS_VALUE}) OR wallet_label LIKE ?)`, like, like, like);
}

const CONDITIONS: [field: keyof TransactionFilter, build: (value: string) => SqlCondition][] = [
  ['dateFrom', (day) => condition('date >= ?', day)],
  ['dateTo', (day) => condition('date <= ?', day)],
  ['direction', (direction) => condition('direction = ?', direction)],
  [
    'category',
    (category) =>
      category === NOT_CATEGORISED ? condition('category IS NULL') : condition(IN_CATEGORY, category, category),
  ],
  ['walletKind', (kind) => condition('wallet_kind = ?', kind)],
  ['accountNumber', (number) => condition("wallet_kind = 'account' AND wallet_label LIKE ?", `%${number}%`)],
  ['transferId', (id) => condition('transfer_id = ?', id)],
  ['cardLast4', (digits) => condition(PAID_BY_CARD, `%${digits}`, digits)],
  ['onlyCardLast4', (digits) => condition(`(${PAID_BY_CARD} OR ${BY_UNNAMED_CARD})`, `%${digits}`, digits)],
  [
    'compliance',
    (status) =>
      isKeyOf(status, COMPLIANCE_GROUPS)
        ? condition(COMPLIANCE_GROUPS[status])
        : condition('compliance_status = ?', status),
  ],
];

/** "€ 1.260,00" and "1 260,00 €" are one term, and so is a number in groups, "552 081 317". */
const SPACED_AMOUNT = /^\p{Sc}?\s*(?:\d{1,3}(?:\s\d{3})+|\d[\d.,'’]*)(?:[.,]\d+)?\s*\p{Sc}?$/u;

export function searchTerms(filter: TransactionFilter | null | undefined): string[] {
  const search = text(filter?.search).trim();
  return SPACED_AMOUNT.test(search) ? [search] : search.split(/\s+/).filter(Boolean);
}

/** The condition over `bank_transactions` for one managed client or several. An empty list matches nothing. */
export function buildFilter(mcIds: number | readonly number[], filter?: TransactionFilter | null): SqlCondition {
  const ids = [mcIds].flat();
  const conditions = [
    condition(ids.length === 1 ? 'managed_client_id = ?' : `managed_client_id IN (${placeholders(ids)})`, ...ids),
    ...searchTerms(filter).map(hasTerm),
    ...CONDITIONS.flatMap(([field, build]) => {
      const value = text(filter?.[field]);
      return value ? build(value) : [];
    }),
  ];
  return {
    where: conditions.map(({ where }) => where).join(' AND '),
    params: conditions.flatMap(({ params }) => params),
  };
}
