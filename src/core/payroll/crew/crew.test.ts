/*
 * Exercises the crew's certificates, profiles and invitations through the bridge of a signed-in
 * core, with a sandbox in place of the service. Records that the sync log would bring are built by
 * hand and given to `importCrewRecords`, so a test decides whether they arrive before or after the
 * vault's changes. Tests with two devices switch between them with `on`, and whatever follows acts
 * on the device chosen last. The order of pushes, pulls and clock steps is therefore part of what
 * is tested: it decides which device's change is the later one.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { certificateRecordBody, certificateRecordId } from '#core/sharing/records/crew';
import type { ReceivedRecord } from '#core/sharing/records/state';
import { sql } from '#core/store/db';
import { startLogCompanions } from '#core/sync/pass/companions';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { certificatePdf } from '#sandbox/model/samples/certificate';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { MATE } from '#testing/fixtures/payroll';
import { insertRow } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { outboxRows } from '#testing/outbox';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { startVaultDevices } from '#testing/vault';
import { importCrewRecords } from './adopt';
import { linkCrewPeople } from './invitations';
import { pullCrew } from './pull';

const AURELIA = DEMO_COMPANIES.aurelia.uid;
const { deckhand } = DEMO_PEOPLE;

/**
 * The e-mail address is what `linkCrewPeople` later matches against the company's members, so
 * tests that need a linked person must pass one.
 */
async function hire({ bridge, mcId }: SignedInCore, email?: string): Promise<number> {
  const employee = await bridge.payrollEmployeeSave(mcId, { fullName: 'Ana Horvat', email, iban: MATE.employeeIban });
  return employee?.id ?? 0;
}

async function certificatesOf({ bridge, mcId }: SignedInCore) {
  return (await bridge.crewOverview(mcId)).profiles.flatMap(({ certificates }) => certificates);
}

/**
 * The path is queued as the answer to the file dialog, so it must be pushed before the bridge call
 * that opens the dialog.
 */
function scan({ bridge, host, mcId }: SignedInCore, bytes: Buffer) {
  const path = join(temporaryFolder(), 'Scan.PDF');
  writeFileSync(path, bytes);
  host.answers.openFiles.push([path]);
  return bridge.crewCertificateScan(mcId);
}

/**
 * A live certificate record unless `rest` says otherwise, for instance with another `kind`.
 */
function copy(record_id: string, rev: number, body: JsonRecord, rest: Partial<ReceivedRecord> = {}): ReceivedRecord {
  return { record_id, kind: 'crew_certificate', rev, body, deleted_at: null, updated_at: null, ...rest };
}

