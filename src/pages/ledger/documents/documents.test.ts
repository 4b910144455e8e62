/*
 * Fixes the rules and the exact wording that the ledger's document pages show, from what a single
 * document still needs to how a payment's chain reads. Three builders supply a document, a link
 * and a payment with nothing wrong, and each case changes just the fields it is about. Most
 * expectations compare whole sentences, so a change of wording fails here as surely as a change of
 * rule. The cases call the model functions directly and build no page elements. Matching is run
 * against scripted answers in place of real runs.
 */
import { describe, expect, test } from 'vitest';
import type { TxnCompliance } from '#core/documents/compliance/reports';
import type { StoredDocument } from '#core/documents/ingest/stored';
import type { DocumentLinkDto, LinkedDocument } from '#core/documents/links/lists';
import type { LinkRole } from '#core/documents/rows';
import type { StrictResult } from '#core/reconcile/strict';
import { READING_NOT_SET_UP } from '#shared/errors';
import { exceedsPayment } from './allocation';
import { differences } from './belongs';
import { amountLine, hosting, looseLinks, placeholderWords, railNodes, statusTitle } from './chain/model';
import { handedIn, kindToShow, matchAll, recordRowWords } from './library/model';
import { type DocumentFacts, docCounts, docDay, docNeed, docRef, groupRecords, recordNeed } from './needs';
import { confidenceMark, signalTier } from './review/model';

/**
 * The base document is read, has a valid verdict and is matched, so docNeed finds nothing to say
 * about it. The changes are spread last and win over the base, so a reason in a result comes from
 * the fields a case names.
 */
function facts(changes: Partial<DocumentFacts> = {}): DocumentFacts {
  return {
    documentType: 'invoice',
    invoiceNumber: 'A-1',
    issueDate: '2026-03-07',
    total: 100,
    aiDiscrepancies: null,
    fiscalVerdict: 'valid',
    fiscalChecks: null,
    linkedTransferId: '7',
    ...changes,
  };
}

/**
 * The base link is active, uploaded and has an address, so hosting counts it as hosted until a
 * case says otherwise. The changes go into the document, not the link; a case that needs another
 * link field spreads it over the result. All links share id 1, so the tests tell them apart by
 * role.
 */
function link(role: LinkRole, doc: Partial<LinkedDocument> = {}): DocumentLinkDto {
  return {
    id: 1,
    invoiceId: 1,
    transferId: '7',
    role,
    allocatedAmount: null,
    allocatedCurrency: null,
    status: 'active',
    supersededByInvoiceId: null,
    createdBy: 'manual',
    verifyStatus: null,
    verifyConfidence: null,
    createdAt: '2026-03-07',
    doc: {
      vendorName: 'Kalkara',
      invoiceNumber: 'A-1',
      issueDate: null,
      total: 800,
      currency: 'EUR',
      documentType: 'invoice',
      capabilityUrl: 'https://files.example/1',
      hostStatus: 'uploaded',
      hostError: null,
      hasFile: true,
      fileName: null,
      source: null,
      externalRef: null,
      vatValid: 'valid',
      vatUnread: false,
      vatReason: null,
      ...doc,
    },
  };
}

/**
 * `detail` is null, which makes statusTitle give the bare status words unless a case adds detail.
 */
function payment(status: TxnCompliance['status'], ...links: DocumentLinkDto[]): TxnCompliance {
  return { status, source: 'auto', detail: null, links };
}

