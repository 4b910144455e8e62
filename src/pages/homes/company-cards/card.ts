/** A company as a card and as a row: where she is, her money, and the one thing to do. */
import './company-cards.css';
import type { HomeCash, HomeExtra } from '#core/homes/records';
import { spark } from '#pages/charts/kinds/spark';
import { shortMoney } from '#pages/charts/words';
import { type Child, el } from '#pages/kit/el';
import type { CompanyKind } from '#shared/company-kind';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import {
  type CardAction,
  cardButton,
  chip,
  goLink,
  type HomeTone,
  type IconName,
  icon,
  opening,
} from '../blocks/pieces';
import { keptApart, weekly } from '../rules/cash';
import { isToday } from '../rules/words';
import { type PlaceWords, positionWords } from './position';

/**
 * Captions and icon for a kind, in the card's form and in the row's. A kind of null is looked up
 * under `none`.
 */
const KINDS: Record<CompanyKind | 'none', { card: string; row: string; icon: IconName }> = {
  vessel: { card: 'YACHT', row: 'Yacht', icon: 'boat' },
  shore: { card: 'SHORE-BASED COMPANY', row: 'Shore-based company', icon: 'office' },
  holding: { card: 'HOLDING', row: 'Holding', icon: 'layers' },
  personal: { card: 'PERSONAL', row: 'Personal account', icon: 'person' },
  none: { card: 'COMPANY', row: 'Kind not set yet', icon: 'office' },
};

/**
 * What the card and the row are both drawn from, so a company reads the same in either form. Null
 * marks what is not known, and the drawing functions put words or a dash in its place.
 */
export interface FleetCardInput {
  name: string;
  kind: CompanyKind | null;
  extra: Pick<HomeExtra, 'position' | 'series'> | null;
  cash: HomeCash | null;
  /**
   * The currency code of the main figure and of the 12-week line. It is the key into both
   * `cash.byCurrency` and the balance series. Null gives a dash for the figure.
   */
  main: string | null;
  /** How many banks it has. */
  accounts: number;
  /**
   * A tone of `none` is passed on to the chip together with a false third argument.
   */
  status: { text: string; tone: HomeTone };
  action?: CardAction & { kind: string };
  /** What stands in place of a position for a company that is no yacht. */
  ashore: { place: string; sub: string };
  /**
   * Adds the link for entering an MMSI, but only where `placeWords` finds that a yacht lacks one.
   */
  onMmsi?: () => unknown;
  onOpen?: () => unknown;
  /**
   * Milliseconds, as the ages in `positionWords` are worked out from it. Position and cash are
   * judged by this same moment.
   */
  now: number;
}

export function fleetCard(input: FleetCardInput): HTMLElement {
  const { name, kind, status, action, onOpen } = input;
  const element = el(
    'article',
    { class: 'k-card hc-card' },
    el('div', {}, el('div', { class: 'hb-caption' }, KINDS[kind ?? 'none'].card), el('h3', { title: name }, name)),
    placeWords(input),
    cashWords(input),
    el(
      'div',
      { class: 'hc-foot' },
      chip(status.text, status.tone, status.tone !== 'none'),
      action && cardButton(action, name),
    ),
  );
  // Without `onOpen` the plain element is returned, so the card does not offer to open anything.
  return onOpen ? opening(element, `Open ${name}`, onOpen) : element;
}

/**
 * The same facts as `fleetCard` on one line. The weekly line is left out, and the number of banks
 * moves from the cash caption to the words under the name.
 */
export function fleetRow(input: FleetCardInput): HTMLElement {
  const { name, kind, accounts, status, action, onOpen } = input;
  const words = KINDS[kind ?? 'none'];
  const element = el(
    'div',
    { class: 'hc-row' },
    el('span', { class: 'hc-badge', 'aria-hidden': 'true' }, icon(words.icon, 16, 1.9)),
    el(
      'div',
      { class: 'hc-words' },
      el('b', { title: name }, name),
      el('span', { class: 'k-muted' }, joinPresent([words.row, accounts > 1 && `${accounts} banks`])),
    ),
    placeWords(input),
    el('div', { class: 'hc-amount' }, cashFigure(input), besideWords(input)),
    el('div', {}, chip(status.text, status.tone, status.tone !== 'none')),
    el('div', { class: 'hc-action' }, action && cardButton(action, name)),
  );
  return onOpen ? opening(element, `Open ${name}`, onOpen) : element;
}

/**
 * A yacht's words come from her position. Any other kind, null included, shows `ashore` and counts
 * as known and still, so its dot is not drawn as unknown.
 */