describe('certificates', () => {
  test('a scan is kept and read, stays through an edit, and outlives its certificate', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const employeeId = await hire(core);
    // An empty file is refused outright. One that merely cannot be read still comes back with
    // blank fields and an error text, so that the details can be typed in.
    await expect(scan(core, Buffer.alloc(0))).rejects.toThrow('The file is empty');
    expect(await scan(core, Buffer.from('%PDF-1.4 smudged'))).toMatchObject({
      fields: { type: 'other', name: '' },
      error: 'Could not read it (The reader returned nothing to fill in) — type the details in.',
    });
    const read = await scan(core, await certificatePdf());
    // The kept copy gets a name of its own with a lower-case ending, whatever the chosen file was
    // called; here that was `Scan.PDF`.
    expect(read?.filePath).toMatch(/payroll\/certificates\/cert-[0-9a-f]{16}\.pdf$/);
    const { id } = await bridge.crewCertificateSave(mcId, { employeeId, ...read, ...read?.fields });
    expect(await bridge.crewRenewals(mcId)).toMatchObject([{ who: 'Ana Horvat', expiresOn: '2028-02-08' }]);

    // Each field tests a clean-up: the blank name falls back to the label of the type, the time is
    // cut off the issue date, and an expiry that is not in ISO form becomes null. No scan is
    // passed, yet `hasFile` must stay true.
    const edit = { id, employeeId, name: ' ', issuedOn: '2026-03-05T10:00:00Z', expiresOn: '5 March 2027' };
    const edited = { type: 'other', name: 'Other certificate', issuedOn: '2026-03-05', expiresOn: null, hasFile: true };
    expect(await bridge.crewCertificateSave(mcId, edit)).toMatchObject(edited);
    // As text this path begins inside the payroll folder, but the `..` steps lead out of it, so
    // comparing the beginning of the raw string would not be enough.
    const outside = { ...edit, sha256: read?.sha256, filePath: `${read?.filePath}/../../../../../quendrill.db` };
    await expect(bridge.crewCertificateSave(mcId, outside)).rejects.toThrow('not in this company’s payroll folder');
    const swapped = { ...edit, issuedOn: '2026-05-01', expiresOn: '2025-05-01' };
    await expect(bridge.crewCertificateSave(mcId, swapped)).rejects.toThrow('cannot expire before it was issued');

    await bridge.crewCertificateRemove(mcId, id ?? 0);
    // The row is gone, so there is no path left to open, while the file itself must still be in
    // the folder.
    await expect(bridge.crewCertificateOpen(mcId, id ?? 0)).rejects.toThrow('The scan is not on this Mac yet');
    expect(existsSync(read?.filePath ?? '')).toBe(true);
  });

  test('neither what was renewed nor what somebody who has left holds is to renew', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const employeeId = await hire(core);
    // Each call adds another certificate of the same type for the same person; only the expiry and
    // the name made from it differ.
    const hold = (expiresOn: string) =>
      bridge.crewCertificateSave(mcId, { employeeId, type: 'medical', name: `ENG1 to ${expiresOn}`, expiresOn });
    const toRenew = async () => (await bridge.crewRenewals(mcId)).map(({ expiresOn }) => expiresOn);
    await hold('2026-05-01');
    expect(await toRenew()).toEqual(['2026-05-01']);
    // The later certificate takes the place of the earlier one, so one date is listed and not two.
    await hold('2028-05-01');
    expect(await toRenew()).toEqual(['2028-05-01']);

    // An end on 2026-06-14 makes the person inactive, and one day later brings the renewal back,
    // so the last day of a contract still counts.
    const { id } = await bridge.payrollContractSave(mcId, { ...MATE, endDate: '2026-06-14' });
    expect(await toRenew()).toEqual([]);
    expect((await bridge.crewOverview(mcId)).profiles).toMatchObject([{ status: 'inactive' }]);
    await bridge.payrollContractSave(mcId, { ...MATE, id, endDate: '2026-06-15' });
    expect(await toRenew()).toHaveLength(1);

    // Setting the person inactive empties the list although the contract is unchanged. A further
    // contract, from 2026-06-16, is enough to bring the renewal back.
    await bridge.payrollEmployeeSave(mcId, { id: employeeId, fullName: 'Ana Horvat', status: 'inactive' });
    expect(await toRenew()).toEqual([]);
    await bridge.payrollContractSave(mcId, { ...MATE, startDate: '2026-06-16' });
    expect(await toRenew()).toHaveLength(1);
  });

  test('one from the phone counts once confirmed, and its old record undoes neither that nor a removal', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, deckhand.email);
    // Linking must come first: the record names its holder by person uid alone, and until the link
    // has stored that uid `holderOfCertificate` finds nobody.
    await linkCrewPeople(mcId);
    // The upper-case uid checks that people are matched whatever the case of the letters.
    const body = { type: 'passport', person_uid: deckhand.uid.toUpperCase() };
    const sent = copy(crypto.randomUUID(), 1, { ...body, status: 'pending' });
    // Neither stray may count: the visa names no person, and a profile record is not taken in
    // where payroll is kept locally. That leaves 1 of the 3 copies.
    const strays = [copy('stranger', 1, { type: 'visa' }), copy('profile', 1, body, { kind: 'crew_profile' })];
    expect(importCrewRecords(mcId, [sent, ...strays])).toBe(1);
    const [arrived] = await certificatesOf(core);
    expect(arrived).toMatchObject({ status: 'pending', addedBy: 'crew', hasFile: false });
    // A pending certificate is not yet something to renew.
    expect(await bridge.crewRenewals(mcId)).toEqual([]);
    // What they correct is what is confirmed.
    const corrected = { ...body, status: 'pending', expires_on: '2026-07-01' };
    // Revision 2 is above the known 1, still pending and from the crew, so its new expiry is
    // taken. The same copy again is no longer news and changes nothing.
    expect(importCrewRecords(mcId, [{ ...sent, rev: 2, body: corrected }])).toBe(1);
    expect(await certificatesOf(core)).toMatchObject([{ status: 'pending', expiresOn: '2026-07-01' }]);
    expect(importCrewRecords(mcId, [{ ...sent, rev: 2, body: corrected }])).toBe(0);

    await bridge.crewCertificateDecide(mcId, arrived?.id ?? 0, 'confirmed');
    // Revision 1 is below the known 2, so the old pending copy cannot undo the confirmation.
    expect(importCrewRecords(mcId, [sent])).toBe(0);
    expect(await bridge.crewRenewals(mcId)).toHaveLength(1);
    // A rejection is a decision, so the status is taken but the new name is not: the row keeps
    // 'Passport'.
    importCrewRecords(mcId, [{ ...sent, rev: 4, body: { ...body, name: 'Renamed', status: 'rejected' } }]);
    expect(await certificatesOf(core)).toMatchObject([{ name: 'Passport', status: 'rejected' }]);
    await bridge.crewCertificateRemove(mcId, arrived?.id ?? 0);
    // The removal must hold against a copy at a revision that was already taken in.
    expect(importCrewRecords(mcId, [{ ...sent, rev: 4 }])).toBe(0);
  });

  test('a certificate that the log brings before the vault is one row on both devices, with its scan', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const employeeId = await hire(core, deckhand.email);
    await linkCrewPeople(mcId);
    // Device B needs the linked employee before the certificate's record arrives, or it would have
    // nobody to attach it to.
    await push();
    on('B');
    await pull();
    on('A');
    const read = await scan(core, await certificatePdf());
    await core.bridge.crewCertificateSave(mcId, { employeeId, ...read, ...read?.fields });
    const row = sql<JsonRecord>('SELECT * FROM payroll_certificates').get() ?? {};
    // Built from A's own row, this is the record the log would carry, without the scan itself.
    const entry = copy(certificateRecordId(mcId, row) ?? '', 1, certificateRecordBody(mcId, row));
    await push();

    on('B');
    // The minute makes B's import later than A's save. If the imported row were stamped with the
    // current time, it would beat the row from the vault and lose the scan; `vaultIdentity` dates
    // it to 1970 instead.
    await core.clock.advance(MINUTE_MS);
    expect(importCrewRecords(mcId, [entry])).toBe(1);
    await pull();
    await push();
    const paths = () => sql('SELECT file_path FROM payroll_certificates').pluck().all();
    // The single entry proves that the two arrivals became one row, and the string that the row
    // has the path of its scan.
    expect(paths()).toEqual([expect.any(String)]);
    on('A');
    // B has pushed since, so this pull would show if B's row had replaced A's and dropped the
    // scan.
    await pull();
    expect(await certificatesOf(core)).toMatchObject([{ hasFile: true }]);
  });

  test('a certificate that a colleague changed while it was removed here is back, and the person is told', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { bridge } = core;
    const held = { employeeId: await hire(core), type: 'passport' } as const;
    const { id } = await bridge.crewCertificateSave(mcId, held);
    await push();
    on('B');
    await pull();
    const [known] = await certificatesOf(core);
    // B removes the certificate without having seen the edit that A makes next.
    await bridge.crewCertificateRemove(mcId, known?.id ?? 0);
    on('A');
    await bridge.crewCertificateSave(mcId, { ...held, id, issuer: 'MT' });
    const row = sql<JsonRecord>('SELECT * FROM payroll_certificates').get() ?? {};
    const entry = copy(certificateRecordId(mcId, row) ?? '', 4, certificateRecordBody(mcId, row));
    await push();
    on('B');
    // `addUnknown` leaves a certificate that was removed here to the vault. If the log put it
    // back, the pull could not report that a removal had been overruled.
    importCrewRecords(mcId, [entry]);
    await pull();
    expect(await certificatesOf(core)).toMatchObject([{ issuer: 'MT' }]);
    // `wasDeleted` marks the entry that tells the person that what gave way was a removal of
    // theirs.
    expect((await bridge.syncLogStatus()).lostEntries).toMatchObject([{ wasDeleted: true }]);
  });
});

