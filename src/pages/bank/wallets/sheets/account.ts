/*
 * Draws the side sheet of one bank account: its balance, the last 90 days, how to pay into it, and
 * its actions. The body is built from current state by a callback, so it can be drawn again at any
 * time. What must outlast a redraw sits in two module-level collections, one for the payment
 * details and one for the requests under way. Pressing “Show the details” marks the account as
 * being asked, redraws, stores the answer and redraws again. The rows and the copied text both
 * read that stored answer and ask nothing themselves.
 */
import { Copy, FileBadge, FileText, Send } from 'lucide';
import type { FundingInstruction } from '#core/bank/records';
import { headlineAmount } from '#pages/kit/amount';
import { button } from '#pages/kit/button';
import { figure } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Content, el, isShown } from '#pages/kit/el';
import { fmtMoney, ibanGrouped } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { grid, row, spacer, stack } from '#pages/kit/layout';
import { mono, muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { compactIban, hasIbanShape } from '#shared/iban';
import { parseStamp } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { shortMomentText } from '#shared/written-days';
import { formatCount } from '#shared/written-money';
import { startPayment } from '../../actions';
import { onExport } from '../../actions/export';
import { controls } from '../../frame/markup';
import { bankRights } from '../../rights';
import {
  acctScope,
  type BankAccount,
  bankKindOf,
  bankNameOf,
  bankState,
  findAccount,
  isSignedIn,
  tileKey,
} from '../../state';
import { fundingOf } from '../funding';
import { closeSheet } from '../side-sheet';
import { statsOfAccount } from '../strip/stats';
import { balanceSpark, bankMark } from '../tiles/account-face';
import { accountLine } from '../tiles/faces';
import { copyable, openFollowing, redrawIfShown, sheetBox } from './parts';

/** By bank and account. Null when the bank was asked and gave none. */
const fundingCache = new Map<string, FundingInstruction | null>();
/**
 * Funding keys with a request under way. Kept outside the body so that a redrawn or reopened sheet
 * still shows the button as busy.
 */
const beingAsked = new Set<string>();

const fundingKey = (account: BankAccount) => tileKey(account.bankMc, acctScope(account));
/**
 * `askBank` rebuilds this key from `acctScope(account)`, so the `key` a sheet is opened with has
 * to be that same value, or the redraw would miss the open sheet.
 */
const sheetKey = (key: string, bank: number) => `acct:${bank}:${key}`;

/**
 * The account is looked up inside the callback, so each drawing uses the state of that moment.
 * Null tells that the account is no longer found.
 */
export function openAccountSheet(key: string, bank: number): void {
  openFollowing(sheetKey(key, bank), () => {
    const account = findAccount(key, bank);
    return account ? { heading: 'Account', body: accountBody(account) } : null;
  });
}

function accountBody(account: BankAccount): Content {
  const { bankMc, master, amount } = account;
  // An account with an empty currency is shown in euros.
  const currency = account.currency.toUpperCase() || 'EUR';
  // Read off the page's own Pay control instead of being worked out again, so that the sheet and
  // the page agree when it is drawn.
  const canPay = isShown(controls().pay);
  return [
    row(
      {},
      bankMark(bankKindOf(bankMc), bankNameOf(bankMc)),
      spacer(),
      chip(currency),
      master && chip('Main', 'accent'),
      accountLine(account) === 'Same IBAN' && chip('Pocket'),
    ),
    stack({ gap: 1 }, headlineAmount(fmtMoney(amount, currency), { large: true }), muted(readWords(account.readAt))),
    lastDays(account, currency),
    sheetBox('To pay this account', null, fundingRows(account)),
    accountButtons(account, canPay),
    muted(
      joinPresent(
        [
          'Opening this asks the bank nothing.',
          canPay && '“Show the details” asks it once; Pay and a statement ask it when you go ahead.',
          !canPay && canSignIn(account) && 'Sign in to the bank to pay from this account.',
        ],
        ' ',
      ),
    ),
  ];
}

function canSignIn({ bankMc }: BankAccount): boolean {
  return bankRights().mayHold && !isSignedIn(bankMc);
}

function readWords(readAt: string | undefined): string {
  const at = parseStamp(readAt);
  // A stamp that does not parse gives NaN, and the words then name no moment at which the bank was
  // read.
  if (Number.isNaN(at)) return 'Kept on this Mac';
  return `From the bank on ${shortMomentText(at)}`;
}

/**
 * Missing stats show as dashes, not zeros, because unknown is not the same as nothing moved. The
 * In figure gets its tone only when it is above or below zero.
 */
function lastDays(account: BankAccount, ccy: string): HTMLElement {
  const stats = statsOfAccount(account);
  return sheetBox(
    'The last 90 days',
    muted('from the movements on this Mac'),
    balanceSpark({ balance: account.amount, ccy, stats }, { days: 90, width: 380, height: 64 }),
    el(
      'div',
      { class: 'wallet-figures' },
      figure({ label: 'In', value: stats ? fmtMoney(stats.in90, ccy) : '—', tone: stats?.in90 ? 'ok' : undefined }),
      figure({ label: 'Out', value: stats ? fmtMoney(stats.out90, ccy) : '—' }),
      figure({ label: 'Movements', value: stats ? formatCount(stats.count90) : '—' }),
    ),
  );
}

/**
 * `||` lets an empty beneficiary name fall through to the holder's company name as well.
 */
function holderOf(funding: FundingInstruction | null | undefined): string | undefined {
  return funding?.beneficiaryName || bankState.holderIdentity?.companyName;
}

/** Where accounts have no IBAN, a bank gives the account number in its place. */
function numberOf({ iban }: FundingInstruction): { label: string; what: string; shown: string } {
  return hasIbanShape(compactIban(iban))
    ? { label: 'IBAN', what: 'IBAN', shown: ibanGrouped(iban) }
    : { label: 'Account number', what: 'account number', shown: iban };
}

/** What a payment must carry to arrive, such as a pooled account's reference. That of another currency would mislead. */
function hintOf({ currency }: BankAccount, funding: FundingInstruction | null | undefined): string | null {
  // `fundingOf` may fall back to the first instruction, say a USD one for a EUR account. The
  // number and BIC are then still shown, but the hint is held back.
  return funding?.currency === currency ? funding.fundingHint : null;
}

function fundingRows(account: BankAccount): Content {
  // Undefined means no answer is stored, null that the bank gave none. Both lead to the button,
  // with different words above it.
  const funding = fundingCache.get(fundingKey(account));
  // Also after an answer without any, which a bank out of reach gives too.
  if (!funding) return askForDetails(account, funding === null);
  const { bic, bankName } = funding;
  // The number is shown in its grouped form but copied in its compact one.
  const number = numberOf(funding);
  const holder = holderOf(funding);
  const hint = hintOf(account, funding);
  return [
    keyValues([
      holder ? ['Holder', copyable(holder, 'holder', holder)] : null,
      [number.label, copyable(mono(number.shown), number.what, compactIban(funding.iban))],
      bic ? ['BIC', copyable(mono(bic), 'BIC', bic)] : null,
      bankName ? ['Bank', bankName] : null,
    ]),
    hint && muted(hint),
    muted('As the bank states them — kept on this Mac for this session.'),
  ];
}

function askForDetails(account: BankAccount, gaveNone: boolean): Content {
  const canAsk = isSignedIn(account.bankMc);
  // Disables the button while a request runs, so a second press cannot ask the bank twice.
  const isAsking = beingAsked.has(fundingKey(account));
  const ask = button(isAsking ? 'Asking the bank…' : 'Show the details', {
    disabled: !canAsk || isAsking,
    onClick: () => void askBank(account),
  });
  const signInFirst = canSignIn(account)
    ? 'Sign in to the bank to show the holder, IBAN and BIC.'
    : 'Only a colleague who is signed in to the bank can show the holder, IBAN and BIC.';
  const note = canAsk ? 'The holder, IBAN and BIC as the bank states them — it is asked once.' : signInFirst;
  // The words about an empty answer win over the sign-in hint. The button stays, so the account
  // can be asked again.
  return [muted(gaveNone ? 'The bank gave no payment details for this account.' : note), row({}, ask)];
}

/**
 * A failure is toasted and leaves the cache as it was, so an account never answered for stays
 * unasked instead of turning into “gave no payment details”.
 */
async function askBank(account: BankAccount): Promise<void> {
  const key = fundingKey(account);
  const redraw = () => redrawIfShown(sheetKey(acctScope(account), account.bankMc));
  beingAsked.add(key);
  redraw();
  try {
    fundingCache.set(key, await fundingOf(account.bankMc, account, { anew: true }));
  } catch (error) {
    toastError(error, 'The bank did not answer');
  }
  // Reached after a failure too, since the catch ends the error there. Left out, the button would
  // stay disabled on “Asking the bank…”.
  beingAsked.delete(key);
  redraw();
}

function accountButtons(account: BankAccount, canPay: boolean): HTMLElement {
  const { bankMc } = account;
  const pay = () => {
    closeSheet();
    return startPayment(bankMc);
  };
  const statements = async () => {
    closeSheet();
    // The export is the fallback, run only when `openInShell` did not take the request.
    if (!openInShell('statements', bankMc)) await onExport(bankMc);
  };
  return grid(
    { columns: 2, gap: 2 },
    button('Pay from it', { kind: 'primary', icon: Send, disabled: !canPay, onClick: pay }),
    button('Statement', { icon: FileText, onClick: statements }),
    button('Account certificate', { icon: FileBadge, onClick: statements }),
    button('Copy all details', { icon: Copy, onClick: () => copyAndSay(allDetails(account), 'Details copied') }),
  );
}

/**
 * Copies what is known at the time of the press. Before the details were shown, that is the
 * account's own number under its `accountLine` label, with the company name as holder; absent
 * parts are left out.
 */
function allDetails(account: BankAccount): string {
  const funding = fundingCache.get(fundingKey(account));
  const given = funding && numberOf(funding);
  const number = given ? `${given.label} ${given.shown}` : `${accountLine(account)} ${account.number}`;
  const bic = funding?.bic && `BIC ${funding.bic}`;
  return joinPresent([holderOf(funding), number, bic, funding?.bankName, hintOf(account, funding)], '\n');
}
