/** The tools as the model is told of them. */
import type { JsonRecord } from '#shared/values';
import { GROUP_DIMS } from '../records/tally';

/**
 * Reaches the model twice, as the schema's `maximum` and in the wording of `limit`.
 */
export const MAX_SEARCH_ROWS = 200;
export const DEFAULT_SEARCH_ROWS = 50;
/**
 * Stated in the description of `get_transactions` and as `maxItems` of its ids, so that the two
 * agree.
 */
export const MAX_DETAIL_IDS = 50;
export const MAX_DOC_IDS = 30;

const STRING = { type: 'string' };
const words = (description: string) => ({ type: 'string', description });
/**
 * Without a description the key holds undefined, and JSON leaves it out.
 */
const choice = (values: readonly string[], description?: string) => ({ type: 'string', enum: values, description });
/**
 * `bounds` adds limits on the length, such as `minItems` and `maxItems`.
 */
const listOf = (items: JsonRecord, bounds: JsonRecord = {}) => ({ type: 'array', items, ...bounds });

/**
 * Builds the schema of an object that allows no properties but these. `required` is left out when
 * no name is given, because spreading `false` adds nothing: `fields({})`, as in `payroll_summary`,
 * describes an empty object, while `fields({ text: STRING }, 'text')` insists on `text`.
 */
function fields(properties: JsonRecord, ...required: string[]): JsonRecord {
  return { type: 'object', properties, ...(required.length > 0 && { required }), additionalProperties: false };
}

/**
 * Shared by the search, the grouped totals and the query of an answer block, so a filter added or
 * reworded here changes for all three. None is required there; `vat_summary` borrows the two dates
 * and does require them. The schema just tells the model what it may send: a filter takes effect
 * once the code that reads the input knows it too.
 */
const FILTERS = {
  date_from: words('The first day, YYYY-MM-DD, inclusive.'),
  date_to: words('The last day, YYYY-MM-DD, inclusive.'),
  direction: choice(['in', 'out'], 'in is money received, out is money paid.'),
  category: words(
    'A spend category of the taxonomy, such as "Fuel & bunkering". It is matched against each payment\'s split by invoice lines, so the part of a mixed invoice counts.',
  ),
  counterparty: words("Part of the counterparty's or merchant's name."),
  text: words('Words anywhere on the bank line (narrative, reference, account).'),
  currency: words('The ISO code, such as EUR.'),
  min_amount: { type: 'number', description: 'The smallest amount, absolute.' },
  max_amount: { type: 'number', description: 'The largest amount, absolute.' },
  document: choice(
    ['missing', 'present'],
    'missing means no document although one is needed; present means a document is linked.',
  ),
  card: words('The last four digits of a card.'),
  own_funds: choice(
    ['exclude', 'include', 'only'],
    "Money between the company's own accounts, or exchanged between its currencies. exclude is the default.",
  ),
};

/**
 * One flat shape stands for five kinds of block. Since `type` alone is required, the schema does
 * not tie a field to its kind: a question without `choices` fits as well as one with them. Which
 * fields belong together is told in the description of the `answer` tool, so code that receives a
 * block must check for what it needs. `group` offers fewer dimensions than `aggregate` does.
 */
const ANSWER_BLOCK = fields(
  {
    type: choice(['text', 'total', 'txns', 'chart', 'question']),
    parts: listOf(fields({ text: STRING, bold: { type: 'boolean' } }, 'text')),
    label: STRING,
    query: fields(FILTERS),
    amount: { type: 'number' },
    currency: STRING,
    sub: STRING,
    ids: listOf(STRING),
    group: choice(['month', 'category', 'counterparty']),
    title: STRING,
    text: STRING,
    category: STRING,
    choices: listOf(fields({ label: STRING, action: choice(['keep', 'other']) }, 'label', 'action')),
  },
  'type',
);

/**
 * The names link these entries to the code that runs them: `RUNNERS` uses them as keys, and
 * `runTool` answers a name without a runner with an unknown-tool error. `answer` has no runner, so
 * `stepFor` gives it the general line about writing. The limits on rows and ids and the dimensions
 * of `aggregate` are built into the descriptions from their constants, so the wording follows when
 * one of those changes.
 */
