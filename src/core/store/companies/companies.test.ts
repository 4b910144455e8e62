/*
 * Runs the company rules against a fresh offline core: which banks form one company and which
 * leads, how connection uids are given and retired, and where a reported connection or transfer
 * belongs. Every test starts with one bank of the company, and adds further banks, grants or
 * aliases as rows. The later groups build on the earlier ones, since placing a connection can
 * rename a bank and record an alias in one go.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { PARTNER_PORTAL_URL } from '#shared/addresses';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { addBank, addLocalBank, COMPANY_UID, insertRow } from '#testing/fixtures/store';
import { sql } from '../db';
import { get, list, setConnectionUid } from '../managed-clients';
import { canonicalUid, isRetired, recordAlias } from './aliases';
import {
  addBankConnection,
  adoptConnectionUid,
  classicTakesLane,
  connectionDescriptor,
  localTransfer,
  networkTransferId,
} from './connections';
import { companyNameOf, entityOf, listEntities, scopeSql } from './index';
import { networkBanks, rememberNetworkBanks } from './network-banks';
import { accountForConnection, sameBankHere } from './placing';

/**
 * The three uids have the valid form, "bc_" and 24 hex digits, and sort as A, B, C. The cycle test
 * relies on that order.
 */
const A = `bc_${'a'.repeat(24)}`;
const B = `bc_${'b'.repeat(24)}`;
const C = `bc_${'c'.repeat(24)}`;

let core: OfflineCore;
/**
 * The oldest bank of the company, and so its primary unless a grant names another one.
 */
let first: number;
beforeEach(async () => {
  core = await startOfflineCore();
  first = addBank('Aurora · Tolvik', { legal_name: 'Aurora Ltd', vat_country: 'MT' });
});

describe('a company', () => {
  // The grant first names a bank outside the company, so it is passed over and the oldest leads.
  // Once it names the second bank, that one leads and moves to the front of the ids. An id that no
  // bank has, such as 55, stands for itself.
  test('is led by the bank that the grant names, else by its oldest', () => {
    // Spaces and capitals in the stored uid must not split the company in two.
    const second = addBank('Aurora · Wise', { tolvik_uid: ` ${COMPANY_UID.toUpperCase()} ` });
    const stranger = addLocalBank('Other');
    const grant = { company_uid: COMPANY_UID, person_uid: 'p', via: 'membership', state: 'active' };
    insertRow('account_access', { ...grant, managed_client_id: stranger });
    expect(entityOf(second)).toEqual({ uid: COMPANY_UID, primaryId: first, mcIds: [first, second] });

    sql('UPDATE account_access SET managed_client_id = ?').run(second);
    expect(scopeSql(first, 't.mc')).toEqual({ sql: 't.mc IN (?, ?)', args: [second, first] });
    expect(scopeSql(stranger)).toEqual({ sql: 'managed_client_id = ?', args: [stranger] });
    expect(entityOf(55)).toEqual({ uid: null, primaryId: 55, mcIds: [55] });
    expect(companyNameOf(first)).toBe('Aurora');
  });

  // By label the order is Aardvark, alpha, Aurora. Aardvark belongs to the company, so the company
  // comes before the loner, yet it is shown as its primary, Aurora.
  test('is listed once, as its primary, at the place of its first label', () => {
    const loner = addLocalBank('alpha');
    addBank('Aardvark');
    expect(listEntities().map((client) => client.id)).toEqual([first, loner]);
  });

  // The label counts as taken although its capitals differ, hence the "(2)". The text that is no
  // uid is not stored; a new uid is minted in its place.
  test('gives a further bank its facts and a free label', () => {
    addBank('AURORA · WISE BUSINESS');
    expect(addBankConnection(first, 'wise', 'not a uid')).toMatchObject({
      label: 'Aurora · Wise Business (2)',
      legal_name: 'Aurora Ltd',
      vat_country: 'MT',
      tolvik_uid: COMPANY_UID,
      connection_uid: expect.stringMatching(/^bc_[0-9a-f]{24}$/),
    });
    expect(() => addBankConnection(99, 'wise')).toThrow('Unknown company');
    expect(() => addBankConnection(addLocalBank('Loner'), 'wise')).toThrow('needs its Tolvik UID');
  });
});

