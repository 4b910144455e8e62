/** What is found before a document is signed. A finding only tells: none of them stops the issue. */
import type { AccountHolder } from '#core/statements/records';
import { addDays, localDay } from '#shared/days';
import { bankDay } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import type { MarkState } from '../parts';
import type { Period } from '../periods';
import type { CompanyTab, StatementBank } from '../records';
import { accountWords, bankDataWords, dayOf, dayWords, movements, shortDay } from '../words';
import { chosenBank, coveredBanks, type Draft, hasName, isHeard, periodCount } from './draft';

/**
 * A remedy either opens a company tab or puts another period in the draft. The button made for it
 * tells the two apart by whether the `tab` key exists, so a period remedy must not carry one, not
 * even undefined. `isLink` changes only how the button looks.
 */
export type Remedy = { label: string; isLink?: boolean } & ({ tab: CompanyTab } | { period: Period });

/**
 * `state` picks the mark of the row, and the pack also filters by it: there, bank and IBAN
 * findings that are 'done' are dropped.
 */
export interface Finding {
  state: MarkState;
  title: string;
  sub?: string;
  remedies?: Remedy[];
}

const OPEN_BANKING: Remedy = { label: 'Open Banking', tab: 'bank' };
const EDIT_HOLDER: Remedy = { label: 'Edit in Company', tab: 'company', isLink: true };

/**
 * A constant, because a VAT report is not made from bank data, so nothing about a bank has to be
 * looked up for it.
 */
export const VAT_SOURCE: Finding = {
  state: 'done',
  title: 'Made from the invoices Tolvik read for the period',
  sub: 'VAT & tax shows them, line by line, with the rate and the reason for each answer.',
  remedies: [{ label: 'Open VAT & tax', tab: 'tax', isLink: true }],
};

/**
 * A company statement goes through all banks of the facts, not `coveredBanks`, which drops a bank
 * with no days and no accounts. Such a bank would then be missing from the statement without a
 * word. With one bank, an id that matches none gives an empty list.
 */
export function bankFindings(draft: Draft, today: string): Finding[] {
  const banks = draft.scope === 'company' ? draft.facts.banks : coveredBanks(draft);
  return banks.map((bank) => bankFinding(bank, draft, today));
}

/**
 * Gives one finding per bank, and the first case that fits wins: no data at all, data without a
 * reading time, a reading too early for the period, a payment since the reading, and only then
 * 'done'. The later cases rely on `bankAt` being set, so they must stay below the first two.
 */
function bankFinding(bank: StatementBank, { kind, scope, period }: Draft, today: string): Finding {
  const { name, bankAt } = bank;
  if (!bankAt && !isHeard(bank)) {
    const leftOut = scope === 'company' && 'It is left out of the statement, which names only the banks it covers.';
    const sub = joinPresent([leftOut, 'Connect it in Banking and its history comes in.'], ' ');
    return { state: 'warn', title: `${name} has no bank data on this Mac yet`, sub, remedies: [OPEN_BANKING] };
  }
  // The bank has days or accounts here, but no reading time to hold against the period, so it can
  // be called neither late nor complete.
  if (!bankAt) {
    const sub = 'Its stored movements are used as they are.';
    return { state: 'todo', title: `${name}: no bank answer recorded on this Mac`, sub };
  }
  // A period that ends today is not past. Days are compared as text, which works because year,
  // month and day stand in that order.
  const isPast = period.to < today;
  // Later on its last day, a past period may have had more.
  const lastDay = isPast ? addDays(period.to, 1) : period.to;
  // For a past period the bank's own day counts, not the day on this Mac. With a period to 31
  // March and today 1 April, `lastDay` is 1 April: a reading on 31 March is behind, one on 1 April
  // is enough. A period that ends today needs only a reading of today.
  const readUntil = (isPast && bankDay(bankAt)) || dayOf(bankAt);
  if (readUntil < lastDay) return behindFinding(name, readUntil, period);
  // The certificate of a past period's pack has the balances of today.
  const beforePayment = (!isPast || kind === 'pack') && beforePaymentFinding(bank, today);
  // This is false when the check did not apply and null when it found nothing; both fall through
  // to 'done'.
  if (beforePayment) return beforePayment;
  return {
    state: 'done',
    title: `${name}: the bank data reaches the end of the period`,
    sub: `${bankDataWords(bankAt, today)}, after ${dayWords(period.to)}.`,
  };
}

