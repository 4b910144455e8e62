/** The lists of the manager's home that repaint by themselves: every company in six words, and every yacht's place. */
import { Ship } from 'lucide';
import { el, fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { truncated } from '#pages/kit/text';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { joinPresent } from '#shared/text';
import { type MatrixTableRow, matrixTable } from '../blocks/matrix';
import { card, cardHead, goLink } from '../blocks/pieces';
import { placeDot } from '../company-cards/card';
import { positionWords } from '../company-cards/position';
import { foldButton, shownOf } from '../company-cards/view';
import { NOT_KNOWN_YET } from '../frame/arrivals';
import { openMissing, openToCheck } from '../frame/documents';
import { kindWords } from '../kind-words';
import { CARD_ACTION_WORDS, type CardActionKind, type CardSignals, cardAction, orderFleet } from '../models/cards';
import { hasBank } from '../models/day';
import { MATRIX_COLS, matrixRow } from '../models/glance';
import { isToday } from '../rules/words';
import type { FleetCompany } from './company';

/**
 * Keeps the company beside its signals, so that a row can still reach the full facts after the
 * sorting.
 */
interface Glanced extends CardSignals {
  company: FleetCompany;
}

/**
 * Turns a company's facts into the signals that the order and the action are chosen from. Where
 * `extra` has not been read, the counts fall to 0 and `vessel` to false, so such a company is not
 * reported as lacking a position. `toPay` is fixed at 0: payments play no part in this card.
 */
function glanced(company: FleetCompany, now: number): Glanced {
  const { mcId, label, extra, undocumented, bankAt } = company;
  // TypeScript carries this check over to `extra.position` below, which is why that needs no
  // question mark; it works because both names are constants.
  const vessel = extra?.entityType === 'vessel';
  return {
    company,
    mcId,
    label,
    toPay: 0,
    toCheck: extra?.docs.toCheck ?? 0,
    toMatch: undocumented.count,
    bankStale: hasBank(company) && !isToday(bankAt, now),
    noPosition: vessel && !extra.position?.place,
    vessel,
    hasMmsi: Boolean(extra?.position?.mmsi),
  };
}

/**
 * The signals and the order are worked out once, when the card is built. Folding only repeats
 * `paint`, so rows do not change places under the reader's hand.
 */
export function glanceCard(companies: readonly FleetCompany[], now: number): HTMLElement {
  const title = 'The fleet at a glance';
  const rows = orderFleet(companies.map((company) => glanced(company, now)));
  // A single company has nothing to be sorted against, so the words about order are left for two
  // or more.
  const needsLook = rows.length > 1 && rows.some(({ attention }) => attention);
  const element = card('fh-glance', title);

  function paint(): void {
    // Asked again at each painting, because the fold button changes how many rows are shown and
    // then calls `paint`. With 6 of 10 shown the heading says "6 of 10".
    const shown = shownOf('glance', rows);
    const meta = joinPresent([
      needsLook ? 'what needs a look first' : 'each company, what keeps it in order',
      shown.length < rows.length ? `${shown.length} of ${rows.length}` : 'a word in every cell',
    ]);
    const table = matrixTable(
      MATRIX_COLS,
      shown.map((row) => tableRow(row, now)),
    );
    const fold = foldButton('glance', { total: rows.length, noun: 'companies', repaint: paint });
    fill(element, cardHead(title, meta), table, fold);
  }
  paint();
  return element;
}

function tableRow(row: Glanced, now: number): MatrixTableRow {
  const { mcId, company } = row;
  // One action is picked from the signals and gives the button both its words and its target. The
  // row itself opens the dashboard whatever that action is.
  const action = cardAction(row);
  return {
    name: company.label,
    kind: kindWords(company.extra?.entityType) ?? '',
    cells: matrixRow(company, now),
    onOpen: () => navigate({ mcId, module: 'dashboard' }),
    action: { label: CARD_ACTION_WORDS[action], run: () => openFor(action, mcId, now) },
  };
}

/**
 * The last branch takes whichever kind is not named above it, so a new kind of action would open
 * the missing documents until it gets a branch of its own.
 */
function openFor(action: CardActionKind, mcId: number, now: number): void {
  if (action === 'bank') openBanking(mcId);
  else if (action === 'mmsi') navigate({ mcId, module: 'company' });
  else if (action === 'open') navigate({ mcId, module: 'dashboard' });
  else if (action === 'check') openToCheck(mcId, now);
  else openMissing(mcId);
}

export function whereCard(companies: readonly FleetCompany[], now: number, areOthersArriving: boolean): HTMLElement {
  const title = 'Where the fleet is';
  // Yachts without a place come first, since false counts as 0 and true as 1; within each group
  // the label decides. So "Zora" without a place stands above "Alba" with one. The sort works on
  // the new array that `map` made, and the caller's list keeps its order.
  const yachts = companies
    .filter(({ extra }) => extra?.entityType === 'vessel')
    .map(({ mcId, label, extra }) => ({ mcId, label, position: extra?.position }))
    .sort(
      (one, other) =>
        Number(Boolean(one.position?.place)) - Number(Boolean(other.position?.place)) ||
        one.label.localeCompare(other.label),
    );
  const element = card('fh-where', title);

  function paint(): void {
    const shown = shownOf('where', yachts);
    const meta = joinPresent([
      'AIS, every 5 minutes',
      shown.length < yachts.length && `${shown.length} of ${yachts.length}`,
    ]);
    const lines = shown.map(({ mcId, label, position }) => {
      // The link to add an MMSI appears only when the place is unknown and no MMSI is on record. A
      // yacht that has one but no known place gets just the words.
      const place = positionWords(position, now);
      return el(
        'li',
        {},
        el('span', { class: 'hc-badge', 'aria-hidden': 'true' }, icon(Ship)),
        el(
          'div',
          {},
          el('b', {}, truncated(label)),
          el('span', { 'data-known': String(place.known) }, place.place),
          el('span', { class: 'k-muted' }, place.sub),
          !place.known && !position?.mmsi && goLink('Add her MMSI', () => navigate({ mcId, module: 'company' })),
        ),
        placeDot(place),
      );
    });
    const fold = foldButton('where', { total: yachts.length, noun: 'yachts', small: true, repaint: paint });
    fill(element, cardHead(title, meta), el('ul', {}, lines), fold);
  }
  // Without yachts there is nothing to fold, so the card is filled once and `paint` never runs.
  if (yachts.length > 0) paint();
  else fill(element, cardHead(title), noYacht(areOthersArriving));
  return element;
}

function noYacht(areOthersArriving: boolean): HTMLElement {
  // Said only when no company is still on its way; before that, the lack of a yacht is not yet a
  // fact.
  const none = 'No yacht in the fleet yet — when a company is a vessel, she shows here with where she is.';
  return el('p', { class: 'fh-quiet' }, icon(Ship), areOthersArriving ? NOT_KNOWN_YET : none);
}
