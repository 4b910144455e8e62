import { placeholders } from '#core/store/db';
import type { TransactionFilter } from '#shared/bank-records';
import { text } from '#shared/values';

export interface SqlCondition {
  where: string;
  params: (string | number)[];
}

const UNDOCUMENTED = "(compliance_status IS NULL OR compliance_status IN ('missing', 'partial', 'unverified'))";

/** A debit card's payments are booked on the account behind it; only the record names the card. */
const PAID_BY_CARD = `((wallet_kind = 'card' AND wallet_label LIKE ?)
  OR (json_valid(data) AND json_extract(data, '$.cardLast4') = ?))`;

const condition = (where: string, ...params: SqlCondition['params']): SqlCondition => ({ where, params });

const CONDITIONS: [field: keyof TransactionFilter, build: (value: string) => SqlCondition][] = [
  ['dateFrom', (day) => condition('date >= ?', day)],
  ['dateTo', (day) => condition('date <= ?', day)],
  ['direction', (direction) => condition('direction = ?', direction)],
  ['category', (category) => condition('category = ?', category)],
  ['walletKind', (kind) => condition('wallet_kind = ?', kind)],
  ['accountNumber', (number) => condition("wallet_kind = 'account' AND wallet_label LIKE ?", `%${number}%`)],
  ['cardLast4', (digits) => condition(PAID_BY_CARD, `%${digits}`, digits)],
  [
    'compliance',
    (status) => (status === 'undocumented' ? condition(UNDOCUMENTED) : condition('compliance_status = ?', status)),
  ],
];

export function searchTerms(filter: TransactionFilter | null | undefined): string[] {
  return text(filter?.search).split(/\s+/).filter(Boolean);
}

/** The condition over `bank_transactions` for one managed client or several. An empty list matches nothing. */
export function buildFilter(mcIds: number | readonly number[], filter?: TransactionFilter | null): SqlCondition {
  const ids = [mcIds].flat();
  const conditions = [
    condition(ids.length === 1 ? 'managed_client_id = ?' : `managed_client_id IN (${placeholders(ids)})`, ...ids),
    ...searchTerms(filter).map((term) => condition('(data LIKE ? OR wallet_label LIKE ?)', `%${term}%`, `%${term}%`)),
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
