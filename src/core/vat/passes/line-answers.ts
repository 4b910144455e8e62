/** A short label for each bank row that says how its VAT stands. */

import { promptly, type Steps } from '#core/base/steps';
import { fromSnapshot } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { VAT_SCOPE_LABELS, type VatType } from '#shared/vat-words';
import { moneyWord } from '#shared/written-money';
import { classifyBankTxns } from '../bank-rows';
import type { TxnVatClassification } from '../bank-rows/record';
import { parseDetermination, type VatDetermination, type VatStatus } from '../determinations';
import { EARLIEST_DAY, LATEST_DAY, linkedDocuments } from '../linked-documents';

/**
 * One object may stand for many rows, so treat it as read-only: a change made for one row would
 * show in the others.
 */
export interface VatLineAnswer {
  label: string;
  /** `rose` is a refund to claim abroad; `line` is neutral. */
  tone: 'ok' | 'warn' | 'rose' | 'line';
  title: string;
}

/**
 * Words for movements outside VAT. A type missing here reads “not a supply”, so a new type needs
 * an entry just when that would mislead.
 */
const OUTSIDE: Partial<Record<VatType, string>> = {
  own_transfer: 'own transfer',
  own_funds: 'own funds',
  intra_group: 'group',
  capital_contribution: 'capital',
  owner_funding: 'owner',
  owner_withdrawal: 'owner',
  dividend: 'dividend',
  shareholder_loan: 'loan',
  director_loan: 'loan',
  intercompany_loan: 'loan',
  loan: 'loan',
  payroll: 'payroll',
  payroll_settlement: 'payroll',
  tax_payment: 'tax',
  vat_payment: 'VAT paid',
  vat_refund: 'VAT refund',
  deposit: 'deposit',
  apa: 'APA',
  insurance_claim: 'claim',
  cash_withdrawal: 'cash',
  public_fee: 'public fee',
};

/**
 * The same for exempt movements; a type without an entry reads “exempt”.
 */
const EXEMPT: Partial<Record<VatType, string>> = {
  bank_fee: 'bank charges',
  fx: 'exchange',
  interest: 'interest',
  insurance_premium: 'insurance',
};

/** Of several documents, the one that most needs a person speaks for the payment. */
const MOST_PRESSING_FIRST: VatStatus[] = ['not-read', 'review', 'refund', 'claimable', 'output'];

function answer(label: string, tone: VatLineAnswer['tone'], title: string): VatLineAnswer {
  // An empty country leaves two spaces in a label: “Sale ·  VAT” becomes “Sale · VAT”. The first
  // such gap is closed and no other, which is enough for labels with one optional part.
  return { label: label.replace('  ', ' '), tone, title };
}

function documentAnswer({
  status,
  summary,
  review,
  totals,
  currency,
  registration,
  supplierCountry,
}: VatDetermination): VatLineAnswer {
  // The registration under which the VAT is declared goes before the supplier's country; with
  // neither, the label has no country.
  const country = registration?.country ?? supplierCountry ?? '';
  // The sign is dropped, so a credit shows the same figure as a charge. Whole amounts lose their
  // decimals: 120.00 reads 120, while 120.50 stays.
  const amount = (value: number) => moneyWord(Math.abs(value), currency ?? 'EUR').replace(/\.00$/, '');
  switch (status) {
    case 'not-read':
      return answer('Not read yet', 'warn', summary);
    case 'review':
      // The label has room for no reason, so the first one goes into the title, or the summary
      // when none is given.
      return answer('To check', 'warn', review[0] ?? summary);
    case 'refund':
      // Here the supplier's country goes first, unlike above, because a refund is claimed in the
      // state that charged the VAT.
      return answer(`Refund · ${supplierCountry ?? country} ${amount(totals.refundable)}`, 'rose', summary);
    case 'claimable':
      return answer(`Deductible · ${country} ${amount(totals.deductibleInReturn)}`, 'ok', summary);
    case 'output':
      return answer(`Sale · ${country} VAT`, 'ok', summary);
    case 'not-recoverable':
      return answer(joinPresent(['Not recoverable', supplierCountry]), 'line', summary);
    default:
      return answer('No VAT', 'line', summary);
  }
}

/**
 * The scope of the movement decides first. Linked documents are looked at just for a scope other
 * than outside, exempt and review, so a document on an own transfer does not change its label.
 */
function rowAnswer(
  { direction, scope, type, reason, evidenceNeeded }: TxnVatClassification,
  documents: VatDetermination[],
): VatLineAnswer {
  const scopeLabel = VAT_SCOPE_LABELS[scope];
  if (scope === 'outside') {
    // A neutral direction outweighs the type, since no money moved whatever the type says.
    const what = direction === 'neutral' ? 'no money moved' : (OUTSIDE[type] ?? 'not a supply');
    return answer(`${scopeLabel} · ${what}`, 'line', reason);
  }
  if (scope === 'exempt') return answer(`${scopeLabel} · ${EXEMPT[type] ?? 'exempt'}`, 'line', reason);
  if (scope === 'review') return answer(scopeLabel, 'warn', reason || 'Say what this movement is for VAT');
  // Sorts the documents by urgency and takes the first. With one claimable and one in review, the
  // review speaks. If no status is in the list, as when all are not-recoverable, the default takes
  // the first document as stored.
  const [leading = documents[0]] = MOST_PRESSING_FIRST.flatMap((status) =>
    documents.filter((one) => one.status === status),
  );
  if (leading) return documentAnswer(leading);
  // Without a document, a sale is a warning because the company itself has to issue the invoice;
  // other rows stay neutral.
  if (type === 'sale') return answer('Sale · invoice needed', 'warn', 'A sale needs its issued invoice');
  return answer('VAT · no document', 'line', evidenceNeeded ? `Needs ${evidenceNeeded}` : 'No VAT document linked yet');
}

/** Reading more than these is a step of its own. */
const MANY_DOCUMENTS = 1000;

function* lineAnswers(mcId: number, from: string, to: string): Steps<Record<string, VatLineAnswer>> {
  const stored = linkedDocuments<{ body: string }>(
    mcId,
    'v.body',
    'JOIN vat_determinations v ON v.invoice_id = d.id',
    from,
    to,
  );
  // A stored body that yields no determination is left out, so a row with nothing else counts as
  // having no document.
  const documentsOf = (transferId: string) =>
    (stored.get(txnKey(mcId, transferId)) ?? []).flatMap(({ body }) => parseDetermination(body) ?? []);

  // Most rows have one of a few answers, and the bridge sends a shared record only once.
  const distinct = new Map<string, VatLineAnswer>();
  const answers = new Map<string, VatLineAnswer>();
  if (stored.size > MANY_DOCUMENTS) yield;
  yield* classifyBankTxns(mcId, from, to, (row) => {
    const found = rowAnswer(row, documentsOf(row.transferId));
    const shared = getOrCreate(distinct, `${found.label}\n${found.title}`, () => found);
    answers.set(row.transferId, shared);
  });
  return Object.fromEntries(answers);
}

/** By transfer id, for the rows of this one bank. */
export function vatLineAnswers(
  mcId: number,
  from = EARLIEST_DAY,
  to = LATEST_DAY,
): Promise<Record<string, VatLineAnswer>> {
  return promptly(fromSnapshot(lineAnswers(mcId, from, to)));
}
