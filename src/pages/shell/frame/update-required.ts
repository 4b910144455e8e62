/** The notice that cannot be dismissed: the network service no longer takes this version. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { backdrop } from '#pages/kit/sheets';
import { sheetCard, sheetNote } from '#pages/kit/sheets/card';
import { pageEdition } from '#pages/navigation/edition';
import { EDITION_NAMES } from '#shared/edition';

interface Versions {
  current: string;
  minimum: string | null;
}

let notice: { explanation: HTMLElement; close(): void } | undefined;

export function initUpdateRequired(): void {
  bridge.onUpdateRequired((versions) => (versions ? showUpdateRequired(versions) : closeNotice()));
  void askAtStart();
}

async function askAtStart(): Promise<void> {
  const about = await bridge.aboutInfo().catch(() => null);
  if (about?.updateRequired) showUpdateRequired({ current: about.version, minimum: about.minimumVersion });
}

function showUpdateRequired({ current, minimum }: Versions): void {
  notice ??= openNotice();
  const required = minimum ? ` (${minimum})` : '';
  notice.explanation.textContent = `This version (${current}) is older than the one the network service now requires${required}. Update to keep syncing — it takes a minute and restarts the app.`;
}

function closeNotice(): void {
  notice?.close();
  notice = undefined;
}

function openNotice(): NonNullable<typeof notice> {
  const explanation = el('p');
  const update = button('Update now', {
    kind: 'primary',
    busyLabel: 'Looking for the update…',
    onClick: () => bridge.aboutCheckUpdates(),
  });
  const card = sheetCard({
    title: `Update ${EDITION_NAMES[pageEdition() === 'thistlecomb' ? 'thistlecomb' : 'quendrill']}`,
    body: [explanation, sheetNote('Your work on this Mac stays and goes up as soon as the update is in.')],
    footer: update,
    width: 420,
  });
  Object.assign(card, { role: 'alertdialog', ariaLabel: 'Update required', ariaModal: 'true' });
  const back = backdrop(card);
  back.classList.add('update-required');
  document.body.append(back);
  update.focus();
  return { explanation, close: () => back.remove() };
}
