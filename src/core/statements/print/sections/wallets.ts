/** The money in and out of each account and card. */
import type { WalletKind } from '#shared/bank-records';
import { getOrCreate, maxBy, unique } from '#shared/collections';
import { compareText, joinPresent } from '#shared/text';
import type { StatementAccount, StatementRequest, StatementRow, StatementTransaction } from '../../records';
import { type Flow, flowOf, ownRows } from '../../rows';
import { balanceOf, compareLabels, currencyOf, isCompany, signed } from '../../vocabulary';
import { block, type Content, type Html, html } from '../html';
import { balanceCell, flowCells, hasMoney, inOutCells, numCell, table, totalCells, wideRow } from '../tables';
import { balancesAsAt, section } from '../vocabulary';
import { ownBankOf } from './banks';

/** One wallet in one currency: a card that spends in two has two lines, because they cannot be added. */
export interface WalletLine {
  /**
   * Kind, label, bank and currency together identify a line; `rows` collects the transactions that
   * share all four.
   */
  kind: WalletKind;
  label: string;
  /** Null unless the summary is split by bank. */
  bank: string | null;
  currency: string;
  rows: StatementRow[];
}

/**
 * The account note stops in mid-sentence because `renderWalletSection` appends the "as at" words
 * to it. The card note is complete, and cards have no Balance figure, so their table is one column
 * narrower.
 */
const SECTIONS = {
  account: {
    title: 'Accounts',
    head: 'Account',
    figures: ['Money in', 'Money out', 'Net', 'Balance'],
    note: 'Money in and money out are gross totals for the stated period (movements between the holder’s own accounts included, and stated separately beneath each subtotal); Balance is the account balance ',
  },
  card: {
    title: 'Cards',
    head: 'Card',
    figures: ['Money in', 'Money out', 'Net'],
    note: 'Cards (debit / prepaid) draw on the accounts above and carry no running balance, so figures are money in and out for the stated period only.',
  },
};

function walletOf(txn: StatementTransaction): Pick<WalletLine, 'kind' | 'label'> {
  // An explicit `walletKind` wins; without one, an account type containing "card" in any letter
  // case makes it a card.
  const kind = txn.walletKind ?? (/CARD/i.test(txn.accountType ?? '') ? 'card' : 'account');
  if (kind !== 'card') return { kind: 'account', label: txn.walletLabel || txn.accountName || 'Account' };
  // A card without a label falls back to its last four digits, so `cardLast4` of 1234 gives "••
  // 1234", and then to the plain word.
  return { kind, label: txn.walletLabel || (txn.cardLast4 ? `•• ${txn.cardLast4}` : 'Card') };
}

/** In the order of their banks, then by label. */
export function aggregateWallets(
  rows: readonly StatementRow[],
  byBank: boolean,
  bankOrder: readonly string[],
): WalletLine[] {
  const lines = new Map<string, WalletLine>();
  for (const row of rows) {
    // Without `byBank` the bank is null for every row, so wallets that share a label, kind and
    // currency merge across banks.
    const wallet = { ...walletOf(row.txn), bank: byBank ? ownBankOf(row) : null, currency: currencyOf(row.txn) };
    // The serialised wallet is the grouping key. It is built by the same literal each time, so
    // equal fields give equal text, and the JSON quoting keeps neighbouring fields from running
    // together.
    getOrCreate(lines, JSON.stringify(wallet), (): WalletLine => ({ ...wallet, rows: [] })).rows.push(row);
  }
  // A bank outside `bankOrder`, or none at all, ranks after the listed ones. With two banks
  // listed, the second ranks 1 and an unlisted one ranks 2.
  const rank = ({ bank }: WalletLine) =>
    bank !== null && bankOrder.includes(bank) ? bankOrder.indexOf(bank) : bankOrder.length;
  return [...lines.values()].sort((left, right) => rank(left) - rank(right) || compareLabels(left.label, right.label));
}

/** The account that a line names. One held in another currency has no balance to show there. */
function accountFor(line: WalletLine, accounts: readonly StatementAccount[]): StatementAccount | undefined {
  const { label, bank, currency } = line;
  // Bank and currency are checked before any number, so a label cannot pick up the balance of an
  // account at another bank or in another currency. A null bank lets accounts of every bank
  // through.
  const candidates = accounts.filter(
    (account) => (bank === null || (account.bank ?? '') === bank) && currencyOf(account) === currency,
  );
  // Takes the first run of three or more digits. For the label "Main 12345", accounts numbered 123
  // and 12345 are both contained in it, but only the second equals the run and is chosen. When no
  // number equals the run, the longest one contained in the label wins, as the more specific
  // match.
  const digits = /\d{3,}/.exec(label)?.[0];
  const mentioned = candidates.filter((account) => account.number && label.includes(account.number));
  return (
    mentioned.find((account) => account.number === digits) ??
    maxBy(mentioned, (account) => account.number.length) ??
    // A bank reached through its API names its accounts without a number.
    candidates.find((account) => bank !== null && account.name === label)
  );
}

