/** Everything that the accountant files a period from, in one dated folder. What cannot be made is listed with why. */
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '#core/base/background';
import { ensureDir, inChosenFolder, removePath } from '#core/base/files';
import { host } from '#core/base/host';
import { hasRole } from '#core/identity/access';
import { assertHasArrived, hearColleagues } from '#core/sharing/arrival';
import { entityMcIds } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { freezeVatRun, listVatRuns, wasLook } from '#core/vat/frozen-runs';
import { exportVatRun, RUN_ID } from '#core/vat/frozen-runs/files';
import { EU } from '#core/vat/law/countries';
import { prepareVatRun } from '#core/vat/runs';
import { keptAlike } from '#core/vat/runs/kept';
import { errorText } from '#shared/errors';
import { joinPresent, plural } from '#shared/text';
import { texts } from '#shared/values';
import type { BUNDLE_KIND } from '#shared/vat-words';
import { companyStatementRequest } from '../company-statement';
import { exportToPath, type SavedDocument } from '../export';
import { assertSeesTransactions } from '../export/steps';
import type { StatementRequest } from '../records';
import { assertPeriod, buildTaxPack } from '../tax-pack';
import { UNKNOWN } from '../tax-pack/countries';
import type { TaxPack, TaxPackCountry } from '../tax-pack/records';
import { coveringMail } from './covering-mail';
import { getAccountant } from './index';

const LABEL_MAX = 40;
const NOT_KEPT = 'Nobody has kept the VAT run of this period yet, which takes the right to add documents';

export interface BundleArguments
  extends Pick<StatementRequest, 'from' | 'to' | 'rangeLabel' | 'clientLabel' | 'accountHolder' | 'accounts'> {
  /** When there are none: the home country, and every country that has an invoice. */
  countries?: readonly string[];
  /** The rows of a one-bank company's statement. */
  transactions?: StatementRequest['transactions'];
  /** The folder is opened unless this is false. */
  reveal?: boolean;
}

/**
 * What a made and a skipped document have in common. A made one adds a path and a skipped one a
 * reason, and prepareBundle sorts its results by which of the two is there.
 */
interface BundleItem {
  kind: keyof typeof BUNDLE_KIND;
  country: string | null;
}

export interface BundleFile extends BundleItem, Omit<SavedDocument, 'savedTo'> {
  path: string;
  /** What whoever files from it should know. */
  note?: string;
}

export interface SkippedItem extends BundleItem {
  reason: string;
}

export interface BundleContents {
  files: BundleFile[];
  skipped: SkippedItem[];
}

export interface AccountantBundle extends BundleContents {
  folder: string;
  /** The covering e-mail; null when the accountant has no address. */
  mailto: string | null;
}

/**
 * A document that can be printed but is not yet. It has no reason, which is how the printing loop
 * knows it from a SkippedItem.
 */
interface PlannedDocument extends BundleItem {
  /** How its file's name begins. */
  name: string;
  request: StatementRequest;
}

/**
 * Makes the label fit for a folder and a file name. Everything but ASCII letters, digits,
 * underscores, spaces and hyphens goes, so a slash cannot add a folder level; then each run of
 * spaces becomes one hyphen. "March 2025" gives "March-2025", and "Q1/2025" gives "Q12025".
 */
function safeLabel(rangeLabel: string): string {
  const words = rangeLabel.replace(/[^\w -]/g, '');
  return words.replace(/\s+/g, '-').slice(0, LABEL_MAX);
}

/**
 * Decides whether a country of the pack gets its own document.
 */
function isWanted({ country, isHome, register, missing }: TaxPackCountry, asked: readonly string[]): boolean {
  // Rows without a known country are gathered under UNKNOWN. When there are none, its pack would
  // be empty, so it is left out even if it was asked for.
  if (country === UNKNOWN && register.length + missing.length === 0) return false;
  // A list of countries replaces the default instead of adding to it: with ["DE"] asked, a home
  // country of MT gets no pack.
  return asked.length > 0 ? asked.includes(country) : isHome || register.length > 0;
}

/**
 * One request for each wanted country. The period and the version and date of the knowledge base
 * are copied from the whole pack into each entry, as every country is printed as a document of its
 * own.
 */