/**
 * Null without a reading time or without a later payment, so callers can join it with `&&` and
 * test the result.
 */
function beforePaymentFinding({ name, bankAt, paidSince }: StatementBank, today: string): Finding | null {
  if (!bankAt || !paidSince) return null;
  const sub = `${bankDataWords(bankAt, today)}, and the document says so. Refresh the bank in Banking.`;
  return { state: 'warn', title: `${name} was read before its last payment`, sub, remedies: [OPEN_BANKING] };
}

function behindFinding(name: string, day: string, { from, to, label }: Period): Finding {
  const title = `${name} last answered on ${dayWords(day)}`;
  const advice = 'The statement would stop there, and page 1 says so. Refresh the bank in Banking';
  // Cutting the period at `day` makes sense only inside it. Before `from` nothing would be left,
  // and at `to` it would stay as long as it is, which happens when a past period was read on its
  // very last day.
  if (day < from || day >= to) return { state: 'warn', title, sub: `${advice}.`, remedies: [OPEN_BANKING] };
  // For 1 January to 31 March with a last answer on 20 March, the second button sets 1 January to
  // 20 March and adds the new end to the label.
  const upTo = { label: `Up to ${shortDay(day)}`, period: { from, to: day, label: `${label} (to ${shortDay(day)})` } };
  return {
    state: 'warn',
    title,
    sub: `${advice} — or issue it up to ${dayWords(day)}.`,
    remedies: [OPEN_BANKING, upTo],
  };
}

/**
 * `stop` is added after the joining, so the full stop lands at the end whether or not there is an
 * address. The statement passes one, the certificate and the card pass an empty one.
 */
function namedHolder({ name, registrationNumber, address }: AccountHolder, lead: string, stop: string): Finding {
  return {
    state: 'done',
    title: joinPresent([`${lead}: ${name}`, registrationNumber]),
    sub: joinPresent(['The name from the company’s records', address && `${address}, from the company card`]) + stop,
    remedies: [EDIT_HOLDER],
  };
}

/**
 * `why` finishes the sentence after the dash, so it starts in lower case and has no full stop of
 * its own.
 */
function namelessHolder(why: string): Finding {
  return {
    state: 'warn',
    title: 'No holder name yet',
    sub: `Add the company’s legal name in Company — ${why}.`,
    remedies: [{ label: 'Open Company', tab: 'company' }],
  };
}

/**
 * A missing name is only a warning here. `signing` refuses it for the kinds in `CERTIFYING`, and
 * neither the bank statement nor the VAT report is among them.
 */
export function holderFinding(holder: AccountHolder): Finding {
  if (!hasName(holder)) return namelessHolder('it is printed and sealed on the statement');
  return namedHolder(holder, 'The holder', '.');
}

export function ibanFinding(draft: Draft): Finding {
  const accounts = coveredBanks(draft).flatMap((bank) => bank.accounts);
  // The length is tested first because `every` is true for an empty list: a bank without accounts
  // would otherwise be reported as having all its IBANs.
  if (accounts.length > 0 && accounts.every(({ iban }) => iban)) {
    return { state: 'done', title: 'The IBANs and BICs', sub: 'From the bank’s last answer — nothing to ask.' };
  }
  const sub =
    draft.scope === 'company'
      ? 'As each bank last gave them on this Mac; an account without one shows its account number.'
      : 'Asked from the bank once when you sign, if you are signed in to it; otherwise the account numbers are shown.';
  return { state: 'todo', title: 'The IBANs', sub };
}

