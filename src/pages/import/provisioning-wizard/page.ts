/** Brings one list from a spreadsheet into one yacht: checked first, then imported exactly as checked. */
import './wizard.css';
import { bridge } from '#pages/kit/bridge';
import { acceptDrops } from '#pages/kit/drop-zone';
import { fill } from '#pages/kit/el';
import { page } from '#pages/kit/layout';
import { redraw } from '#pages/kit/redraw/redraw';
import { emptyState } from '#pages/kit/states';
import { stepper } from '#pages/kit/steps';
import type { Surface } from '#pages/kit/surfaces';
import { companyOf } from '#pages/navigation/routes';
import { getSelectedManagedClient } from '#pages/navigation/selection';
import { checkCard, columnsCard, failure, fileCard, whatCard } from './cards';
import { donePage } from './done-page';
import { pickFile } from './running';
import { newWizard, stepOf, type Wizard } from './state';
import { STEPS } from './words';

interface Opening {
  /** Without one, the yacht that was open, or else the first, of those on which provisioning is on. */
  mcId: number | null;
  label?: string | null;
  /** The kind of list to begin with. */
  what?: string;
}

async function yachtOf({ mcId, label }: Opening): Promise<{ mcId: number; label: string } | null> {
  if (mcId !== null && label) return { mcId, label };
  const [companies, switches] = await Promise.all([
    bridge.listManagedClients().catch(() => []),
    mcId === null ? bridge.provSwitches().catch(() => ({})) : {},
  ]);
  if (mcId !== null) return { mcId, label: companies.find(({ id }) => id === mcId)?.label ?? 'this yacht' };
  const on: Partial<Record<number, boolean>> = switches;
  const yachts = companies.filter(({ id }) => on[id]);
  const selected = getSelectedManagedClient();
  const yacht = yachts.find(({ id }) => selected !== null && id === companyOf(selected)) ?? yachts[0];
  return yacht ? { mcId: yacht.id, label: yacht.label } : null;
}

/** Draws the wizard, and answers the action that draws it again. */
function drawn(surface: Surface, host: HTMLElement, wizard: Wizard): () => void {
  let last = wizard.done;
  function draw(): void {
    const { done, answer, file, busy } = wizard;
    host.ariaBusy = busy ? 'true' : null;
    host.toggleAttribute('data-unsaved', file !== null && !done);
    redraw(host, () => [
      stepper('Import', STEPS, STEPS.indexOf(stepOf(wizard))),
      ...(done
        ? [donePage(wizard, done, draw)].flat()
        : [
            whatCard(wizard, draw),
            fileCard(wizard, draw),
            failure(wizard, draw),
            answer && file && columnsCard(wizard, answer, draw),
            answer && file && checkCard(wizard, answer, draw),
          ]),
    ]);
    if (done !== last) surface.root.scrollTop = 0;
    last = done;
  }
  draw();
  return draw;
}

export async function mountProvImport(surface: Surface, opening: Opening): Promise<void> {
  const yacht = await yachtOf(opening);
  if (surface.signal.aborted) return;
  surface.setTitle('Import', null, 'Catalogue · stock · suppliers · budget · maintenance');
  if (!yacht) {
    const text = 'Importing a catalogue, stock or suppliers needs a yacht Provisioning is on for.';
    return fill(surface.root, emptyState({ text }));
  }
  const wizard = newWizard(yacht.mcId, yacht.label, opening.what);
  const host = page({});
  const draw = drawn(surface, host, wizard);
  // A file that misses the area must not take the window to itself.
  acceptDrops(host, () => pickFile(wizard, draw));
  fill(surface.root, host);
}
