/**
 * A CSV of 100,000 rows must take less than five seconds, and a PDF of 2,000 rows at most twice the time that the
 * browser needs to print its finished page.
 */
import { join } from 'node:path';
import { buildStatementArtifacts } from '#core/statements/artifact';
import { printJobOf, printPdf } from '#core/statements/pdf';
import { range } from '#shared/collections';
import { addDays } from '#shared/days';
import { runCore } from '#testing/core-run';
import { pageOf, statementData, statementDoc, statementRequest, statementTxn } from '#testing/fixtures/statements';
import { type Benchmark, type Figure, measure } from './measure';

const RUNS = 3;

/** Few amounts and two wallets, so that pairing own movements has work to do. */
function transactionsOf(count: number) {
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
  const request = statementRequest({ format: 'csv', transactions: transactionsOf(100_000) });
  return {
    name: 'a signed CSV of 100,000 rows',
    ms: await measure(() => buildStatementArtifacts(request, statementData()), RUNS),
    floor: { name: 'writing the rows as JSON', ms: await measure(() => JSON.stringify(request.transactions), RUNS) },
  };
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  const request = statementRequest({ transactions: transactionsOf(2000) });
  const data = statementData({ docsByTransfer: new Map(range(200).map((id) => [`t${id * 10}`, [statementDoc(id)]])) });
  const finished = printJobOf(await pageOf(request, data));
  const pdfFigure = {
    name: 'a PDF of 2,000 rows with 200 hosted documents',
    ms: await measure(async () => printPdf(join(folder, 'statement.pdf'), await pageOf(request, data)), RUNS),
    floor: { name: 'printing the finished page', ms: await measure(() => core.host.printToPdf(finished), RUNS) },
  };
  await core.stop();
  return [await csvFigure(), pdfFigure];
};
