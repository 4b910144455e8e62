/** Adds a place on board, or changes one. */
import { bridge } from '#pages/kit/bridge';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { sinceOpened } from '#pages/kit/opened';
import { joinPresent, plural } from '#shared/text';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { done } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { SCHEDULES } from '../words/counts';
import { DEPT_CHOICES } from '../words/tables';

/**
 * The same shapes as the table uses, so a row's place can be handed over as it is.
 */
type Places = Awaited<ReturnType<typeof bridge.provPlaces>>;
type Place = Places['places'][number];

const NOTE =
  'Items are put in the place afterwards, from Catalogue & stock. Counts are made on the iPhone, place by place; differences on high-value items wait for the captain.';

/**
 * Describes all places on board, not the one being edited.
 */
function summaryOf({ places, value_minor, currency }: Places): string[] {
  return [`${plural(places.length, 'place')} on board`, `${money2(value_minor, currency)} at cost`];
}

/** `all` are the places on board, as far as they could be read. */
export function openPlaceSheet(ctx: ProvContext, place: Place | null, all: Places | null): void {
  // Without a place the fields start empty and the sheet adds one; with a place they start from
  // its values.
  const name = textInput({ value: place?.name });
  // A stored department that isn't among the choices leaves the field unchosen, and `why` then
  // asks for one before saving. The schedule below works alike.
  const dept = select(DEPT_CHOICES, {
    value: DEPT_CHOICES.find(({ value }) => value === place?.dept)?.value,
    placeholder: 'Choose a department',
  });
  const every = select(SCHEDULES, {
    value: SCHEDULES.find(({ value }) => value === place?.every)?.value,
    placeholder: 'Choose a schedule',
  });
  // Starts empty for an existing place too, as no earlier date is filled in.
  const first = textInput({ type: 'date' });

  // Gives the first thing still missing, in the order of the fields, or null when the form can be
  // saved. A name of spaces counts as missing.
  function why(): string | null {
    if (!name.value.trim()) return 'Fill in the place’s name first';
    if (!dept.value) return 'Choose a department';
    return every.value ? null : 'Choose a schedule';
  }

  // Nested like the `count` that is sent, so that the place as opened and the form's values have
  // the same shape.
  const counted = place && { every: place.every, blind: place.blind };
  // The values are read from the fields when asked for. `blind` has no field: it keeps the place's
  // setting and is true for a new one. `first_on` is sent only if a date was filled in.
  const values = sinceOpened(place && { ...place, count: counted }, () => ({
    name: name.value.trim(),
    dept: dept.value,
    count: { every: every.value, blind: place?.blind ?? true, ...(first.value && { first_on: first.value }) },
  }));

  p6Sheet({
    eyebrow: 'Provisioning · Places',
    title: place?.name ?? 'Add a place',
    sub: joinPresent([ctx.label, ...(all ? summaryOf(all) : [])]),
    fields: [
      fieldGrid(
        2,
        field('Name', name, { wide: true }),
        field('Department', dept),
        field('Count schedule', every, { hint: 'For example weekly.' }),
        field('First count', first),
      ),
    ],
    note: NOTE,
    primary: place ? 'Save the place' : 'Add the place',
    why,
    // A null location stands for a new place. A refusal is returned as text and skips `done`;
    // after a save, `done` is started but not waited for.
    async submit() {
      const answer = await bridge.provPlaceSave(ctx.mcId, place?.location ?? null, values());
      if (!answer.ok) return answer.error;
      void done(ctx, place ? 'Place saved' : `${name.value.trim()} added`);
    },
  });
}

/**
 * The list is read only for the totals in the subtitle. If that fails, the sheet opens without
 * them.
 */
export async function addPlace(ctx: ProvContext): Promise<void> {
  const all = await bridge.provPlaces(ctx.mcId).catch(() => null);
  // The read takes time, and the signal may have been aborted meanwhile. Without this check the
  // sheet would open regardless.
  if (!ctx.s.signal.aborted) openPlaceSheet(ctx, null, all);
}