export const TOOLS = [
  {
    name: 'search_transactions',
    description:
      "Finds the company's bank lines (full history, every bank) that match the filters. Returns how many match, the totals per currency over all matches, and up to limit rows (id, date, signed amount, currency, counterparty, category, split, document, card). Use the totals for sums. Never add up the rows yourself when more matched than were returned. A row with came_back is a payment that came back, or the money by which it did: totals count only what the banks kept of it.",
    input_schema: fields({
      ...FILTERS,
      sort: choice(['date_desc', 'date_asc', 'amount_desc', 'amount_asc']),
      limit: {
        type: 'integer',
        minimum: 1,
        maximum: MAX_SEARCH_ROWS,
        description: `The rows to return, at most ${MAX_SEARCH_ROWS}; default ${DEFAULT_SEARCH_ROWS}.`,
      },
    }),
  },
  {
    name: 'aggregate',
    description: `Totals of the matching bank lines, grouped by one or two of: ${GROUP_DIMS.join(', ')}. Per currency, with in, out and line counts. A payment split by its invoice lines counts each part under its own category.`,
    input_schema: fields(
      { ...FILTERS, group_by: listOf(choice(GROUP_DIMS), { minItems: 1, maxItems: 2 }) },
      'group_by',
    ),
  },
  {
    name: 'get_transactions',
    description: `Everything stored about up to ${MAX_DETAIL_IDS} bank lines, by id: narrative, reference, card, place, category and split, documents, VAT answer.`,
    input_schema: fields({ ids: listOf(STRING, { minItems: 1, maxItems: MAX_DETAIL_IDS }) }, 'ids'),
  },
  {
    name: 'get_documents',
    description: `The documents (invoices, receipts and the like) linked to up to ${MAX_DOC_IDS} bank lines: supplier, number, date, total, VAT, whether each was read and checked, and its lines with their categories.`,
    input_schema: fields(
      { transaction_ids: listOf(STRING, { minItems: 1, maxItems: MAX_DOC_IDS }) },
      'transaction_ids',
    ),
  },
  {
    name: 'budget_report',
    description:
      "The company's budget for a year against actual spending: per line (or category) the budget, spent, committed, the projection for the year and its state; the buckets (Planned, Operational), and what is kept apart.",
    input_schema: fields({
      year: {
        type: 'integer',
        description:
          'The year in which the budget’s year begins, which may be after January. Leave it out for the one that runs today.',
      },
    }),
  },
  {
    name: 'vat_summary',
    description:
      'The VAT position of a period, from the stored determinations: VAT returns (net due per country), refunds that can be claimed, what still needs checking, and the bank movements by VAT type.',
    input_schema: fields({ date_from: FILTERS.date_from, date_to: FILTERS.date_to }, 'date_from', 'date_to'),
  },
  {
    name: 'payroll_summary',
    description: 'Crew contracts and payroll runs on file (period, status, gross, net, employer cost).',
    input_schema: fields({}),
  },
  {
    name: 'answer',
    description: [
      'Gives the answer, as blocks that the app draws. Call it exactly once, and last.',
      'text: parts, of which the key figure is bold.',
      'total: a label and the query that produces it. The app recomputes the amount, count, documents and month bars from the query; amount and currency are only for a sum that no query can express.',
      'txns: a list of payments, by ids or by a query; it shows up to 50 rows.',
      'chart: a title and a query, drawn as bars grouped by month, category or counterparty.',
      'A total and a chart count one direction: name it in the query, or money paid out counts wherever there is some.',
      'question: for a counted category that is uncertain; its text, the category, the ids and two choices.',
      'You may add up to three short follow-up questions, and a title of two to five words.',
    ].join('\n'),
    input_schema: fields(
      { title: STRING, blocks: listOf(ANSWER_BLOCK), follow_ups: listOf(STRING, { maxItems: 3 }) },
      'blocks',
    ),
  },
];