describe('what a document needs', () => {
  // One failed check under a review verdict, with the given text as its detail.
  const doubt = (detail: string): Partial<DocumentFacts> => ({
    fiscalVerdict: 'review',
    fiscalChecks: [{ ok: false, severity: 'review', detail }],
  });
  const differs = (severity: string) => ({ aiDiscrepancies: [{ field: 'date', severity }] });

  // Rows with two troubles fix the order: an unreadable date or amount comes before a difference
  // from the import, and that before a VAT doubt. A total of 0 counts as read, and a low
  // difference is ignored. A short check detail is quoted, while one of 61 characters gives way to
  // a general phrase. An unmatched document is excused when it is retired, paid in cash, dismissed
  // or of the type "other", yet "other" still needs its amount, which a delivery note and a photo
  // do not.
  test.each<[Partial<DocumentFacts>, string | undefined]>([
    [{ total: null, issueDate: null, ...differs('high') }, 'the date and amount could not be read'],
    [{ total: 0 }, undefined],
    [differs('low'), undefined],
    [{ ...differs('medium'), ...doubt('No buyer') }, 'the date on the document differs from the import'],
    [doubt('No buyer'), 'No buyer — check before the VAT run'],
    [doubt('x'.repeat(61)), 'its VAT needs a look — check before the VAT run'],
    [
      { fiscalVerdict: 'review', fiscalChecks: [{ code: 'not-read', ok: false, severity: 'review' }] },
      'not read from its file yet — check before the VAT run',
    ],
    [{ linkedTransferId: null }, 'not matched to a payment yet'],
    [{ linkedTransferId: null, retired: true }, undefined],
    [{ linkedTransferId: null, paidInCash: true }, undefined],
    [{ linkedTransferId: null, withoutPayment: 'dismissed' }, undefined],
    [{ linkedTransferId: null, documentType: 'other' }, undefined],
    [{ linkedTransferId: null, documentType: 'other', total: null }, 'the amount could not be read'],
    [{ linkedTransferId: null, documentType: 'delivery_note', total: null }, undefined],
    [{ linkedTransferId: null, documentType: 'photo', total: null }, undefined],
  ])('the first rule that applies wins: %j', (changes, reason) => {
    expect(docNeed(facts(changes))?.reason).toBe(reason);
  });

  test('among the records it depends on the kind', () => {
    // The review verdict is there to show that a payslip is not held to the VAT checks: matched,
    // it needs nothing, and unmatched, it asks for the wage payment.
    const payslip = facts({ source: 'payslip', fiscalVerdict: 'review' });
    expect(recordNeed(payslip)).toBeNull();
    expect(recordNeed({ ...payslip, linkedTransferId: null })?.reason).toBe('not matched to the wage payment yet');
    // The missing total must not turn into a complaint, since a bank attachment already sits on
    // its payment.
    expect(recordRowWords(facts({ source: 'bank_attachment', total: null }))).toMatchObject({
      line: 'Bank document A-1 · kept by the bank with its payment',
      chip: { text: 'On its payment' },
    });
    const byCompany = recordRowWords({ ...payslip, linkedTransferId: null, withoutPayment: 'provider' });
    expect(byCompany).toMatchObject({
      line: expect.stringContaining('paid by the payroll company'),
      chip: { text: 'On file' },
    });
    const sale = facts({ vatDirection: 'sale', linkedTransferId: null });
    expect(recordRowWords(sale).line).toBe('Invoice A-1 · Money in · not matched to a payment in yet');
    // Handing in rewords the chip of an unmatched record, while a matched one keeps "Matched".
    expect(handedIn(recordRowWords(sale)).chip.text).toBe('Handed in');
    expect(handedIn(recordRowWords(facts({}))).chip.text).toBe('Matched');
    // The bank kind is asked for, but only sales has a record, so the choice moves to the kind
    // that has something to show.
    expect(kindToShow(groupRecords([sale]), 'bank')).toBe('sales');
  });

  test('a document without a number goes by its kind, and one without a payment counts as needing somebody', () => {
    expect(docRef(facts({ documentType: 'unknown' }))).toBe('No. A-1');
    // A number made of blanks counts as no number, so the kind is used instead.
    expect(docRef(facts({ documentType: 'statement', invoiceNumber: ' ' }), 'bank')).toBe('Statement');
    // Seen from June 2026, a day of the same year drops its year and one from 2025 keeps it. Month
    // 13, day 0 and an empty string all end as a dash.
    const days = ['2026-03-07', '2025-03-07', '2026-13-01', '2026-03-00', ''];
    expect(days.map((day) => docDay(day, '2026-06-15'))).toEqual(['7 Mar', '7 Mar 2025', '—', '—', '—']);
    const loose = facts({ linkedTransferId: null });
    // This document is both unreadable and unmatched, yet it adds one to those that need somebody:
    // with `loose` that makes 2, not 3. It is not counted as read, which leaves 2 of the 3.
    const unreadable = { ...loose, total: null, issueDate: null, invoiceNumber: null };
    expect(docCounts([facts(), loose, unreadable]).line).toBe('2 read · 1 matched to a payment · 2 need you');
    expect(docCounts([]).line).toBe('Nothing here yet');
  });
});

