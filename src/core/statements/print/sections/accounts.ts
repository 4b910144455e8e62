/** The accounts that a document covers, and how to pay into them. */
import { unique } from '#shared/collections';
import { joinPresent, oneFullStop, plural } from '#shared/text';
import type { CashBookSection, StatementAccount, StatementRequest } from '../../records';
import { isCompany } from '../../vocabulary';
import { block, type Content, type Html, html } from '../html';
import { balanceCell, table, wideRow } from '../tables';
import { accountProductLabel, balancesAsAt, groupDigits, section } from '../vocabulary';

/**
 * Also takes undefined, and gives an empty name both for no account and for an account without a
 * bank.
 */
const bankOf = (account: StatementAccount | undefined) => account?.bank ?? '';
/**
 * An empty IBAN counts as none, so such an account gets no funding card.
 */
const hasIban = (account: StatementAccount) => Boolean(account.iban);

function numberLine(account: StatementAccount): Html | null {
  return block('sub', account.number && `No. ${groupDigits(account.number)}`);
}

/**
 * The table has four columns, three heads and the balance. Rows passed in must fill four cells or
 * span them.
 */
function accountsSection(note: string, anyIban: boolean, rows: Content): Html {
  const heads = ['Account', anyIban ? 'IBAN · BIC' : 'IBAN / number', 'Ccy'];
  return section('Accounts held', note, table({ heads, figures: ['Balance'], rows }));
}

/**
 * The figure is the closing balance of the cash book itself, and no field of the accounts list is
 * printed.
 */
function cashBoxHeld({ boxName, book, currency, closing }: CashBookSection, holder: string | undefined): Html {
  const note = `The cash box this statement covers${holder ? `, held by ${holder}` : ''} — notes and coins, not a bank account. The balance is the closing balance below.`;
  const row = html`<tr>
    <td><b>${boxName}</b>${block('sub', book)}</td><td>Cash</td><td>${currency}</td>${balanceCell(closing, currency)}
  </tr>`;
  return accountsSection(note, false, row);
}

/**
 * Without an IBAN the account number takes its place, dimmed, and so appears twice in the row:
 * here and under the name. Routing details that are absent are skipped.
 */
function accountRow(account: StatementAccount, holder: string | undefined): Html {
  const { iban, bic, bankName, intermediaryBic } = account;
  const routing = joinPresent([bic && `BIC ${bic}`, bankName, intermediaryBic && `via ${intermediaryBic}`]);
  return html`<tr>
    <td>
      <b>${accountProductLabel(account.name, holder)}</b> ${account.master && html`<span class="tag">Master</span>`}
      ${numberLine(account)}
    </td>
    <td>${block(iban ? 'mono' : 'mono dim', groupDigits(iban || account.number))}${block('sub', routing)}</td>
    <td>${account.currency}</td>
    ${balanceCell(account.balance, account.currency)}
  </tr>`;
}

/**
 * A company's note counts distinct banks; accounts without a bank count together as one. The words
 * on IBAN and BIC need at least one account with an IBAN, and the last form, for a request without
 * a holder, leaves them out.
 */
function accountsNote(request: StatementRequest, accounts: readonly StatementAccount[]): string {
  const holder = request.accountHolder?.name;
  const balances = accounts.some(hasIban) ? 'IBAN and BIC are the details for receiving funds; balances' : 'Balances';
  if (isCompany(request)) {
    const banks = plural(unique(accounts.map(bankOf)).length, 'bank');
    return `Accounts held by ${holder || 'the company'} at ${banks}, as each bank reports them. ${balances} are ${balancesAsAt(request, 'each bank’s latest record')}.`;
  }
  const asAt = balancesAsAt(request);
  if (holder) return oneFullStop(`Accounts registered to ${holder}. ${balances} are ${asAt}.`);
  return `Accounts in this statement. Balances are ${asAt}.`;
}

/**
 * Without accounts there is no section, even if the request has a cash book. With both, the cash
 * box replaces the account rows.
 */
export function renderAccountsHeld(request: StatementRequest): Html | null {
  const { accounts, cashBook } = request;
  const holder = request.accountHolder?.name;
  if (!accounts?.length) return null;
  if (cashBook) return cashBoxHeld(cashBook, holder);

  const rows = accounts.map((account, place) => {
    // Compares with the previous account alone, so accounts of one bank must stand together: banks
    // A, B, A would give three headings. The first place is tested separately because nothing
    // precedes it, and an account without a bank would otherwise equal that nothing and lose its
    // heading.
    const opensBank = isCompany(request) && (place === 0 || bankOf(account) !== bankOf(accounts[place - 1]));
    return [opensBank && wideRow('group', 4, account.bank || 'Bank'), accountRow(account, holder)];
  });
  return accountsSection(accountsNote(request, accounts), accounts.some(hasIban), rows);
}

/**
 * A detail without a value leaves no label behind.
 */
function fundingLine(label: string, value: string | null | undefined, className = ''): Html | null {
  return value ? html`<dt>${label}</dt><dd class="${className}">${value}</dd>` : null;
}

/**
 * The account's own beneficiary name goes before the holder's, and the bank's name, address and
 * country share one line.
 */
function fundingCard(account: StatementAccount, holder: string | undefined): Html {
  const lines = [
    fundingLine('Beneficiary', account.beneficiaryName || holder),
    fundingLine('IBAN', groupDigits(account.iban), 'mono'),
    fundingLine('BIC / SWIFT', account.bic, 'mono'),
    fundingLine('Beneficiary bank', joinPresent([account.bankName, account.bankAddress, account.bankCountry], ', ')),
    fundingLine('Currency', account.currency),
  ];
  return html`<div class="panel">
    <div class="panel-head"><b>${accountProductLabel(account.name, holder)}</b>${numberLine(account)}</div>
    <dl class="kv">${lines}</dl>
    ${block('funding-hint', account.fundingHint)}
  </div>`;
}

/**
 * Accounts without an IBAN are left out, and if none remains the section is not printed. The
 * wording follows the number of cards, not the number of accounts held.
 */
export function renderFundingInstructions(request: StatementRequest): Html | null {
  const payable = request.accounts?.filter(hasIban) ?? [];
  if (payable.length === 0) return null;
  const note = `Transfer details for paying into ${payable.length === 1 ? 'this account' : 'these accounts'}. For international (SWIFT) transfers, follow any intermediary instructions shown.`;
  const cards = payable.map((account) => fundingCard(account, request.accountHolder?.name));
  return section('How to add funds', note, block('funding', cards));
}
