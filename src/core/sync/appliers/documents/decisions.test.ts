/*
 * Plays entries from a colleague's device into a fresh store and checks what the document rows,
 * payment links and recorded decisions look like afterwards. A typical case adds papers, lets
 * `consolidateNow` fold likenesses, and hands `receive` an entry body under `qz:doc:<hash>`, which
 * ends in `applyDoc`. That routes the body to the paper's own row or to its keeper, and may first
 * take a fold apart. Entries build on each other, since each is applied as a change from the body
 * before it, so the order of the calls is part of what a case tests.
 */
import { expect, test } from 'vitest';
import { consolidateNow } from '#core/documents/consolidate';
import { dismissDocument, linkDocument, unlinkAllForInvoice } from '#core/documents/links';
import { listLinksForInvoice } from '#core/documents/links/lists';
import { documentRow } from '#core/documents/rows';
import { rememberServerDevice } from '#core/network/registry';
import { docState } from '#core/sharing/outbox/hooks/documents';
import { sql } from '#core/store/db';
import { SECOND_MS } from '#shared/days';
import { addDocument } from '#testing/fixtures/documents';
import { startWithLog } from '#testing/fixtures/log';
import { addBank, column, insertRow } from '#testing/fixtures/store';

/** The lowest hash stays when two papers are folded. */
const KEPT = { file_hash: '0'.repeat(64), content_sha256: '0'.repeat(64) };

/**
 * Links that an invoice has taken over count too: the pro forma case expects its payment here,
 * though `writeTakenOver` stores that link as superseded.
 */
const paymentsOf = (id: number) => listLinksForInvoice(id).map(({ transferId }) => transferId);

test('a document that a colleague has separated comes out of the one into which this device folded it', async () => {
  const { mcId, receive } = await startWithLog();
  const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
  const kept = addDocument(mcId, { ...invoice, ...KEPT });
  const other = addDocument(mcId, { ...invoice, source: 'bank_attachment' });
  // Read before the fold, because the row of the folded paper is gone afterwards and its hash is
  // what the entry is filed under.
  const sha256 = documentRow(other)?.file_hash;
  linkDocument(other, 't');
  await consolidateNow();
  expect([documentRow(other), paymentsOf(kept)]).toEqual([null, ['t']]);

  // A separation concerns no payment. `namedDecisions` skips an 'unlinked' without a transfer and
  // any other decision that has one.
  const decisions = [{ transfer_id: null, decision: 'separate' }];
  receive('doc', `qz:doc:${sha256}`, {
    sha256,
    vault_uid: 'theirs',
    links: [{ transfer_id: 't', role: 'invoice', by: 'manual' }],
    decisions,
  });
  // The entry carries no vendor, so the name shows that the old row was restored under its old id,
  // while the uid is taken over from the colleague.
  expect(documentRow(other)).toMatchObject({ vendor_name: 'Harbour Supplies Ltd', vault_uid: 'theirs' });
  expect([paymentsOf(other), paymentsOf(kept)]).toEqual([['t'], []]);
  // The papers still look alike. Without the recorded decision the next pass would fold them
  // again.
  expect((await consolidateNow()).merged).toBe(0);
});

test('papers that a colleague takes apart have the payments that each one’s entry names, also if they were linked as one', async () => {
  const { mcId, receive } = await startWithLog();
  // `applyDoc` hands an entry to the keeper only if `mayBeService` is false for it, and the
  // entries for the folded paper below have to go that way.
  rememberServerDevice({ qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) });
  const papers = [KEPT, {}].map((own) => addDocument(mcId, { invoice_number: '2026-17', ...own }));
  const keys = papers.map((id) => documentRow(id)?.file_hash);
  const told = (index: number, payments: string[], state: object = {}) => {
    const links = payments.map((transfer_id) => ({ transfer_id, role: 'invoice', by: 'manual' }));
    receive('doc', `qz:doc:${keys[index]}`, { sha256: keys[index], links, ...state });
  };
  await consolidateNow();
  told(1, ['t', 'u']);
  told(0, ['t', 'u', 'v']);
  // The log has not heard of this link. `takeApart` compares just the payments that some entry
  // names, here t, u and v, so 'here' is left alone.
  linkDocument(papers[0] ?? 0, 'here');
  // The keeper's own entry now drops t and u, but the folded paper's entry still names them. After
  // the separation each paper is measured by its own entry: v for the first, t and u for the
  // second.
  told(0, ['v']);
  told(1, ['t', 'u'], { decisions: [{ transfer_id: null, decision: 'separate' }] });
  expect(papers.map(paymentsOf)).toEqual([
    ['v', 'here'],
    ['t', 'u'],
  ]);
});

