/** A yacht's planned use beside what is done so far. The lines that follow a figure move with it. */
import './lines.css';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { field, markInvalid, textInput } from '#pages/kit/field';
import { swallow } from '#pages/kit/keys';
import { row } from '#pages/kit/layout';
import { toast, toastError } from '#pages/kit/toast';
import type { ReportPlan } from '#shared/budget/report/records';
import { numberOrNull } from '#shared/values';
import { formatCount } from '#shared/written-money';
import { typedQuantity } from '../draft/typed';
import { hasBegun, type YearContext } from '../frame/context';
import { labelled, note } from '../parts/text';
import { doneSoFar, plannedUse, typedDone, USE_FIELDS, useAsShown } from '../words/use';
import { editable, notesOpen } from './edit-rules';
import { editorPlace, saved, sayAndReload, typedIn } from './saving';

/**
 * Derived from USE_FIELDS, so a field added there also needs its words in doneWords before the
 * types pass.
 */
type UseKey = (typeof USE_FIELDS)[number][0];

interface UseChange {
  key: UseKey;
  label: string;
  count: number;
}

/**
 * The keys under which the typed figures are stored and sent. They overlap with the use fields,
 * but here they hold what was done, not what is planned.
 */
const DONE_FIELDS = [
  ['engine_h_owner', 'Engine h run (owner-paid)'],
  ['generator_h_owner', 'Generator h run (owner-paid)'],
  ['marina_nights', 'Nights in marinas so far'],
] as const;

const WHERE_FROM =
  'Owner days and guest-days so far come from the owner trips, charter weeks from the charters that ended. Hours run and nights so far are typed here until the engine log and the hour meters arrive with The yacht › Maintenance.';
const NOT_A_COUNT = 'A whole number of zero or more';

/**
 * Gives the note under a tile. A figure that is not known shows as a dash, so that it differs from
 * a known zero, while an unknown plan figure counts as 0.
 */
function doneWords(plan: ReportPlan, key: UseKey): string {
  const done = doneSoFar(plan, key);
  const planned = (other: string) => plannedUse(plan, other) ?? 0;
  const hours = (onCharter: string) =>
    `${done === null ? '—' : formatCount(done)} run · + ${formatCount(planned(onCharter))} h on charter, APA`;
  // All the sentences are built and one is picked. The length is kept in centimetres and rounded
  // to metres: 4,230 gives 42 m, and a missing or zero length gives a dash.
  const words: Record<UseKey, string> = {
    owner_days: `${done ?? '—'} done · ${planned('owner_guests')} guests`,
    owner_guest_days: `${done ?? '—'} so far`,
    engine_h_owner: hours('engine_h_charter'),
    generator_h_owner: hours('generator_h_charter'),
    marina_nights: `${done ?? '—'} so far · ${Math.round((plan.profile?.loa_cm ?? 0) / 100) || '—'} m`,
    charter_weeks: `${done ?? '—'} done · costs in the APA`,
  };
  return words[key];
}

function countInput(count: number | null, label?: string): HTMLInputElement {
  return textInput({ value: String(count ?? ''), label, attributes: { inputmode: 'numeric' } });
}

/** The guest-days follow the owner's days, unless it is not known how many guests a day has. */
export function usePatch(plan: ReportPlan, key: UseKey, count: number): Partial<Record<UseKey, number>> {
  const guests = plannedUse(plan, 'owner_guests');
  // With 6 guests a day, 10 owner days also set 60 guest-days. A known count of 0 guests does
  // write 0 guest-days; just null leaves them alone.
  return { [key]: count, ...(key === 'owner_days' && guests !== null && { owner_guest_days: count * guests }) };
}

/** `plan` is the one that the person was shown. */
async function saveUse(ctx: YearContext, plan: ReportPlan, { key, label, count }: UseChange): Promise<void> {
  // useAsShown gets the same change, so the values sent as seen cover the guest-days too when they
  // move along.
  const change = usePatch(plan, key, count);
  // A refusal has been toasted by saved, and the page stays as it was, without a reload.
  if (!(await saved(bridge.budget2SaveUse(ctx.mcId, ctx.fy, change, useAsShown(plan, change))))) return;
  await sayAndReload(ctx, `${label}: ${formatCount(count)} — the lines that follow it moved`);
}

