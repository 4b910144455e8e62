/** What an entry says of who decided something, and of what nobody but its object's own people can know. */
import { expect, test } from 'vitest';
import { consolidateNow } from '#core/documents/consolidate';
import { documentRow } from '#core/documents/rows';
import { rememberServerDevice } from '#core/network/registry';
import { recordBody } from '#core/sync/appliers/records';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { text } from '#shared/values';
import { addDocument } from '#testing/fixtures/documents';
import { startWithLog } from '#testing/fixtures/log';
import { column } from '#testing/fixtures/store';
import { activityAfterBatch, startActivity } from '../consumers/activity';

const { owner, manager, captain, accountant, crew, deckhand } = DEMO_PEOPLE;
/**
 * 64 hex digits, the length of a SHA-256.
 */
const SHA = 'ab'.repeat(32);
const DOC = `qz:doc:${SHA}`;
const SERVICE = { qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) };

/** The company's log with its people in it. `by` signs as one of them. */
async function startWithPeople() {
  const { ctx, mcId, receive } = await startWithLog();
  // The deckhand gets the role `crew` below, so there are two people of that role and one can
  // write about the other.
  const roles = { owner, manager, captain, accountant, crew, deckhand };
  for (const [role, { uid, name }] of Object.entries(roles)) {
    const state = { person: `qz:person:${uid}`, name, role: role === 'deckhand' ? 'crew' : role };
    receive('rec.membership', `qz:rec:${uid}`, state);
  }
  // The actor is set after the other fields, so a test can choose the device of an entry but
  // cannot change its signer by mistake.
  const by = ({ uid }: { uid: string }, ...[type, object, state, fields]: Parameters<typeof receive>) =>
    receive(type, object, state, { ...fields, actor: `qz:person:${uid}` });
  return { ctx, mcId, receive, by };
}

test('people decide neither on their own certificates nor on a colleague’s', async () => {
  const { by } = await startWithPeople();
  const object = 'qz:rec:c1';
  // The paper is the deckhand's, whoever signs the entry.
  const paper = (status: string, fields = {}) => ({ body: { person_uid: deckhand.uid, status, ...fields } });
  const status = () => recordBody('c1')?.status;
  by(deckhand, 'rec.crew_certificate', object, paper('pending'));
  // The body names the signer as its owner and has a status other than pending, so it is passed
  // over, whatever name stands in confirmed_by.
  by(deckhand, 'rec.crew_certificate', object, paper('confirmed', { confirmed_by: manager.name }));
  expect(status()).toBe('pending');
  by(manager, 'rec.crew_certificate', object, paper('confirmed', { confirmed_by: manager.name }));
  expect(status()).toBe('confirmed');
  // The issuer puts the signer's own uid into the body, which is what makes the crew check look at
  // the entry. Its owner is the deckhand, so it is refused although it says only "pending".
  by(crew, 'rec.crew_certificate', object, paper('pending', { issuer: crew.uid }));
  expect(status()).toBe('confirmed');
  // Owners may set their own paper back to pending, even one that was confirmed.
  by(deckhand, 'rec.crew_certificate', object, paper('pending', { number: 'renewed' }));
  expect(status()).toBe('pending');
});

test('notes, records and the activity feed name the signer, and an event is of its entry’s type', async () => {
  const { ctx, by } = await startWithPeople();
  startActivity();
  // Claims the owner's name and the kind of another event. Both entries carry it, and neither the
  // feed nor the stored rows may take it over.
  const posing = { author_label: owner.name, author_kind: 'lanternwick', kind: 'approval' };
  const entries = [
    by(deckhand, 'rec.dashboard_layout', 'qz:rec:l', { ...posing, body: { decision: 'approved' } }),
    by(manager, 'rec.note', 'qz:rec:n', { ...posing, transfer_id: 't-1', body: 'Paid' }),
  ];
  activityAfterBatch(ctx, entries, null, false, 0);
  const told = "SELECT kind || ' ' || actor_label FROM network_events ORDER BY seq";
  expect(column(told)).toEqual([`record.dashboard_layout.created ${deckhand.name}`, `note.added ${manager.name}`]);
  const authors =
    "SELECT author_label FROM records WHERE record_id = 'l' UNION ALL SELECT author_label FROM transaction_notes";
  expect(column(authors)).toEqual([deckhand.name, manager.name]);
});

test('an entry gives a document neither its address nor its payee, and reaches no other document', async () => {
  const { by } = await startWithPeople();
  const url = 'https://elsewhere.example/pay-here';
  const parsed = { vendor: { name: 'Yard', iban: 'NL91ABNA0417164300' }, total: 5 };
  const published = { published: true, url, capability_id: 'a1' };
  // The address that is kept is built from the capability id and not taken from `url`. What the
  // entry claims to have read in the document is dropped.
  by(deckhand, 'doc', DOC, { ...published, parsed });
  expect(documentRow(1)).toMatchObject({
    capability_url: expect.stringMatching(/\/d\.php\?id=a1$/),
    parsed_json: '{}',
  });
  // An id that could change the path of the address is not taken, so the former one stays.
  by(deckhand, 'doc', DOC, { ...published, capability_id: '../x' });
  // The object is one document while sha256 in the body names another. The link must not land on
  // the one that the body names.
  by(deckhand, 'doc', `qz:doc:${'cd'.repeat(32)}`, { ...published, sha256: SHA, links: [{ transfer_id: 't-9' }] });
  expect(documentRow(1)?.capability_url).toMatch(/\/d\.php\?id=a1$/);
  expect(column('SELECT transfer_id FROM document_links')).toEqual([]);
});

