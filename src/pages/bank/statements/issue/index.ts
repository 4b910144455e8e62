/** Issues the drafted document: gathers what it needs, has the core sign and save it, and shows what came out. */
import type { IssueInput } from '#core/statements/issue';
import type { StatementAccount, StatementRequest } from '#core/statements/records';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { toast } from '#pages/kit/toast';
import type { BankTransaction } from '#shared/bank-records';
import { localDay } from '#shared/days';
import { isOneOf } from '#shared/values';
import { hasPeriod } from '../documents';
import { doesWithoutIbans } from '../missing-ibans';
import { askIbans, isSignedInTo, storedBankLedger } from '../reads';
import { CERTIFYING, chosenBank, type Draft, type Flow, mayAskBank, periodCount } from '../steps/draft';
import { needsDetail } from '../transfer-details';
import { movements, rangeWords } from '../words';
import { askDetails, type RunStep } from './details';
import { type Issued, showDone } from './done';
import { companyInput, issueInput, statementRequest } from './request';
import { type Run, showRun } from './run';

const NO_BANK_CALL = 'From what this Mac holds — no bank call.';

/**
 * The two forms are told apart by whether there is a `words` key: with it nothing is shown as
 * issued, without it the value goes to the done screen.
 */
type Ending = Issued | { words: string; isFailure?: boolean };

const CANCELLED: Ending = { words: 'Cancelled — nothing was issued' };

/**
 * Draws the running screen first, since `make` reports its steps to it. A rejection anywhere in
 * `make` becomes an ending with words, so it takes the same way back to the draft's flow as a
 * cancelled run.
 */
export async function issue(flow: Flow): Promise<void> {
  const { desk, draft } = flow;
  const ending = await make(draft, showRun(flow)).catch(
    (error): Ending => ({ words: `Issuing stopped: ${ipcErrorText(error)}`, isFailure: true }),
  );
  if ('words' in ending) {
    toast(ending.words, ending.isFailure ? { tone: 'error' } : undefined);
    return flow.change();
  }
  // Set before the done screen is drawn, as that screen gets the desk. An answer without a hash
  // clears the one left by an earlier document.
  desk.freshHash = ending.hash ?? null;
  await desk.loadIssued();
  showDone(flow, ending);
}

async function make(draft: Draft, run: Run): Promise<Ending> {
  if (draft.scope === 'company') {
    run.add({ state: 'done', title: `Collect ${movements(periodCount(draft))} from every bank`, sub: NO_BANK_CALL });
    return signAndSave(companyInput(draft), run);
  }
  const transactions = await gatherRows(draft, run);
  // Cancelling also sets `stopAsked`, so `askDetails` returns at its next check and the run ends
  // here, before accounts are read or anything is signed. Both links are visible only beside a
  // progress bar, which only the asking for details shows.
  if (run.cancelAsked) return CANCELLED;
  const accounts = await gatherAccounts(draft, run);
  // Asked after the accounts were gathered, so the person decides on the newest IBANs. Saying no
  // ends the run with nothing signed.
  if (isOneOf(draft.kind, CERTIFYING) && !(await doesWithoutIbans(accounts))) return CANCELLED;
  const request = statementRequest(draft, { transactions, accounts }, localDay());
  return draft.kind === 'pack' ? makePack(request, run) : signAndSave(issueInput(draft, request), run);
}

async function gatherRows(draft: Draft, run: Run): Promise<BankTransaction[]> {
  const bank = chosenBank(draft);
  // Without a chosen bank, or for a kind that covers no period, there are no rows to read and the
  // list stays empty.
  const rows = bank && hasPeriod(draft.kind) ? await storedBankLedger(bank.mc.id, { period: draft.period }) : [];
  if (draft.kind !== 'bank') return rows;
  const title = `Collected ${movements(rows.length)} from ${rangeWords(draft.period)}`;
  run.add({ state: 'done', title, sub: NO_BANK_CALL });

  // Only rows that lack detail are asked about, and none at all when the draft does not want
  // details or the bank may not be asked.
  const wanted = draft.details && mayAskBank(draft) ? rows.filter(needsDetail) : [];
  if (!bank || wanted.length === 0) return rows;
  const merged = await askDetails(wanted, {
    bankName: bank.name,
    ask: (transferId) => bridge.bankTransactionDetail(bank.mc.id, transferId),
    // A function and not the value: the links change the flag while the run goes on, and a copy
    // taken here would stay false.
    isStopped: () => run.stopAsked,
    asksLeft: () => bridge.bankRequestsToSpare(bank.mc.id),
    report: run.add(),
  });
  // Keeps the order and number of the rows: with 10 rows, 4 asked about and 3 answered, 10 come
  // back and 3 of them are the fuller ones.
  return rows.map((row) => merged.get(row) ?? row);
}

async function gatherAccounts(draft: Draft, run: Run): Promise<readonly StatementAccount[]> {
  const bank = chosenBank(draft);
  if (!bank) return [];
  // The balances go with the movements, which were read just now. The page may have been open for long.
  const stored = await bridge.statementsAccounts(bank.mc.id);
  // An empty list counts as complete, so having no accounts is not by itself a reason to ask the
  // bank.
  const areComplete = (accounts: readonly StatementAccount[]) => accounts.every(({ iban }) => iban);
  const anew = isOneOf(draft.kind, CERTIFYING);
  // A VAT report does with what is stored. The certifying kinds ask even when each IBAN is known,
  // and the others only when one is missing.
  const isEnough = draft.kind === 'vat' || (areComplete(stored) && !anew);
  if (isEnough || !(await isSignedInTo(bank.mc.id))) return stored;

  const asking: RunStep = {
    state: 'now',
    title: 'Asking the bank for the IBANs',
    sub: 'Once, while you are signed in.',
  };
  const set = run.add(asking);
  const isAnswered = await askIbans(bank.mc.id, stored, anew);
  // Read a second time because `askIbans` answers only yes or no; the IBANs themselves come from
  // the core.
  const accounts = await bridge.statementsAccounts(bank.mc.id);
  // Both conditions count. When asked anew, an account may still have its earlier IBAN although
  // the bank gave no answer for it this time.
  if (isAnswered && areComplete(accounts)) set({ ...asking, state: 'done', title: 'The IBANs and BICs are in' });
  else
    set({
      state: 'warn',
      title: 'The bank did not give every IBAN',
      sub: 'The others show what it gave before, or their account number.',
    });
  return accounts;
}

async function signAndSave(input: IssueInput, run: Run): Promise<Ending> {
  run.add({ state: 'now', title: 'Sign and save', sub: 'Tolvik signs it for Tolvik Ltd and asks where to save it.' });
  const answer = await bridge.statementsIssue(input);
  return answer.ok ? answer : refused(answer.error);
}

async function makePack(request: StatementRequest, run: Run): Promise<Ending> {
  const sub = 'Each signed for Tolvik Ltd — Tolvik asks where to put the folder.';
  const set = run.add({ state: 'now', title: 'Sign the statement, the VAT report and the certificate', sub });
  const answer = await bridge.periodCloseBundle(request);
  if (!answer.ok) return refused(answer.error);
  // Rewrites the line added above instead of adding a second one.
  set({ state: 'done', title: 'Signed and saved — four files in one folder', sub });
  return answer;
}

/**
 * Closing the save dialog is the person's choice, so it is told without the error tone. Any other
 * error is a failure, and an empty one reads as unknown.
 */
function refused(error: string): Ending {
  if (error === 'cancelled') return { words: 'Not saved — nothing was issued' };
  return { words: `Issuing failed: ${error || 'unknown error'}`, isFailure: true };
}
