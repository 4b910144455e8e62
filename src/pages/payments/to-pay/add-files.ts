/** Making bills of files that are dropped or picked. */
import type { AddedFiles } from '#core/payments/bills/files';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { fileNameOf, ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { openOutcomes } from '#pages/ledger/documents/library/outcomes';
import { mapConcurrently } from '#shared/async';
import { MOST_FILES } from '#shared/bills/vocabulary';
import { chunk, uniqueBy } from '#shared/collections';
import { joinPresent } from '#shared/text';

type Channel = 'drop' | 'upload';
type Duplicate = AddedFiles['duplicates'][number];

const READ_AT_ONCE = 4;

export function pathsOf(files: readonly File[]): string[] {
  return files.map(bridge.getPathForFile).filter(Boolean);
}

async function addSome(mcId: number, paths: string[], channel: Channel): Promise<Omit<AddedFiles, 'ok'>> {
  try {
    return await bridge.billAddFiles(mcId, paths, { channel });
  } catch (failure) {
    const error = ipcErrorText(failure);
    return { added: [], duplicates: [], errors: paths.map((path) => ({ name: fileNameOf(path), error })) };
  }
}

/** How the bill of a file that came before has ended; null for one that is still there. */
async function endOf(mcId: number, { bill }: Duplicate): Promise<string | null> {
  const read = bill ? await orNull(bridge.billGet(mcId, bill)) : null;
  if (!read?.ok || !read.bill.can.reopen) return null;
  return read.bill.state === 'paid' ? 'marked as paid' : 'rejected or withdrawn';
}

/** A bill that has ended is soon in no list, so its file is the way back to it. */
async function offerAgain(mcId: number, { bill, name }: Duplicate, end: string): Promise<void> {
  const message = `${name} came before, and its bill was ${end}. It can be reviewed anew.`;
  const isWanted = await confirmSheet({ title: 'Put the bill back in To Pay?', message, confirmLabel: 'Put it back' });
  if (!isWanted || !bill) return;
  const answer = await orRefusal(bridge.billAct(mcId, bill, 'reopen'));
  toast(answer.ok ? 'The bill is back in To Pay' : answer.error, { tone: answer.ok ? 'info' : 'error' });
}

/** Each message takes the place of the last, so several files are listed. */
async function tellOfRest(mcId: number, { added, duplicates, errors }: Omit<AddedFiles, 'ok'>): Promise<void> {
  const ends = await mapConcurrently(duplicates, READ_AT_ONCE, (file) => endOf(mcId, file));
  if (duplicates.length + errors.length > 1) {
    const before = duplicates.map(({ name }, index) => {
      const end = ends[index];
      return { name, error: end ? `Its bill was ${end} — add it alone to review it anew` : 'Already in To Pay' };
    });
    const files = [...errors, ...before].map(({ name, error }) => ({ name, path: '', why: error }));
    const title = joinPresent([added.length > 0 && `${added.length} added`, `${files.length} not added`]);
    return openOutcomes({ title, mcId, files });
  }
  const [[file], [end], [problem]] = [duplicates, ends, errors];
  if (file && end) await offerAgain(mcId, file, end);
  else if (file) toast(`${file.name} is already in To Pay`);
  if (problem) toast(joinPresent([problem.name, problem.error], ': '), { tone: 'error' });
}

/** Tells what became of each file, and answers the bill to show. */
export async function addBills(mcId: number, paths: string[], channel: Channel): Promise<string | null> {
  toast(paths.length === 1 ? 'Adding the bill…' : `Adding ${paths.length} bills…`);
  // The core has all files at once, and so goes on when this window or the app ends meanwhile.
  const answers = await Promise.all(chunk(paths, MOST_FILES).map((some) => addSome(mcId, some, channel)));
  const added = answers.flatMap((answer) => answer.added);
  const duplicates = answers.flatMap((answer) => answer.duplicates);
  // Whoever may add no bills is told so by each call, of no file.
  const errors = uniqueBy(
    answers.flatMap((answer) => answer.errors),
    (problem) => (problem.name ? problem : problem.error),
  );
  if (added.length === 1) toast('The bill is in To Pay — being read');
  if (added.length > 1) toast(`${added.length} bills are in To Pay — being read`);
  await tellOfRest(mcId, { added, duplicates, errors });
  return added[0]?.bill ?? duplicates.findLast(({ bill }) => bill)?.bill ?? null;
}
