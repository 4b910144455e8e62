/** The second step: how much she will be used, which is what drives the operational lines. */
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { amountInput, field, fieldGrid } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { eyebrow } from '#pages/kit/text';
import { numberOr } from '#shared/values';
import { formatCount, plainHundredths } from '#shared/written-money';
import { note } from '../../parts/text';
import { aLitre } from '../../words/money';
import { typedDecimal, typedQuantity } from '../typed';
import type { Wizard } from './model';

/**
 * The keys are those of the use figures, and the order is that of the boxes on the page. The const
 * assertion keeps the keys literal, so that Figure below admits these and no others.
 */
const FIGURES = [
  ['owner_days', 'Owner days'],
  ['owner_guests', 'Owner guests'],
  ['owner_guest_days', 'Owner guest-days'],
  ['marina_nights', 'Nights in marinas'],
  ['charter_weeks', 'Charter weeks'],
  ['charter_guests', 'Charter guests'],
  ['engine_h_owner', 'Engine h · owner-paid'],
  ['engine_h_charter', 'Engine h · on charter'],
  ['generator_h_owner', 'Generator h · owner-paid'],
  ['generator_h_charter', 'Generator h · on charter'],
  ['crew_days', 'Crew-days'],
] as const;

type Figure = (typeof FIGURES)[number][0];

export function useStep(wizard: Wizard): Content {
  // These are references to the wizard's own objects, and typing writes straight into use.
  // takeMarketUse puts new objects on the wizard, so it must be done before this step is drawn, or
  // the boxes would go on editing the old ones.
  const { ctx, profile, use, defaults } = wizard;
  const figureOf = (key: Figure) => numberOr(use[key], 0);
  const boxes = FIGURES.map(([key, label]) => {
    // Text that can't be read counts as 0 while it is typed. The change event then calls show
    // without a key, which also rewrites the box just left in its proper form.
    const input = amountInput({ onInput: (text) => take(key, typedQuantity(text) ?? 0) });
    input.addEventListener('change', () => show());
    return { key, input, box: field(label, input) };
  });

  function take(key: Figure, figure: number): void {
    use[key] = figure;
    // Guest-days follow from the other two: 20 days with 4 guests give 80. A product typed over by
    // hand stands until the days or the guests are typed again.
    if (key === 'owner_days' || key === 'owner_guests')
      use.owner_guest_days = figureOf('owner_days') * figureOf('owner_guests');
    // The last dry run was made with other figures, so it no longer counts as tried.
    wizard.isTried = false;
    show(key);
  }

  function show(beingTyped?: Figure): void {
    for (const { key, input, box } of boxes) {
      // The box being typed in is left alone, since rewriting it at each keystroke would disturb
      // the text. The others are refreshed because one figure can move another.
      if (key !== beingTyped) input.value = formatCount(figureOf(key));
      box.classList.toggle('b2-changed', figureOf(key) !== numberOr(defaults[key], 0));
    }
  }

  show();
  const length = profile.loa_cm ? `${Math.round(profile.loa_cm / 100)} m ` : '';
  const market = `the market for a ${length}${profile.use === 'private' ? 'private' : 'charter'} yacht`;
  // One default that differs from the market's is enough to say that her last plan had a part in
  // them.
  const isHers = FIGURES.some(([key]) => defaults[key] !== wizard.marketUse[key]);
  return [
    eyebrow(`Step 2 · use for ${ctx.fy}`),
    fieldGrid(
      2,
      boxes.map(({ box }) => box),
      fuelPrice(wizard),
    ),
    note(
      `Defaults came from ${isHers ? 'her last plan and ' : ''}${market}; the figures in rose were changed. Each one drives a line in step 3.`,
    ),
    row(
      { justify: 'end', class: 'b2-sheet-end' },
      button('Next: the lines', { kind: 'primary', onClick: () => wizard.go(3) }),
    ),
  ];
}

function fuelPrice(wizard: Wizard): HTMLElement {
  const { use, currency } = wizard;
  // A price of null or 0 gives an empty box, which lets the placeholder speak of the fallback.
  const written = () => (use.fuel_minor_per_l ? plainHundredths(numberOr(use.fuel_minor_per_l, 0)) : '');
  const input = amountInput({
    value: written(),
    placeholder: currency === 'EUR' ? '1.30 (the market’s fallback)' : 'The market’s fallback',
    onInput(text) {
      // An empty, unreadable or zero price becomes null, and its origin is cleared with it, so the
      // two can't disagree. A typed 1.30 is kept as 130 hundredths.
      const price = typedDecimal(text) || null;
      Object.assign(use, { fuel_minor_per_l: price, fuel_from: price ? { kind: 'typed' } : null });
      wizard.isTried = false;
    },
  });
  input.addEventListener('change', () => {
    input.value = written();
  });
  return field(`Fuel price · ${aLitre(currency)}, the last bunker`, input, { wide: true });
}
