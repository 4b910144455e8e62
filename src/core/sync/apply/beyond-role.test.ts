/** Whoever may write one type of entry may not, by way of it, change an object of another. */
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { recordIdFor } from '#core/network/keys';
import { rememberServerDevice } from '#core/network/registry';
import { getOutgoing, recordIntent } from '#core/payments/intents';
import { priorState } from '#core/sharing/objects';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid, recQzid } from '#core/sharing/program-ids';
import { getSingleton, saveRecord, singletonId } from '#core/sharing/records/local';
import { db } from '#core/store/db';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { ROLES, type Role, roleDefaults } from '#shared/abilities';
import { SYNC_TYPES, syncType, typeOfObject } from '#shared/log-types';
import { payStateOf } from '#shared/payment-states';
import type { JsonRecord } from '#shared/values';
import { startWithLog } from '#testing/fixtures/log';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA, FROM_COLLEAGUE, queueLayout, writeVessels } from '#testing/sync-log';

/**
 * The tests loop over these keys, so a type added to `SYNC_TYPES` is covered without an edit here.
 */
const TYPES = Object.keys(SYNC_TYPES);
const IBAN = 'DE89370400440532013000';
/**
 * The inserted payment row, the `pay` bodies and the recorded intent share this key, by which the
 * gate finds that another object already tells of a payment.
 */
const KEY = 'salary';
/**
 * The tables that may not change at all when a role without `payments.execute` writes. Others may,
 * since that test also lets the role write objects of its own types.
 */
const DECIDING =
  /^(outgoing_payments|payroll_.*|vat_runs|statement_archive|managed_clients|bank_uid_alias|bank_wallets)$/;

/**
 * Types for which the general state in `stateOf` will not do. A `pay` entry, for one, needs a
 * state that its state machine knows.
 */
const BODIES: Record<string, JsonRecord> = {
  pay: { idempotency_key: KEY, state: 'draft', app_status: 'awaiting_owner', beneficiary_iban: IBAN, amount: 2500 },
  'rec.relation': { body: { holder: 'Helena Voss', share: 100 } },
  'rec.budget_line': { fiscal_year: 2026, category: 'Fuel', annual_minor: 100 },
};

/**
 * The id depends on the type alone, so a later call hits the very object that `startWithAll` made.
 * A type without a prefix of its own goes under `rec`.
 */
function objectOf(type: string): string {
  return `qz:${typeOfObject(`qz:${type}:`) ?? 'rec'}:${sha256Hex(type)}`;
}

function stateOf(type: string): JsonRecord {
  return BODIES[type] ?? { name: type, body: { name: type, iban: IBAN } };
}

/** `aboutOneself` adds what anyone may write about themselves. */
function writtenBy(role: Role, aboutOneself: boolean): string[] {
  // One matching ability is enough to write a type, and `member` is there for every role.
  const abilities = ['member', ...(aboutOneself ? ['self'] : []), ...roleDefaults(role)];
  return TYPES.filter((type) => syncType(type)?.write.some((writer) => abilities.includes(writer)));
}

/** All that is stored, but for what became of each entry. */
function everything(): Map<unknown, unknown[]> {
  // Table names come from the schema, so a new table is compared as well.
  const tables = column("SELECT name FROM sqlite_schema WHERE type = 'table' AND name <> 'sync_entries'");
  return new Map(tables.map((name) => [name, db().prepare(`SELECT * FROM "${name}"`).all()]));
}

/**
 * The payment's row has to be there before the entries, and the snapshot has to come after them;
 * otherwise the setup itself would count as a change.
 */