test('a pro forma that was taken off its payment is paid by it once a colleague’s invoice has taken that over', async () => {
  const { mcId, receive } = await startWithLog();
  const proforma = addDocument(mcId, { document_type: 'proforma', ...KEPT });
  const told = (state: object) =>
    receive('doc', `qz:doc:${KEPT.file_hash}`, { sha256: KEPT.file_hash, links: [], ...state });
  told({ decisions: [{ transfer_id: 't', decision: 'unlinked' }] });
  // This body names no decisions, which by itself takes none back. The person's link under
  // `taken_over` lifts the 'unlinked', and that must happen before the links are written, as
  // `writeTakenOver` skips a payment that is kept off.
  told({ taken_over: [{ transfer_id: 't', role: 'proforma', by: 'manual' }] });
  expect(paymentsOf(proforma)).toEqual(['t']);
});

test('a folded paper of which the service tells once more is soon folded again, though it has no reading', async () => {
  const { core, mcId, receive } = await startWithLog();
  const kept = addDocument(mcId, { invoice_number: '2026-17', ...KEPT });
  const copy = documentRow(addDocument(mcId, { invoice_number: '2026-17' })) ?? expect.unreachable();
  await consolidateNow();
  // Taken from the copy before it was folded, so that the row made from the entry resembles the
  // keeper closely enough to be folded once more.
  const { file_hash: sha256, vendor_name: vendor, invoice_number, issue_date, total, currency, document_type } = copy;
  const said = { vendor, invoice_number, issue_date, total, currency, document_type };
  receive('doc', `qz:doc:${sha256}`, { sha256, ...said, links: [] });
  // Folding is not immediate here; moving the test clock on lets the scheduled work run.
  await core.clock.advance(5 * SECOND_MS);
  expect(column('SELECT id FROM parsed_invoices')).toEqual([kept]);
});

test('a document that was imported without a file gets the one that a colleague has added', async () => {
  const { mcId, receive } = await startWithLog();
  const imported = { source: 'xero_csv', file_hash: 'xero:1', file_path: '', download_status: null } as const;
  const id = addDocument(mcId, { ...imported, vault_uid: 'u-1' });
  const sha256 = 'a'.repeat(64);
  // The hash matches nothing in the store, as the import had 'xero:1' in its place. The shared
  // `vault_uid` is what ties the entry to the row, so no second row may appear.
  receive('doc', `qz:doc:${sha256}`, { sha256, vault_uid: 'u-1', name: 'KM-1.pdf', links: [] });
  expect(sql('SELECT id, content_sha256, file_name, download_status FROM parsed_invoices').raw().all()).toEqual([
    [id, sha256, 'KM-1.pdf', 'pending'],
  ]);
});

test.each([
  ['copy', 'told of before'],
  ['copy', 'new to the log'],
  ['keeper', 'told of before'],
] as const)(
  'a new device that has folded two papers takes out what a colleague had separated: the %s, %s',
  async (which, history) => {
    const { mcId, receive } = await startWithLog();
    const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
    const papers = [KEPT, { source: 'bank_attachment' } as const].map((own) =>
      addDocument(mcId, { ...invoice, ...own }),
    );
    const keys = papers.map((id) => documentRow(id)?.file_hash);
    // Compared at the end: a restored paper must get back the time of its old reading, and not
    // count as unread or newly read.
    const readings = papers.map((id) => documentRow(id)?.vision_parsed_at);
    await consolidateNow();
    const told = (key: unknown, state: object = {}) =>
      receive('doc', `qz:doc:${key}`, { sha256: key, links: [], ...state });
    // Gives both papers an earlier body in the log, without decisions. In the other case the
    // separation is the first that the log hears of them.
    if (history === 'told of before') for (const key of keys) told(key);
    told(keys[which === 'copy' ? 1 : 0], { decisions: [{ transfer_id: null, decision: 'separate' }] });
    await consolidateNow();
    const rows = sql('SELECT file_hash AS key, vision_parsed_at AS read FROM parsed_invoices ORDER BY id').all();
    expect(rows).toEqual(keys.map((key, index) => ({ key, read: readings[index] })));
  },
);

test('a device that joined the company after a fold gets the paper that a colleague then separates', async () => {
  const { mcId, receive } = await startWithLog();
  rememberServerDevice({ qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) });
  const kept = addDocument(mcId, KEPT);
  const sha256 = 'a'.repeat(64);
  // The vault brings what a paper is called, and not the fold.
  insertRow('document_aliases', { managed_client_id: mcId, ref: `qz:doc:${sha256}`, invoice_id: kept, reason: '' });
  const told = (key: string, state: object) => receive('doc', `qz:doc:${key}`, { sha256: key, links: [], ...state });
  const links = [{ transfer_id: 't', role: 'invoice', by: 'manual' }];
  told(sha256, { links });
  told(KEPT.file_hash, { links });
  expect([column('SELECT id FROM parsed_invoices'), paymentsOf(kept)]).toEqual([[kept], ['t']]);

  // The keeper's entry gives up t, yet t stays on the keeper while the alias stands, because the
  // other paper's entry still names it.
  told(KEPT.file_hash, {});
  // There is no fold to undo. `forgetAlias` deletes the alias, so `keeperOf` no longer finds the
  // keeper and a new row is added. The keeper is then measured by its own entry, which has no
  // links, and loses t.
  told(sha256, { links, decisions: [{ transfer_id: null, decision: 'separate' }] });
  const [, other = 0] = column('SELECT id FROM parsed_invoices ORDER BY id').map(Number);
  expect([documentRow(other)?.file_hash, paymentsOf(other), paymentsOf(kept)]).toEqual([sha256, ['t'], []]);
  // The decision belongs to the new row; the keeper must not be marked as well.
  expect(column('SELECT invoice_id FROM document_decisions')).toEqual([other]);
});

