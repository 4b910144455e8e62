/*
 * Receives the VAT requests that come over the bridge, turns their loosely typed arguments into
 * ids, text and records, and hands the work to the VAT modules. Failures travel in two ways:
 * requests wrapped in outcomeOf or written answer { ok: false, error }, while the others throw or
 * reject, so a caller must know which kind it is using. Preparing and freezing a run belong
 * together: the first leaves its preview in a map by company, and the second accepts just that
 * preview, named by its hash. Changes to a profile or a rule are followed by a new assessment, so
 * that stored answers keep up with them.
 */
import type { Operations, Sender } from '#bridge/operations';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { shownDocument } from '#core/documents/rights';
import { assertCan, assertRole, mayStillRead } from '#core/identity/access';
import { hearColleagues } from '#core/sharing/arrival';
import { recordAuthorLabel } from '#core/sharing/records/kinds';
import { scopeIds } from '#core/store/companies';
import { getOrThrow } from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { idOf, isRecord, record, text } from '#shared/values';
import type { VatType } from '#shared/vat-words';
import { assessCompany, determinationOf } from './assess';
import { type DocOverridePatch, setDocOverride } from './assess/overrides';
import { setTxnType } from './bank-rows';
import type { TxnVatClassification } from './bank-rows/record';
import {
  companyOfVatRun,
  type FrozenRunSummary,
  freezeVatRun,
  getVatRun,
  listVatRuns,
  verifyVatRun,
} from './frozen-runs';
import { exportVatRun } from './frozen-runs/files';
import { profileConfirmed } from './law/activities';
import { standardRates } from './law/countries';
import type { KnownNature } from './natures';
import { runCompanyBatches, runFiscalCheck } from './passes';
import { vatLineAnswers } from './passes/line-answers';
import { suggestVat } from './passes/suggestions';
import { getVatProfile, saveVatProfile } from './profile';
import { deriveVatProfile } from './profile/derive';
import type { VatProfileInput } from './profile/record';
import { type Supplier, setSupplierRule, UNNAMED_SUPPLIER } from './profile/supplier-rules';
import { prepareVatRun } from './runs';
import { keptAlike } from './runs/kept';
import type { ShownVatRun, VatRunPreview, VatRunSummary } from './runs/record';
import { checkTaxId } from './tax-numbers';
import { requesterFor, viesCheck } from './vies';
import { storeVies } from './vies/answers';

/**
 * On failure there is nothing but the error text, so ok has to be tested before the other fields
 * are read.
 */
type Outcome<Fields> = ({ ok: true } & Fields) | { ok: false; error: string };

/**
 * Counted in characters of the string; a longer reason is cut to this length rather than refused.
 */
const LONGEST_REASON = 500;

/** The run last prepared under each managed-client id, until it is frozen. */
const prepared = perRun(() => new Map<number, VatRunPreview>());