test('a deleted profile takes its certificates with it, on every device and at the service', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const id = await hire(core);
  const other = await bridge.payrollEmployeeSave(mcId, { fullName: 'Bo Lind' });
  // Both people hold a passport, so the test also shows that the other person's certificate is
  // left alone.
  for (const employeeId of [id, other?.id]) await bridge.crewCertificateSave(mcId, { employeeId, type: 'passport' });
  await push();
  on('B');
  await pull();
  on('A');
  await bridge.payrollEmployeeRemove(mcId, id);
  // An outbox row without a body is a deletion, and exactly one certificate may be deleted at the
  // service.
  expect(outboxRows('rec.crew_certificate').filter(({ body }) => !body)).toHaveLength(1);
  await push();
  for (const device of ['A', 'B'] as const) {
    on(device);
    await pull();
    expect(sql('SELECT name FROM payroll_certificates').all()).toHaveLength(1);
    expect((await bridge.crewOverview(mcId)).profiles).toMatchObject([{ name: 'Bo Lind', certificates: [{}] }]);
  }
});

test('a profile that a colleague’s edit brings back still has its certificates', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const id = await hire(core);
  await bridge.crewCertificateSave(mcId, { employeeId: id, type: 'passport' });
  await push();
  on('B');
  await pull();
  // B edits the profile without knowing of the removal that A makes next. A pushes first, so B's
  // edit reaches a profile that is already deleted.
  await bridge.payrollEmployeeSave(mcId, { id, fullName: 'Ana Horvat', phone: '+385 1' });
  on('A');
  await bridge.payrollEmployeeRemove(mcId, id);
  await push();
  on('B');
  await push();
  for (const device of ['B', 'A'] as const) {
    on(device);
    await pull();
    // The edited phone number shows that B's change won, and the one certificate that A's removal
    // did not take it away for good.
    expect((await bridge.crewOverview(mcId)).profiles).toMatchObject([{ phone: '+385 1', certificates: [{}] }]);
  }
});

