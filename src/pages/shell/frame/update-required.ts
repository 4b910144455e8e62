/** The notice that the network service no longer takes this version. What needs the service waits; all other work goes on. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { sparingTypedText } from '#pages/kit/redraw/unasked';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard, sheetNote } from '#pages/kit/sheets/card';
import { pageEdition } from '#pages/navigation/edition';
import { EDITION_NAMES } from '#shared/edition';

interface Versions {
  current: string;
  minimum: string | null;
}

let versions: Versions | null = null;
let notice: { explanation: HTMLElement; close(): void } | undefined;
/** The line about sync goes on saying that an update is required, and offers it. */
let isPutOff = false;

export function initUpdateRequired(): void {
  // The core tells of it again and again, so a notice that spares what is being typed comes a little later.
  const show = sparingTypedText(document.body, showNotice);
  const take = (required: Versions | null) => {
    versions = required;
    if (required) return show();
    isPutOff = false;
    closeNotice();
  };
  bridge.onUpdateRequired(take);
  void askAtStart(take);
}

async function askAtStart(take: (required: Versions) => void): Promise<void> {
  const about = await bridge.aboutInfo().catch(() => null);
  if (about?.updateRequired) take({ current: about.version, minimum: about.minimumVersion });
}

function showNotice(): void {
  if (!versions || isPutOff) return;
  const { current, minimum } = versions;
  notice ??= openNotice();
  const required = minimum ? ` (${minimum})` : '';
  notice.explanation.textContent = `This version (${current}) is older than the one the network service now requires${required}. Update to keep syncing — it takes a minute and restarts the app.`;
}

function closeNotice(): void {
  notice?.close();
  notice = undefined;
}

function putOff(): void {
  isPutOff = true;
  closeNotice();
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
    footer: [button('Later', { onClick: putOff }), update],
    width: 420,
  });
  const { close } = openSheet({ card, label: 'Update required', focus: update, onDismiss: putOff });
  card.setAttribute('role', 'alertdialog');
  return { explanation, close };
}