/** Null when there are movements. */
export function emptyFinding(draft: Draft, today: string): Finding | null {
  if (periodCount(draft) > 0) return null;
  const { label, to } = draft.period;
  // A period that ends today counts as still running, so its balances are those of the day of
  // issue.
  const balances = to < today ? 'at the end of the period, where they are known' : 'as at the day you issue it';
  return {
    state: 'warn',
    title: `No movements in ${label}`,
    sub: `It can still be issued — it says there were no movements, with the balances ${balances}.`,
  };
}

/** `undocumented` is null when it could not be counted. */
export function documentsFinding(undocumented: number | null, rowCount: number): Finding {
  // The reconcile tab is opened with the days of the draft's period, so the list there matches
  // what was counted here.
  const remedies: Remedy[] = [{ label: 'Review', tab: 'reconcile' }];
  if (undocumented === null) {
    const sub = 'The statement can still be issued; a movement without a document has no document mark.';
    return { state: 'warn', title: 'The documents could not be checked', sub, remedies };
  }
  if (undocumented === 0) {
    return {
      state: 'done',
      title: 'Every movement has its document',
      sub: 'Each line with a document carries its mark and QR.',
    };
  }
  return {
    state: 'warn',
    title: `${undocumented} of the ${rowCount} movements ${undocumented === 1 ? 'has' : 'have'} no document`,
    sub: 'They are listed as usual, without a document mark. Nothing is hidden.',
    remedies,
  };
}

/**
 * The four parts are marked 'done' because they tell what the folder will hold; they are not
 * results of a check.
 */
export function packFindings(draft: Draft, today: string): Finding[] {
  const parts: [string, string][] = [
    [
      joinPresent(['Bank statement', chosenBank(draft)?.name], ' — '),
      `${draft.period.label} · ${movements(periodCount(draft))} · signed PDF`,
    ],
    ['VAT report', 'From the invoices Tolvik read for the period · signed PDF'],
    ['Account certificate', 'Every account and its IBAN, as of the day you issue · signed PDF'],
    [
      'What is still missing',
      'The movements of the period without their document, and why — a list for the accountant (CSV)',
    ],
  ];
  // Only what still needs attention follows the parts, so a pack with everything in order shows
  // just four rows.
  const open = [...bankFindings(draft, today), ibanFinding(draft)].filter(({ state }) => state !== 'done');
  return [...parts.map(([title, sub]): Finding => ({ state: 'done', title, sub })), ...open];
}

export function identityFindings(draft: Draft): Finding[] {
  const { holder } = draft.facts;
  const bank = chosenBank(draft);
  const first = hasName(holder)
    ? namedHolder(holder, 'Holder', '')
    : namelessHolder('it is the heart of this document');
  // Covers both an unknown bank and one without accounts. It returns before the payment check, so
  // the missing accounts are the only bank finding shown.
  if (!bank?.accounts.length) {
    const sub = 'Sign in to it in Banking once, and its accounts appear here.';
    return [first, { state: 'warn', title: 'No accounts listed for this bank yet', sub, remedies: [OPEN_BANKING] }];
  }
  const accounts = bank.accounts.map((account): Finding => {
    const title = `${bank.name} · ${accountWords(account)}`;
    if (account.iban)
      return { state: 'done', title, sub: joinPresent([account.iban, account.bic && `BIC ${account.bic}`]) };
    return { state: 'todo', title, sub: 'Its IBAN is asked from the bank when you sign, if you are signed in to it.' };
  });
  // Only the certificate gets this warning, not the card. It goes last, and the spread below adds
  // nothing when it is false or null.
  const beforePayment = draft.kind === 'cert' && beforePaymentFinding(bank, localDay());
  return [first, ...accounts, ...(beforePayment ? [beforePayment] : [])];
}
