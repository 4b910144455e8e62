/** What the model is told about merchants, and how its answer is read. */
import { type BankTransaction, type Direction, paymentWords } from '#shared/bank-records';
import { type Category, CLAUDE_CATEGORIES, isCategory } from '#shared/categories';
import { collapseSpaces } from '#shared/text';
import { parseJson, records, text } from '#shared/values';
import { fitsDirection } from './rules';

/** A merchant as the model sees it, from one of its transactions. */
export interface MerchantItem extends Pick<BankTransaction, 'amount'> {
  key: string;
  label: string;
  direction: Direction;
  sample: string;
  invoiced: boolean;
}

const LABEL_LENGTH = 60;
const SAMPLE_LENGTH = 120;

const GUIDANCE: [kinds: string, category: Category][] = [
  ['crew, salary, wages, payroll', 'Payroll & crew'],
  ['ship managers, brokers, agents, management or agency fees', 'Agency & management'],
  ['lawyers, accountants, surveyors, classification societies, consultants, registries', 'Professional services'],
  [
    'fuel, diesel, bunkering, fuel stations (INA, Petrol, OMV, Tifon, JPK or Jugopetrol, "BS" followed by a town, benzinska or benzinski servis)',
    'Fuel & bunkering',
  ],
  ['shipyards, refit, repairs, spare parts, engineers and technicians', 'Maintenance & repairs'],
  ['food, stores and provisioning for the vessel, chandlery', 'Provisions & supplies'],
  ['marinas, ports, berth, dockage, harbour', 'Berthing & port'],
  ['insurers, insurance, P&I', 'Insurance'],
  ['electricity, water, telecom, internet, mobile', 'Utilities & telecom'],
  ['software, SaaS, recurring subscriptions', 'Subscriptions & software'],
  ['airlines, flights, hotels, taxis, car hire, trains', 'Travel & transport'],
  ['restaurants, cafes, bars, supermarkets', 'Food & dining'],
  ['retail, electronics, clothing, general stores', 'Shopping & retail'],
  ['tax authorities, customs, duties, VAT, government bodies', 'Taxes & duties'],
  ['bank charges and commissions', 'Banking fees'],
];

export function merchantItem(key: string, txn: BankTransaction, vendor: string | undefined): MerchantItem {
  return {
    key,
    label: (vendor || txn.merchant || txn.partnerName || '').slice(0, LABEL_LENGTH),
    direction: txn.direction,
    sample: paymentWords(txn).slice(0, SAMPLE_LENGTH),
    invoiced: Boolean(vendor),
    amount: txn.amount,
  };
}

/** A merchant may be paid for several things over the years, and the model sees one payment: the one that matters most. */
export function largestFirst(one: Pick<BankTransaction, 'amount'>, other: Pick<BankTransaction, 'amount'>): number {
  return Math.abs(other.amount ?? 0) - Math.abs(one.amount ?? 0);
}

function quoted(names: readonly string[]): string {
  return names.map((name) => `"${name}"`).join(', ');
}

/**
 * `people` are those to whom the company belongs: their own names are all that their top-ups bear. What goes to or from one of its
 * `sisters` was mostly lent, though "Boreas Marine" may sound like a supplier.
 */
export function instructions(ownerName: string, people: readonly string[], sisters: readonly string[]): string {
  const belongsTo = people.length > 0 ? `, which belongs to ${quoted(people)}` : '';
  const aboutSisters = `Of the same group as the account owner: ${quoted(sisters)}. Money to or from them is "Owner funding", or "Shareholder loan" if it is called a loan, unless an invoice or the narrative tells of something bought or sold.`;
  const aboutOwner = `The account owner is "${ownerName}"${belongsTo}. Money in from the owner, from the owner's own name or personal accounts, or from related holding companies is "Owner funding" (a top-up or capital injection), not "Charter & revenue".`;
  return [
    `You categorise bank-account transactions for a yacht-management and business bookkeeping ledger. Give each item EXACTLY ONE category from this list: ${CLAUDE_CATEGORIES.join(', ')}.`,
    'Classify by the purpose of the payment, inferred from the counterparty or merchant name and from the narrative or reference. Most items are bank transfers to named people or companies. Do not lump these together: work out what each one is for.',
    'Guidance:',
    ...GUIDANCE.map(([kinds, category]) => `- ${kinds}: "${category}"`),
    'Look closely at money in; do not default it to "Charter & revenue". It is never an expense: what a supplier or the crew gives back is "Refunds", and charter money that a broker or agent passes on is "Charter & revenue". Money out is never "Charter & revenue" or "Refunds".',
    ...(ownerName ? [aboutOwner] : []),
    ...(sisters.length > 0 ? [aboutSisters] : []),
    'Only money from charter clients that are third parties, or the settlement of charter or sales invoices, is "Charter & revenue". Capital injections by a shareholder, director or owner, and intra-group top-ups, are "Owner funding". Money explicitly described as a loan from a shareholder, director or owner (or its repayment going out) is "Shareholder loan"; without the word loan, prefer "Owner funding". Money returned or reversed to the account is "Refunds".',
    "An item tagged [INVOICE] is reconciled to a supplier invoice: classify it by that supplier's purpose. It is never a transfer.",
    'Use "Other" only when the purpose cannot be inferred. A payment to a named company that plausibly fits a category gets that category.',
    'Answer only with a JSON array of objects {"key": "…", "category": "…"}, one for each input key, and no prose.',
  ].join('\n');
}

function itemLine({ key, direction, invoiced, label, sample }: MerchantItem): string {
  const line = [key, direction === 'in' ? 'IN' : 'OUT', `${invoiced ? '[INVOICE] ' : ''}${label}`, sample].join(' | ');
  // A payer writes the narrative, and a line break in it would read as another item.
  return line.replace(/[\r\n]+/g, ' ');
}

export function question(items: readonly MerchantItem[]): string {
  const heading = 'Classify these (format: key | IN/OUT | counterparty/merchant | sample narrative):';
  return [heading, ...items.map(itemLine)].join('\n');
}

/** The category of each item that the answer names. An answer that cannot be read names none. */
export function readAnswer(answer: string, items: readonly MerchantItem[]): [key: string, category: Category][] {
  const upTo = (end: string) => answer.slice(answer.indexOf('['), answer.lastIndexOf(end) + 1);
  // An answer that became too long ends within an entry. The others count.
  const entries = records(parseJson(upTo(']') || `${upTo('}')}]`));
  // A key that was cut to length can end in a blank, which no model repeats.
  const answered = new Map(entries.map(({ key, category }) => [collapseSpaces(text(key)), category]));
  return items
    .filter(({ key }) => answered.has(collapseSpaces(key)))
    .map(({ key, direction }) => {
      const category = answered.get(collapseSpaces(key));
      return [key, isCategory(category) && fitsDirection(category, direction) ? category : 'Other'];
    });
}
