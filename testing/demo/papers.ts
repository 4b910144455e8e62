/** Brings the demo's invoices and receipts into the app, has them read, and links them to their payments. */
import { demoPaperwork, type Paperwork } from '#sandbox/demo/banks';
import { invoicePdf, receiptPhoto } from '#sandbox/model/samples';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { mapConcurrently } from '#shared/async';
import { stripAccents } from '#shared/text';
import type { Visit } from './visit';

const AT_ONCE = 8;

async function readPaper({ bridge, file }: Visit, mcId: number, facts: SampleFacts): Promise<number> {
  const name = stripAccents(`${facts.vendor?.name.split(' ', 2).join(' ')} ${facts.number}`);
  const path =
    facts.type === 'receipt'
      ? file(`${name}.jpg`, await receiptPhoto(facts))
      : file(`${name}.pdf`, await invoicePdf(facts));
  return (await bridge.invoiceParse(mcId, path)).id;
}

async function fileOne(visit: Visit, { company, transferId, papers, note }: Paperwork): Promise<void> {
  const { bridge } = visit;
  const mcId = visit.mcIdOf(company);
  const ids: number[] = [];
  for (const facts of papers) ids.push(await readPaper(visit, mcId, facts));
  if (transferId === null) return;

  if (note) await bridge.notesAdd(mcId, transferId, note);
  const [first, final] = ids;
  if (first === undefined) return;
  const linked = await bridge.docLinksCreate(first, transferId, { by: 'auto' });
  if (!linked.ok) throw new Error(`${papers[0]?.number} was not linked: ${linked.error}`);
  if (final === undefined) return;
  await bridge.docLinksSupersede(first, final);
  const succeeded = await bridge.docLinksCreate(final, transferId, { by: 'auto' });
  if (!succeeded.ok) throw new Error(`${papers[1]?.number} was not linked: ${succeeded.error}`);
}

export async function filePapers(visit: Visit): Promise<void> {
  await mapConcurrently(demoPaperwork(visit.sandbox), AT_ONCE, (paperwork) => fileOne(visit, paperwork));
}
