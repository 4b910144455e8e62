/*
 * These tests run the fetch and the search through the bridge against a sandboxed network service
 * and a real store. Each starts from the same scene: one company has paid another, and the payment
 * names an invoice that the payee issued on the service. They check the returned counts together
 * with the rows or log lines left behind, since a failed download shows only in the log.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { db, sql } from '#core/store/db';
import { invoicePdf } from '#sandbox/model/samples';
import { addPayment } from '#testing/fixtures/documents';
import { column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA, HOLDING } from '#testing/sync-log';

/**
 * The slash shows that the number is cleaned for the file name but kept whole in the data.
 */
const NUMBER = 'INV/2026-7';

/**
 * Sets up a move with only its paying side filled in, so that the payer is the one to get the
 * document. The PDF is a parameter, so that a test can have the service hand out a bad file.
 */
async function startWithMove(pdf: Uint8Array) {
  const core = await startSignedIn({ companies: ['aurelia', 'holding'] });
  const facts = { currency: 'EUR', issueDate: '2026-06-01', total: 1200.5, number: NUMBER };
  core.sandbox.network.issuedInvoices.issue({ ...facts, issuerUid: HOLDING, clientUid: AURELIA, pdf });
  addPayment(core.mcId, 't1', -1200.5);
  insertRow('internal_transfers', {
    kind: 'external',
    out_mc: core.mcId,
    out_transfer_id: 't1',
    amount: 1200.5,
    currency: 'EUR',
    date: '2026-06-10',
    reference: NUMBER,
    matched_by: 'reference',
  });
  return core;
}

test('the invoice that a move names is fetched once, linked and found by its number', async () => {
  const { bridge, mcId } = await startWithMove(await invoicePdf());
  expect(await bridge.issuedInvoicesFetch(mcId)).toEqual({ asked: 1, found: 1, stored: 1, error: null });
  const linked = sql(
    'SELECT source, linked_transfer_id, file_path FROM parsed_invoices JOIN internal_transfers ON doc_invoice_id = parsed_invoices.id',
  );
  expect(linked.all()).toEqual([
    {
      source: 'network_invoice',
      linked_transfer_id: 't1',
      file_path: expect.stringMatching(/-network-INV_2026-7\.pdf$/),
    },
  ]);
  // The move has its document by now, so it is no longer among the wanted ones and nothing is
  // asked.
  expect(await bridge.issuedInvoicesFetch(mcId)).toMatchObject({ asked: 0 });
  // The query is untidy on purpose: the spaces are trimmed, -1200.499 loses its sign and rounds to
  // 1200.5, and the currency is put in upper case.
  expect(
    await bridge.linksSearchInvoices(mcId, { number: ` ${NUMBER} `, amount: -1200.499, currency: 'eur' }),
  ).toMatchObject([{ id: 1, invoice_number: NUMBER, total: 1200.5, note: 'EUR · Halcyon Holdings Ltd' }]);
});

test('the other company that the move went to gets the invoice too', async () => {
  const { bridge, mcId, mcIdOf } = await startWithMove(await invoicePdf());
  const payee = mcIdOf('holding');
  addPayment(payee, 't2', 1200.5);
  // Turns the move into a pair with both sides known, so that there is a second company to share
  // the document with.
  sql("UPDATE internal_transfers SET kind = 'inter-company', in_mc = ?, in_transfer_id = 't2'").run(payee);
  await bridge.issuedInvoicesFetch(mcId);
  // The payee's link is looked for only once background work has settled.
  await backgroundIdle();
  expect(column('SELECT managed_client_id FROM document_links')).toEqual([mcId, payee]);
});

test('nothing is filed for a person who may not add documents', async () => {
  const { bridge, mcId } = await startWithMove(await invoicePdf());
  // Leaves reading rights only, so the run stops before the move is counted as asked.
  db().exec(`UPDATE account_access SET abilities = '["docs.read", "txn.read"]'`);
  expect(await bridge.issuedInvoicesFetch(mcId)).toMatchObject({ asked: 0, stored: 0 });
});

test('a failed lookup, an answer that is no PDF and a foreign address store nothing', async () => {
  // The file begins with the PDF mark but has 499 bytes, one below the smallest size accepted, so
  // it is the length that gets it refused.
  const { bridge, mcId, sandbox, logText } = await startWithMove(Buffer.from('%PDF-'.padEnd(499)));
  sandbox.failNext('POST /invoices/resolve', { status: 503 });
  expect(await bridge.issuedInvoicesFetch(mcId)).toMatchObject({ found: 0, error: 'invoice resolve HTTP 503' });
  // The prepared 503 is used up, so this lookup succeeds and the download is what fails. That
  // leaves error null.
  expect(await bridge.issuedInvoicesFetch(mcId)).toEqual({ asked: 1, found: 1, stored: 0, error: null });
  expect(logText()).toContain(`${NUMBER}: not a PDF`);

  const results = [
    { reference: NUMBER, invoice_id: 1, invoice_number: NUMBER, pdf_url: 'https://elsewhere.example/1.pdf' },
  ];
  // Despite its name, the helper here supplies a successful answer, whose PDF address lies outside
  // the service.
  sandbox.failNext('POST /invoices/resolve', { status: 200, body: { data: { results } } });
  expect(await bridge.issuedInvoicesFetch(mcId)).toMatchObject({ found: 1, stored: 0 });
  expect(logText()).toContain('not a Tolvik Online address');
});