function planTaxPacks(base: StatementRequest, pack: TaxPack, asked: readonly string[]): PlannedDocument[] {
  const { from, to, kbVersion, kbAsOf } = pack;
  return pack.countries
    .filter((entry) => isWanted(entry, asked))
    .map((entry) => ({
      kind: 'tax_pack',
      country: entry.country,
      name: `Tax pack ${entry.country}`,
      request: { ...base, docType: 'tax_pack', taxPack: { ...entry, from, to, kbVersion, kbAsOf } },
    }));
}

/**
 * The worksheet is made for an EU home country only. A missing home or one outside the EU, such as
 * CH, becomes a skipped item with its reason, so the accountant reads why there is none.
 */
function planVatReturn(base: StatementRequest, home: string | null): PlannedDocument | SkippedItem {
  const item: BundleItem = { kind: 'vat_return', country: home };
  if (!home) return { ...item, reason: 'Home jurisdiction not set on the account' };
  if (!EU.has(home)) return { ...item, reason: `No return worksheet for ${home} (EU27 only)` };
  const request: StatementRequest = { ...base, docType: 'vat_return', vatReturnCountry: home };
  return { ...item, name: `VAT return worksheet ${home}`, request };
}

/** A company with one bank issues its statement by itself, so without its rows there is none to miss. */
function planStatement(
  base: StatementRequest,
  { transactions, accounts }: BundleArguments,
): (PlannedDocument | SkippedItem)[] {
  const item: BundleItem = { kind: 'bank_statement', country: null };
  // With several banks the rows are gathered by companyStatementRequest, and those in the
  // arguments are not used. With one bank the caller has to pass them.
  if (entityMcIds(base.managedClientId).length > 1) {
    const request = companyStatementRequest(base);
    if (request.transactions.length > 0) return [{ ...item, name: 'Company statement', request }];
    return [{ ...item, reason: 'No transactions in this period across the company’s banks' }];
  }
  if (!transactions?.length) return [];
  return [{ ...item, name: 'Bank statement', request: { ...base, docType: 'bank', transactions, accounts } }];
}

/**
 * Plans without printing anything. The base request has no transactions and no accounts; the
 * planners spread it and add what their own type needs. The order here is the order of the files
 * in the covering mail.
 */
function planDocuments(mcId: number, pack: TaxPack, args: BundleArguments): (PlannedDocument | SkippedItem)[] {
  const base: StatementRequest = {
    managedClientId: mcId,
    format: 'pdf',
    transactions: [],
    accounts: [],
    from: pack.from,
    to: pack.to,
    rangeLabel: pack.rangeLabel,
    clientLabel: args.clientLabel,
    accountHolder: args.accountHolder,
  };
  return [
    ...planTaxPacks(base, pack, texts(args.countries)),
    { kind: 'vat_statement', country: null, name: 'VAT statement', request: { ...base, docType: 'vat' } },
    planVatReturn(base, pack.homeCountry),
    ...planStatement(base, args),
  ];
}

/**
 * Prints one document to the given path. An export that answers with an error becomes a skipped
 * item, so the other documents are still made.
 */
async function printDocument(planned: PlannedDocument, path: string): Promise<BundleFile | SkippedItem> {
  const { kind, country, request } = planned;
  const outcome = await exportToPath(request, path, { savedTo: path, files: [path] });
  if (!outcome.ok) return { kind, country, reason: outcome.error };
  // Takes out the success flag and renames the saved path; what is left over is what BundleFile
  // takes from SavedDocument.
  const { ok: _ok, savedTo, ...seal } = outcome;
  return { kind, country, path: savedTo, ...seal };
}

/** Their files have other ids in their names, and would be taken for a second return. What a person has put there stays. */
function removeEarlierRuns(folder: string, runId: string, paths: readonly string[]): void {
  const own = paths.map((path) => basename(path));
  // A file belongs to an earlier run when its name, with the id in it exchanged for the current
  // one, is a name that this run has just written. If this run wrote "B.json", then "A.json" of
  // run A turns into "B.json" and goes, while a person's "notes.txt" matches nothing and stays.
  const earlier = readdirSync(folder).filter(
    (name) => !own.includes(name) && own.includes(name.replace(RUN_ID, runId)),
  );
  for (const name of earlier) inChosenFolder(() => removePath(join(folder, name)));
}

/**
 * Puts the VAT run of the period into the folder, and keeps one first if there is none like it.
 * Errors are caught and become a skipped item, so a run that fails does not stop the rest of the
 * bundle.
 */
