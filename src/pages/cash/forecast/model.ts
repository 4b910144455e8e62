/** The Cash & top-ups page in finished words, for one zoom. */

import { numWord } from '#pages/budget/words/days';
import { span0250 } from '#shared/budget/words/screen-formats';
import { type CashAnswer, type CashSeat, type CashZoom, callFor, isAsked } from '#shared/cash/forecast';
import { joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { CashAct, CashBanner, ChartModel, FigureCard, PageHead } from '../records';
import {
  asOfHead,
  bigFirm,
  cadenceWords,
  isoWeekOf,
  LEGEND,
  largestFirm,
  lastPeriod,
  NO_FLOOR,
  opWord,
  timesOf,
} from '../words';
import { chartSentence } from './chart-sentence';
import { figureCards } from './figure-cards';
import { type ExcludedSection, excludedView, type FundedSection, fundedSection } from './sections';
import { type ForecastTable, tableOf } from './table';
import {
  nextTopUp,
  prepareAct,
  type TopUpContext,
  type TopUpList,
  topUpsInPeriods,
  topupList,
  topupRow,
} from './top-ups';

/**
 * cashHead splits these at " › " to get the separate crumbs, so the separator with its spaces has
 * to stay the same in both places.
 */
const CRUMBS = { day: 'Budget › Cash › By day', week: 'Budget › Cash', month: 'Budget › Cash › By month' };

/**
 * Because it extends TopUpContext, the whole input can be handed on as the context of the cards
 * and the top-up rows. The zoom has to fit the periods in the answer: the callers pass the
 * answer's own zoom, or check that it is the week first.
 */
export interface CashPageInput extends TopUpContext {
  answer: CashAnswer;
  zoom: CashZoom;
  readAt: string | null;
}

export interface CashPage extends PageHead {
  actions: CashAct[];
  /** For someone who only reads: what the actions would show. */
  lines: string[];
  zoom: CashZoom;
  cadence: CashAnswer['cadence'];
  asOf: string;
  banner: CashBanner | null;
  /** The below-floor banner in one sentence. */
  belowShort: string | null;
  cards: FigureCard[];
  chart: ChartModel;
  /**
   * Null when a day view has no top-up due in its periods; the other zooms keep the list even when
   * it has nothing to propose.
   */
  topups: (TopUpList & { requestsLink: boolean }) | null;
  funded: FundedSection | null;
  excluded: ExcludedSection | null;
  table: ForecastTable;
}

/**
 * Either right is enough here. Setting the floor is stricter and asks for the rules right itself,
 * in warningOf.
 */
function runsCash({ prepare, rules }: CashSeat): boolean {
  return prepare || rules;
}

/**
 * Someone who runs Cash gets the Rules button and no lines. A reader gets the Requests button
 * alone, and the rules and the number of requests as text, so that the same facts remain visible.
 */
function headOf({ answer, calls, seat }: CashPageInput): Pick<CashPage, 'actions' | 'lines'> {
  const requests: CashAct = { kind: 'requests', text: 'Requests' };
  if (runsCash(seat)) return { actions: [{ kind: 'rules', text: 'Rules…' }, requests], lines: [] };
  const { floor_minor: floor, currency, cadence } = answer;
  const asked = calls.filter(isAsked).length;
  const lines = [
    floor === null
      ? 'Rules: no floor set yet'
      : `Rules: floor ${money0(floor, currency)} · top-ups ${cadenceWords(cadence)}`,
    asked === 0 ? 'Requests: none asked yet' : `Requests: ${numWord(asked)} asked`,
  ];
  return { actions: [requests], lines };
}

function asOfLine({ answer, zoom }: CashPageInput): string {
  const [{ starts }, { ends }] = [answer.periods[0], lastPeriod(answer)];
  const reach = `${dayLong(starts)} to ${dateLong(ends)}`;
  const spans = {
    day: `${isoWeekOf(starts)}, ${span0250(starts, ends, { weekdays: true })}, by day`,
    week: `${answer.periods.length} weeks from ${reach}`,
    month: `${reach} by month`,
  };
  return joinPresent([asOfHead(answer), opWord(answer), spans[zoom], 'a top-up counts on its due date in every zoom']);
}

/**
 * A missing floor is reported first and in every zoom, since without it there is no level to fall
 * below. The warning itself belongs to the week zoom and needs both a week below the floor and a
 * top-up to offer.
 */
function warningOf({ answer, calls, seat, zoom }: CashPageInput): Pick<CashPage, 'banner' | 'belowShort'> {
  const { floor_minor, first_below, currency } = answer;
  if (floor_minor === null) {
    const acts: CashAct[] = seat.rules ? [{ kind: 'rules', text: 'Set the floor…', tone: 'wine' }] : [];
    return { banner: { tone: 'info', ...NO_FLOOR, acts }, belowShort: null };
  }
  // The week number counts from 1 and the list from 0, so week 3 is read at index 2. With no week
  // below the floor the index becomes 0 − 1 = −1, which finds nothing and leads to the early
  // return.
  const week = answer.periods[(first_below ?? 0) - 1];
  const next = nextTopUp(answer, calls);
  if (zoom !== 'week' || !week || !next) return { banner: null, belowShort: null };

  const dip = `the ${money0(floor_minor, currency)} floor in week ${first_below}`;
  // This may find nothing, in which case the short sentence drops its bracket with the name and
  // the day.
  const cause = largestFirm(week.items, answer.as_of);
  const last = lastPeriod(answer);
  const left = `${money2(week.balance_minor, currency)} is left on ${dayLong(week.ends)}.`;
  const end = `Without any top-up the account is at ${money2(last.balance_minor, currency)} by ${dateLong(last.ends)}.`;
  // "Without it" in the short sentence means the next top-up, so it has to stand beside that
  // top-up, as it does on the card for the other tabs. The banner names the top-up itself and can
  // stand alone.
  return {
    belowShort: `Below ${dip} without it${cause ? ` (${cause.name} on ${dayLong(cause.on)})` : ''}.`,
    banner: {
      tone: 'warn',
      title: `Without a top-up the balance falls below ${dip}`,
      body: `${joinPresent([bigFirm(week.items, answer), left], ': ')} ${end}`,
      acts: [prepareAct(seat, next.due_on, callFor(next, calls))],
    },
  };
}

/**
 * By day the list is narrowed to what falls due in the periods shown; the other zooms pass on the
 * full list, and the week adds the link to the requests for those who run Cash.
 */
function topUpsOf(input: CashPageInput): CashPage['topups'] {
  const { answer, calls, seat, zoom } = input;
  if (zoom !== 'day') return { ...topupList(answer, input), requestsLink: zoom === 'week' && runsCash(seat) };
  const due = topUpsInPeriods(answer);
  if (due.length === 0) return null;
  const next = nextTopUp(answer, calls);
  // The last argument of a row is true for at most the first one, and just when it is the next
  // top-up. The test is by object identity, so a copied top-up would not match even with equal
  // values.
  return {
    title: due.length === 1 ? 'The top-up in this week' : 'The top-ups in this week',
    rows: due.map((topup, index) => topupRow(topup, null, answer, input, index === 0 && topup === next)),
    none: '',
    after: null,
    requestsLink: false,
  };
}

/**
 * Builds the whole page from its input and takes the time as a parameter, so the drawing code has
 * no figures left to work out. The title, crumb and chips set here come after the spread parts and
 * would win over a key of the same name.
 */
export function cashPage(input: CashPageInput): CashPage {
  const { answer, seat, zoom, now, readAt } = input;
  const isWeek = zoom === 'week';
  return {
    ...timesOf(now, readAt, answer.time_zone),
    ...headOf(input),
    ...warningOf(input),
    crumb: CRUMBS[zoom],
    title: 'Cash & top-ups',
    chips: [{ text: `Top-ups ${cadenceWords(answer.cadence)}`, tone: 'line' }],
    zoom,
    cadence: answer.cadence,
    asOf: asOfLine(input),
    cards: figureCards(answer, zoom, input),
    chart: {
      title: joinPresent([
        `Balance by ${zoom}`,
        zoom === 'day' && isoWeekOf(answer.periods[0].starts),
        answer.currency,
      ]),
      zoomInHead: isWeek,
      legend: LEGEND,
      sentence: chartSentence(answer, zoom),
    },
    topups: topUpsOf(input),
    funded: isWeek ? fundedSection(answer, seat.owner) : null,
    excluded: isWeek ? excludedView(answer) : null,
    table: tableOf(answer, zoom),
  };
}