describe('a connection uid', () => {
  test('is minted once, and reported with the kind of the portal', () => {
    const partner = addBank('Partner', { bank_url: PARTNER_PORTAL_URL });
    const descriptor = connectionDescriptor(partner);
    expect(descriptor).toEqual({
      uid: get(partner)?.connection_uid,
      kind: 'corvane',
      label: 'Partner',
      primary: false,
    });
    // Asking again must give the same uid: a second one would make the bank look like another.
    expect(connectionDescriptor(partner)).toEqual(descriptor);
  });

  // The first bank takes A. B belongs to the company's other bank and the short one is malformed,
  // so neither replaces A.
  test('is never taken from another bank of the company', () => {
    addBankConnection(first, 'wise', B);
    adoptConnectionUid(first, A);
    adoptConnectionUid(first, B);
    adoptConnectionUid(first, 'bc_short');
    expect(get(first)?.connection_uid).toBe(A);
    expect(core.logText()).toContain('not renamed');
  });

  // The primary's transfers travel under their bare ids, and those of another bank get its uid and
  // a colon in front. Only the first colon divides, so "t:1" survives the way there and back. A
  // bare id leads to the primary, whichever bank is asked.
  test("names the transfers of every bank but the primary's", () => {
    setConnectionUid(first, A);
    const second = addBankConnection(first, 'wise', B).id;
    expect([networkTransferId(first, 't'), networkTransferId(second, 't:1')]).toEqual(['t', `${B}:t:1`]);
    expect(localTransfer(second, 't')).toEqual({ mcId: first, transferId: 't' });
    expect(localTransfer(first, `${B}:t:1`)).toEqual({ mcId: second, transferId: 't:1' });
    // While C is unknown, the whole text counts as an id of the primary's. The alias from C to B
    // then sends the same text to the second bank.
    expect(localTransfer(second, `${C}:t`)).toEqual({ mcId: first, transferId: `${C}:t` });
    recordAlias(COMPANY_UID, C, B, 'same bank');
    expect(localTransfer(first, `${C}:t`)).toEqual({ mcId: second, transferId: 't' });
  });

  // An item without a uid counts as A's, the third argument: own A takes it, and own B does not,
  // even as the primary. C is not among the known uids, so there the primary flag lets the bank
  // take A's item. A bank with no uid that is not the primary does not take it.
  test.each([
    { item: B, own: B, primary: false, takes: true },
    { item: null, own: A, primary: false, takes: true },
    { item: null, own: B, primary: true, takes: false },
    { item: A, own: C, primary: true, takes: true },
    { item: A, own: null, primary: false, takes: false },
    { item: B, own: A, primary: true, takes: false },
  ])('decides the lane of a pulled item (case %#)', ({ item, own, primary, takes }) => {
    expect(classicTakesLane(item, own, A, new Set([A, B]), primary)).toBe(takes);
  });
});

