/** The first step: what yacht she is, and what the market says such a yacht costs. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { radioGroup } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { affixed, amountInput, field, fieldGrid, select } from '#pages/kit/field';
import { part, row } from '#pages/kit/layout';
import { redraw } from '#pages/kit/redraw/redraw';
import { whenLanded } from '#pages/kit/redraw/timing';
import { failedState, loadingState } from '#pages/kit/states';
import type { PlanProfile } from '#shared/budget/plan/records';
import { plural } from '#shared/text';
import { pills } from '../../frame/side-panel';
import { note } from '../../parts/text';
import { typedDecimal, typedQuantity } from '../typed';
import { marketFigures } from './market';
import { MONTHS_NEEDED, type Start, type Wizard, withNewDefaults } from './model';

const CHOICES = {
  use: [
    ['private', 'Private'],
    ['charter_and_owner', 'Charter and owner'],
    ['charter_only', 'Charter only'],
  ],
  hull: [
    ['motor', 'Motor'],
    ['sail', 'Sail'],
  ],
  programme: [
    ['med_single', 'Med season'],
    ['two_seasons', 'Two seasons'],
    ['caribbean', 'Caribbean'],
    ['laid_up', 'Laid up'],
  ],
} as const;

const AGES = [
  { value: '0-5', label: 'Up to 5 years' },
  { value: '6-10', label: '6–10 years' },
  { value: '11-20', label: '11–20 years' },
  { value: '20+', label: 'Over 20 years' },
];

type Change = (fields: PlanProfile) => void;

/**
 * Brings the use figures up to the profile, and does nothing when they already follow it. If the
 * read fails, the flag stays up and the caller's next step isn't reached.
 */
export async function takeMarketUse(wizard: Wizard): Promise<void> {
  if (!wizard.isUseBehind) return;
  const { use } = await bridge.budget2Market(wizard.profile, wizard.ctx.fy);
  // The result replaces use, defaults and marketUse on the wizard together. Say the market's
  // nights in marinas go from 60 to 80: a figure still at its default becomes 80, while a typed 45
  // stays and only its default moves.
  Object.assign(wizard, withNewDefaults(wizard, use), { isUseBehind: false });
}

export function yachtStep(wizard: Wizard, signal: AbortSignal): Content {
  const { profile } = wizard;
  const band = el('span', { class: 'b2-band' });
  const market = el('div', { class: 'b2-step-body' }, loadingState('Reading the market…'));
  // Counts the reads begun. Answers may come back out of order, and this number tells a late one
  // from the latest.
  let newest = 0;

  async function readMarket(): Promise<void> {
    newest += 1;
    const turn = newest;
    // If the length changes during read 1, read 2 raises newest to 2, and the answer to read 1 is
    // dropped when it comes. An aborted signal drops even the latest. Errors pass the same test,
    // so an old failure can't cover newer figures.
    const isWanted = () => turn === newest && !signal.aborted;
    try {
      const answer = await bridge.budget2Market(profile, wizard.ctx.fy);
      if (!isWanted()) return;
      // Written straight to the profile and not through change, which would mark the use as behind
      // and start another read, and so on without end.
      profile.band = answer.band;
      fill(band, chip(answer.band ? `${answer.band.replace('-', '–')} m` : 'set the length'));
      whenLanded(market, () => fill(market, marketFigures(answer.preview, wizard)));
    } catch (error) {
      if (isWanted()) fill(market, failedState(error, { onRetry: readMarket }));
    }
  }

  // The profile must be altered before the read, which sends that same object. The two flags make
  // the next step fetch the use figures again and the dry run count as not yet made.
  const change: Change = (fields) => {
    Object.assign(profile, fields);
    wizard.isUseBehind = true;
    wizard.isTried = false;
    void readMarket();
  };

  // The use figures have to be settled before the second step is drawn, because its boxes hold on
  // to the objects they find on the wizard.
  async function next(): Promise<void> {
    await takeMarketUse(wizard);
    wizard.go(2);
  }

  void readMarket();
  return [
    field('Length · from the yacht', row({}, affixed(lengthInput(profile, change), { end: 'm' }), band)),
    part('Use', choiceRow('use', profile, change)),
    part('Hull · programme', choiceRow('hull', profile, change), choiceRow('programme', profile, change)),
    fieldGrid(
      2,
      field('Age', select(AGES, { value: profile.age ?? '6-10', onChange: (age) => change({ age }) })),
      field('Crew on paper · edit', crewInput(profile, change)),
    ),
    market,
    startChoice(wizard),
    row({ justify: 'end', class: 'b2-sheet-end' }, button('Next: the use', { kind: 'primary', onClick: next })),
  ];
}

function lengthInput({ loa_cm }: PlanProfile, change: Change): HTMLInputElement {
  // Kept in centimetres and typed in metres: 2,450 is shown as 24.5, and typing 24.5 gives 2,450
  // again.
  return amountInput({
    value: loa_cm ? String(loa_cm / 100) : '',
    // An empty or zero length is stored as null. The band is cleared with it because it belonged
    // to the old length, and the market's answer sets the new one.
    onInput: (text) => change({ loa_cm: typedDecimal(text) || null, band: null }),
  });
}

function crewInput({ crew_on_paper }: PlanProfile, change: Change): HTMLInputElement {
  return amountInput({
    value: crew_on_paper?.toString() ?? '',
    // Unlike the length, a crew that can't be read becomes 0 and not null.
    onInput: (text) => change({ crew_on_paper: typedQuantity(text) ?? 0 }),
  });
}

function choiceRow(key: keyof typeof CHOICES, profile: PlanProfile, change: Change): HTMLElement {
  const host = el('div');
  const draw = () =>
    redraw(host, () =>
      pills<string>(CHOICES[key], profile[key] ?? null, (value) => {
        // First change, then draw: the pills take the chosen value from the profile, so drawing
        // first would show the old choice.
        change({ [key]: value });
        draw();
      }),
    );
  draw();
  return host;
}

function startChoice(wizard: Wizard): HTMLElement {
  const months = wizard.monthsOfHistory;
  // Too short a history only closes the choice of the last 12 months and adds the note below. The
  // blend stays open.
  const isShort = months < MONTHS_NEEDED;
  const label = 'Start the lines from';
  const starts = radioGroup<Start>(
    [
      { value: 'blend', label: 'Blend: last year where it exists, market elsewhere' },
      { value: 'market', label: 'Market only' },
      { value: 'last12', label: 'Last 12 months only', disabled: isShort },
    ],
    {
      label,
      value: wizard.isEmpty ? undefined : wizard.from,
      // Nothing is marked while the person is typing the lines by hand. Choosing a start ends
      // that, and asks for a new dry run.
      onChange: (from) => Object.assign(wizard, { from, isEmpty: false, isTried: false }),
    },
  );
  // With 5 months found the note says that 9 are needed; with none it says that the market fills
  // the lines. From 9 months on it isn't shown.
  const found =
    months === 0
      ? 'No spending found on this Mac yet: the market fills every line.'
      : `${plural(months, 'month')} of spending found: ${MONTHS_NEEDED} are needed before last year counts.`;
  return part(label, starts, isShort && note(found));
}