async function vatRunOf(mcId: number, { from, to }: BundleArguments, folder: string): Promise<BundleContents> {
  const item: BundleItem = { kind: 'vat_run', country: null };
  try {
    const prepared = await prepareVatRun(mcId, from, to);
    // A kept run that is like the prepared one is used again, so making the same bundle twice does
    // not keep a second run.
    const kept = keptAlike(prepared);
    // A run that is kept settles which return each document counts in.
    if (!kept && !hasRole(mcId, 'docs.add')) return { files: [], skipped: [{ ...item, reason: NOT_KEPT }] };
    // Looked up before the new run is frozen, as that one has the same period and could otherwise
    // be found here as its own predecessor. Runs that were just a look do not count.
    const maybeFiled = listVatRuns(mcId).find((other) => other.from === from && other.to === to && !wasLook(other));
    const run = kept ?? (await freezeVatRun(mcId, prepared, 'accountant bundle'));
    const { runId, signature, gaps, inputsHash } = run;
    const paths = exportVatRun(runId, folder);
    // Comes after the export, since the names just written are what earlier files are compared
    // with.
    removeEarlierRuns(folder, runId, paths);
    // One path stands for the whole run: its JSON file, else the first file written, else the
    // folder.
    const path = paths.find((each) => each.endsWith('.json')) ?? paths[0] ?? folder;
    // The note gives the number of gaps and quotes just the first; the run itself lists them.
    const open = plural(gaps.length, 'thing was not ready and is', 'things were not ready and are');
    const notes = [
      !kept && maybeFiled && `it takes the place of ${maybeFiled.runId}: if that was filed, correct the return`,
      gaps.length > 0 && `${open} listed in the run (${gaps[0]})`,
    ];
    // Conditions that do not hold are left out of the text, and an empty text becomes undefined so
    // that the file has no note at all.
    const note = joinPresent(notes, '; ') || undefined;
    return {
      files: [{ ...item, path, ref: runId, hash: inputsHash, signed: signature !== null, note }],
      skipped: [],
    };
  } catch (error) {
    return { files: [], skipped: [{ ...item, reason: errorText(error) || 'the VAT run could not be prepared' }] };
  }
}

/**
 * Checks the client, the right to see transactions and the period before it creates a folder. Then
 * it exports the VAT run, builds the tax pack, prints the documents one after another and writes
 * the mail. A document that cannot be made is reported in skipped, while a failed check rejects
 * the whole call.
 */
export async function prepareBundle(mcId: number, args: BundleArguments): Promise<AccountantBundle> {
  const client = managed.get(mcId);
  if (!client) throw new Error('Unknown client');
  assertSeesTransactions(mcId);
  assertHasArrived(mcId);
  await hearColleagues(mcId);
  const { from, to, rangeLabel } = args;
  // They name the folder, too.
  assertPeriod(from, to);
  const label = safeLabel(rangeLabel);
  // The same period and label lead to the same folder, so a second bundle lands on top of the
  // first. That is why files of earlier VAT runs have to be removed.
  const folder = ensureDir(managed.clientFolder(mcId, 'accountant', `${from}_${to}_${label}`));

  // First, as the papers say what is in no kept run yet.
  const run = await vatRunOf(mcId, args, join(folder, 'VAT run'));
  const pack = await buildTaxPack(mcId, from, to, rangeLabel);
  const results: (BundleFile | SkippedItem)[] = [];
  for (const each of planDocuments(mcId, pack, args)) {
    // An item that was skipped while planning passes through unchanged; the others are printed.
    // Tax packs have their country in the name, so they do not overwrite each other.
    results.push('reason' in each ? each : await printDocument(each, join(folder, `${each.name} — ${label}.pdf`)));
  }
  // The VAT run leads the files but ends the skipped items, and the mail lists both in this order.
  const contents = {
    files: [...run.files, ...results.filter((result) => 'path' in result)],
    skipped: [...results.filter((result) => 'reason' in result), ...run.skipped],
  };

  // An empty client label falls back to the client's own label, too, hence || and not ??.
  const labels = { rangeLabel, clientLabel: args.clientLabel || client.label };
  const mailto = coveringMail(getAccountant(mcId), labels, contents);
  // Comes last, so that the folder is complete when it opens.
  if (args.reveal !== false) await attempt('[export] opening the bundle', () => host().shell.openPath(folder));
  return { folder, ...contents, mailto };
}