describe('a payment’s chain', () => {
  // No payment day is passed, so the payment step reads "made". The second row shows that a card
  // payment hides its pro-forma, the third that a payslip fills the final step, and the last that
  // an exempt payment with an invoice reads "attached" and not "not required".
  test.each<[TxnCompliance, boolean, string[]]>([
    [payment('partial', link('proforma')), false, ['Pro-forma received', 'Payment made', 'Final invoice awaiting']],
    [payment('partial', link('proforma')), true, ['Payment made', 'Receipt awaiting']],
    [payment('complete', link('payslip')), false, ['Payment made', 'Final invoice documented']],
    [payment('exempt_fee', link('invoice')), false, ['Payment made', 'Final invoice attached']],
  ])('rail %#', (record, isCard, expected) => {
    expect(railNodes(record, isCard).map(({ label, caption }) => `${label} ${caption}`)).toEqual(expected);
  });

  // The fourth and fifth rows differ only in `hasFile`: with a file the document is on its way,
  // and without one there is nothing to scan. The failed row keeps its address, because a link
  // without one never reaches the pending list.
  test.each<[TxnCompliance, string]>([
    [payment('complete'), 'Documented'],
    [payment('missing'), 'Drop the invoice here'],
    [payment('partial', link('proforma', { hostStatus: 'pending' })), 'Publishing on Tolvik Online…'],
    [payment('complete', link('invoice', { hostStatus: null, capabilityUrl: null })), 'Publishing on Tolvik Online…'],
    [
      payment('complete', link('invoice', { hostStatus: null, capabilityUrl: null, hasFile: false })),
      'No file to scan yet',
    ],
    [
      payment('complete', link('invoice', { hostStatus: 'failed', hostError: 'full' })),
      'Not published — full; retrying',
    ],
  ])('placeholder %#', (record, title) => {
    expect(placeholderWords(record, false).title).toBe(title);
  });

  test('the invoice is scanned first, and a bank attachment in the chain is not listed twice', () => {
    // The links are given out of order on purpose. Their ranks are 3, 1 and 0, so sorting has to
    // turn them round.
    const record = payment(
      'complete',
      link('proforma'),
      link('receipt', { externalRef: 'bank-att:4' }),
      link('invoice'),
    );
    expect(hosting(record).hosted.map(({ role }) => role)).toEqual(['invoice', 'receipt', 'proforma']);
    // Attachment 4 is the receipt above, by its reference "bank-att:4", so only 5 is left over.
    const attached = [4, 5].map((id) => ({ id, link_type: 'bank_attachment' as const }));
    expect(looseLinks(attached, record).map(({ id }) => id)).toEqual([5]);
  });

  test('a part payment says how much it covers', () => {
    // The payment is negative and the document positive, so the two are compared without their
    // sign. An excess of 2 on 500 is let pass, and another currency is not compared at all.
    const exceeds = (total: number, currency = 'EUR') =>
      exceedsPayment({ total, currency }, { amount: -500, currency: 'EUR' });
    expect([exceeds(800), exceeds(502), exceeds(800, 'USD')]).toEqual([true, false, false]);
    // 500 of 800 is 62.5 percent, which rounds up to 63 and so to a share of 0.63.
    expect(amountLine({ ...link('proforma'), allocatedAmount: 500 })).toEqual({
      words: '€500.00 allocated of €800.00',
      share: 0.63,
    });
    const detail = { rule: 'under-covered', covered: 120, required: 500 };
    expect(statusTitle({ ...payment('partial'), detail })).toBe(
      'Partially documented · under-covered · 120.00 of 500.00 covered',
    );
  });
});

