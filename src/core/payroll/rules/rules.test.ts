/*
 * Checks how a rule pack made for one year is carried into later ones, and which rates a contract
 * then uses. The first test inspects the pack definitions alone. The other two drive the bridge in
 * a strict order: save contracts, verify a pack version, then compute months, since a month whose
 * figures nobody has confirmed yields no payslips.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { MATE } from '#testing/fixtures/payroll';
import { startSignedIn } from '#testing/sign-in';
import { startVaultDevices } from '#testing/vault';
import { RULE_PACKS } from './packs';

/**
 * Serves twice in the last test: as one contract's own rates, and later as the figures the company
 * confirms for 2027.
 */
const SPLIT = { lowRate: 20, highRate: 30 };

test('whoever confirms a new year’s figures can enter all of them', () => {
  const ending = RULE_PACKS.filter(({ effectiveTo }) => effectiveTo);
  const fixed = ending.flatMap(({ id, lines }) => {
    const figures = lines.flatMap(({ rate, amount, baseCap, baseFloor, baseRelief, brackets = [] }) => {
      const ofBrackets = brackets.flatMap(({ upTo, rate, minus }) => [upTo, rate, minus]);
      return [rate, amount, baseCap, baseFloor, ...Object.values(baseRelief ?? {}), ...ofBrackets];
    });
    // A figure passes if it is a '$' reference, which a confirmation can set; a plain number would
    // be stuck at its old value in a new year. Zero and absent figures are dropped first.
    return figures.filter((figure) => figure && !String(figure).startsWith('$')).map((figure) => `${id}: ${figure}`);
  });
  expect([ending.length, fixed]).toEqual([3, []]);
});

test('a new year’s payslips wait for its figures, which then hold on every device', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const contract = { ...MATE, monthlyAmount: 2000, rulePack: 'mt-2026' };
  await bridge.payrollContractSave(mcId, contract);
  await bridge.payrollVerifyPack(mcId, 'mt-2026', '2026-02', 'Anton');
  const netIn = async (period: string) => (await bridge.payrollRunCompute(mcId, period)).totals.EUR?.net;
  expect(await netIn('2026-12')).toBe(1583.33);
  expect(await bridge.payrollRunCompute(mcId, '2027-01')).toMatchObject({
    payslips: [],
    blocked: [{ reason: expect.stringMatching(/^Payslips of 2027 wait until a named person/) }],
  });

  const offered = async (period: string) =>
    (await bridge.payrollRulePacks(mcId, period)).find(({ id }) => id === 'mt-2026');
  // Nobody has confirmed figures for 2027 yet, so the pack's own defaults are offered under the
  // year as version.
  expect(await offered('2027-01')).toMatchObject({
    version: '2027',
    verified: null,
    params: { band0: { default: 12_000 } },
  });
  const verify = (figures: Record<string, number>) =>
    bridge.payrollVerifyPack(mcId, 'mt-2026', '2027', 'Anton Zammit', 'Act I of 2027', figures);
  // The refusal comes before anything is stored, so the next call still starts from an unverified
  // 2027.
  await expect(verify({ minus2: -1 })).rejects.toThrow('below zero');
  // Names one figure only; the rest are confirmed as they stood.
  await verify({ minus2: 3600 });
  await push();
  on('B');
  await pull();
  // Device B gets the confirmation by sync. The net is 16.67 a month above December's 1583.33,
  // about 200 over a year.
  expect(await netIn('2027-01')).toBe(1600);
  expect(await netIn('2026-12')).toBe(1583.33);
  expect(await bridge.payrollRunCompute(mcId, '2028-01')).toMatchObject({ payslips: [] });
  // 2028 takes over the 3600 confirmed for 2027, the latest year before it, but still needs its
  // own confirmation.
  expect(await offered('2028-02')).toMatchObject({
    year: '2028',
    verified: null,
    params: { minus2: { default: 3600 } },
  });
});

test('a contract follows the law in what it never set itself', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  await bridge.payrollVerifyPack(mcId, 'hr-2026', '2026-02', 'Anton');
  const contract = { ...MATE, monthlyAmount: 3000, rulePack: 'hr-2026' };
  await bridge.payrollContractSave(mcId, { ...contract, ruleParams: { lowRate: 23.6, highRate: 35.4 } });
  await bridge.payrollContractSave(mcId, { ...contract, employeeName: 'Bo', ruleParams: SPLIT });
  // As an earlier release saved them: with every figure of its pack.
  sql(`UPDATE payroll_contracts SET rule_version = '2026-01'`).run();
  const { payslips } = await bridge.payrollRunCompute(mcId, '2026-03');
  // The first contract's saved 23.6 and 35.4 are not used: it nets 1986, as Cy does below at 23
  // and 33. Bo's differing rates stay his own.
  expect(payslips).toMatchObject([{ net: 1986 }, { net: 2040 }]);
  expect(await bridge.payrollContractsList(mcId)).toMatchObject([{ ruleParams: {} }, { ruleParams: SPLIT }]);

  // Zagreb's rates are the pack's own, but not those of the company's year.
  await bridge.payrollVerifyPack(mcId, 'hr-2026', '2027', 'Anton', null, SPLIT);
  const zagreb = { ruleVersion: '2027', ruleParams: { lowRate: 23, highRate: 33 } };
  await bridge.payrollContractSave(mcId, { ...contract, employeeName: 'Cy', ...zagreb });
  const inNewYear = await bridge.payrollRunCompute(mcId, '2027-03');
  // The first contract has no rates of its own and follows the 20 and 30 confirmed for 2027,
  // giving 2040. Cy's 23 and 33 differ from those, so they are kept and give 1986.
  expect(inNewYear.payslips).toMatchObject([{ net: 2040 }, { net: 2040 }, { net: 1986 }]);
});