test('what a person corrects on one device outlasts what another does by itself at the same time', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge, clock } = core;
  const id = await hire(core, deckhand.email);
  await push();
  on('B');
  await pull();
  on('A');
  const person = { fullName: 'Ana Horvat', email: deckhand.email, iban: 'DE89370400440532013000' };
  // This correction is not pushed yet, so B still holds the old IBAN while it does its own work
  // below.
  await bridge.payrollEmployeeSave(mcId, { id, ...person });
  const sent = copy(crypto.randomUUID(), 1, { type: 'passport', person_uid: deckhand.uid, status: 'pending' });
  for (const device of ['A', 'B'] as const) {
    on(device);
    await clock.advance(MINUTE_MS);
    // On B, linking and importing happen later than the correction on A. Neither may move
    // `updated_at` of what it touches, or B's row with the old IBAN would win.
    await linkCrewPeople(mcId);
    expect(importCrewRecords(mcId, [sent])).toBe(1);
  }

  on('A');
  await clock.advance(MINUTE_MS);
  const [arrived] = await certificatesOf(core);
  const certificate = { id: arrived?.id, employeeId: id, type: 'passport', number: 'P1' } as const;
  // Now a person edits on A. B has made its own row from the same record, and the two must end as
  // one.
  await bridge.crewCertificateSave(mcId, certificate);
  await bridge.crewCertificateDecide(mcId, arrived?.id ?? 0, 'confirmed');
  const body = certificateRecordBody(mcId, sql<JsonRecord>('SELECT * FROM payroll_certificates').get() ?? {});
  await push();
  on('B');
  await clock.advance(MINUTE_MS);
  // B takes only the decision from this copy, because its status is no longer pending. The number
  // 'P1' has to come with the pull, which works because `decideKnown` leaves `updated_at` alone.
  expect(importCrewRecords(mcId, [{ ...sent, rev: 2, body }])).toBe(1);
  await pull();
  await push();
  for (const device of ['B', 'A'] as const) {
    on(device);
    await pull();
    const certificates = [{ number: 'P1', status: 'confirmed' }];
    // 'DE89 •••• 3000' is the first and last four characters of the corrected IBAN, and the single
    // entry shows that the certificate was not doubled.
    expect((await bridge.crewOverview(mcId)).profiles).toMatchObject([{ ibanMasked: 'DE89 •••• 3000', certificates }]);
  }
});

