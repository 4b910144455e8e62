/** "What you’ll get": a sketch of the first page, and the answers so far. */

import type { StatementAccount } from '#core/statements/records';
import { tolvikWordmark } from '#pages/kit/brand';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { strong } from '#pages/kit/text';
import { STATEMENT_VERIFY_URL } from '#shared/addresses';
import { localDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { formatCount, moneyWord } from '#shared/written-money';
import { DOCUMENTS, hasPeriod, listsMovements } from '../documents';
import { accountWords, dayWords, maskedNumber, movements, periodWords } from '../words';
import { coveredBanks, type Draft, periodCount } from './draft';

/**
 * Percent widths of the bars that stand in for movements. The number of entries is also the cap: a
 * statement with 300 movements still draws eight bars.
 */
const LEDGER_LINE_WIDTHS = [92, 78, 86, 64, 90, 72, 81, 58];
const FEWEST_LEDGER_LINES = 2;
/**
 * Both account limits apply to each bank, not to the whole sketch, so two banks can put eight
 * lines on a page and six on a card.
 */
const ACCOUNTS_ON_PAGE = 4;
const ACCOUNTS_ON_CARD = 3;

/**
 * The signing nodes go last, below the preview and the rows. A row that does not suit the document
 * kind is left as false in the list, so each kind gets its own set from one table.
 */
export function summaryCard(draft: Draft, ...signing: Content[]): HTMLElement {
  const { facts, kind, period, also } = draft;
  const isStatement = kind === 'bank';
  const lines = keyValues(
    [
      ['Document', DOCUMENTS[kind].title],
      isStatement && ['Accounts', joinPresent(coveredBanks(draft).map(({ name }) => name))],
      hasPeriod(kind) ? ['Period', period.label] : ['Holder', facts.holder.name],
      isStatement && ['Movements', formatCount(periodCount(draft))],
      isStatement && ['Files', joinPresent(['Signed PDF', also.has('xlsx') && 'Excel', also.has('csv') && 'CSV'])],
      kind === 'pack' && ['Files', '3 signed PDFs · 1 list'],
    ],
    { spread: true },
  );
  const preview = kind === 'card' ? cardPreview(draft) : pagePreview(draft);
  return card({ title: 'What you’ll get', class: 'st-summary' }, preview, lines, ...signing);
}

function line(start: Content, end?: Content): HTMLElement {
  return el('div', { class: 'st-sketch-line' }, el('span', {}, start), el('span', {}, end));
}

/**
 * The IBAN is preferred, and an account with an empty one falls back to the last four characters
 * of its number.
 */
function cardPreview(draft: Draft): HTMLElement {
  const { companyLabel, holder } = draft.facts;
  const accounts = coveredBanks(draft).flatMap((bank) => bank.accounts.slice(0, ACCOUNTS_ON_CARD));
  return el(
    'div',
    { class: 'st-card-sketch' },
    line(tolvikWordmark(), `Pay ${companyLabel}`),
    strong(holder.name),
    accounts.map(({ currency, iban, number }) => el('div', {}, `${currency} · ${iban || maskedNumber(number)}`)),
  );
}

/**
 * Documents that list movements share one general heading, while others use their own title. A
 * kind without a period is dated today, so its preview changes with the day it is drawn.
 */
function pagePreview(draft: Draft): HTMLElement {
  const { facts, kind, period } = draft;
  const heading = listsMovements(kind) ? 'Account statement' : DOCUMENTS[kind].title;
  const when = hasPeriod(kind) ? periodWords(period) : `as of ${dayWords(localDay())}`;
  // The image role with a label lets a screen reader announce the sketch as one picture instead of
  // reading out its lines.
  return el(
    'div',
    { class: 'st-page-sketch', role: 'img', 'aria-label': `A preview of page 1 of the ${heading.toLowerCase()}` },
    el('header', {}, line(tolvikWordmark(), heading)),
    el('div', {}, strong(facts.holder.name), el('div', {}, `${facts.companyLabel} · ${when}`)),
    kind !== 'vat' && el('div', {}, accountLines(draft)),
    listsMovements(kind) && ledgerLines(draft),
    el(
      'footer',
      {},
      el('div', {}, 'Signed for Tolvik Ltd · the QR to check it is on the last page'),
      el('div', {}, STATEMENT_VERIFY_URL.replace(/^https:\/\//, '')),
    ),
  );
}

/** The statement of a past period tells what the accounts held at its end, which is not known here. */
function balanceWords({ balance, currency }: StatementAccount, { to }: Draft['period']): string {
  // Days are compared as text, so both need the same sortable form. A period that ends today still
  // shows the balance. Only null counts as unknown, so a zero balance is written out.
  return balance === null || to < localDay() ? '' : moneyWord(balance, currency);
}

function accountLines(draft: Draft): HTMLElement[] {
  return coveredBanks(draft).flatMap(({ name, accounts }) =>
    accounts
      .slice(0, ACCOUNTS_ON_PAGE)
      .map((account) =>
        line(
          `${name} · ${accountWords(account)}`,
          draft.kind === 'cert' ? account.iban : balanceWords(account, draft.period),
        ),
      ),
  );
}

function ledgerLines(draft: Draft): HTMLElement {
  const count = periodCount(draft);
  // The larger of the two numbers guards the low end and the list length the high end: 0 movements
  // give bars of 92 and 78 percent, 5 give the first five, and 300 give all eight.
  const widths = LEDGER_LINE_WIDTHS.slice(0, Math.max(FEWEST_LEDGER_LINES, count));
  return el(
    'div',
    { class: 'st-sketch-ledger' },
    movements(count),
    widths.map((width) => el('i', { style: `width: ${width}%` })),
  );
}