describe('matching every document', () => {
  // Every counter starts at zero, so a run lists only the counts that matter to its row.
  const idle = { checked: 0, linked: 0, unlinked: 0, bankReceipts: 0, attachmentsDownloaded: 0, superseded: 0 };
  const run = (changes: object): StrictResult => ({
    ok: true,
    remaining: 0,
    bankSessionDead: false,
    ...idle,
    ...changes,
  });

  // In the first row a second run follows because one document remained: 2 linked and 1 bank
  // receipt make 3 matched. In the second nothing was checked while 4 remain, so repeating would
  // get no further and it stops. In the third a later error decides the words, although the first
  // run went well.
  test.each<[StrictResult[], string]>([
    [
      [run({ checked: 5, linked: 2, unlinked: 3, remaining: 1 }), run({ checked: 1, bankReceipts: 1 })],
      '3 matched · 3 left for you',
    ],
    [[run({ remaining: 4 })], '0 matched · 4 could not be checked now — try again later'],
    [[run({ checked: 1, remaining: 1 }), { ok: false, error: 'no-api-key' }], READING_NOT_SET_UP],
  ])('repeats only while it gets further %#', async (answers, expected) => {
    // Each run takes the next scripted answer. One run more than planned gets an error of its own,
    // so repeating too often shows up as wrong words rather than an endless loop.
    const { words } = await matchAll(async () => answers.shift() ?? { ok: false, error: 'one run too many' });
    expect(words).toBe(expected);
  });
});

test('a confidence is rounded before it is judged, and a signal of nothing is told from a weak one', () => {
  // 0.749 rounds to 0.75 and passes, while 0.744 rounds to 0.74 and does not. Judged unrounded,
  // both would fall below 0.75.
  expect([0.749, 0.744].map((confidence) => confidenceMark(confidence).tone)).toEqual(['ok', 'warn']);
  expect([0.85, 0.5, 0.01, 0].map(signalTier)).toEqual(['good', 'mid', 'weak', 'none']);
});

test('what differs between a document and the payment it is put on is said', () => {
  const paid = { amount: -100, currency: 'EUR', partnerName: 'Kalkara Marine', merchant: null, date: '2026-06-10' };
  const vendor = { name: 'KALKARA' } as StoredDocument['vendor'];
  const said = { total: 100.4, currency: 'EUR', vendor, issueDate: '2026-05-01' };
  // The two differ a little everywhere, by 0.40 in amount, by 40 days in date and by a longer
  // partner name, and none of it is worth a sentence.
  expect(differences(said, paid, 0.8)).toEqual([]);
  expect(differences({ ...said, total: null }, paid, 0.8)).toEqual([]);
  // Another currency is itself a difference and gives exactly one sentence, so the amounts are not
  // reported on top of it.
  expect(differences({ ...said, currency: 'USD' }, paid, 0.8)).toHaveLength(1);
  // A gap of 900 is under half a percent of these amounts and is still reported, so a tolerance by
  // percentage alone would have to be tighter than that.
  expect(differences({ ...said, total: 200_000 }, { ...paid, amount: -199_100 }, 0.8)).toHaveLength(1);
  expect(differences({ ...said, issueDate: '2025-06-10' }, paid, 0.8)).toEqual([
    'The document is dated 10 Jun 2025, and the payment 10 Jun 2026.',
  ]);
  // With 0 as the third argument the vendor is questioned too, though the same names passed at
  // 0.8. The amount is told before the vendor, and the order is part of what is expected.
  expect(differences({ ...said, total: 101 }, paid, 0)).toEqual([
    'The document is for €101.00, and the payment €100.00.',
    'The document is from “KALKARA”, and the payment says “Kalkara Marine”.',
  ]);
});
