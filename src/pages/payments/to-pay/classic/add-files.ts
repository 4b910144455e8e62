/** Making bills of files that are dropped or picked. */
import { Upload } from 'lucide';
import type { AddedFiles } from '#core/payments/bills/files';
import { bridge } from '#pages/kit/bridge';
import { runAction } from '#pages/kit/button';
import { copyButton } from '#pages/kit/copy-button';
import { acceptDrops } from '#pages/kit/drop-zone';
import { el } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { icon } from '#pages/kit/icon';
import { mono } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';
import { reload, setMode } from './board';
import type { Screen } from './screen';

export function pickFiles(title: string): Promise<string[]> {
  return bridge.billPickFiles(title).catch(() => []);
}

export async function chooseFiles(screen: Screen): Promise<void> {
  await addFiles(screen, await pickFiles('Add a bill'), 'upload');
}

export function billDropZone(screen: Screen): HTMLElement {
  const { mail } = screen;
  const words = mail ? ['Drop invoices here, or mail them to ', mono(mail)] : 'Drop invoices here';
  const choose = el('button', { type: 'button', 'data-key': 'choose' }, icon(Upload), el('span', {}, words));
  choose.addEventListener('click', () => runAction(choose, () => chooseFiles(screen)));
  const zone = el('div', { class: 'tp-drop' }, choose, mail && copyAddress(mail));
  acceptDrops(zone, (files) => void addFiles(screen, files.map(bridge.getPathForFile).filter(Boolean), 'drop'));
  return zone;
}

function copyAddress(mail: string): HTMLElement {
  const copy = copyButton(mail, { what: 'the mail address', onCopied: () => toast('The address is copied') });
  copy.title = 'Copy the address';
  return copy;
}

function nothingAdded(error: unknown): AddedFiles {
  return { ok: false, added: [], duplicates: [], errors: [{ name: '', error: ipcErrorText(error) }] };
}

async function addFiles(screen: Screen, paths: string[], channel: 'drop' | 'upload'): Promise<void> {
  if (paths.length === 0) return;
  toast(paths.length === 1 ? 'Adding the bill…' : `Adding ${paths.length} bills…`);
  const { added, duplicates, errors } = await bridge.billAddFiles(screen.mcId, paths, { channel }).catch(nothingAdded);
  if (added.length === 1) toast('The bill is in To Pay — being read');
  if (added.length > 1) toast(`${added.length} bills are in To Pay — being read`);
  for (const { name } of duplicates) toast(`${name} is already in To Pay`);
  for (const { name, error } of errors) toast(joinPresent([name, error], ': '), { tone: 'error' });
  const toShow = added[0]?.bill ?? duplicates.findLast(({ bill }) => bill)?.bill;
  if (toShow) {
    setMode(screen, 'bills');
    screen.bills.selected = toShow;
  }
  await reload(screen);
}
