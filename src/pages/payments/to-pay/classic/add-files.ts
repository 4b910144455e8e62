/** The drop zone over the board's lanes. */
import { Upload } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { runAction } from '#pages/kit/button';
import { copyButton } from '#pages/kit/copy-button';
import { acceptDrops } from '#pages/kit/drop-zone';
import { el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { mono } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { addBills, pathsOf } from '../add-files';
import { setMode } from './aside';
import type { Screen } from './screen';

/**
 * Takes files from the picker or from a drop to `addBills`, and then brings the board up to date.
 * Both ways meet in `addFiles`, which differs only by the channel it passes on. The bill that
 * `addBills` answers becomes the selected one, and the reload opens it.
 */
export async function chooseFiles(screen: Screen): Promise<void> {
  await addFiles(screen, await bridge.billPickFiles('Add a bill'), 'upload');
}

export function billDropZone(screen: Screen): HTMLElement {
  const { mail } = screen;
  const words = mail ? ['Drop invoices here, or mail them to ', mono(mail)] : 'Drop invoices here';
  const choose = el('button', { type: 'button', 'data-key': 'choose' }, icon(Upload), el('span', {}, words));
  choose.addEventListener('click', () => runAction(choose, () => chooseFiles(screen)));
  // The copy button stands beside `choose` and not inside it, because HTML allows no button within
  // a button.
  const zone = el('div', { class: 'tp-drop' }, choose, mail && copyAddress(mail));
  acceptBills(zone, screen);
  return zone;
}

/** Whoever drops a bill beside the zone means it, too. */
export function acceptBills(target: HTMLElement, screen: Screen): void {
  acceptDrops(target, (files) => void addFiles(screen, pathsOf(files), 'drop'));
}

function copyAddress(mail: string): HTMLElement {
  const copy = copyButton(mail, { what: 'the mail address', onCopied: () => toast('The address is copied') });
  copy.title = 'Copy the address';
  return copy;
}

async function addFiles(screen: Screen, paths: string[], channel: 'drop' | 'upload'): Promise<void> {
  // With no path there is neither a toast nor a reload.
  if (paths.length === 0) return;
  const toShow = await addBills(screen.mcId, paths, channel);
  if (toShow) {
    setMode(screen, 'bills');
    // Must be set before the reload, which picks a bill of its own only when none is selected, and
    // then opens the selected one.
    screen.bills.selected = toShow;
  }
  await screen.reload();
}
