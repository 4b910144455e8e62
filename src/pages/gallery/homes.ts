/*
 * Feeds the cards of the home screens with made-up companies, most of them in a filled and an
 * empty form side by side. Three names and the balances function supply the figures; the builders
 * below turn them into the input of the cash cards, the glance table, the calendar and the fleet
 * cards. Days and times are reckoned from the present, so the page never looks out of date. The
 * buttons raise toasts made by told.
 */
import { docsCard, kpiCard } from '#pages/homes/blocks/cards';
import { type CashCardInput, cashCard } from '#pages/homes/blocks/cash-card';
import { matrixTable } from '#pages/homes/blocks/matrix';
import { timeline } from '#pages/homes/blocks/timeline';
import { addCompanyCard, type FleetCardInput, fleetCard, fleetRow } from '#pages/homes/company-cards/card';
import { timelineEvents } from '#pages/homes/models/calendar';
import { type GlanceCompany, MATRIX_COLS, matrixRow } from '#pages/homes/models/glance';
import { card } from '#pages/kit/card';
import type { Content } from '#pages/kit/el';
import { grid, page } from '#pages/kit/layout';
import { toast } from '#pages/kit/toast';
import { now } from '#shared/clock';
import { addDays, dayRange, localDay } from '#shared/days';

/**
 * The position in this list carries meaning: glanceRow treats place 2 as the holding without data
 * and place 1 as the company with a button, and companies picks names by index. Reordering moves
 * those roles to other names.
 */
const NAMES = ['Aurelia Yachting Ltd', 'Boreas Marine SAS', 'Halcyon Holdings Ltd'];

/** The homes' cards with a fleet's figures, and as a new company finds them. */
export function homesSection(): Content {
  // Read once and passed down, so both cash cards and the calendar start from the same day even if
  // midnight passes while the page is drawn.
  const today = localDay();
  return page(
    {},
    grid({ min: 380, gap: 4, align: 'start' }, cashCard(fullCash(today)), cashCard(noCash(today))),
    grid(
      { min: 240, gap: 4 },
      kpiCard({
        label: 'Receipts missing',
        figure: '14 · €9,310',
        sub: 'Card payments without a receipt · oldest 2 Mar',
        chip: '3 companies',
        tone: 'warn',
        action: { label: 'Open the documents', run: () => toast('Documents') },
      }),
      kpiCard({
        label: 'Waiting for owners',
        figure: '—',
        sub: 'Asked payments land here.',
        chip: 'none yet',
        tone: 'ghost',
        ghost: true,
      }),
      docsCard({ quarter: 'Q2 2026', filed: 38, toCheck: 9, total: 47, readThisWeek: 6 }, told('check'), told('add')),
      docsCard(null, told('check'), told('add')),
    ),
    card({ title: 'The fleet at a glance' }, matrixTable(MATRIX_COLS, NAMES.map(glanceRow))),
    timeline('The next 30 days', 'payroll, renewals, the VAT and invoices due', calendar(today), now(), NOTHING),
    timeline('The next 30 days', 'nothing yet', [], now(), NOTHING),
    grid({ min: 260, gap: 4 }, companies().map(fleetCard), addCompanyCard(told('add a company'))),
    card({ flush: true }, companies().map(fleetRow)),
  );
}

/**
 * Calls told while the module loads, which works because function declarations are hoisted.
 * homesSection stands above this constant but reads it only when called, after loading has
 * finished.
 */
const NOTHING = {
  title: 'Nothing on the calendar yet',
  sub: 'Payroll days, certificate renewals, the VAT and invoices due land here by themselves.',
  actions: [['Add a certificate', told('certificate')]] as const,
};

/**
 * Returns the handler instead of raising the toast, so it can be placed straight into an input
 * object; the toast comes when the handler runs.
 */
function told(words: string): () => void {
  return () => toast(words);
}

/** A line that rises by `step` a day, with the weekly dip of the payments. */
function balances(start: number, step: number, days = 30): number[] {
  // Days count from 0, and days 4, 11, 18 and 25 are lowered by nine steps. With start 90,000 and
  // step 2,100, day 4 gives 90,000 + 8,400 − 18,900 = 79,500. A negative step turns the dip into a
  // peak.
  return Array.from({ length: days }, (_, day) => start + day * step - (day % 7 === 4 ? step * 9 : 0));
}

