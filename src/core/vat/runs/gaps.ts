/** The sentences that say why a run is not ready to be filed. */
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { joinWords, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { longMonthText } from '#shared/written-days';
import { moneyWord } from '#shared/written-money';
import type { TxnVatClassification } from '../bank-rows/record';
import { EU, lookupVatCountry } from '../law/countries';
import { checkTaxId } from '../tax-numbers';
import { freshlyCheckedNumbers } from '../vies/answers';
import type { RunInput } from './build';
import { filedByOtherRuns } from './filings';
import { keptRuns } from './kept';
import {
  countedIn,
  type Movements,
  type Period,
  type ReturnDraft,
  type RunDocument,
  type VatRunSummary,
} from './record';

const LARGE_MOVEMENT = 1000;

/** "3 documents have" and the rest of the sentence; nothing for a count of 0. */
function counted(count: number, one: string, many: string, rest: string): string[] {
  return count > 0 ? [`${plural(count, one, many)} ${rest}`] : [];
}

function profileGaps({ profile, profileConfirmed }: RunInput): string[] {
  return [
    !profileConfirmed &&
      'The company’s VAT profile (establishment, registrations, activity, right to deduct) is read from its records and has not been confirmed by a person.',
    !profile.establishment &&
      'Where the company is established is not set — the place of supply of most services it buys depends on it.',
    profile.registrations.length === 0 &&
      'The company has no VAT registration on its profile — nothing can be deducted or reclaimed.',
  ].filter((gap) => gap !== false);
}

const PREPARE_AGAIN = 'prepare that period again, keep it and correct its return.';

/** What is said of documents that other periods' returns should have, or have. */
const LATE_GAPS: Partial<
  Record<NonNullable<RunDocument['late']>, [one: string, many: string, what: string, way: string]>
> = {
  'to-correct': [
    'document with VAT to pay',
    'documents with VAT to pay',
    'came after the run of an earlier period was kept',
    PREPARE_AGAIN,
  ],
  'to-decide': [
    'document of an earlier period is',
    'documents of an earlier period are',
    'to be decided',
    'what VAT is to pay is not known before: open that period, decide it there, keep the run and correct its return.',
  ],
  corrected: [
    'document has',
    'documents have',
    'other VAT than in the kept run of an earlier period, or must be checked again',
    PREPARE_AGAIN,
  ],
  removed: ['document was', 'documents were', 'removed since the run of an earlier period was kept', PREPARE_AGAIN],
  'counted-elsewhere': [
    'document is',
    'documents are',
    'in the kept run of another period, and not counted twice',
    `if the date it has now is right, ${PREPARE_AGAIN}`,
  ],
};

/** "3 documents were removed … (March 2026 and May 2026) — prepare …": the months tell which period to open. */
function lateGaps(late: readonly RunDocument[]): string[] {
  return Object.entries(LATE_GAPS).flatMap(([kind, [one, many, what, way]]) => {
    const documents = late.filter((document) => document.late === kind);
    const days = documents.flatMap(({ date }) => date ?? []).sort();
    return counted(documents.length, one, many, `${what} (${joinWords(unique(days.map(longMonthText)))}) — ${way}`);
  });
}

function documentGaps(byStatus: VatRunSummary['byStatus'], input: RunInput): string[] {
  const { documents } = input;
  const undated = documents.filter(({ date, direction }) => !date && direction !== 'none');
  const inRun = countedIn(documents, input);
  const deducted = inRun.filter(({ status }) => isOneOf(status, ['claimable', 'refund']));
  const likeOthers = inRun.filter(({ mayRepeat }) => mayRepeat);
  const late = documents.filter((document) => document.late);
  const ofOtherRuns = filedByOtherRuns(late, input.profile, input);
  const toTell = late.filter(({ invoiceId }) => !ofOtherRuns.has(invoiceId));
  return [
    ...counted(
      byStatus['not-read'],
      'document is',
      'documents are',
      'not read from the file yet — their VAT is not determined.',
    ),
    ...counted(
      byStatus.review,
      'document needs',
      'documents need',
      'a decision (listed under “To check”) — their VAT is not counted until then.',
    ),
    ...lateGaps(toTell),
    ...counted(
      deducted.filter(({ inNextRun }) => inNextRun).length,
      'purchase',
      'purchases',
      'came after this period’s run was first kept — deducted here only if this run is kept too, and else in the next.',
    ),
    ...counted(
      inRun.filter(({ hasOtherShare }) => hasOtherShare).length,
      'purchase deducts',
      'purchases deduct',
      'another share of the VAT than in the kept run — if the company’s right to deduct has changed since, set the one of that time in its VAT profile before this run is kept.',
    ),
    ...counted(
      likeOthers.length,
      'sale looks',
      'sales look',
      `like a copy or the correction of another (${likeOthers.map(({ number, date }) => number || date).join(', ')}) — each is declared, so delete the invoice that does not stand.`,
    ),
    ...counted(undated.length, 'document has', 'documents have', 'no date — they cannot be placed in a period.'),
  ];
}

function undocumentedGap({ count, amount, currency }: Movements['undocumentedSupplies'][number]): string[] {
  const supplies = `for supplies (${moneyWord(amount, currency)})`;
  return counted(
    count,
    `payment ${supplies} has`,
    `payments ${supplies} have`,
    'no VAT document — their VAT cannot be determined or deducted.',
  );
}

function typingGaps(rows: TxnVatClassification[]): string[] {
  const unknown = rows.filter(({ type }) => type === 'unknown');
  const untyped = rows.filter(({ type, scope }) => scope === 'review' && type !== 'unknown');
  const presumed = rows.filter(
    ({ scope, confidence, amount }) =>
      scope === 'outside' && confidence === 'probable' && Math.abs(amount) >= LARGE_MOVEMENT,
  );
  return [
    ...counted(
      unknown.length,
      'incoming payment is',
      'incoming payments are',
      'of unknown nature — a sale needs the company’s invoice (VAT may be due), funding needs its agreement.',
    ),
    ...counted(
      untyped.length,
      'movement',
      'movements',
      '(group transfers, unmarked own transfers …) must be typed: funding is outside VAT, a recharge is a supply.',
    ),
    ...counted(
      presumed.length,
      'movement',
      'movements',
      'of 1,000 or more taken as outside VAT from their wording or the reader’s category — confirm them.',
    ),
  ];
}

function conversionGap({ country, currency }: ReturnDraft): string[] {
  const national = lookupVatCountry(country)?.currency;
  if (!national || national === currency) return [];
  return [
    `Documents in ${currency} go to the ${country} return: convert them to ${national} at the rate ${country} prescribes (art. 91).`,
  ];
}

export function gapsOf(input: RunInput, run: Pick<VatRunSummary, 'byStatus' | 'returns' | 'transactions'>): string[] {
  return [
    ...profileGaps(input),
    ...documentGaps(run.byStatus, input),
    ...run.transactions.undocumentedSupplies.flatMap(undocumentedGap),
    ...typingGaps(input.transactions),
    ...run.returns.flatMap(conversionGap),
    ...input.extraGaps,
  ];
}

function countStaleReadings(mcId: number, from: string, to: string): number {
  const scope = scopeSql(mcId);
  const stale = sql<number>(`
    SELECT count(*) FROM parsed_invoices
    WHERE ${scope.sql} AND vision_parsed_at IS NOT NULL AND issue_date BETWEEN ? AND ?
      AND (reader_version IS NULL
        OR (reader_version NOT IN (?, ?) AND reader_version NOT GLOB '*:no-file' AND reader_version NOT GLOB '*:failed:2'))
  `);
  return stale.pluck().get(...scope.args, from, to, READER_VERSION, TYPED_VERSION) ?? 0;
}

/** The other parties' EU numbers that have no fresh answer from VIES. */
export function uncheckedNumbers(documents: RunDocument[]): Set<string> {
  const numbers = documents.flatMap(({ direction, supplierVat, customerVat }) => {
    const { normalized, country, valid } = checkTaxId(
      { purchase: supplierVat, sale: customerVat, none: null }[direction],
    );
    return normalized && EU.has(country ?? '') && valid !== false ? [normalized] : [];
  });
  return new Set(numbers).difference(freshlyCheckedNumbers());
}

/** What should be brought up to date before a run is relied on. */
export function preconditions(primary: number, documents: RunDocument[], from: string, to: string): string[] {
  const isPart = (run: Period) => from <= run.from && run.to <= to && !(run.from === from && run.to === to);
  return [
    ...counted(
      keptRuns(primary).filter(isPart).length,
      'kept run of a part of this period is',
      'kept runs of parts of this period are',
      'in this one again — what was filed or claimed back there is not to be filed twice.',
    ),
    ...counted(
      countStaleReadings(primary, from, to),
      'document of the period was',
      'documents of the period were',
      'read by an earlier reader — read them again (VAT report → Read the rest) for the most precise answer.',
    ),
    ...counted(
      uncheckedNumbers(countedIn(documents, { from, to })).size,
      'EU VAT number of the period has',
      'EU VAT numbers of the period have',
      'not been checked with VIES in the last 90 days — run the check (it gives each a consultation number).',
    ),
  ];
}
