/** Changes how much a line driven by use consumes, or what it pays for each unit. */

import { button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, fieldGrid } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { part, stack } from '#pages/kit/layout';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { driverValue, useKeyOf } from '#shared/budget/engine/phasing';
import type { DriverComponent } from '#shared/budget/plan/records';
import type { ReportLine } from '#shared/budget/report/records';
import { word0250 } from '#shared/budget/words/screen-formats';
import { sumBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { stableStringify } from '#shared/stable-json';
import { capitalize, joinPresent, joinWords } from '#shared/text';
import { refusalOfAmount } from '#shared/typed-amount';
import { record } from '#shared/values';
import { dayIn } from '#shared/written-days';
import { plainHundredths } from '#shared/written-money';
import { shaped } from '../approval/story-tables';
import { captainStep } from '../frame/captain-step';
import type { YearContext } from '../frame/context';
import { bodyOf } from '../frame/plan-lines';
import { openAside } from '../frame/side-panel';
import { saved } from '../lines/saving';
import { note } from '../parts/text';
import { aLitre, screenMoney0, screenSigned0 } from '../words/money';
import { isPlanUse, saveComponents } from './driver-save';
import { marketFacts, sheetButtons } from './parts';
import { typedPrice, typedQuantity } from './typed';
import {
  bandPlace,
  busyMonths,
  compsOf,
  countedWords,
  fmtN,
  isLitres,
  litresAnHour,
  nowWords,
  sheetTitle,
  suggestionOf,
  useWords,
} from './words';

/**
 * Builds the side sheet that retypes the quantities and rates behind a driver line, and saves them
 * to the draft. The inputs write into copies of the line's components and then run the shared list
 * of painters, so the sentence, the year's total, the hint and the save button follow the typing.
 * An input whose text cannot be read joins a shared set, and saving stays disabled while that set
 * holds anything. Painters run in the order they were added, after the copies have changed.
 */
interface Sheet {
  ctx: YearContext;
  line: ReportLine;
  /** A copy, which the fields change. */
  components: DriverComponent[];
  /** Each brings one piece of the sheet up to date with the copy. */
  painters: (() => void)[];
  /** Fields that hold no figure. */
  unread: Set<HTMLInputElement>;
}

export function driverButton(ctx: YearContext, line: ReportLine): HTMLElement {
  // The title is put together at the click, so it carries what nowWords says then, not when the
  // button was drawn.
  const open = () =>
    openAside(ctx, {
      kind: 'sheet',
      title: sheetTitle(ctx, joinPresent([line.head, nowWords(ctx)])),
      build: (body, close) => fill(body, driverForm(ctx, line, close)),
    });
  return captainStep(ctx, button(word0250('edit.use_or_rate'), { onClick: open }));
}

function driverForm(ctx: YearContext, line: ReportLine, close: () => void): Content {
  const ccy = ctx.ccy();
  // Each component is spread into a new object because the fields assign qty and rate_minor
  // directly. Without the copy, typing would alter the components the report is drawn from, even
  // if the sheet were then closed unsaved.
  const components = compsOf(ctx, line).map((component) => ({ ...component }));
  // Taken before any field can write. Comparing texts means that a figure typed back to its old
  // value counts as no change.
  const original = stableStringify(components);
  // The line's body as it stood when the form was built goes along with the save. After a save
  // that did not go through it is read again, so the next try carries the present body while the
  // typed figures stay.
  let opened = bodyOf(ctx, line.qzid);
  const sheet: Sheet = { ctx, line, components, painters: [], unread: new Set() };
  const { suggested_minor, band } = suggestionOf(ctx, line);
  // Worked out afresh from the copies at each call, so it must stay a function: a stored number
  // would not follow the typing.
  const year = () => sumBy(components, driverValue);
  const isUnchanged = () => stableStringify(components) === original;
  // Taken from the reported months, not from the typed figures, so the note on the calendar shape
  // stays the same while the sheet is open. A line without that shape gets an empty list and no
  // note.
  const busy = shaped(ctx, line) ? busyMonths(ctx.report, line.monthly_minor) : [];

  const save = button('Save to the draft', {
    kind: 'primary',
    async onClick() {
      // When saving fails the sheet stays open with what was typed. Only after success does it
      // close, tell the new year's figure and reload.
      if (!(await saved(saveComponents(ctx, line.qzid, components, opened)))) {
        opened = bodyOf(ctx, line.qzid);
        return;
      }
      close();
      toast(`${line.name}: ${screenMoney0(year(), ccy)} from its use — saved to the draft`);
      await ctx.reload();
    },
  });
  // The painter below first runs when something is typed, so the button has to start disabled
  // here.
  save.disabled = true;
  sheet.painters.push(() => save.toggleAttribute('disabled', isUnchanged() || sheet.unread.size > 0));

  const named = joinPresent([line.head, line.name, String(ctx.fy)], ' ');
  const result = live(sheet, strong(), () => `${screenMoney0(year(), ccy)} · ${bandPlace(year(), band)}`);
  // An unreadable field comes first, ahead of the change in money; with several, the one that
  // became unreadable earliest is quoted. Otherwise the hint compares the typed year with the
  // line's present budget: a budget of 100,000 and a use worth 112,000 show a rise of 12,000.
  const hint = live(sheet, muted(), () => {
    const [unread] = sheet.unread;
    if (unread) return refusalOfAmount('Type a figure of zero or more', unread.value);
    return isUnchanged()
      ? word0250('edit.nothing_changed')
      : `${screenSigned0(year() - line.budget_minor, ccy)} on the draft`;
  });
  return [
    el('h3', {}, 'Set its use or its rate'),
    suggested_minor !== undefined &&
      note(`${screenMoney0(suggested_minor, ccy)} suggested · ${bandPlace(suggested_minor, band)}`),
    live(sheet, el('p'), () => `${named} follows its use: ${useWords(components, ccy, { parts: true })}.`),
    bunkers(sheet),
    ...components.filter((component) => !isLitres(component)).map((component) => otherPart(sheet, component)),
    keyValues([...marketFacts(ctx, line), [`Draft ${ctx.fy}`, result]], { spread: true }),
    busy.length > 0 && note(`The months keep the calendar shape: ${joinWords(busy)} carry the owner trips.`),
    sheetButtons(close, hint, save),
  ];
}

/**
 * Paints once straight away, so the element has its words before anything is typed, and again on
 * each later run of the painters.
 */
function live({ painters }: Sheet, element: HTMLElement, words: () => string): HTMLElement {
  const paint = () => fill(element, words());
  painters.push(paint);
  paint();
  return element;
}

/** What cannot be read is marked, and nothing is saved until it is put right. */
function figureInput(
  sheet: Sheet,
  value: string,
  read: (text: string) => number | null,
  take: (figure: number) => void,
) {
  const input = amountInput({
    value,
    onInput(text) {
      const figure = read(text);
      input.ariaInvalid = figure === null ? 'true' : null;
      // An unreadable text leaves the copy at its last readable figure. If 120 was read and the
      // next text is not, the totals still count 120, and the unread set keeps that from being
      // saved.
      if (figure === null) {
        sheet.unread.add(input);
      } else {
        sheet.unread.delete(input);
        take(figure);
      }
      // Runs last because the painters read both the copies and the unread set, which have to be
      // up to date by then.
      for (const paint of sheet.painters) paint();
    },
  });
  return input;
}

/** A quantity of the plan's use is one figure, however many parts and lines count it. */
function quantityField(sheet: Sheet, label: string, component: DriverComponent): HTMLElement {
  const { ctx, line, components } = sheet;
  // Tests the field's own component for plan use, and the other one for the same key. When the
  // component is not plan use this matches nothing, not even the component itself.
  const sharesIt = (other: DriverComponent) => useKeyOf(other) === useKeyOf(component) && isPlanUse(ctx, component);
  const input = figureInput(sheet, String(component.qty), typedQuantity, (qty) => {
    // The component is listed by name because sharesIt may match nothing. Where it does match, the
    // component is set twice to the same figure, which does no harm.
    for (const each of [component, ...components.filter(sharesIt)]) each.qty = qty;
  });
  // Brings a second field for the same quantity into step. The field being typed in is left alone,
  // since rewriting its value would disturb the typing, and so is one with unreadable text, which
  // has to stay visible until it is corrected.
  sheet.painters.push(() => {
    if (input !== document.activeElement && !sheet.unread.has(input)) input.value = String(component.qty);
  });
  // Looks through the other driver lines of the report for the same use, so the captain sees which
  // lines a new quantity also moves.
  const others = ctx.report.lines.filter(
    (other) => other.qzid !== line.qzid && other.method === 'driver' && compsOf(ctx, other).some(sharesIt),
  );
  const hint = others.length > 0 && `Also drives ${joinWords(others.map(({ name }) => name))}`;
  return field(label, input, { hint });
}

/**
 * One field prices all the components it is given. It shows the first one's rate and reads the
 * text by the first one's unit; typing 95 puts that rate on each of them.
 */
function rateField(sheet: Sheet, label: string, priced: readonly DriverComponent[]): HTMLElement {
  const read = (text: string) => typedPrice(text, priced[0]?.unit, sheet.ctx.ccy());
  const input = figureInput(sheet, plainHundredths(priced[0]?.rate_minor ?? 0), read, (rate) => {
    for (const component of priced) component.rate_minor = rate;
  });
  return field(label, input);
}

function bunkers(sheet: Sheet): HTMLElement | null {
  const fuel = sheet.components.filter(isLitres);
  // A line without litres has no bunkers part. Past this point there is a first fuel component,
  // which the price rule below relies on.
  if (!fuel[0]) return null;
  // A component of 120 hours at 45 litres an hour reads as “120 h × 45 L/h”; several are joined
  // with a plus sign.
  const burnt = (each: DriverComponent) =>
    `${fmtN(each.qty)} ${countedWords(each) ?? 'h'} × ${fmtN(litresAnHour(each))} L/h`;
  return part(
    'Bunkers',
    live(sheet, note(), () => `Use ${fuel.map(burnt).join(' + ')}`),
    fieldGrid(
      2,
      fuel.map((each) => quantityField(sheet, capitalize(countedWords(each) ?? 'use'), each)),
    ),
    note(strong('Rate'), ` ${priceRule(sheet.ctx, fuel[0])}`),
    fieldGrid(2, rateField(sheet, aLitre(sheet.ctx.ccy()), fuel)),
  );
}

/**
 * The date is added only when the rule is the latest price, the plan's fuel_from is of the kind
 * 'bunker' and its day is a valid one. If either of the last two is missing, the words stand
 * without a date.
 */
function priceRule({ report }: YearContext, { rate_rule }: DriverComponent): string {
  if (rate_rule !== 'latest') return 'The plan’s price';
  const { kind, on } = record(report.plan.use?.fuel_from);
  return kind === 'bunker' && isDay(on) ? `The last bunker price (${dayIn(on)})` : 'The last bunker price';
}

function otherPart(sheet: Sheet, component: DriverComponent): HTMLElement {
  const counted = countedWords(component);
  // Only an “h” at the very end and after a space is spelled out: “engine h” becomes “Engine
  // hours”.
  const label = capitalize(counted ?? 'use').replace(/ h$/, ' hours');
  // The heading uses || and not ??, so an empty sub also gives way to the counted words.
  return stack(
    { gap: 2 },
    eyebrow(capitalize(component.sub || counted || 'Use')),
    fieldGrid(2, quantityField(sheet, label, component), rateField(sheet, 'Rate', [component])),
  );
}
