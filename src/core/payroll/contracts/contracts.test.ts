/*
 * Drives the payroll bridge of a signed-in core from the reading of a contract document to the
 * preview, the saved contract and the employee profile behind it. Each test starts its own core
 * with one company, so ids and lists begin empty and no state passes between tests. File dialogs
 * and the model are answered by queued or scripted replies, and what was saved is checked by
 * listing it again. The later tests are about identity: which profile a contract belongs to, and
 * which contracts follow a profile's change of account.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFileAtomic } from '#core/base/files';
import { sql } from '#core/store/db';
import { contractPdf } from '#sandbox/model/samples/contract';
import type { ContractInput, EmployeeInput } from '#shared/payroll/records';
import { CREW_AGENCY, MATE } from '#testing/fixtures/payroll';
import { temporaryFolder } from '#testing/folder';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { employeesForSync } from '../employees';

/**
 * The path is queued before the extraction starts, because the extraction takes it from the file
 * dialog while it runs. Each call writes to a temporary folder under the same name, so two reads
 * are linked by their bytes and not by their path.
 */
function read({ bridge, host, clock, mcId }: SignedInCore, content: Buffer) {
  const path = join(temporaryFolder(), 'Contract.PDF');
  writeFileAtomic(path, content);
  host.answers.openFiles.push([path]);
  return clock.run(bridge.payrollContractExtract(mcId));
}

test('a contract is read once, previewed, and saved with its document', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, mcId, sandbox } = core;
  // No file is queued yet, so the dialog yields none and the extraction ends as a cancelled one.
  expect(await bridge.payrollContractExtract(mcId)).toBeNull();
  const reading = await read(core, await contractPdf());
  // The unsure pay day does not lower the overall figure, which averages the five core fields and
  // leaves payDay out. The kept copy has a lower-case extension although the chosen file ends in
  // .PDF.
  expect(reading).toMatchObject({
    fields: { employeeName: 'Ivana Kovač', monthlyAmount: 3000, basis: 'gross' },
    confidence: { payDay: 0.45 },
    overallConfidence: 0.96,
    suggestedRulePack: 'hr-2026',
    contractFilePath: expect.stringMatching(/payroll.contract-[0-9a-f]{12}\.pdf$/),
  });
  // A term that the document lacks is left out of the fields, not handed over as null.
  expect(reading?.fields).not.toHaveProperty('endDate');
  expect(reading?.flags[0]).toMatch(/^Tax \/ social security clause: /);
  // The same bytes give the same hash, so the second reading comes from the remembered answer and
  // the model's call count stays at one.
  expect(await read(core, await contractPdf())).toEqual(reading);
  expect(sandbox.model.calls).toHaveLength(1);

  const form = { ...reading?.fields, rulePack: 'hr-2026' };
  const preview = () => bridge.payrollPreview(mcId, form, '2026-03');
  // The preview hands a refusal back as a value, so this is awaited as a result and not as a
  // rejection.
  expect(await preview()).toEqual({ ok: false, error: expect.stringContaining('has not been verified') });
  await bridge.payrollVerifyPack(mcId, 'hr-2026', '2026-02', 'Anton');
  expect(await preview()).toMatchObject({ payslip: { net: 1986, employerCost: 3495 } });

  const contractFilePath = reading?.contractFilePath;
  const { id } = await bridge.payrollContractSave(mcId, { ...form, contractFilePath, extractionConfidence: 0.96 });
  // This save names the contract but neither its document nor the confidence, and both must
  // survive from the first save. No status was given either time, so it is still a draft.
  expect(await bridge.payrollContractSave(mcId, { ...form, id })).toMatchObject({
    contractFilePath,
    extractionConfidence: 0.96,
    status: 'draft',
  });
});

test('an answer without JSON is not remembered', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const blurred = Buffer.from('%PDF-1.4 blurred');
  await expect(read(core, blurred)).rejects.toThrow('The model returned no JSON');
  // The same bytes are read again: had the failed answer been stored, this one would not be asked
  // for. It also shows the cleaning: fences are tolerated, "2100" becomes a number, and "Net" is
  // dropped because the basis must match 'net' exactly.
  core.sandbox.model.script('contract', () => '```json\n{"monthlyAmount": "2100", "basis": "Net"}\n```');
  expect((await read(core, blurred))?.fields).toEqual({ monthlyAmount: 2100 });
});