/**
 * The net is worked out here as in minus out. The blank balance cell is added only where the table
 * has that column, so that the row keeps its width.
 */
function ownMovementsRow(own: Flow, currency: string, withBalance: boolean): Html {
  return html`<tr class="aside">
    <td colspan="2">of which between own accounts</td>
    ${inOutCells(own, currency)}${numCell(signed(own.in - own.out, currency))}${withBalance && html`<td></td>`}
  </tr>`;
}

/** Those of the currency that no line names, unless a line without an account may be one of them. */
function quietAccounts(
  currency: string,
  named: readonly (StatementAccount | undefined)[],
  all: readonly StatementAccount[],
) {
  // With no lines at all, `named` is empty and every account of the currency is quiet. That is how
  // a currency without movement still lists its accounts.
  return named.includes(undefined)
    ? []
    : all.filter((account) => currencyOf(account) === currency && !named.includes(account));
}

function walletRow(label: string, bank: string | null | undefined, flow: Flow, currency: string, balance?: Html): Html {
  return html`<tr>
    <td>${label}${block('sub', bank)}</td><td>${currency}</td>${flowCells(flow, currency)}${balance}
  </tr>`;
}

/** Without `accounts` there is no balance column. A company's statement also lists what had no movement. */
function currencyRows(
  currency: string,
  lines: WalletLine[],
  accounts: readonly StatementAccount[] | null,
  quietAmong: readonly StatementAccount[],
): Content {
  const rows = lines.flatMap((line) => line.rows);
  const own = flowOf(ownRows(rows));
  // `named` runs parallel to `lines`, and the row loop below pairs them by position, so neither
  // may be reordered or filtered alone. For cards the account list is empty and each entry is
  // undefined.
  const named = lines.map((line) => accountFor(line, accounts ?? []));
  const quiet = quietAccounts(currency, named, quietAmong);
  // Two labels may name one account, whose balance counts once.
  const total = balanceOf([...unique(named).filter((account) => account !== undefined), ...quiet]);
  // Two kinds of absence differ here. Without `accounts` there is no cell at all, while a line
  // with no matching account still gets a cell, which keeps the column aligned.
  const balance = (account: StatementAccount | undefined) =>
    accounts ? balanceCell(account?.balance, currency) : undefined;
  // The group heading spans label, currency and the figures: 2 + 4 = 6 with a balance and 2 + 3 =
  // 5 without. The row for own movements comes after the subtotal because its money is already
  // inside it, and it is left out when there was none.
  return [
    wideRow('group', accounts ? 6 : 5, currency),
    lines.map((line, place) => walletRow(line.label, line.bank, flowOf(line.rows), currency, balance(named[place]))),
    quiet.map((account) => {
      const label = joinPresent([account.number, account.name], ' ');
      return walletRow(label, account.bank, flowOf([]), currency, balance(account));
    }),
    html`<tr class="total">
      <td colspan="2">Subtotal ${currency}</td>${totalCells(flowOf(rows), currency)}${accounts && balanceCell(total, currency)}
    </tr>`,
    hasMoney(own) && ownMovementsRow(own, currency, accounts !== null),
  ];
}

function renderWalletSection(
  kind: WalletKind,
  lines: WalletLine[],
  accounts: readonly StatementAccount[] | null,
  asAt = '',
  quietAmong: readonly StatementAccount[] = [],
) {
  const { title, head, figures, note } = SECTIONS[kind];
  const ofKind = lines.filter((line) => line.kind === kind);
  // Currencies of quiet accounts are added to those of the lines, otherwise an account in a
  // currency without movement would have no group to appear in.
  const currencies = unique([...ofKind.map(({ currency }) => currency), ...quietAmong.map(currencyOf)]).sort(
    compareText,
  );
  const rows = currencies.map((currency) => {
    const group = ofKind.filter((line) => line.currency === currency);
    return currencyRows(currency, group, accounts, quietAmong);
  });
  // Yields `false` in place of a section when there is no group to print, so a statement without
  // cards has no Cards heading.
  return rows.length > 0 && section(title, note + asAt, table({ heads: [head, 'Ccy'], figures, rows }));
}

export function renderSummaryOfAccounts(rows: readonly StatementRow[], request: StatementRequest): Content {
  const lines = aggregateWallets(rows, isCompany(request), request.banks ?? []);
  const asAt = `${balancesAsAt(request)}.`;
  const accounts = request.accounts ?? [];
  // Only the account section receives accounts and the "as at" words. The quiet accounts are
  // passed on for a company alone; elsewhere an account without movement gets no line.
  return [
    renderWalletSection('account', lines, accounts, asAt, isCompany(request) ? accounts : []),
    renderWalletSection('card', lines, null),
  ];
}