async function startWithAll() {
  const log = await startWithLog();
  const payment = { managed_client_id: log.mcId, idempotency_key: KEY, status: 'awaiting_owner', amount: 2500 };
  insertRow('outgoing_payments', { ...payment, currency: 'EUR', approval_request_json: '{}' });
  // Without this check a refused setup entry would leave no object to attack, and the tests would
  // pass for nothing.
  for (const type of TYPES) expect(log.receive(type, objectOf(type), stateOf(type)).result.applied).toBe('applied');
  const before = everything();
  // Every call reads the tables afresh and gives the names of those that differ from the snapshot.
  // Rows are new objects each time, hence the deep comparison.
  const changedTables = () =>
    [...everything()].filter(([name, rows]) => !isDeepStrictEqual(rows, before.get(name))).map(([name]) => name);
  return { ...log, changedTables };
}

test.each(ROLES)('no type that the %s may write changes an object that the role may not', async (role) => {
  const { receive, changedTables } = await startWithAll();
  // Leaving out `self` here but not below is deliberate: a type that people may write only about
  // themselves counts as held, and also as a means to reach other objects.
  const open = writtenBy(role, false);
  for (const held of TYPES.filter((type) => !open.includes(type))) {
    const forged = { ...stateOf(held), state: 'approved', app_status: 'pending', iban: 'NL91ABNA0417164300' };
    for (const type of writtenBy(role, true).filter((each) => each !== held)) {
      for (const state of [forged, null]) {
        // Revision 2 is the telling one. The largest could be turned down for its leap alone,
        // which would hide a missing check of the type.
        for (const rev of [2, Number.MAX_SAFE_INTEGER]) receive(type, objectOf(held), state, { rev });
      }
    }
  }
  expect(changedTables()).toEqual([]);
});

/** What a payment's bank may have done with it, and where the money would go. */
const FORGED_PAYMENTS = [
  { state: 'sent', app_status: 'executed' },
  { state: 'posted', app_status: 'posted' },
  { state: 'failed', app_status: 'failed' },
  { state: 'approved', app_status: 'awaiting_bank' },
].map((claim) => ({
  ...{ idempotency_key: KEY, amount: 9, from_account: '7', beneficiary_name: 'Another', beneficiary_bic: 'ABNANL2A' },
  ...{ bank_transfer_id: '7', bank_ref: '7', bank_state: 'COMPLETED', executed_at: '2026-06-15 10:00:00' },
  ...claim,
}));

// Unlike the test above, this one writes to objects of the role's own types, where the gate has no
// other type to object to. What protects a payment here is how `asItCounts` rewrites the entry.
test.each(ROLES.filter((role) => !roleDefaults(role).includes('payments.execute')))(
  'nothing that the %s may write, on its own objects too, pays or changes a payment, wages, banks or signed papers',
  async (role) => {
    const { receive, changedTables } = await startWithAll();
    rememberServerDevice({ qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) });
    const actor = 'qz:person:00000000-0000-4000-8000-000000000007';
    for (const type of writtenBy(role, true)) {
      const forged = { ...stateOf(type), iban: 'NL91ABNA0417164300', status: 'paid' };
      // Each forged payment claims another outcome at the bank, because a status and the bank's
      // own fields are judged separately in `tellsOfBank`.
      for (const state of type === 'pay' ? FORGED_PAYMENTS : [forged, null]) {
        receive(type, objectOf(type), state, { actor });
        // The added digit names an object that the log has not seen, so the entry is judged with
        // nothing told before. For `pay` it still bears `KEY`, which belongs to the first object.
        receive(type, `${objectOf(type)}0`, state, { actor });
      }
    }
    expect(changedTables().filter((name) => DECIDING.test(String(name)))).toEqual([]);
  },
);

// The test by role never tries this: a type that the role may write is not among those it holds
// back.
test('no other type stands in for a payment or a document, whoever may write both', async () => {
  const { receive, changedTables } = await startWithAll();
  for (const held of ['pay', 'doc']) {
    for (const type of TYPES.filter((each) => each !== held)) receive(type, objectOf(held), stateOf(type));
  }
  // Both ids name one record.
  receive('rec.beneficiary', objectOf('pay').replace('qz:pay:', 'qz:rec:'), stateOf('rec.beneficiary'));
  expect(changedTables()).toEqual([]);
});