/** Answers a failure as a record, in place of rejecting. */
async function outcomeOf<Fields extends object>(work: () => Fields | Promise<Fields>): Promise<Outcome<Fields>> {
  try {
    // The call itself stands inside the try, so an error thrown before the first await is caught
    // like a later rejection. The fields are spread after ok, so work must not answer a field of
    // that name.
    return { ok: true, ...(await work()) };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

/**
 * For changes whose result the caller has no use for: whatever write answers is awaited and
 * dropped, and success is a bare { ok: true }.
 */
function written(write: () => unknown): Promise<Outcome<object>> {
  return outcomeOf(async () => {
    await write();
    return {};
  });
}

async function checkWithVies(mcId: number, vatId: string) {
  // No country is passed along, so one has to come out of the number itself; without it VIES is
  // not asked.
  const { normalized, country } = checkTaxId(vatId);
  if (!normalized || !country) throw new Error('Not a VAT number');
  const answer = await viesCheck(normalized, country, requesterFor(mcId));
  if (!answer) throw new Error('VIES did not answer — try again later.');
  // The normalized number comes after the spread, so the answer is stored under that form however
  // the person typed it.
  storeVies({ ...answer, vatId: normalized });
  const { valid, name, consultation, checkedAt } = answer;
  return { valid, name, consultation, checkedAt };
}

/**
 * Picks the movements that a person may still have to type. Scope outside with confidence probable
 * is one of them; outside with another confidence, or exempt, is not.
 */
function needsTyping({ scope, confidence }: TxnVatClassification): boolean {
  return scope === 'review' || (scope === 'outside' && confidence === 'probable');
}

/** A year has tens of thousands of movements, and an answer of some pages for each document. */
function forScreen({ summary, items }: VatRunPreview): ShownVatRun {
  const documents = items.documents.map(({ invoiceId, date, vendor, number, supplierVat }) => ({
    invoiceId,
    date,
    vendor,
    number,
    supplierVat,
  }));
  // The summary goes over whole, so its figures are untouched by the movements filtered out here.
  return { summary, items: { documents, transactions: items.transactions.filter(needsTyping) } };
}

/** What somebody signs with a run. */
function signedFigures({ inputsHash, returns, refunds, ecSales }: VatRunSummary): string {
  // The fixed order makes two runs comparable as plain strings. The returns, refunds and sales
  // stand beside the hash so that a change in the results alone is noticed too.
  return JSON.stringify([inputsHash, returns, refunds, ecSales]);
}

/**
 * Freezes what the person saw, or refuses. The hash must match the kept preview, and a second
 * calculation must then give the same signed figures.
 */
async function freezePrepared(mcId: number, shownHash: string): Promise<{ run: FrozenRunSummary }> {
  assertRole(mcId, 'docs.add');
  const changed = new Error('Prepare the run again — something changed since it was shown.');
  const shown = prepared().get(mcId)?.summary;
  // With no preview kept for this company the left side is undefined, which equals no text, so
  // that case is refused here as well.
  if (shown?.inputsHash !== shownHash) throw changed;
  // A second press finds nothing to keep.
  prepared().delete(mcId);
  // Colleagues' changes have to be in before the recalculation below, or the run would be frozen
  // without them. The preview is already gone by now, so a failure from here on means preparing
  // again.
  await hearColleagues(mcId);
  const preview = await prepareVatRun(mcId, shown.from, shown.to);
  if (signedFigures(preview.summary) !== signedFigures(shown)) throw changed;
  // If a run like this one is already kept, that one is answered and no second is frozen.
  return { run: keptAlike(preview) ?? (await freezeVatRun(mcId, preview, recordAuthorLabel())) };
}

/** Empty, which names no run, for one that the person may not see. */
function shownRun(given: unknown): string {
  const owner = companyOfVatRun(text(given));
  // An id without an owner is passed on as it is, and the function that looks it up decides what
  // to answer.
  return owner === null || mayStillRead(owner, 'txn.read') ? text(given) : '';
}

export const vatOperations = {
  vatStandardRates: standardRates,

  vatProfileGet: (_sender: Sender, id: number) => {
    const profile = getVatProfile(idOf(id));
    // The stored profile and the one derived now are answered side by side, unmerged; confirmed
    // speaks of the stored one.
    return { profile, derived: deriveVatProfile(idOf(id)), confirmed: profileConfirmed(profile) };
  },
  vatProfileSave: async (_sender: Sender, id: number, input: VatProfileInput & { opened?: VatProfileInput | null }) => {
    // The declared type is not enforced at run time, so the shape is checked before anything is
    // saved.
    if (!isRecord(input)) throw new Error('That is not a VAT profile.');
    assertCan(idOf(id), 'docs.add');
    const profile = saveVatProfile(getOrThrow(idOf(id)).id, input, recordAuthorLabel());
    // A new registration is one more number under which suppliers may address the company.
    for (const bank of scopeIds(idOf(id))) await runFiscalCheck(bank);
    // Comes last, so that the assessment works with the new profile and the fiscal checks just
    // redone.
    await assessCompany(idOf(id));
    return profile;
  },
  vatViesCheck: (_sender: Sender, id: number, vatId: string) => outcomeOf(() => checkWithVies(idOf(id), text(vatId))),

  vatDetermination: (_sender: Sender, documentId: number) => determinationOf(shownDocument(documentId)),
  vatSuggest: (_sender: Sender, documentId: number) => suggestVat(shownDocument(documentId)),
  vatLineAnswers: (_sender: Sender, id: number, from?: string | null, to?: string | null) =>
    vatLineAnswers(idOf(id), text(from) || undefined, text(to) || undefined),
  vatRecompute: async (_sender: Sender, id: number, options?: { resetChecks?: boolean }) => {
    // Every document may go to the AI again, which the company pays for.
    assertRole(idOf(id), 'docs.add');
    const resetChecks = Boolean(options?.resetChecks);
    // A bank whose batch is already running adds zeros and done: false, so the total is then not
    // done either.
    return runCompanyBatches(idOf(id), { resetChecks, fetchFromBank: true, askVies: true });
  },

  vatTxnTypeSet: (
    _sender: Sender,
    id: number,
    transferId: string,
    type?: VatType | '' | null,
    reason?: string | null,
  ) =>
    written(() => {
      // Stands inside written, so a missing right is answered as { ok: false } instead of
      // rejecting.
      assertCan(idOf(id), 'docs.add');
      // A reason of 600 characters keeps its first 500, and an empty one is stored as null.
      setTxnType(
        idOf(id),
        text(transferId),
        text(type),
        text(reason).slice(0, LONGEST_REASON) || null,
        recordAuthorLabel(),
      );
    }),
  vatDocOverrideSet: (_sender: Sender, documentId: number, patch: DocOverridePatch) =>
    written(() =>
      assessCompany(setDocOverride(idOf(documentId), record(patch), recordAuthorLabel()), [idOf(documentId)]),
    ),
  vatSupplierRuleSet: (
    _sender: Sender,
    id: number,
    supplier: Supplier,
    nature?: KnownNature | '' | null,
    note?: string | null,
  ) =>
    written(() => {
      assertCan(idOf(id), 'docs.add');
      const { name, vat } = record(supplier);
      // The placeholder name is enough only together with a VAT number; otherwise one rule would
      // cover unrelated suppliers that have no name.
      const isNamed = text(name).trim() && (text(vat) || name !== UNNAMED_SUPPLIER);
      if (!isNamed) throw new Error('Which supplier?');
      setSupplierRule(
        getOrThrow(idOf(id)).id,
        { name: text(name), vat: text(vat) },
        text(nature),
        text(note),
        recordAuthorLabel(),
      );
      // Returned so that written waits for it and reports its failure. A rule can touch many
      // documents, so no single one is named.
      return assessCompany(idOf(id));
    }),

  vatRunPrepare: (_sender: Sender, id: number, from: string, to: string, options?: { askVies?: boolean }) =>
    outcomeOf(async () => {
      const preview = await prepareVatRun(idOf(id), text(from), text(to), { askVies: Boolean(options?.askVies) });
      // The full preview is kept, though the screen gets a reduced one. It replaces an earlier
      // preview of the company, so just the latest can be frozen, whatever its period.
      prepared().set(idOf(id), preview);
      return { preview: forScreen(preview), kept: keptAlike(preview) };
    }),
  vatRunFreeze: (_sender: Sender, id: number, inputsHash: string) =>
    outcomeOf(() => freezePrepared(idOf(id), text(inputsHash))),
  vatRuns: (_sender: Sender, id: number) => listVatRuns(idOf(id)),
  vatRunGet: (_sender: Sender, runId: string) => {
    const run = getVatRun(shownRun(runId));
    // A run that was not found is answered as it came, without being verified.
    return run && { ...run, verification: verifyVatRun(text(runId)) };
  },
  vatRunExport: (sender: Sender, runId: string) =>
    outcomeOf(async () => {
      const folder = await host().dialogs.chooseFolder({
        parent: sender,
        title: 'Save the VAT run for the accountant',
      });
      // Closing the dialog takes the failure path too; this fixed word lets the caller tell it
      // from a real error.
      if (!folder) throw new Error('cancelled');
      return { paths: exportVatRun(shownRun(runId), folder) };
    }),
} satisfies Operations;
