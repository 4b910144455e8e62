/** What the Export button does. */

import type { StatementRequest } from '#core/statements/records';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import type { BankTransaction } from '#shared/bank-records';
import { localDay } from '#shared/days';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { withTransferDetail } from '#shared/transfer-detail';
import { isOneOf } from '#shared/values';
import { doesWithoutIbans } from '../missing-ibans';
import { type Period, rowsIn } from '../periods';
import { isSignedOut, KEPT_FOR_PAYMENTS } from '../transfer-details';
import { pathParts } from '../words';
import { type ExportArguments, type ExportChoices, refusalOf, resolveRange } from './model';

const SESSION_EXPIRED = 'Bank session expired — reconnect to include full detail. Exporting with summary rows for now.';

/** These say whose accounts they are. */
const CERTIFYING = ['account_certificate', 'account_card', 'period_close'] as const;

/**
 * What the steps of one export share. The range is resolved once, before any waiting, so each step
 * works with the same days even if midnight passes meanwhile.
 */
interface Job {
  given: ExportArguments;
  choices: ExportChoices;
  range: Period;
  /** Words the button while it is busy. */
  say(words: string): void;
}

/** Answers whether a file was saved. */
export async function saveExport(given: ExportArguments, choices: ExportChoices, say: Job['say']): Promise<boolean> {
  const range = resolveRange(choices, given.transactions, localDay());
  const refusal = refusalOf(given.transactions, choices, range);
  if (refusal) return complain(refusal);
  const job = { given, choices, range, say };
  try {
    // The `await` is needed although the result is returned directly: without it a rejection would
    // leave the function past this `catch`, and no error would be shown.
    return await (choices.scope === 'company' && given.company ? saveCompany(job, given.company) : saveBank(job));
  } catch (error) {
    return complain(`Export failed: ${ipcErrorText(error)}`);
  }
}

/**
 * Sends the id of the company and no transactions, so what is loaded in the window does not limit
 * the file. The holder of the bank at hand is used only when the company has none of its own.
 */
async function saveCompany({ given, choices, range, say }: Job, company: NonNullable<ExportArguments['company']>) {
  say('Exporting…');
  const answer = await bridge.exportCompanyStatement({
    managedClientId: company.id,
    format: choices.format,
    from: range.from,
    to: range.to,
    rangeLabel: range.label,
    clientLabel: company.label,
    accountHolder: company.holder ?? given.accountHolder,
  });
  if (!answer.ok) return refused('Export failed', answer.error);
  return saved(`Company statement saved${toPlace(answer.savedTo)} · ${plural(answer.rowsExported, 'transaction')}`);
}

/**
 * Asks before it spends: the count is confirmed before any detail is fetched, and the question
 * about IBANs comes before anything is written. A no to either ends the export with false and
 * without an error toast.
 */
async function saveBank(job: Job): Promise<boolean> {
  const { docType, deepFields } = job.choices;
  const listed = rowsIn(job.given.transactions, job.range);
  // The tick can remain from when the bank statement was picked, so the document type is tested as
  // well.
  const isDeep = deepFields && docType === 'bank';
  if (isDeep && !(await confirmDeepFields(listed.length))) return false;
  const { rows, cutShort } = isDeep ? await fetchDetails(job, listed) : { rows: listed, cutShort: null };
  job.say('Exporting…');
  const request = await requestOf(job, rows);
  // Looks at the accounts of the finished request, after `enrichAccounts` has had its turn,
  // because those are the ones the document would carry.
  if (isOneOf(docType, CERTIFYING) && !(await doesWithoutIbans(request.accounts ?? []))) return false;

  // The pack has a bridge call of its own. The other types go through `exportHistory`, told apart
  // by `docType`.
  if (docType === 'period_close') {
    const pack = await bridge.periodCloseBundle(request);
    return pack.ok ? saved(`Period-close pack saved${toPlace(pack.savedTo)}`) : refused('Pack failed', pack.error);
  }
  const answer = await bridge.exportHistory({ ...request, docType });
  if (!answer.ok) return refused('Export failed', answer.error);
  // This toast takes the place of the one about the session, so it has to say that too.
  const shortfall = cutShort && `${cutShort}, so some rows are without their full detail`;
  const summary = `Exported ${plural(answer.rowsExported, 'transaction')}${toPlace(answer.savedTo)}`;
  return saved(joinPresent([summary, shortfall, answer.notCertified], '. '));
}