test.each(['before', 'after'])(
  'the link of a paper that a colleague separates is its own again, told %s the invoice’s next',
  async (order) => {
    const { mcId, receive } = await startWithLog();
    const kept = addDocument(mcId, { ...KEPT, source: 'network', capability_id: 'a1', capability_url: 'https://a1' });
    const sha256 = 'a'.repeat(64);
    insertRow('document_aliases', { managed_client_id: mcId, ref: `qz:doc:${sha256}`, invoice_id: kept, reason: '' });
    const told = (key: string, state: object) => receive('doc', `qz:doc:${key}`, { sha256: key, links: [], ...state });
    told(KEPT.file_hash, { published: true, capability_id: 'a1' });
    const news = [
      () => told(KEPT.file_hash, { published: true, capability_id: 'b2' }),
      () => told(sha256, { published: true, capability_id: 'a1', decisions: [{ decision: 'separate' }] }),
    ];
    // Told after, the keeper holds on to 'a1' when 'b2' arrives, and takes 'b2' from the log once
    // the paper is separated. Told before, it must have given up 'a1' by then, since
    // `markPublished` fills in a link just where there is none.
    for (const arrive of order === 'after' ? news : news.toReversed()) arrive();
    expect(column('SELECT capability_id FROM parsed_invoices ORDER BY id')).toEqual(['b2', 'a1']);
  },
);

test('neither a pass on another device nor an earlier release takes back what was decided', async () => {
  const { mcId, receive } = await startWithLog();
  const id = addDocument(mcId);
  const sha256 = documentRow(id)?.file_hash;
  const told = (state: object) => receive('doc', `qz:doc:${sha256}`, { sha256, ...state });
  linkDocument(id, 't');
  unlinkAllForInvoice(id);
  // A link made by a pass does not get past `isKeptOff`; one made by a person would.
  told({ links: [{ transfer_id: 't', role: 'invoice', by: 'auto' }] });
  expect(paymentsOf(id)).toEqual([]);

  told({ links: [], decisions: [{ transfer_id: null, decision: 'dismissed' }] });
  // An empty set of decisions may come from an earlier release, so the dismissal stands until a
  // person links the document.
  told({ links: [] });
  expect(documentRow(id)?.linked_by).toBe('dismissed');
  told({ links: [{ transfer_id: 't', role: 'receipt', by: 'manual' }] });
  expect(documentRow(id)).toMatchObject({ linked_by: 'manual', linked_transfer_id: 't' });
});

test('a copy at another bank, kept off the payment because this one is there, takes no link from colleagues', async () => {
  const { mcId, receive } = await startWithLog();
  const [linked, copy] = [mcId, addBank('Second bank')].map((bank) => addDocument(bank, { bytes: 'same' }));
  const entry = () => docState(copy ?? 0);
  for (const id of [linked ?? 0, copy ?? 0]) linkDocument(id, 't', { by: 'auto', force: true, txnMc: mcId });
  unlinkAllForInvoice(copy ?? 0);
  dismissDocument(copy ?? 0);
  // Kept while the copy's row exists, since the row is deleted before the entry comes back as if
  // from a colleague.
  const sent = entry();
  sql('DELETE FROM parsed_invoices WHERE id = ?').run(copy);
  receive('doc', `qz:doc:${sent?.sha256}`, sent);
  expect(paymentsOf(linked ?? 0)).toEqual(['t']);
});

test('a dismissed document that a colleague has paid belongs to its payment here too', async () => {
  const { mcId, receive } = await startWithLog();
  const id = addDocument(mcId);
  const object = `qz:doc:${documentRow(id)?.file_hash}`;
  dismissDocument(id);
  // Both bodies are noted while the row is in that state. The row is then dismissed again, so that
  // the entries meet it as it was before the payment.
  const dismissed = docState(id);
  linkDocument(id, 't', { by: 'auto', isSentFor: true });
  const paid = docState(id);
  unlinkAllForInvoice(id);
  dismissDocument(id);
  receive('doc', object, dismissed);
  // The service says that it has published the file, and names no decisions.
  receive('doc', object, { ...dismissed, decisions: undefined });
  // The body before this one names no decisions, so comparing the two finds no dismissal to drop.
  // The payment must still win over the dismissal recorded here.
  receive('doc', object, paid);
  expect([documentRow(id)?.linked_transfer_id, paymentsOf(id)]).toEqual(['t', ['t']]);
});
