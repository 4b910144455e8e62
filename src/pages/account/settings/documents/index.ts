/** The Documents & AI room: how invoices and receipts are read and filed on this Mac. */
import { Lock } from 'lucide';
import type { DoorStatus } from '#core/ai/models';
import { can } from '#pages/companies/access';
import { orNull } from '#pages/kit/answers';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { row, stack } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { capitalize } from '#shared/text';
import {
  add,
  companyPicker,
  emptyLine,
  lineCard,
  mailto,
  type RoomCompany,
  type RoomContext,
  roomCompanies,
  roomHeader,
  startCompany,
  switchEl,
} from '../window/blocks';
import { processedOnceCard, type RecheckListener } from './recheck';
import { modelSourceWords, modelSwitchWords, modelsCheckWords, type ReaderState, readingSetUpWords } from './words';

const READING_TITLE = 'Reading documents is set up by Tolvik';
const CAPPED = 'Tolvik’s monthly cap for this company is reached: reading resumes next month';
const SWITCHES_SHOWN = 3;

/**
 * Draws the heading, subscribes to the reader, reads three states together and then adds the
 * cards. `isRechecking` links the recheck card to the subscription: while it is true, reports do
 * not redraw the room.
 */
export async function drawDocs(ctx: RoomContext): Promise<void> {
  add(ctx, roomHeader('Documents & AI', 'How invoices and receipts are read and filed.'));
  let isRechecking = false;
  // The reader reports every few minutes, and a redraw would take "Stop" away from a run that spends money.
  until(
    ctx.signal,
    bridge.onReaderState(() => isRechecking || ctx.repaint()),
  );
  // Each read may fail by itself; the cards below take null and say so or fall back.
  const [reader, key, models] = await Promise.all([
    orNull(bridge.readerState()),
    orNull(bridge.claudeStatus()),
    orNull(bridge.aiStatus()),
  ]);
  // Leaving the room during the reads ends the drawing here.
  if (!ctx.alive()) return;
  const companies = roomCompanies();
  const first = startCompany(companies);
  // A choice makes sense only with two or more companies. With one the picker is null, and the
  // folder card goes by `startCompany` alone.
  const folderPicker = first && companies.length > 1 ? companyPicker(companies, first.id) : null;
  const recheck: RecheckListener = {
    onPick(mcId) {
      // Keeps the folder's picker on the company chosen in the recheck card. The value is text in
      // the DOM, hence `String`, and setting it from code fires no change event.
      if (folderPicker) folderPicker.value = String(mcId);
    },
    onBusy(busy) {
      // Going back to false only lifts the hold; the redraw comes with the next report of the
      // reader.
      isRechecking = busy;
    },
  };
  // The reader's answer counts even when it is false, because `??` passes over only null and
  // undefined. The key's status is used when the reader gave none, and with neither the room says
  // not set up.
  const isSetUp = reader?.setUp ?? key?.configured;
  add(
    ctx,
    isSetUp ? setUpCard(key?.federated ?? false, reader?.readThisMonth ?? 0) : notSetUpCard(),
    automaticCard(reader),
    first && processedOnceCard(ctx, companies, first.id, recheck),
    modelsCard(models),
    dropFolderCard(companies, folderPicker),
  );
}

function setUpCard(federated: boolean, readThisMonth: number): HTMLElement {
  return lineCard(
    READING_TITLE,
    readingSetUpWords(federated, readThisMonth),
    null,
    iconTile(Lock, { tone: 'ok', size: 32 }),
  );
}

function notSetUpCard(): HTMLElement {
  return lineCard(
    READING_TITLE,
    'Not switched on for this Mac yet — ask Tolvik to switch it on. Nothing to type.',
    button('Ask Tolvik', { onClick: () => mailto('Reading documents', 'Please switch reading documents on for:\n\n') }),
    iconTile(Lock, { size: 32 }),
  );
}

function automaticCard(reader: ReaderState | null): HTMLElement {
  const rows = (reader?.companies ?? []).map(({ mcId, label, auto, lockedByTolvik, isCapped }) => {
    // The switch is fixed when Tolvik locked it or when the person may not add documents for that
    // company.
    const isFixed = lockedByTolvik || !can(mcId, 'docs.add');
    return listRow({
      title: label,
      subtitle: lockedByTolvik ? 'Switched off by Tolvik' : auto && isCapped && CAPPED,
      end: switchEl(auto, `${label} reads automatically`, (on) => bridge.readerCompanySet(mcId, on), isFixed),
    });
  });
  // Shown only once reading is set up. The note gets its capital and full stop here, so it is
  // expected as a bare phrase.
  const footer = reader?.setUp && reader.note && muted(`${capitalize(reader.note)}.`);
  return card(
    { title: 'Read new documents as they arrive', flush: true, footer },
    list(rows.length > 0 ? rows : emptyLine('No company on this Mac yet.')),
  );
}

/**
 * Draws one state of the models. "Check now" does not redraw the room but replaces this card with
 * a new one built from the fresh answer.
 */
function modelsCard(models: DoorStatus | null): HTMLElement {
  if (!models) return card({ title: 'AI' }, emptyLine('Which model reads could not be read just now.'));
  // Uses `element`, which is declared further down. That works because the handler runs on a
  // click, after the card has been made.
  const checkNow = async (control: HTMLButtonElement) => {
    control.disabled = true;
    const checked = await orNull(bridge.aiCheck());
    // The new card brings its own button, so checks can be repeated. A failed check leaves the old
    // card and its facts in place.
    if (checked) element.replaceWith(modelsCard(checked));
    else toast('Anthropic could not be reached just now', { tone: 'error' });
  };
  const tasks = models.tasks.map(({ label, modelWords, inLine }) =>
    listRow({ title: label, subtitle: inLine.length > 0 && `then ${inLine.join(', ')}`, end: modelWords }),
  );
  const footer = stack(
    { gap: 2, class: 'tcr-wide' },
    models.switches.slice(0, SWITCHES_SHOWN).map((change) => muted(modelSwitchWords(change))),
    row(
      { justify: 'space-between' },
      muted(modelsCheckWords(models.check)),
      button('Check now', { onClick: checkNow }),
    ),
  );
  const element: HTMLElement = card(
    { title: 'AI', subtitle: modelSourceWords(models), flush: true, footer },
    list(tasks),
  );
  return element;
}

function dropFolderCard(companies: readonly RoomCompany[], picker: HTMLElement | null): HTMLElement {
  const reveal = () => {
    // The company is looked up at the click and not when the card is drawn. With none there is no
    // folder to open, so a toast answers instead.
    const company = startCompany(companies);
    return company ? bridge.inboxReveal(company.id) : toast('No company on this Mac yet');
  };
  return lineCard('Drop folder', 'Drop PDFs or photos here; Tolvik reads and files them.', [
    picker,
    button('Open in Finder', { onClick: reveal }),
  ]);
}