test('a record is not reached by another name of its object', async () => {
  const { receive, changedTables } = await startWithAll();
  // Only the prefix changes, and the hash after it stays. The log knows no object by the new name,
  // so the stored record with that id has to give away the type.
  const renamed = (type: string, prefix: string) => objectOf(type).replace(/^qz:\w+:/, prefix);
  receive('rec.dashboard_layout', renamed('pay', 'qz:rec:'), { body: {} });
  receive('rec.dashboard_layout', renamed('rec.relation', ''), { body: {} });
  // Here the name and the type agree, both being `pay`; only the stored relation contradicts them.
  receive('pay', renamed('rec.relation', 'qz:pay:'), { state: 'draft' });
  expect(changedTables()).toEqual([]);
});

test.each(['before', 'meanwhile'])('nobody takes the place of a record that somebody else makes: %s', async (when) => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  const { log } = sandbox.network;
  // The id follows from the company and the kind, so a colleague can name this object before
  // anyone has saved it.
  const object = recQzid(singletonId(mcId, 'account_profile'));
  const body = { legal_name: 'Aurelia Yachting Ltd' };
  const save = () => saveRecord(mcId, 'account_profile', { body });
  const sync = () => clock.run(bridge.syncLogNow(null));
  await sync();
  // In this case the save is still waiting to be sent when the colleague's entry arrives; in the
  // other, the entry is there first.
  if (when === 'meanwhile') save();
  const state = { body: { legal_name: 'Another', iban: IBAN } };
  const deckhand = { ...FROM_COLLEAGUE, personUid: DEMO_PEOPLE.deckhand.uid };
  // Revision 5 is ahead of a first save, so a comparison of revisions alone would favour this
  // entry.
  log.write(AURELIA, { ...deckhand, type: 'rec.dashboard_layout', object, state, rev: 5 });
  await sync();
  if (when === 'before') save();
  await sync();
  expect(getSingleton(mcId, 'account_profile')?.body).toEqual(body);
  // The log is checked besides the local record, since either could hold the wrong body while the
  // other is right.
  expect(log.states(AURELIA, 'rec.account_profile').get(object)).toMatchObject({ body });
});

test('an entry moves no payment of which another object tells', async () => {
  const { mcId, receive } = await startWithLog();
  const { id } = recordIntent(mcId, FUEL_PAYMENT, KEY);
  // An intent without a record id fails the test here, before any entry is written.
  const recordId = paymentRecordIdOf({ id, managed_client_id: mcId, idempotency_key: KEY }) ?? expect.unreachable();
  const tell = (object: string, app_status: string) =>
    receive('pay', object, { idempotency_key: KEY, state: payStateOf(app_status), app_status }).result.note;
  // This must come first: it ties the payment to its rightful object, and only then is
  // `qz:pay:another` a second one telling of the same key.
  tell(payQzid(recordId), 'pending');
  expect(tell('qz:pay:another', 'cancelled')).toContain('another object tells');
  expect(getOutgoing(id)?.status).toBe('pending');
  // The same status from the rightful object goes through, which shows that the refusal was about
  // the object and not about cancelling.
  tell(payQzid(recordId), 'cancelled');
  expect(getOutgoing(id)?.status).toBe('cancelled');
});

