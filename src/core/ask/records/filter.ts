/** The filter that the assistant's tools and its answers share. Saved answers hold it, so its names never change. */
import type { Condition } from '#core/ledger/slices';
import { scopeIds, scopeSql } from '#core/store/companies';
import { hasLeftSql } from '#core/store/has-left';
import { CATEGORIES, type Category } from '#shared/categories';
import { hasDayShape } from '#shared/days';
import { folded } from '#shared/text';
import { clippedOrNull, isPresent, oneOf, record, text } from '#shared/values';

export const UNCLASSIFIED = 'Not yet classified';
export const OWN = 'Internal transfer' satisfies Category;

export interface AskFilter {
  dateFrom?: string;
  dateTo?: string;
  direction?: 'in' | 'out';
  category?: string;
  counterparty?: string;
  text?: string;
  currency?: string;
  minAmount?: number;
  maxAmount?: number;
  document?: 'missing' | 'present';
  card?: string;
  ownFunds?: 'exclude' | 'include' | 'only';
}

const MAX_TEXT_LENGTH = 120;
const MAX_TERMS = 6;
const UNCLASSIFIED_WORDS = ['not yet classified', 'uncategorised', 'uncategorized'];

/** From the closest likeness to the loosest. */
const LIKENESSES: ((category: string, word: string) => boolean)[] = [
  (category, word) => category === word,
  (category, word) => category.startsWith(word),
  (category, word) => category.includes(word),
  (category, word) => category.split(/[ &]+/).some((piece) => piece.length > 3 && word.includes(piece)),
];

export function resolveCategory(given: unknown): Category | typeof UNCLASSIFIED | null {
  const word = text(given).trim().toLowerCase();
  if (!word) return null;
  if (UNCLASSIFIED_WORDS.includes(word)) return UNCLASSIFIED;
  const found = LIKENESSES.map((isLike) => CATEGORIES.find((category) => isLike(category.toLowerCase(), word)));
  return found.find(isPresent) ?? null;
}

/** Why a filter finds nothing as the model wrote it. Were that part ignored, the whole history would pass for the answer. */
export function misread({ category, dateFrom, dateTo }: AskFilter): { error: string } | null {
  if (category !== undefined && resolveCategory(category) === null) {
    return { error: `category must be one of: ${[...CATEGORIES, UNCLASSIFIED].join(', ')}` };
  }
  const areDays = [dateFrom, dateTo].every((day) => day === undefined || hasDayShape(day));
  return areDays ? null : { error: 'date_from and date_to must be written YYYY-MM-DD.' };
}

/** Reads what the model wrote. A category or a day that cannot be read stays as written, for `misread` to tell. */
export function queryFrom(input: unknown): AskFilter {
  const given = record(input);
  const word = (...keys: string[]) => keys.map((key) => clippedOrNull(given[key], MAX_TEXT_LENGTH)).find(isPresent);
  const amount = (...keys: string[]) =>
    keys.map((key) => given[key]).find((value): value is number => Number.isFinite(value));
  const category = word('category');
  const filter: AskFilter = {
    dateFrom: word('date_from', 'dateFrom'),
    dateTo: word('date_to', 'dateTo'),
    direction: oneOf(word('direction'), ['in', 'out']) ?? undefined,
    category: resolveCategory(category) ?? category,
    counterparty: word('counterparty'),
    text: word('text'),
    currency: currencyCode(word('currency')) ?? undefined,
    minAmount: amount('min_amount', 'minAmount'),
    maxAmount: amount('max_amount', 'maxAmount'),
    document: oneOf(word('document'), ['missing', 'present']) ?? undefined,
    card: word('card'),
    ownFunds: oneOf(word('own_funds', 'ownFunds'), ['exclude', 'include', 'only']) ?? undefined,
  };
  return Object.fromEntries(Object.entries(filter).filter(([, value]) => value !== undefined));
}

export function currencyCode(value: unknown): string | null {
  return typeof value === 'string' && /^[a-z]{3}$/i.test(value) ? value.toUpperCase() : null;
}

function termPatterns(words: string | undefined): string[] {
  const terms = words?.split(/\s+/).slice(0, MAX_TERMS) ?? [];
  return terms.map((term) => `%${folded(term).replace(/[\\%_]/g, '\\$&')}%`);
}

const LIKE = "LIKE ? ESCAPE '\\'";

const NAMES_PARTY = `folded(concat_ws(' ', bt.data ->> 'partnerName', bt.data ->> 'merchant', bt.data ->> 'narrative')) ${LIKE}`;

/** Most of a line's many values are plain, and folding them takes three times as long. */
const FOLDED_ATOM = 'iif(octet_length(atom) = length(atom), atom, folded(atom))';

/** Only the stored values count: every line has keys such as "cardLast4" and "reference". */
const HOLDS_TERM = `(folded(bt.wallet_label) ${LIKE}
  OR EXISTS (SELECT 1 FROM json_tree(bt.data) WHERE type IN ('text', 'integer', 'real') AND ${FOLDED_ATOM} ${LIKE}))`;

const PAID_BY_CARD = "(bt.data ->> 'cardLast4' = ? OR (bt.wallet_kind = 'card' AND bt.wallet_label LIKE ?))";

/** As rows show it: some banks leave it out. */
export const CURRENCY = "coalesce(nullif(bt.currency, ''), 'EUR')";

/** What the database can decide of a filter, over `bank_transactions` as `bt`. */
export function whereOf(mcId: number, filter: AskFilter): Condition {
  const compared = (sql: string, value: string | number | undefined) =>
    value === undefined ? [] : [{ sql, args: [value] }];
  const digits = filter.card?.replace(/\D/g, '').slice(-4);
  const conditions: Condition[] = [
    scopeSql(mcId, 'bt.managed_client_id'),
    ...compared('bt.date >= ?', filter.dateFrom),
    ...compared('bt.date <= ?', filter.dateTo),
    ...compared('bt.direction = ?', filter.direction),
    ...compared(`upper(${CURRENCY}) = ?`, filter.currency),
    ...compared('abs(bt.amount) >= abs(?)', filter.minAmount),
    ...compared('abs(bt.amount) <= abs(?)', filter.maxAmount),
    ...termPatterns(filter.counterparty).map((term) => ({ sql: NAMES_PARTY, args: [term] })),
    ...termPatterns(filter.text).map((term) => ({ sql: HOLDS_TERM, args: [term, term] })),
    ...(digits ? [{ sql: PAID_BY_CARD, args: [digits, `%${digits}`] }] : []),
  ];
  const hasLeft = hasLeftSql(scopeIds(mcId));
  return {
    sql: conditions.map(({ sql }) => sql).join(' AND ') + hasLeft,
    args: conditions.flatMap(({ args }) => args),
  };
}
