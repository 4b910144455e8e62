/*
 * Checks what becomes of a document whose figures a person types instead of the reader giving
 * them. Each test starts signed in, with a file on disk that plays the locked PDF. Figures go in
 * through invoiceStoreTyped and are changed through invoiceSetFigures; what follows from them,
 * such as the subtotal, the document type and the mark person:typed, is read back through the
 * bridge or straight from the database.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { everyDocument } from '#core/ai-jobs/reread/documents';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { documentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { ensureFiscalCheck } from '#core/vat/fiscal-validity/pass';
import { MINUTE_MS } from '#shared/days';
import { sampleFile } from '#testing/fixtures/sample-files';
import { temporaryFolder } from '#testing/folder';
import { outboxRows } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';

/**
 * The total contains the VAT, so the subtotal comes to 120 - 20 = 100. The currency is typed in
 * lower case and stored as EUR.
 */
const FIGURES = {
  vendor: 'Port Vauban',
  invoiceNumber: 'PV-12',
  issueDate: '2026-05-04',
  total: 120,
  currency: 'eur',
  vatAmount: 20,
};

let core: Awaited<ReturnType<typeof startSignedIn>>;
let locked: string;

beforeEach(async () => {
  core = await startSignedIn({ as: 'operator', companies: ['aurelia'] });
  locked = join(temporaryFolder(), 'locked.pdf');
  writeFileSync(locked, 'a PDF with a password');
});

test('a document that the reader refuses is kept with the figures that a person types, and they stand', async () => {
  const { bridge, mcId, sandbox } = core;
  const body = { error: { type: 'invalid_request_error', message: 'The PDF specified is password protected.' } };
  sandbox.failNext('POST /v1/messages', { status: 400, body, times: 5 });
  await expect(bridge.invoiceParse(mcId, locked)).rejects.toThrow(
    'This file has a password — add a copy without it, or add its figures by hand.',
  );
  expect(await bridge.invoiceList(mcId)).toEqual([]);

  // Counted after the refusal, so that storing, correcting and storing again must all do without
  // the model.
  const asked = sandbox.model.calls.length;
  const stored = await bridge.invoiceStoreTyped(mcId, locked, FIGURES);
  expect(stored).toMatchObject({ total: 120, currency: 'EUR', subtotal: 100, vendor: { name: 'Port Vauban' } });
  const id = stored?.id ?? 0;
  await bridge.invoiceSetFigures(id, { ...FIGURES, total: 130 });
  expect(await bridge.invoiceGet(id)).toMatchObject({ total: 130, subtotal: 110, readingOlder: false });
  // Dropped again, it is the same document, and another figure is a correction.
  expect(await bridge.invoiceStoreTyped(mcId, locked, FIGURES)).toMatchObject({ id, total: 120 });
  expect(sandbox.model.calls.length).toBe(asked);

  expect(outboxRows('ai.read').at(-1)?.state).toMatchObject({ tv: 'person:typed', out: { total: 120 } });
  expect(documentRow(id)?.reader_version).toBe('person:typed');
  // One document is stored, yet everyDocument leaves it out: a new reading must not replace what a
  // person typed.
  expect(everyDocument(mcId)).toEqual([]);
});

test('a scan that a slow line never gets to the reader in time has taken too long', async () => {
  const { bridge, clock, mcId, sandbox } = core;
  const question = sandbox.hold('POST /v1/messages');
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes. Awaited here, it would block the lines that let the time pass.
  const reading = expect(bridge.invoiceParse(mcId, locked)).rejects.toThrow('took too long — try again');
  await clock.run(question.arrived);
  await clock.advance(2 * MINUTE_MS);
  await clock.run(reading);
  question.release();
});

