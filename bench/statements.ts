/** Long statements, as a signed CSV and as a PDF. */
import { join } from 'node:path';
import { buildStatementArtifacts } from '#core/statements/artifact';
import { printJobOf, printPdf } from '#core/statements/pdf';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { runCore } from '#testing/core-run';
import { pageOf, statementData, statementDoc, statementRequest, statementTxn } from '#testing/fixtures/statements';
import { type Benchmark, type Figure, measure } from './frame/measure';

const RUNS = 3;
/** One print takes many seconds. */
const PRINTS = 1;

/** Few amounts and two wallets, so that pairing own movements has work to do. */
function transactionsOf(count: number) {
  // Every seventh row comes in and the others go out, with amounts from 10 to 509. Row 7 brings 17
  // to one wallet and row 507 takes 17 from the other, so equal amounts meet with opposite signs.
  return range(count).map((id) =>
    statementTxn(`t${id}`, (id % 7 === 0 ? 1 : -1) * (10 + (id % 500)), {
      date: addDays('2025-01-01', id % 365),
      partnerName: `Chandler ${id % 900}`,
      narrative: `Order ${id}, delivered on board`,
      walletLabel: id % 3 === 0 ? '40012346 - EUR' : '40012345 - EUR',
    }),
  );
}

async function csvFigure(): Promise<Figure> {
  // Built once outside the timing, so that neither the figure nor its floor includes making the
  // rows.
  const request = statementRequest({ format: 'csv', transactions: transactionsOf(100_000) });
  return {
    name: 'a signed CSV of 100,000 rows',
    value: await measure(() => buildStatementArtifacts(request, statementData()), RUNS),
    floor: { name: 'writing the rows as JSON', value: await measure(() => JSON.stringify(request.transactions), RUNS) },
    target: { atMost: 5000 },
  };
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  const request = statementRequest({ transactions: transactionsOf(2000) });
  // The documents hang on every tenth row, t0 to t1990, all within the 2,000 rows.
  const data = statementData({ docsByTransfer: new Map(range(200).map((id) => [`t${id * 10}`, [statementDoc(id)]])) });
  // The floor prints this page, built beforehand. The figure builds its page anew in each run, so
  // the difference between them is the cost of building.
  const finished = printJobOf(await pageOf(request, data));
  const pdfFigure = {
    name: 'a PDF of 2,000 rows with 200 hosted documents',
    value: await measure(async () => printPdf(join(folder, 'statement.pdf'), await pageOf(request, data)), PRINTS),
    floor: { name: 'printing the finished page', value: await measure(() => core.host.printToPdf(finished), PRINTS) },
    target: { timesFloor: 2 },
  };
  // The floor prints through `core.host`, so the core may stop only once the PDF figure is
  // complete. The CSV is measured afterwards, though it is listed first.
  await core.stop();
  return [await csvFigure(), pdfFigure];
};