test('who only sends receipts takes no document off its payment; a former manager still may', async () => {
  const { by } = await startWithPeople();
  const links = (...ids: string[]) => ({ links: ids.map((transfer_id) => ({ transfer_id, by: 'manual' })) });
  const linked = () => column('SELECT transfer_id FROM document_links ORDER BY 1');
  by(manager, 'doc', DOC, links('t-1', 't-2', 't-3'));
  // An empty list would take all three links away, but the signer is one of the crew and has
  // written nothing beyond that role, so it is passed over.
  by(deckhand, 'doc', DOC, links());
  expect(linked()).toEqual(['t-1', 't-2', 't-3']);
  by(manager, 'doc', DOC, links('t-1', 't-2'));
  expect(linked()).toEqual(['t-1', 't-2']);

  // A category is more than the crew's role may write. Once this entry is applied it shows that
  // the signer had a further part, so the shorter list in the next entry counts and t-2 goes. The
  // category must come first.
  by(crew, 'rec.category', 'qz:rec:c', { transfer_id: 't-1', category: 'Fuel' });
  by(crew, 'doc', DOC, links('t-1'));
  expect(linked()).toEqual(['t-1']);
});

test('only people who see pay, or a former manager, have a say in which payment a payslip is matched to', async () => {
  const { by } = await startWithPeople();
  // The service writes in the name of whoever has added a bill.
  by(captain, 'bill', 'qz:bill:b', {}, { device: SERVICE.qzid });
  // The search for a further part leaves out the service's device as it is known at that moment.
  // So the bill above tells nothing of the captain, even though it came before the device was
  // remembered.
  rememberServerDevice(SERVICE);
  const payslip = (...ids: string[]) => ({
    invoice_number: 'QZY-1-202606-1',
    document_type: 'payslip',
    links: ids.map((transfer_id) => ({ transfer_id, by: 'manual', allocated_amount: 4500 })),
  });
  const linked = () => column('SELECT transfer_id FROM document_links ORDER BY 1');
  by(manager, 'doc', DOC, payslip());
  for (const person of [deckhand, captain]) by(person, 'doc', DOC, payslip('t-1'));
  expect(linked()).toEqual([]);
  // The same link as a person would send, but marked as made by a pass. The accountant sends it
  // first and then the manual one, which must be the one that stands.
  const byPass = payslip('t-1').links.map((link) => ({ ...link, by: 'auto' }));
  by(accountant, 'doc', DOC, { ...payslip(), links: byPass });
  by(accountant, 'doc', DOC, payslip('t-1'));
  // Those who may not match a payslip may not take its payment away either: their empty lists
  // leave t-1 linked.
  for (const person of [deckhand, captain]) by(person, 'doc', DOC, payslip());
  expect(linked()).toEqual(['t-1']);
  // A salary is paid once a person has said so, and not by a pass alone.
  expect(column('SELECT created_by FROM document_links')).toEqual(['manual']);

  // Written from the captain's own device and beyond that role, so it shows a further part. From
  // then on the captain's word counts and t-2 is added.
  by(captain, 'rec.payroll_run', 'qz:rec:r', {});
  by(captain, 'doc', DOC, payslip('t-1', 't-2'));
  expect(linked()).toEqual(['t-1', 't-2']);
});

test('who only sends receipts decides nothing about a document, not even before it comes from others', async () => {
  const { by, mcId } = await startWithPeople();
  const say = (key: string, decision: string) =>
    by(deckhand, 'doc', `qz:doc:${key}`, { sha256: key, links: [], decisions: [{ transfer_id: null, decision }] });
  // At this point nobody else has sent the document, so there is no row yet that could be checked.
  // The decision must not be stored for later.
  say(SHA, 'dismissed');
  expect(column('SELECT decision FROM document_decisions')).toEqual([]);

  const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
  const copies = [addDocument(mcId, invoice), addDocument(mcId, { ...invoice, source: 'bank_attachment' })];
  // The hashes are read before the merge, because one of the two rows is gone after it.
  const keys = copies.map((id) => text(documentRow(id)?.file_hash));
  await consolidateNow();
  // Said of both copies, since either may be the one that was kept. Had one of them counted, the
  // two would be apart again.
  for (const key of keys) say(key, 'separate');
  expect(copies.filter((id) => documentRow(id))).toHaveLength(1);
});

test('no other record prepares what only the service says of a receipt', async () => {
  const { by } = await startWithPeople();
  rememberServerDevice(SERVICE);
  // The layout record puts the same `doc` under the same id first. Only a stored expense can vouch
  // for a document, so the receipt still loses the `doc` that the deckhand names and keeps its
  // total.
  for (const type of ['rec.dashboard_layout', 'rec.expense']) by(deckhand, type, 'qz:rec:e', { doc: DOC, total: 5 });
  expect(recordBody('e')).toEqual({ total: 5 });
});
