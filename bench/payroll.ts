/** Listing five years of runs, and changing one pay item, must cost about as much as reading the payslips once. */
import { saveContract } from '#core/payroll/contracts';
import { payrollOperations } from '#core/payroll/operations';
import { verifyRulePack } from '#core/payroll/rules/verification';
import { computeRun } from '#core/payroll/runs';
import { stageRecords } from '#core/sharing/records';
import { sql } from '#core/store/db';
import { range } from '#shared/collections';
import { addMonths, monthOf } from '#shared/days';
import { runCore } from '#testing/core-run';
import { MATE } from '#testing/fixtures/payroll';
import { addBank } from '#testing/fixtures/store';
import { type Benchmark, measure } from './frame/measure';

const CREW = 40;
const MONTHS = 60;

/**
 * The floor for both figures: it reads all columns of every payslip, as well as parsing the stored
 * computation.
 */
function readPayslips(): unknown[] {
  const rows = sql<{ computation_json: string }>('SELECT * FROM payroll_payslips').all();
  return rows.map((row) => JSON.parse(row.computation_json));
}

export const run: Benchmark = async (folder) => {
  const { window, stop } = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank();
    // The periods below run from 2026-01 to 2030-12. The versions are verified before any contract
    // names the rule pack or any run is computed.
    for (const version of ['2026-02', '2027', '2028', '2029', '2030']) {
      verifyRulePack(mcId, 'hr-2026', version, { by: 'Anton Zammit' });
    }
    // All 40 contracts are stored, but only the first is kept by name, as the pay item below needs
    // just one.
    const [contract] = range(CREW).map((hand) =>
      saveContract(mcId, { ...MATE, employeeName: `Hand ${hand}`, employeeIban: null, rulePack: 'hr-2026' }),
    );
    const periods = range(MONTHS).map((month) => monthOf(addMonths('2026-01-01', month)));
    for (const period of periods) computeRun(mcId, period);
    // 40 crew in 60 months make 2,400 payslips. With fewer records staged the benchmark stops
    // here, rather than time a smaller job than its figures name.
    if (stageRecords(mcId) < CREW * MONTHS) throw new Error('The payslips are not shared.');

    // The item belongs to the last period, 2030-12, so it is saved with all the earlier runs
    // already in place.
    const item = { contractId: contract?.id, period: periods.at(-1), kind: 'bonus', label: 'Tip', amount: 50 } as const;
    // Measured once and spread into both figures, so that they are held to the same floor.
    const against = {
      floor: { name: 'reading and parsing the payslips', value: await measure(readPayslips) },
      target: { timesFloor: 3 },
    };
    const { payrollRunsList, payrollItemSave } = payrollOperations;
    return [
      {
        name: 'the runs of 40 crew in 60 months',
        value: await measure(() => payrollRunsList(window, mcId)),
        ...against,
      },
      { name: 'saving a pay item', value: await measure(() => payrollItemSave(window, mcId, item)), ...against },
    ];
  } finally {
    await stop();
  }
};