describe('aliases', () => {
  test('are followed to the end, keep their first link and never close a cycle', () => {
    const link = (alias: string, canonical: string) => recordAlias(COMPANY_UID.toUpperCase(), alias, canonical, 'test');
    // A to B and B to C are new. A already has its link, C to A would close the circle, and C to C
    // is no link.
    expect([link(A, B), link(B, C), link(A, C), link(C, A), link(C, C)]).toEqual([true, true, false, false, false]);
    expect(canonicalUid(COMPANY_UID, A)).toBe(C);
    // Written straight into the table, because recordAlias refuses such a link. All three uids now
    // lie on a cycle, and each resolves to the smallest, A.
    insertRow('bank_uid_alias', { company_uid: COMPANY_UID, alias_uid: C, canonical_uid: A });
    expect([A, B, C].map((uid) => canonicalUid(COMPANY_UID, uid))).toEqual([A, A, A]);
  });

  test('come from the merges that the network reports', () => {
    rememberNetworkBanks(COMPANY_UID, [{ connection_uid: A, status: 'merged', merged_into: B }, { label: 'no uid' }]);
    // An empty report must not wipe what was remembered before.
    rememberNetworkBanks(COMPANY_UID, []);
    expect(networkBanks(COMPANY_UID)).toMatchObject([{ connection_uid: A, is_legacy_alias: false }]);
    expect([isRetired(COMPANY_UID, A), isRetired(COMPANY_UID, B)]).toEqual([true, false]);
  });
});

describe('a reported connection', () => {
  // Written in small letters and with spaces, unlike the stored IBAN, so a match needs both evened
  // out.
  const evidence = { accounts: ['mt84 malt 0110'] };
  beforeEach(() => {
    insertRow('bank_wallets', { managed_client_id: first, accounts: '[{"number":"123","iban":"MT84MALT0110"}]' });
  });

  // B is only an alias of A, and the last report has no uid at all. Both still find the one bank,
  // and no second one appears.
  test('goes to the bank that holds it or its alias', () => {
    expect(accountForConnection(first, { connection_uid: A, is_legacy_alias: 1 })).toBe(first);
    recordAlias(COMPANY_UID, B, A, 'test');
    expect(accountForConnection(first, { connection_uid: B })).toBe(first);
    expect(accountForConnection(first, { connection_uid: null })).toBe(first);
    expect(list()).toMatchObject([{ connection_uid: A }]);
  });

  // A bank without a uid takes the reported B. One that holds A keeps it and B is retired, unless
  // B is the one marked as the legacy alias: then A gives way to B.
  test.each([
    { held: null, original: C, kept: B },
    { held: A, original: C, kept: A },
    { held: A, original: B, kept: B },
  ])('joins the bank with the same account, under one uid (case %#)', ({ held, original, kept }) => {
    setConnectionUid(first, held);
    rememberNetworkBanks(COMPANY_UID, [{ connection_uid: original, is_legacy_alias: 1 }]);
    expect(accountForConnection(first, { connection_uid: B }, evidence)).toBe(first);
    expect(list()).toMatchObject([{ connection_uid: kept }]);
    // Whichever uid is kept, the other must lead to it, so that items under either still arrive.
    expect([held ?? B, B].map((uid) => canonicalUid(COMPANY_UID, uid))).toEqual([kept, kept]);
  });

  test('of another kind becomes a new bank, whatever its accounts', () => {
    const id = accountForConnection(first, { connection_uid: B, bank_kind: 'wise', label: 'Float' }, evidence);
    expect(get(id)).toMatchObject({ label: 'Float', bank_kind: 'wise', connection_uid: B });
  });

  // Transfers 1 to 8 are stored here. Two shared ones are too few, three out of four are enough,
  // and three out of seven are not. The same ids with the other direction do not count. The
  // account number matches in every case and does not settle it.
  test.each([
    { ids: [1, 2], isIncoming: false, same: false },
    { ids: [1, 2, 3, 90], isIncoming: false, same: true },
    { ids: [1, 2, 3, 90], isIncoming: true, same: false },
    { ids: [1, 2, 3, 90, 91, 92, 93], isIncoming: false, same: false },
  ])('with the transfers $ids, incoming: $isIncoming, is the same bank: $same', ({ ids, isIncoming, same }) => {
    for (const id of '12345678') insertRow('bank_transactions', { managed_client_id: first, transfer_id: id });
    const transfers = ids.map((id) => ({ id: String(id), isIncoming }));
    expect(sameBankHere(entityOf(first), 'tolvik', { accounts: ['123'], transfers })).toBe(same ? first : null);
  });
});
