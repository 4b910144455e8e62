/** Making bills of files that are dropped or picked. */
import type { AddedFiles } from '#core/payments/bills/files';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';

export function pathsOf(files: readonly File[]): string[] {
  return files.map(bridge.getPathForFile).filter(Boolean);
}

function nothingAdded(error: unknown): AddedFiles {
  return { ok: false, added: [], duplicates: [], errors: [{ name: '', error: ipcErrorText(error) }] };
}

/** Tells what became of each file, and answers the bill to show. */
export async function addBills(mcId: number, paths: string[], channel: 'drop' | 'upload'): Promise<string | null> {
  toast(paths.length === 1 ? 'Adding the bill…' : `Adding ${paths.length} bills…`);
  const { added, duplicates, errors } = await bridge.billAddFiles(mcId, paths, { channel }).catch(nothingAdded);
  if (added.length === 1) toast('The bill is in To Pay — being read');
  if (added.length > 1) toast(`${added.length} bills are in To Pay — being read`);
  for (const { name } of duplicates) toast(`${name} is already in To Pay`);
  for (const { name, error } of errors) toast(joinPresent([name, error], ': '), { tone: 'error' });
  return added[0]?.bill ?? duplicates.findLast(({ bill }) => bill)?.bill ?? null;
}