test('a refused contract leaves nothing behind', async () => {
  const { bridge, mcId, userData } = await startSignedIn({ companies: ['aurelia'] });
  // Each entry spoils one thing in a contract that is otherwise sound, so the sentence shows which
  // check refused it. The last path begins inside the payroll folder and climbs out of it, which a
  // plain comparison of prefixes would accept.
  const refusals: [ContractInput, string][] = [
    [{ employeeName: ' ' }, 'Employee name is required'],
    [{ monthlyAmount: 0 }, 'Monthly amount must be a positive number'],
    [{ currency: 'EURO' }, 'Currency must be a 3-letter code'],
    [{ endDate: '2025-12-31' }, 'End date is before the start date'],
    [{ providerId: 9 }, 'Unknown payroll provider'],
    [{ rulePack: 'gr' }, 'Unknown rule pack gr'],
    [{ rulePack: null }, 'An active contract needs a rule pack'],
    [{ id: 9 }, 'Contract not found'],
    [{ employeeIban: 'HR1210010051863000161' }, 'The IBAN is mistyped'],
    [{ contractFilePath: `${userData}/managed-clients/${mcId}/payroll/../../../quendrill.db` }, 'payroll folder'],
  ];
  for (const [change, sentence] of refusals) {
    await expect(bridge.payrollContractSave(mcId, { ...MATE, ...change })).rejects.toThrow(sentence);
  }
  // One object serves both calls: the employee form reads fullName, the provider form reads name.
  const mistyped = { fullName: 'Ana Horvat', name: 'Crew Pay Ltd', iban: 'HR12 1001 0051 8630 0016 1' };
  await expect(bridge.payrollEmployeeSave(mcId, mistyped)).rejects.toThrow('The IBAN is mistyped');
  await expect(bridge.payrollProviderSave(mcId, mistyped)).rejects.toThrow('The IBAN is mistyped');
  // Saving a contract can create its employee, so an empty list proves that no refused save got
  // that far or left its profile behind.
  expect(await bridge.payrollEmployeesList(mcId)).toEqual([]);
});

test('a mistyped IBAN that somebody has corrected meanwhile keeps nobody from saving what else they changed', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const employeeIban = 'HR1210010051863000161';
  const draft = await bridge.payrollContractSave(mcId, { ...MATE, employeeIban, status: 'draft' });
  // The stored contract is a draft, so its account does not count as already accepted and is
  // checked in full on activation.
  await expect(bridge.payrollContractSave(mcId, { ...draft, status: 'active' })).rejects.toThrow('mistyped');
  // As an earlier version took it.
  sql("UPDATE payroll_contracts SET status = 'active'").run();
  // The contract is now active with the mistyped account in place. Raising the pay leaves that
  // account as it was, so the save goes through.
  const raised = { ...draft, status: 'active', monthlyAmount: 5000 } as const;
  expect(await bridge.payrollContractSave(mcId, raised)).toMatchObject({ employeeIban, monthlyAmount: 5000 });
  const [opened] = await bridge.payrollEmployeesList(mcId);
  // Every save sends the profile as it was first opened, as a form left open would. The second one
  // therefore still carries the mistyped account, but as an unchanged field, and must not undo the
  // correction made by the first.
  const save = (changes: EmployeeInput) => bridge.payrollEmployeeSave(mcId, { ...opened, ...changes, opened });
  await save({ iban: MATE.employeeIban });
  expect(await save({ phone: '+385 91 555' })).toMatchObject({ iban: MATE.employeeIban, phone: '+385 91 555' });
});

test('a contract is normalised, takes its provider’s pack, and only fills what its employee lacks', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const ana = await bridge.payrollEmployeeSave(mcId, { fullName: 'ana  horvat', role: 'Bosun', idDocument: 'P-77' });
  const provider = await bridge.payrollProviderSave(mcId, { ...CREW_AGENCY, rulePack: 'provider-fixed-2026' });
  // Each value needs a different repair: the amount is rounded to 1234.57, the currency trimmed
  // and put in capitals, pay day 40 brought down to 31, and a country that is not a two-letter
  // code dropped. The null pack leaves room for the provider's.
  const typed = { monthlyAmount: 1234.565, currency: ' eur ', payDay: 40, residenceCountry: 'Croatia', rulePack: null };
  expect(await bridge.payrollContractSave(mcId, { ...MATE, ...typed, providerId: provider?.id })).toMatchObject({
    employeeId: ana?.id,
    monthlyAmount: 1234.57,
    currency: 'EUR',
    payDay: 31,
    residenceCountry: null,
    rulePack: 'provider-fixed-2026',
  });
  // The account that the first contract gave to Ana's profile, together with a fitting initial,
  // leads this shorter name back to her.
  expect(await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'A. Babić' })).toMatchObject({
    employeeId: ana?.id,
  });
  // The profile keeps the role it had and gains the account it lacked.
  expect(employeesForSync(mcId)).toMatchObject([
    { role: 'Bosun', iban: MATE.employeeIban, contracts: [{ provider_ref: null }, { provider_ref: 'provider:1' }] },
  ]);
  // The number of the identity document must not travel with the synchronised data.
  expect(JSON.stringify(employeesForSync(mcId))).not.toContain('P-77');
  await expect(bridge.payrollEmployeeRemove(mcId, 1)).rejects.toThrow('mark the profile inactive instead');
  await expect(bridge.payrollProviderRemove(mcId, 1)).rejects.toThrow('reassign them first');
});