test('figures that cannot be right are refused, and the file is not stored', async () => {
  // Each case spoils one field of a set that is otherwise valid. 30 February has the form of a
  // date but is no day, and a VAT of 121 exceeds the total of 120.
  const refusals = [
    [{ vendor: ' ' }, 'Say who the document is from.'],
    [{ issueDate: '2026-02-30' }, 'Say which day the document is dated.'],
    [{ total: 0 }, 'Type the amount like 1,250.00.'],
    [{ vatAmount: 121 }, 'The VAT is a part of the total.'],
  ] as const;
  for (const [change, why] of refusals) {
    await expect(core.bridge.invoiceStoreTyped(core.mcId, locked, { ...FIGURES, ...change })).rejects.toThrow(why);
  }
  expect(await core.bridge.invoiceList(core.mcId)).toEqual([]);
});

test('the sign of the typed total says whether the document is a credit note', async () => {
  const { bridge, mcId } = core;
  const id = (await bridge.invoiceStoreTyped(mcId, locked, { ...FIGURES, total: -120 }))?.id ?? 0;
  const stored = async () => bridge.invoiceGet(id);
  // The VAT was typed as 20 and takes the sign of the total, so the subtotal is -120 + 20 = -100.
  expect(await stored()).toMatchObject({ documentType: 'credit_note', total: -120, vatAmount: -20, subtotal: -100 });
  await bridge.invoiceSetFigures(id, { ...FIGURES, total: -120, vatAmount: -20, vendor: 'Port Camille' });
  expect(await stored()).toMatchObject({ documentType: 'credit_note', total: -120 });
  await bridge.invoiceSetFigures(id, FIGURES);
  expect(await stored()).toMatchObject({ documentType: 'invoice', total: 120, vatAmount: 20, subtotal: 100 });
  // A supplier that prints its credit notes without a minus has said by their name what they are.
  sql(
    "UPDATE parsed_invoices SET document_type = 'credit_note', parsed_json = json_set(parsed_json, '$.documentType', 'credit_note')",
  ).run();
  // The stored total was positive already while the type said credit note, so a positive 125
  // leaves the type alone. Above, the total went from -120 to 120, and the type changed with it.
  await bridge.invoiceSetFigures(id, { ...FIGURES, total: 125 });
  expect(await stored()).toMatchObject({ documentType: 'credit_note', total: 125 });
});

// Typed figures turn an unplaced document into an invoice when they carry VAT and keep the vendor.
// Without VAT, or with this other vendor, it stays as it was.
test.each([
  ['invoice', {}],
  ['other', { vatAmount: null }],
  ['other', { vendor: 'Carinska uprava' }],
])('what no reader could place is an %s with %j', async (documentType, figures) => {
  const { bridge, mcId } = core;
  const id = (await bridge.invoiceStoreTyped(mcId, locked, FIGURES))?.id ?? 0;
  sql("UPDATE parsed_invoices SET parsed_json = json_set(parsed_json, '$.documentType', 'other')").run();
  await bridge.invoiceSetFigures(id, { ...FIGURES, total: 125, ...figures });
  expect((await bridge.invoiceGet(id))?.documentType).toBe(documentType);
});

test('what was typed of a locked file stands once a readable copy comes, which tells what makes its VAT deductible', async () => {
  const { bridge, clock, mcId } = core;
  const { id: copyId, vendor, ...read } = await bridge.invoiceParse(mcId, await sampleFile());
  // Vendor, date and total agree with the copy, while the number PV-12 and the VAT stay as typed.
  const figures = { ...FIGURES, vendor: vendor.name ?? '', issueDate: read.issueDate ?? '', total: read.total ?? 0 };
  const id = (await bridge.invoiceStoreTyped(mcId, locked, figures))?.id ?? 0;
  // The typed document is the one that remains, with its number and its mark. The fiscal check has
  // to run after the merge, when what was read from the copy is at hand.
  mergeDocumentInto(id, copyId, 'the same invoice');
  await clock.run(ensureFiscalCheck(mcId));
  const { invoice_number, reader_version, fiscal_verdict } = documentRow(id) ?? expect.unreachable();
  expect([invoice_number, reader_version, fiscal_verdict]).toEqual(['PV-12', 'person:typed', 'valid']);
});