/** The payment `KEY` at 100 to `IBAN`, which a manager begins, and whatever a captain says of it. */
async function startWithTwoPeople() {
  const log = await startWithLog();
  const [captain, manager] = ['7', '8'].map((digit) => `qz:person:00000000-0000-4000-8000-00000000000${digit}`);
  rememberServerDevice({ qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) });
  // Whoever has held a bank may pay.
  log.receive('account', 'qz:account:1', { number: '1' }, { actor: manager });
  // Both people write to this one object, whose id is derived from the company and `KEY`.
  const object = payQzid(recordIdFor(COMPANY_UID, 'payment', `pay:${KEY}`));
  const terms = { idempotency_key: KEY, amount: 100, currency: 'EUR', beneficiary_iban: IBAN };
  const begun = { ...terms, state: 'approved', app_status: 'pending' };
  // Status and key match `begun`; only the amount, 9 for 100, and the account differ. So it claims
  // no news of the bank, and the logged terms must be what corrects it.
  const forged = { ...begun, amount: 9, beneficiary_iban: 'NL91ABNA0417164300' };
  return {
    ...log,
    begin: (news: JsonRecord = {}) => log.receive('pay', object, { ...begun, ...news }, { actor: manager }),
    claim: (state: JsonRecord | null) => log.receive('pay', object, state, { actor: captain }),
    forged,
    // Reads the state the log keeps for the object, not the row in `outgoing_payments`.
    told: () => priorState(COMPANY_UID, object),
    begun,
  };
}

test('a payment stands as whoever may pay began it, whatever others wrote of it before or after', async () => {
  const { begin, claim, forged, told, begun } = await startWithTwoPeople();
  // A draft written first does not fix the terms. The manager's entry brings news from someone who
  // may pay, and the draft is not settled, so 100 replaces 9.
  claim({ ...forged, state: 'draft', app_status: 'awaiting_owner' });
  begin();
  expect(told()).toMatchObject(begun);
  claim(forged);
  claim(null);
  expect(told()).toMatchObject(begun);
});

test('that a payment was sent is not unsaid by whoever cancels it or is late with the news', async () => {
  const { begin, claim, told, begun } = await startWithTwoPeople();
  const sent = { state: 'sent', app_status: 'executed', bank_transfer_id: '77' };
  begin(sent);
  // An old status and an empty transfer id, as from a device that has not heard of the sending.
  // `whatStands` puts back `executed` and `77`.
  claim({ ...begun, state: 'sent', app_status: 'awaiting_owner', bank_transfer_id: null });
  expect(told()).toMatchObject(sent);
  // Cancelling does move the state, but the transfer id survives it as the trace that money may
  // have left.
  claim({ ...begun, state: 'cancelled', app_status: 'cancelled', bank_transfer_id: null });
  expect(told()).toMatchObject({ state: 'cancelled', bank_transfer_id: '77' });
});

test('a payment’s row that came before the log told of it gets the terms that the log tells', async () => {
  const { mcId, begin, claim, forged } = await startWithTwoPeople();
  // The table calls the status `status` and has no use for `state`, so both are taken out before
  // the rest becomes the row.
  const { state: _state, app_status: status, ...row } = forged;
  insertRow('outgoing_payments', { ...row, managed_client_id: mcId, status });
  begin();
  claim(forged);
  // The row began with 9 and the other account. It takes the manager's terms, and the captain's
  // later entry does not bring the old ones back. SQLite writes the real number 100 as `100.0`.
  expect(column("SELECT amount || ' ' || beneficiary_iban FROM outgoing_payments")).toEqual([`100.0 ${IBAN}`]);
});

test('the service takes none of these from a device', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  // The layout is queued under the id of a vessel, so its type does not fit its object.
  for (const { object } of writeVessels(sandbox, AURELIA, 1)) queueLayout(mcId, 2, object);
  // A refused entry is done with: it counts as refused and no longer as pending.
  expect(await bridge.syncLogNow(null)).toMatchObject({ pending: 0, refused: 1 });
});

test('no revision is the last that an object can have', async () => {
  const { receive } = await startWithLog();
  const name = (text: string, fields = {}) => receive('rec.asset', 'qz:rec:a', { body: { name: text } }, fields).result;
  name('Tender');
  // Were this revision taken, no higher one could follow, and the next name would be behind for
  // good.
  expect(name('Gone', { rev: Number.MAX_SAFE_INTEGER }).note).toContain('leaps');
  name('Jet ski');
  expect(column('SELECT body FROM records')).toEqual(['{"name":"Jet ski"}']);
});