function fullCash(today: string): CashCardInput {
  // The three companies start at 90,000, 45,000 and 30,000 and move by 2,100, 300 and −1,500 a
  // day. On day 29 they stand at 150,900, 53,700 and −13,500, so the sample includes a company
  // that falls below zero.
  const lines = NAMES.map((name, place) => ({ name, values: balances(90_000 / (place + 1), 2100 - place * 1800) }));
  // balances(0, 0) serves only to get 30 places to map over; its zeros are ignored. The line is
  // the sum of the companies day by day and ends at 191,100, which is also the EUR total below.
  const line = balances(0, 0).map((_, day) => lines.reduce((total, { values }) => total + (values[day] ?? 0), 0));
  const split = lines.map(({ name, values }) => ({ name, amount: values.at(-1) ?? 0 }));
  // Both directions are positive amounts over 14 days. The dip would take money in on day 4 to
  // 2,800 − 6,300 = −3,500, so it is cut off at 0. Money out falls by 100 a day from 3,000 and
  // peaks at 3,500 on day 4.
  const flow = { in: balances(0, 700, 14).map((amount) => Math.max(0, amount)), out: balances(3000, -100, 14) };
  return {
    title: 'Money in banks',
    when: '3 companies · the banks answered at 09:05',
    totals: { EUR: line.at(-1) ?? 0, USD: 48_200, GBP: 0 },
    main: 'EUR',
    state: 'full',
    line,
    lineDays: dayRange(addDays(today, -29), today),
    byCompany: lines,
    split,
    flow,
    flowDays: dayRange(addDays(today, -13), today),
    firstWords: '',
    note: 'Not in the line yet: Skerry Ltd (no history yet) — the total above counts it.',
    onPick: (from, to, direction) => toast([from, to, direction].join(' ')),
  };
}

function noCash(today: string): CashCardInput {
  // The full card is built just for its two day ranges, so the empty card spans the same days as
  // the filled one beside it.
  const { lineDays, flowDays } = fullCash(today);
  // The const assertion keeps null and the empty lists as exact types, so that the spread below
  // still fits CashCardInput.
  const nothing = { totals: {}, main: null, line: [], flow: null } as const;
  const words = { title: 'Money in banks', when: 'no bank connected yet', firstWords: '' };
  return { ...words, ...nothing, state: 'none', lineDays, flowDays, onConnect: told('connect') };
}

function glanceRow(name: string, place: number) {
  const budget = { category: 'Fuel & bunkering', currency: 'EUR', expectedCents: 100, annualCents: 1200 };
  // Place 0 heard from the bank just now and place 1 three days ago; place 2 has no bank, budget
  // or payroll at all. Spending is 100 cents for place 0, exactly as expected, and 140 for place
  // 1, which is over. The payroll period is the year and month cut from today's date.
  const company: GlanceCompany = {
    cash: null,
    bankAt: place === 2 ? null : new Date(now() - place * 3 * 86_400_000).toISOString(),
    waitingOwner: [],
    budgets: place === 2 ? [] : [{ ...budget, actualCents: 100 + place * 40 }],
    payroll: place === 2 ? null : { period: localDay().slice(0, 7), payDay: 28, crew: 6, run: 'draft', toPay: 0 },
    vat: null,
  };
  const action = place === 1 ? { label: 'Open Banking', run: told('bank') } : undefined;
  return {
    name,
    kind: place === 2 ? 'Holding' : 'Vessel',
    cells: matrixRow(company, now()),
    onOpen: told(name),
    action,
  };
}

function calendar(today: string) {
  // Offsets in days from today, all inside the 30 days named in the heading. 12, 13 and 14 follow
  // one another so that crowded neighbours can be seen as well as lone events.
  const renewals = [3, 5, 12, 13, 14, 22, 29].map((days) => {
    return { name: `Radio licence ${days}`, expiresOn: addDays(today, days) };
  });
  const company = { label: NAMES[0] ?? '', payroll: null, vat: null, waiting: 2, renewals };
  return timelineEvents({ now: now(), several: true, companies: [company] });
}

/**
 * Called twice by homesSection, once for the cards and once for the rows, so both views show the
 * same three companies from separately built objects.
 */
function companies(): FleetCardInput[] {
  const common = { accounts: 1, ashore: { place: 'Holding company', sub: 'Owns the companies under it' }, now: now() };
  const series = { days: [], balance: { EUR: balances(90_000, 900, 84) }, flowDays: [], flow: {}, historyFrom: null };
  // Five minutes ago, used both for the ship's position and for the time of the cash figure.
  const at = new Date(now() - 300_000).toISOString();
  const position = { mmsi: '249', place: 'Off Antibes, France', state: 'under way', at, sog: 9.4, note: null } as const;
  // Spread first in each company, so fields written after it win: the second sets cash to null and
  // the third raises accounts from 1 to 2. Putting the spread last would undo both.
  const shared = { ...common, main: 'EUR', cash: { byCurrency: { EUR: 164_700 }, asOf: at } };
  return [
    {
      ...shared,
      name: NAMES[0] ?? '',
      kind: 'vessel',
      extra: { position, series },
      status: { text: '2 to pay · 4 days late', tone: 'warn' },
      action: { kind: 'pay', label: 'Pay', run: told('Pay') },
      onOpen: told('Aurelia'),
    },
    {
      ...shared,
      name: 'Société Méditerranéenne d’Avitaillement et de Soutage des Navires de Plaisance',
      kind: 'vessel',
      extra: null,
      cash: null,
      status: { text: 'New on Tolvik', tone: 'rose' },
      onMmsi: told('MMSI'),
      onOpen: told('the company'),
    },
    {
      ...shared,
      name: NAMES[2] ?? '',
      kind: 'holding',
      accounts: 2,
      extra: { position: null, series },
      status: { text: 'All filed', tone: 'ok' },
      action: { kind: 'open', label: 'Open', run: told('Open') },
      onOpen: told('Halcyon'),
    },
  ];
}