function confirmDeepFields(count: number): Promise<boolean> {
  return confirmSheet({
    title: 'Fetch full detail from the bank?',
    message: `This will make ${count} live ${pluralWord(count, 'request')} to your bank (one per transaction) to add counterparty bank, SWIFT and address to each wire. It can be slow, and doing a lot at once while your bank is also open in a browser may lock the session. Export without deep fields is instant and uses stored data.`,
    confirmLabel: `Fetch ${count} & export`,
  });
}

/**
 * Works on a copy of the list and replaces rows by index, so the order and the number of rows stay
 * the same and the caller's rows are untouched. Rows are asked for one after another. When it has
 * to stop, it still answers with all rows, and `cutShort` holds the reason.
 */
async function fetchDetails({ given, say }: Job, listed: readonly BankTransaction[]) {
  const rows = [...listed];
  for (const [index, row] of listed.entries()) {
    // Without an id there is nothing to ask the bank for, so the row keeps its summary.
    if (row.id === null) continue;
    // Asked again before each row, since every fetch can use up what is left. If the answer is 0
    // on reaching the 26th of 40 rows, the first 25 have been tried and the other 15 go out as
    // summaries.
    if ((await bridge.bankRequestsToSpare(given.managedClientId)) === 0) return { rows, cutShort: KEPT_FOR_PAYMENTS };
    say(`Fetching detail ${index + 1}/${listed.length}…`);
    try {
      rows[index] = withTransferDetail(row, await bridge.bankTransactionDetail(given.managedClientId, String(row.id)));
    } catch (error) {
      // Any other error costs only this row its detail and is not reported in `cutShort`. An ended
      // session would fail the remaining rows too, so the loop stops there.
      if (!isSignedOut(error)) continue;
      complain(SESSION_EXPIRED);
      return { rows, cutShort: 'The bank session expired' };
    }
  }
  return { rows, cutShort: null };
}

/**
 * Shared by the pack and the other documents. Enriching the accounts is an extra: if it fails, the
 * accounts as given are sent and the export goes on.
 */
async function requestOf({ given, choices, range }: Job, rows: readonly BankTransaction[]): Promise<StatementRequest> {
  const { managedClientId, clientLabel, walletLabel, accountHolder, accounts, bankName, enrichAccounts } = given;
  // Passed on to `enrichAccounts`, and true just for the documents in `CERTIFYING`.
  const anew = isOneOf(choices.docType, CERTIFYING);
  return {
    managedClientId,
    format: choices.format,
    transactions: rows,
    from: range.from,
    to: range.to,
    rangeLabel: range.label,
    clientLabel,
    walletLabel,
    accountHolder,
    accounts: accounts && enrichAccounts ? await enrichAccounts(accounts, { anew }).catch(() => accounts) : accounts,
    ...(bankName && { bankName }),
  };
}

/**
 * Names at most the last two parts of the path, normally the folder and the file, to keep the
 * toast short. An empty path adds nothing to the sentence.
 */
function toPlace(path: string): string {
  return path ? ` to ${pathParts(path).slice(-2).join('/')}` : '';
}

/**
 * Like `complain`, returns a fixed answer, so that a caller can show the toast and end in one
 * `return`.
 */
function saved(words: string): true {
  toast(words);
  return true;
}

function complain(words: string): false {
  toast(words, { tone: 'error' });
  return false;
}

/**
 * A cancel is the person's own doing, so it gives false without a toast. An empty error text is
 * shown as "unknown error".
 */
function refused(lead: string, error: string): false {
  return error === 'cancelled' ? false : complain(`${lead}: ${error || 'unknown error'}`);
}