test('a couple that shares an account is two people, each with their own contract and pay', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { employeeId } = await bridge.payrollContractSave(mcId, MATE);
  // Without isForNewPerson the shared account could lead to Ana's profile; the flag asks for a
  // second one.
  await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Ivan Horvat', isForNewPerson: true });
  await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Babić, Ana' });
  await bridge.payrollEmployeeSave(mcId, { id: employeeId, fullName: 'Ana Horvat', iban: CREW_AGENCY.iban });
  const contracts = await bridge.payrollContractsList(mcId);
  // Ana's new account reaches both of her contracts, including the one that writes her name the
  // other way round, while Ivan's keeps the shared account.
  expect(contracts.map(({ employeeName, employeeIban }) => [employeeName, employeeIban])).toEqual([
    ['Ana Horvat', 'DE89370400440532013000'],
    ['Babić, Ana', 'DE89370400440532013000'],
    ['Ivan Horvat', MATE.employeeIban],
  ]);
  const names = (await bridge.payrollEmployeesList(mcId)).map(({ fullName }) => fullName);
  expect(names).toEqual(['Ana Horvat', 'Ivan Horvat']);
});

test('of a couple that shares an account, neither is taken for the other by an initial or the family name', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const profileOf = async (employeeName: string, isForNewPerson = false) =>
    (await bridge.payrollContractSave(mcId, { ...MATE, employeeName, isForNewPerson })).employeeId;
  expect(await profileOf('Juan D. Cruz')).not.toBe(await profileOf('Dina R. Cruz', true));
  expect(await profileOf('Juan Cruz')).not.toBe(await profileOf('Dina Cruz'));
  // Ivan is saved first with the same family name and account, so taking the first profile that
  // fits the account would give the wrong person.
  const [, ana] = [
    await bridge.payrollEmployeeSave(mcId, { fullName: 'Babić Ivan', iban: MATE.employeeIban }),
    await bridge.payrollEmployeeSave(mcId, { fullName: 'Babić Ana', iban: MATE.employeeIban }),
  ];
  expect(await profileOf('Babić Ana')).toBe(ana?.id);
});

test('an employee’s new account takes the place of the old one in their contracts, and of no other', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const { employeeId } = await bridge.payrollContractSave(mcId, MATE);
  // A second contract of the same person, paid into a different account: a change of the profile's
  // account must pass it by.
  const others = { ...MATE, employeeId, employeeIban: 'GB33BUKB20201555555555' };
  await bridge.payrollContractSave(mcId, others);
  const profile = { id: employeeId, fullName: 'Ana Horvat', iban: CREW_AGENCY.iban };
  // The second round clears the profile's account. The contract keeps the new one, and its old BIC
  // is gone because it belonged to the replaced account.
  for (const iban of [profile.iban, null]) await bridge.payrollEmployeeSave(mcId, { ...profile, iban });
  const accounts = async () =>
    (await bridge.payrollContractsList(mcId)).map(({ employeeIban, employeeBic }) => [employeeIban, employeeBic]);
  const other = [others.employeeIban, MATE.employeeBic ?? null];
  expect(await accounts()).toEqual([['DE89370400440532013000', null], other]);

  await bridge.payrollEmployeeSave(mcId, profile);
  // The BIC arrives later on its own and still reaches the contract that is paid into the
  // profile's account.
  await bridge.payrollEmployeeSave(mcId, { ...profile, bic: 'COBADEFF' });
  expect(await accounts()).toEqual([['DE89370400440532013000', 'COBADEFF'], other]);

  // A profile that had none takes its first from the contract, or its next would pass that by.
  const bo = await bridge.payrollEmployeeSave(mcId, { fullName: 'Bo' });
  await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Bo Lund', employeeId: bo?.id });
  // The profile is listed again after the contract was saved, so it carries the account it has
  // just taken from there; the move then has an old account to replace.
  const moved = { ...(await bridge.payrollEmployeesList(mcId)).find(({ id }) => id === bo?.id), iban: profile.iban };
  await bridge.payrollEmployeeSave(mcId, moved);
  // Contracts are listed by name, which puts Bo Lund last. His account is stored without spaces
  // and in capitals.
  expect((await accounts()).at(-1)).toEqual([profile.iban?.replace(/ /g, '').toUpperCase(), null]);
});
