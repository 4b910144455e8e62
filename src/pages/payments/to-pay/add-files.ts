/** Making bills of files that are dropped or picked. */
import type { AddedFiles } from '#core/payments/bills/files';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';

export function pathsOf(files: readonly File[]): string[] {
  return files.map(bridge.getPathForFile).filter(Boolean);
}

function nothingAdded(error: unknown): AddedFiles {
  return { ok: false, added: [], duplicates: [], errors: [{ name: '', error: ipcErrorText(error) }] };
}

/** A bill that has ended is soon in no list, so its file is the way back to it. False for a bill that is still there. */
async function offerAgain(mcId: number, bill: string, name: string): Promise<boolean> {
  const read = await orNull(bridge.billGet(mcId, bill));
  if (!read?.ok || !read.bill.can.reopen) return false;
  const ended = read.bill.state === 'paid' ? 'marked as paid' : 'rejected or withdrawn';
  const message = `${name} came before, and its bill was ${ended}. It can be reviewed anew.`;
  if (await confirmSheet({ title: 'Put the bill back in To Pay?', message, confirmLabel: 'Put it back' })) {
    const answer = await orRefusal(bridge.billAct(mcId, bill, 'reopen'));
    toast(answer.ok ? 'The bill is back in To Pay' : answer.error, { tone: answer.ok ? 'info' : 'error' });
  }
  return true;
}

/** Tells what became of each file, and answers the bill to show. */
export async function addBills(mcId: number, paths: string[], channel: 'drop' | 'upload'): Promise<string | null> {
  toast(paths.length === 1 ? 'Adding the bill…' : `Adding ${paths.length} bills…`);
  const { added, duplicates, errors } = await bridge.billAddFiles(mcId, paths, { channel }).catch(nothingAdded);
  if (added.length === 1) toast('The bill is in To Pay — being read');
  if (added.length > 1) toast(`${added.length} bills are in To Pay — being read`);
  for (const { name, bill } of duplicates) {
    if (!bill || !(await offerAgain(mcId, bill, name))) toast(`${name} is already in To Pay`);
  }
  for (const { name, error } of errors) toast(joinPresent([name, error], ': '), { tone: 'error' });
  return added[0]?.bill ?? duplicates.findLast(({ bill }) => bill)?.bill ?? null;
}
