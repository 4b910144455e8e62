/** The yacht › Maintenance. */
import { header, splitAct, type Viewer, viewerOf } from '#pages/budget/report/frame';
import { readWords } from '#pages/budget/report/words';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { coalesced, until } from '#pages/kit/lifetime';
import type { DrawContext, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import { drawPage, openBlockSheet } from '#pages/kit/screens/hosts';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { toast } from '#pages/kit/toast';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { dayParts } from '#shared/days';
import { localDay } from '#shared/provisioning/zoned-time';
import { plural } from '#shared/text';
import type { MaintenanceAnswer, MaintJob } from '#shared/vessel/maintenance';
import { HOME_ZONE } from '#shared/zones';
import { maintScreen } from './page';
import { doneInput, doubtOfReading, markDoneSheet, type Photo, quotesSheet, tickedSuppliers } from './sheets';

/**
 * What the sheets need from one reading of the plan. Each reload makes a new one, while an open
 * sheet keeps the answer it was opened with.
 */
interface Plan {
  mcId: number;
  answer: MaintenanceAnswer;
  viewer: Viewer;
  /**
   * The signal of the whole screen: when it ends, a sheet opened from this plan is closed too.
   */
  signal: AbortSignal;
  reload(): Promise<void>;
}

function openProvisioning(mcId: number, params: RouteParams): void {
  navigate({ mcId, module: 'provisioning', params });
}

/** A sheet that ends in one step at the service. A refusal stays in it, under what was typed. */
function stepSheet(
  plan: Plan,
  build: (typed: DrawContext['vals']) => ScreenRecord,
  acts: Record<string, () => unknown>,
) {
  // One object for the life of the sheet. The builder and the act handlers both read it, so it
  // must not be replaced, or they would part ways.
  const vals: DrawContext['vals'] = {};
  let refusal: ScreenBlock[] = [];
  // Runs again at each repaint. The refusal goes last, which is where finish looks for it when it
  // scrolls.
  const draw = () => {
    const record = build(vals);
    return { ...record, blocks: [...record.blocks, ...refusal] };
  };
  // Links to an order work the same in every such sheet. Other acts are looked up by their kind,
  // and one without a handler does nothing.
  const on = (act: string) => {
    const [kind, order] = splitAct(act);
    return kind === 'order' ? openProvisioning(plan.mcId, { order }) : acts[kind]?.();
  };
  // The changed callback reads sheet when it is called, so it must not run before openBlockSheet
  // has returned.
  const sheet = openBlockSheet(draw, { vals, on, changed: () => sheet.repaint() });
  until(plan.signal, sheet.close);

  // Waits for a step that the caller has already started. Success closes the sheet before the plan
  // is read again; a refusal keeps it open with what was typed.
  async function finish(step: Promise<{ ok: true } | { ok: false; error: string }>, words: string): Promise<void> {
    const result = await step;
    if (!result.ok) {
      // The sheet can be left while the photos go up.
      if (sheet.signal.aborted) return toast(result.error, { tone: 'error' });
      // Replaces the banner of an earlier refusal, so they don't pile up.
      refusal = [{ k: 'banner', tone: 'bad', title: result.error }];
      sheet.repaint();
      // Must follow the repaint, since the banner is not on the page before it. A long sheet could
      // otherwise hide it below the edge.
      sheet.root.querySelector('.k-screen > :last-child')?.scrollIntoView({ block: 'nearest' });
      return;
    }
    sheet.close();
    toast(words);
    await plan.reload();
  }
  return { vals, repaint: sheet.repaint, finish };
}

function isReadingRight(message: string): Promise<boolean> {
  const title = 'Is the hour reading right?';
  return confirmSheet({ title, message, confirmLabel: 'It is right', cancelLabel: 'Change it' });
}

function openMarkDone(plan: Plan, job: MaintJob): void {
  // Kept beside the typed values, since the photos come from a picker and not from an input.
  let photos: Photo[] = [];
  const sheet = stepSheet(plan, (typed) => markDoneSheet(plan.answer, job, typed, photos), {
    async photos() {
      // A second pick adds to the first, and a photo picked twice is kept once, by its doc.
      photos = uniqueBy([...photos, ...(await bridge.p3PickPhotos())], ({ doc }) => doc);
      // A pick changes no typed value, so the sheet has to be told to draw the photos.
      sheet.repaint();
    },
    async 'mark-done'() {
      const input = doneInput(job, plan.answer.currency, sheet.vals);
      // A string in place of an input means that the entries can't be sent as they are, so the act
      // ends here.
      if (typeof input === 'string') return;
      const doubt = doubtOfReading(job, input);
      // Asked before anything is sent. Choosing to change the reading leaves the sheet and its
      // entries as they were.
      if (doubt && !(await isReadingRight(doubt))) return;
      // The core gets just the doc of each photo.
      const done = { ...input, photos: photos.map(({ doc }) => doc) };
      await sheet.finish(bridge.p3MarkDone(plan.mcId, job.job, done), `${job.short} marked done`);
    },
  });
}

function openQuotes(plan: Plan, job: MaintJob): void {
  const sheet = stepSheet(plan, (typed) => quotesSheet(plan.answer, job, plan.viewer, typed), {
    'add-supplier': () => openProvisioning(plan.mcId, { view: 'suppliers' }),
    async 'ask-quotes'() {
      const suppliers = tickedSuppliers(plan.answer, sheet.vals);
      // A note of blanks alone is sent as null.
      const asked = bridge.p3AskQuotes(plan.mcId, job.job, { suppliers, note: sheet.vals.note?.trim() || null });
      await sheet.finish(asked, `Quotes asked from ${plural(suppliers.length, 'supplier')}`);
    },
  });
}

/** `buttons` stand first among the head's. */
export async function mountMaintenance(
  surface: Surface,
  mcId: number,
  signal: AbortSignal,
  buttons: HTMLElement[] = [],
): Promise<void> {
  // The one element that every later draw fills, in place of the loading words.
  const host = el('div', {}, loadingState('Reading the maintenance plan…'));
  fill(surface.root, host);
  fill(surface.actions, buttons);
  // Read once, like the year below it. A reload brings a new answer but keeps both.
  const viewer = await viewerOf(mcId);
  const { year } = dayParts(localDay(nowIso(), HOME_ZONE));
  // Lives outside draw, so the choice survives a reload. While it is null, maintScreen picks a job
  // itself.
  let chosen: string | null = null;

  // Calls itself when another job is chosen, with the same plan, so a click on a row does not ask
  // the core again.
  function draw(plan: Plan, read: string): void {
    const screen = maintScreen(plan.answer, viewer, year, chosen);
    const on = (act: string) => {
      const [kind, id] = splitAct(act);
      // The id is a job's for the job, done and quotes acts. For an order act it names an order,
      // and this result is not used.
      const job = plan.answer.jobs.jobs.find((each) => each.job === id);
      if (kind === 'order') return openProvisioning(mcId, { order: id });
      if (job && kind === 'done') return openMarkDone(plan, job);
      if (job && kind === 'quotes') return openQuotes(plan, job);
      // What is left is taken as the choice of a job. An id that fits no open job makes
      // maintScreen fall back to its own pick.
      chosen = id;
      draw(plan, read);
    };
    header(surface, screen, read, reload, buttons);
    drawPage(host, screen, { vals: {}, on }, `From this Mac's log · ${read}`);
  }

  const reload = coalesced(async () => {
    const result = await orRefusal(bridge.p3Maint(mcId));
    // The screen can be left during the read, and its surface must then not be drawn on.
    if (signal.aborted) return;
    if (result.ok)
      return draw({ mcId, answer: result.data, viewer, signal, reload }, readWords(result.at, result.offline));
    // No header is drawn for a failed read, so the title is set by hand.
    surface.setTitle('Maintenance');
    const banner = { k: 'banner', tone: 'warn', title: 'Maintenance could not be read', text: result.error } as const;
    // With reload as the handler, an act on this page reads the plan again.
    drawPage(host, { blocks: [banner] }, { vals: {}, on: reload });
  });
  await reload();
}