function placeWords({ kind, extra, ashore, action, onMmsi, now }: FleetCardInput): HTMLElement {
  const isVessel = kind === 'vessel';
  const words: PlaceWords = isVessel ? positionWords(extra?.position, now) : { ...ashore, known: true, moving: false };
  // The link would be a second way to the same step when the main action is already `mmsi`, so it
  // is left out then. It is also left out when an MMSI is stored but no position has come yet.
  const lacksMmsi = isVessel && !words.known && !extra?.position?.mmsi && action?.kind !== 'mmsi';
  return el(
    'div',
    { class: 'hc-place' },
    placeDot(words),
    el(
      'div',
      { class: 'hc-words' },
      el('span', { title: words.place }, words.place),
      el('span', { class: 'k-muted', title: words.sub }, words.sub),
      lacksMmsi && onMmsi && goLink('Add her MMSI', onMmsi),
    ),
  );
}

/** Whether she moves, lies still or is not found. The words beside it say the same. */
export function placeDot({ known, moving }: PlaceWords): HTMLElement {
  // For an unknown position this is `still` too, but `known` is asked first below and the state
  // becomes `unknown`.
  const stillOrMoving = moving ? 'moving' : 'still';
  return el('i', { class: 'hc-dot', 'data-state': known ? stillOrMoving : 'unknown', 'aria-hidden': 'true' });
}

function cashWords(input: FleetCardInput): HTMLElement {
  const { cash, accounts, main, now } = input;
  // Without a main currency, or without a series for it, the list handed to `weekly` is empty.
  const values = weekly((main !== null && input.extra?.series.balance[main]) || []);
  // `values` keeps its gaps for the drawn line, while `known` drops them for counting and for the
  // two end figures.
  const known = values.filter(isPresent);
  // Both must hold: fewer than two weekly values and a reading from today. A company with a longer
  // line does not get the caption, even if it was read today.
  const isNew = known.length < 2 && isToday(cash?.asOf, now);
  const caption = joinPresent(['MONEY IN BANKS', isNew && 'FIRST READ TODAY', accounts > 1 && `${accounts} BANKS`]);
  return el(
    'div',
    {},
    el('div', { class: 'hb-caption' }, caption),
    el(
      'div',
      { class: 'hc-cash' },
      el('div', { class: 'k-figure-value' }, cashFigure(input)),
      weeksLine(input, values, known),
    ),
    besideWords(input),
  );
}

/** What it holds in other currencies, which may be most of its money. */
function besideWords({ cash, main }: FleetCardInput): Child {
  // Amounts in other currencies are listed beside the main figure and not converted into it, so
  // the main figure is not the total.
  const others = keptApart(cash?.byCurrency ?? {}, main);
  const amounts = others.map((code) => shortMoney(cash?.byCurrency[code] ?? 0, code));
  // With no other currency this is false instead of an empty element.
  return amounts.length > 0 && el('div', { class: 'k-muted' }, `and ${amounts.join(' · ')}`);
}

/**
 * A dash means that nothing was read or that no main currency is set. Once cash was read, a main
 * currency without an entry shows as zero.
 */
function cashFigure({ cash, main }: FleetCardInput): string {
  return cash === null || main === null ? '—' : shortMoney(cash.byCurrency[main] ?? 0, main);
}

/**
 * A line needs two known values. For `[null, 100, null, 250]` the label runs from 100 to 250,
 * while `spark` receives all four entries. With one value or none, a short text takes its place.
 */
function weeksLine({ name, main }: FleetCardInput, values: readonly (number | null)[], known: number[]): Child {
  const [first] = known;
  const last = known.at(-1);
  if (first === undefined || last === undefined || known.length < 2) {
    return el('span', { class: 'hc-no-line', title: 'The 12-week line starts from today' });
  }
  const ends = main && `from ${shortMoney(first, main)} to ${shortMoney(last, main)}`;
  const label = joinPresent([`${name}: cash over the last 12 weeks`, ends], ', ');
  return spark(values, { width: 96, height: 30, label });
}

/** The place for the next company. */
export function addCompanyCard(onClick: () => unknown): HTMLElement {
  const control = el(
    'button',
    { type: 'button', class: 'k-card k-tile hc-add' },
    icon('plus', 20, 1.9),
    el('b', {}, 'Add a yacht or a company'),
    el('span', { class: 'k-muted' }, 'Each one gets its card here — where she is, her cash, what needs a look.'),
  );
  // The wrapper keeps the click event from being passed to `onClick`.
  control.addEventListener('click', () => onClick());
  return control;
}