/** Puts a field in the figure's place. Enter or leaving it saves; Escape does not. */
function editInPlace(shown: HTMLElement, label: string, value: number, save: (count: number) => Promise<void>): void {
  const input = countInput(value, label);
  // One signal holds both listeners, so a single abort ends the editing.
  const editing = new AbortController();
  function finish(isCancelled: boolean): void {
    // Must come before the field is hidden. Hiding a focused field can fire blur, which would run
    // finish a second time and save even after Escape.
    editing.abort();
    input.hidden = true;
    shown.hidden = false;
    // The field may be losing its focus to a repaint, inside which it cannot be removed.
    queueMicrotask(() => input.remove());
    // A cancel takes the old value, so neither the toast nor the save below runs. An emptied field
    // counts as 0 through typedIn and is saved as such if the figure was another.
    const count = isCancelled ? value : typedQuantity(typedIn(input));
    if (count === null) toast(NOT_A_COUNT);
    else if (count !== value) save(count).catch(toastError);
  }
  function onKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    swallow(event);
    finish(event.key === 'Escape');
    // Works because finish has already shown the button again; a hidden element cannot take the
    // focus.
    shown.focus();
  }
  input.addEventListener('keydown', onKey, { signal: editing.signal });
  input.addEventListener('blur', () => finish(false), { signal: editing.signal });
  shown.after(input);
  input.focus();
  input.select();
  // The frame holds back its own repaints for a field that has been typed in.
  input.dispatchEvent(new Event('input'));
  // Hidden last, when the focus has already passed from the button to the field.
  shown.hidden = true;
}

/**
 * Without the right to edit, the figure is plain text. Otherwise it is a button that keeps the
 * plan it was drawn from, so a save reports the values that the person saw.
 */
function useTile(ctx: YearContext, key: UseKey, label: string): HTMLElement {
  const { plan } = ctx.report;
  // A figure that is not planned shows as 0, so typing 0 over it counts as no change and sends
  // nothing.
  const count = plannedUse(plan, key) ?? 0;
  const tileOf = (value: Content) => figure({ label, value, note: doneWords(plan, key) });
  if (!editable(ctx)) return tileOf(formatCount(count));

  const spoken = `${label}: ${formatCount(count)}. Change it.`;
  const shown = el('button', { type: 'button', 'aria-label': spoken, 'data-act': key }, formatCount(count));
  shown.addEventListener('click', () =>
    editInPlace(shown, label, count, (typed) => saveUse(ctx, plan, { key, label, count: typed })),
  );
  return tileOf(shown);
}

function doneForm(ctx: YearContext, close: () => void): HTMLElement {
  const stored = typedDone(ctx.report.plan);
  const fields = DONE_FIELDS.map(([key, label]) => ({ key, label, input: countInput(numberOrNull(stored[key])) }));
  // Compares as text with what the field was filled with, where an unknown figure is the empty
  // string.
  const isAsStored = (key: string, input: HTMLInputElement) => input.value === String(numberOrNull(stored[key]) ?? '');
  async function save(): Promise<void> {
    // Sends the changed fields alone. A blank one is skipped, so clearing a stored 120 leaves it
    // at 120, and setting it to zero takes a typed 0.
    const filled = fields.filter(({ key, input }) => input.value.trim() && !isAsStored(key, input));
    // One field that can't be read stops the whole save, so the figures are never stored in part.
    const unread = filled.find(({ input }) => typedQuantity(typedIn(input)) === null);
    if (unread) {
      markInvalid(unread.input, () => {});
      return toast(NOT_A_COUNT);
    }
    const typed = Object.fromEntries(filled.map(({ key, input }) => [key, typedQuantity(typedIn(input))]));
    // The stored figures that filled the form go along with the new ones. A refusal returns here,
    // which leaves the form open with what was typed.
    if (!(await saved(bridge.budget2SaveUse(ctx.mcId, ctx.fy, { done: typed }, { done: stored })))) return;
    // Closes before the reload, because editorPlace keeps handing back an open form and would show
    // it again on the fresh page.
    close();
    await sayAndReload(ctx, 'The projection follows what was run');
  }
  return row(
    { align: 'end', wrap: true },
    fields.map(({ label, input }) => field(label, input)),
    button('Save', { onClick: save }),
    button('Cancel', { kind: 'quiet', onClick: close }),
  );
}

/** Of a year that has begun. What was done moves the projection and no budget, so an approved plan takes it too. */
export function doneEditor(ctx: YearContext): HTMLElement | null {
  // Asks notesOpen where the tiles ask editable, so this form can be open while the planned
  // figures are fixed.
  if (!notesOpen(ctx) || !hasBegun(ctx)) return null;
  return editorPlace(ctx, 'done', {
    show: (edit) => linkButton('Type the hours run and nights so far', edit),
    form: (close) => doneForm(ctx, close),
  });
}

export function useStrip(ctx: YearContext): HTMLElement {
  const title = editable(ctx) ? 'Use this year · edit any figure and the budget follows' : 'Use this year';
  const tiles = USE_FIELDS.map(([key, label]) => useTile(ctx, key, label));
  const strip = card(
    { title },
    el('div', { class: 'b2-use-tiles' }, tiles),
    note(el('i', {}, WHERE_FROM)),
    doneEditor(ctx),
  );
  return labelled('Use this year', strip);
}