test('an invited person is on the phone app within the hour after their first sign-in', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, mcId, sandbox, clock } = core;
  const employeeId = await hire(core);
  const email = 'ana@aurelia.example';
  const profile = () => bridge.crewProfile(mcId, `emp:${employeeId}`);
  // The address lacks a dot after the @, so it is refused before any request goes out.
  expect(await bridge.crewInvite(mcId, employeeId, 'ana@aurelia')).toMatchObject({
    error: expect.stringMatching(/^Their e-mail address/),
  });
  // The empty body carries no message, so the error text is made from the status. `invitedAt`
  // stays null because the row is written only after a successful answer.
  sandbox.failNext(/people\/invite$/, { status: 502, body: {} });
  expect(await bridge.crewInvite(mcId, employeeId, email)).toEqual({ ok: false, error: 'Tolvik Online answered 502' });
  expect(await profile()).toMatchObject({ invitedAt: null });

  // The spaces and capitals must be gone from what is stored. The employee was hired without an
  // address, so the invited one fills `email` too.
  await bridge.crewInvite(mcId, employeeId, ' Ana@Aurelia.example ');
  const personUid = sandbox.network.directory.findPersonByEmail(email)?.uid;
  startLogCompanions();
  await clock.advance(MINUTE_MS);
  expect(await profile()).toMatchObject({ email, invitedEmail: email, personUid, linkedAt: null });
  sandbox.network.crewPhone.signIn(email);
  // It came while its sender was still unknown here.
  const waiting = {
    record_id: 'early',
    kind: 'crew_certificate',
    body: JSON.stringify({ type: 'visa', person_uid: personUid }),
  };
  insertRow('records', { managed_client_id: mcId, client_created_at: '', ...waiting });
  // The link is made by a repeating pass and not by the sign-in: it is still absent 20 minutes
  // after the sign-in and there after 40.
  await clock.advance(20 * MINUTE_MS);
  expect(await profile()).toMatchObject({ linkedAt: null });
  await clock.advance(20 * MINUTE_MS);
  // The early record is taken in once its sender is linked. It has no status and no name, so it
  // becomes pending and is called after its type.
  expect(await profile()).toMatchObject({
    personUid,
    linkedAt: expect.any(String),
    certificates: [{ name: 'Visa', status: 'pending' }],
  });
});

test('a captain sees the service’s crew without pay; a refused pull rests for six hours', async () => {
  const core = await startSignedIn({ as: 'captain', companies: ['aurelia'] });
  const { bridge, mcId, sandbox, clock } = core;
  const { records } = sandbox.network;
  const person = { employee_record_id: 'e1' };
  const profile = {
    record_id: 'p1',
    kind: 'crew_profile',
    body: { ...person, name: 'Ana', iban_masked: 'HR12 •••• 0160' },
  };
  // With one record to a page, the pull has to follow the paging to its end to find them all.
  records.pageSize = 1;
  records.put(AURELIA, { ...profile, rev: 3 });
  const others = Array.from({ length: 20 }, (_, count) => `other ${count}`);
  for (const record_id of others) records.put(AURELIA, { record_id, kind: 'crew_certificate' });
  for (const status of ['confirmed', 'rejected']) {
    records.put(AURELIA, { record_id: status, kind: 'crew_certificate', body: { ...person, type: 'visa', status } });
  }
  // The sum is 20 others, the profile and the two visas, 23 in all.
  expect(await pullCrew(mcId)).toEqual({ adopted: others.length + 3, error: null });
  // Their home counts whom this page lists.
  expect((await bridge.roleHomeFacts('today')).companies[0]?.extra).toMatchObject({ crewTotal: 1, crewOnApp: 0 });
  // The record does carry a masked IBAN, so null here shows that it is withheld from the captain.
  const hidden = { ibanMasked: null, contracts: null, payslips: null };
  // Two visas were sent but one is shown. Its `id` is null, as a cached record has no row in the
  // local payroll.
  expect(await bridge.crewProfile(mcId, 'rec:p1')).toMatchObject({
    ...hidden,
    certificates: [{ id: null, name: 'Visa' }],
  });
  await expect(bridge.crewCertificateSave(mcId, { employeeId: 1 })).rejects.toThrow(/allow you to run payroll/);
  expect(await pullCrew(mcId)).toEqual({ adopted: 0, error: null });

  // The step makes the deletion later than the pull before it.
  await clock.advance(SECOND_MS);
  records.put(AURELIA, { ...profile, rev: 4, deleted_at: '2026-06-15T10:00:01Z' });
  // One request fails, yet both pulls below bring nothing: the first is refused, and the second
  // rests without asking. After six hours the deletion arrives and counts as one change.
  sandbox.failNext(/records/, { status: 403, body: {} });
  expect(await pullCrew(mcId)).toEqual({ adopted: 0, error: null });
  expect(await pullCrew(mcId)).toEqual({ adopted: 0, error: null });
  await clock.jump(6 * HOUR_MS);
  expect(await pullCrew(mcId)).toEqual({ adopted: 1, error: null });
  expect((await bridge.crewOverview(mcId)).profiles).toEqual([]);
});
