/** The manager's home: what needs someone today across a whole fleet of companies. */
import './fleet.css';
import type { FleetCompanyFacts } from '#core/homes/records';
import { getStatus } from '#pages/account/identity';
import { signedInPerson } from '#pages/account/identity/words';
import { allAccess, lazyCompanies } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { coalesced } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import type { Surface } from '#pages/kit/surfaces';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { localDay } from '#shared/days';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { longWeekdayText } from '#shared/written-days';
import { cashCard } from '../blocks/cash-card';
import { timeline } from '../blocks/timeline';
import { ownRoleWord } from '../choice';
import { arrivalsNotice, arrived, followArrivals, isArriving } from '../frame/arrivals';
import { homeButton, homeHeader, overviewLink, unreadable } from '../frame/header';
import { type HomeReading, readHome } from '../frame/reading';
import { refreshEverything } from '../frame/refresh';
import { sinceSlot } from '../frame/since';
import { stepUpSlot } from '../frame/step-up';
import { withoutCompany } from '../frame/without-company';
import { timelineEvents } from '../models/calendar';
import { hasBank } from '../models/day';
import type { HomeContext } from '../registry';
import { answeredWords } from '../rules/money';
import type { SetupRow } from '../rules/set-up';
import { partOfDay } from '../rules/words';
import { budgetsCard } from './budgets';
import { cashFleetSlot, figureCards, toPayFleetCard } from './figures';
import { glanceCard, whereCard } from './glance';
import { needsCard, sendSummary } from './needs';
import { type FleetRow, fleetLead, fleetRows } from './rows';
import { setupNeedsCard } from './set-up-card';
import { setupWaitingCard, waitingCard } from './waiting';

/**
 * How many of the latest balances the money card keeps for each company's line; a shorter series
 * is kept whole.
 */
const LINE_DAYS = 30;

/** What one drawing of the home knows. */
interface Fleet extends HomeReading<FleetCompanyFacts> {
  context: HomeContext;
  /**
   * The needs after `rowsOf` has filtered them; the lead, the needs card and the team summary all
   * work from this one list.
   */
  rows: FleetRow[];
  /**
   * Reads and draws the home anew; the header hands it to the refresh controls.
   */
  redraw: () => Promise<void>;
}

/**
 * Sets up one `redraw` and uses it for the first drawing, for companies that arrive later and for
 * the refresh in the header. Each run reads the facts, decides whether it may still draw, and then
 * repaints the root with one of three pages: unreadable, without a company, or the fleet.
 */
export async function drawFleetHome({ root }: Surface, context: HomeContext): Promise<void> {
  const { signal } = context;
  const redraw: () => Promise<void> = coalesced(async () => {
    // Asks about one company at a time, so the rule about banks in `rowsOf` looks at that company
    // alone.
    const needsSomebody = (company: FleetCompanyFacts, at: number) => rowsOf([company], at).length > 0;
    const home = await readHome(context, (options) => bridge.roleHomeFacts('fleet', options), needsSomebody);
    // The reading takes time, and the home may have been left meanwhile; drawing now would
    // overwrite what the root shows since.
    if (signal.aborted) return;
    // `mustWait` is assigned further down, which is fine because this line runs only after the
    // await above, when the constant has its value.
    if (mustWait()) return;
    if (!home) {
      repaint(root, unreadable());
      return;
    }
    const { at, person, companies } = home;
    // Both lists must be empty. A person whose companies are merely still to be loaded must not be
    // told that they have none.
    const isWithoutCompany = companies.length === 0 && lazyCompanies().length === 0;
    const page = isWithoutCompany
      ? withoutCompany({ app: 'Thistlecomb', person, at })
      : fleetPage({ ...home, context, rows: rowsOf(companies, at), redraw });
    repaint(root, page);
  });
  const mustWait = followArrivals(root, signal, redraw);
  await redraw();
}

/** Where no company has a bank, the first is a step of the set-up, and not what each of them needs today. */
function rowsOf(companies: readonly FleetCompanyFacts[], at: number): FleetRow[] {
  // Take three companies with a bank row each and one budget row: with no bank anywhere only the
  // budget row is left, but once one company has a bank all four stay.
  const rows = fleetRows(companies, at);
  return companies.some(hasBank) ? rows : rows.filter(({ kind }) => kind !== 'bank');
}

function fleetPage(all: Fleet): HTMLElement {
  // `fleet` holds the companies that have arrived, `all` those still on their way too. The cards
  // with figures take the first, so that missing facts are not counted as zeros; the header and
  // the needs card take the second.
  const fleet = { ...all, companies: arrived(all.companies) };
  const { at, context, person, since, companies, rows, money, setup } = fleet;
  const notice = arrivalsNotice(all.companies);
  // While none has arrived the cards would have nothing to show, so the page stops at the header
  // and the notice.
  if (notice && companies.length === 0) {
    return el('div', { class: 'rh-page' }, header(all), notice, overviewLink(context.showOverview));
  }
  const areOthersArriving = notice !== null;
  const { signal } = context;
  const mcIds = companies.map(({ mcId }) => mcId);
  // Kept in a constant because the To Pay card is appended to it after the page has been returned.
  const figures = el(
    'div',
    { class: 'fh-figures' },
    figureCards(companies, areOthersArriving, money.historyFrom, at),
    cashFleetSlot(mcIds, signal),
  );
  // Not awaited, so the page does not wait for the counts. When there is no card to show, the
  // figures stay as they are.
  void toPayFleetCard(mcIds, areOthersArriving, signal).then((card) => card && figures.append(card));
  // Put in lower case for the comparison with the members' uids, and null when nobody is signed
  // in.
  const ownUid = signedInPerson(getStatus())?.uid.toLowerCase() ?? null;
  return el(
    'div',
    { class: 'rh-page' },
    stepUpSlot(signal),
    header(all),
    notice,
    sinceSlot(since, companies, money.main, at),
    el(
      'div',
      { class: 'fh-top' },
      moneyCard(fleet),
      figures,
      setup.isOn && companies.every(({ waitingOwner }) => waitingOwner.length === 0)
        ? setupWaitingCard(setup.rows)
        : waitingCard(companies, at, areOthersArriving),
    ),
    el(
      'div',
      { class: 'fh-middle' },
      setup.isOn
        ? setupNeedsCard(setup.rows, { companies, person })
        : needsCard(rows, { companies: all.companies, person, ownUid, signal }),
      budgetsCard(companies, areOthersArriving, () => openFirst(fleet, 'budget')),
      whereCard(companies, at, areOthersArriving),
    ),
    setup.isBeside && setupNeedsCard(setup.rows, { companies, person }),
    glanceCard(companies, at),
    calendar(fleet),
    overviewLink(context.showOverview),
  );
}

/**
 * Opens the module for the first company in the list's own order, which says nothing about
 * urgency. With an empty list the button does nothing.
 */
function openFirst({ companies: [first] }: Fleet, module: string): void {
  if (first) navigate({ mcId: first.mcId, module });
}

/**
 * Gets the fleet with the companies still arriving, so the count in the eyebrow is that of the
 * whole fleet.
 */
function header(fleet: Fleet): HTMLElement {
  const { at, context, person, companies, rows, setup, redraw } = fleet;
  const role = ownRoleWord('fleet', allAccess(), getStatus()?.godmode === true);
  const count = plural(companies.length, 'company', 'companies');
  const send = homeButton('Send the team a summary', { kind: 'pri', onClick: () => sendSummary(rows, at) });
  // The summary goes to companies that have rows, so without rows there is nobody to send it to.
  // During the set-up the invitation takes this button's place.
  send.disabled = rows.length === 0;
  return homeHeader({
    eyebrow: joinPresent(['Thistlecomb', person, role, count]),
    title: `The fleet this ${partOfDay(at)}`,
    lead: setup.isOn ? setupLead(setup.rows, count, at) : fleetLead(rows, at, companies.some(isArriving)),
    side: [
      ...refreshEverything(context.signal, redraw),
      homeButton('Ask Tolvik', { onClick: () => openFirst(fleet, 'ask') }),
      setup.isOn ? homeButton('Invite the team', { kind: 'pri', onClick: () => openFirst(fleet, 'people') }) : send,
    ],
  });
}

function setupLead(steps: readonly SetupRow[], count: string, at: number): string {
  // With five steps of which two are done, the lead speaks of 3 that are left.
  const left = steps.filter(({ done }) => !done).length;
  return `${longWeekdayText(localDay(at))} · Welcome aboard — ${count} in, ${plural(left, 'step')} to a full cockpit.`;
}

/**
 * Describes the fleet's money in its main currency. Other currencies are not converted into the
 * split or the lines, though `money` itself is passed on whole.
 */
function moneyCard({ at, companies, money }: Fleet): HTMLElement {
  const { main } = money;
  // The scope and the time of the answer count just the companies with a bank: two of three give
  // "2 of 3 companies", and the third does not make the answer look stale.
  const banked = companies.filter(hasBank);
  const scope = `${banked.length} of ${companies.length} ${pluralWord(companies.length, 'company', 'companies')}`;
  const times = banked.map(({ bankAt }) => bankAt);
  const answered = answeredWords(times, 'the banks', at) ?? 'the banks answered at —';
  // Without a main currency there is nothing to compare, so both the split and the lines stay
  // empty.
  const inMain =
    main === null
      ? []
      : companies.map(({ label, cash, extra }) => {
          // One entry feeds two views. An amount of 0 or less drops out of the split, which runs
          // from the largest down, but its line is still drawn if it has a series; a company
          // without a series has no line.
          return { name: label, amount: cash?.byCurrency[main] ?? 0, values: extra?.series.balance[main] };
        });
  const [first] = companies;
  return cashCard({
    ...money,
    flow: null,
    title: 'Money in banks',
    when: banked.length > 0 ? joinPresent([scope, answered]) : 'no bank connected yet',
    split: inMain.filter(({ amount }) => amount > 0).sort((one, other) => other.amount - one.amount),
    byCompany: inMain.flatMap(({ name, values }) => (values ? { name, values: values.slice(-LINE_DAYS) } : [])),
    firstWords: 'The fleet’s line draws itself from tomorrow',
    // Connecting starts at the first company, and does nothing when there is none.
    onConnect: () => first && openBanking(first.mcId),
  });
}

function calendar(fleet: Fleet): HTMLElement {
  const { at, companies } = fleet;
  const events = timelineEvents({
    now: at,
    several: companies.length > 1,
    companies: companies.map(({ extra, waitingOwner, ...company }) => {
      // The calendar needs only how many payments wait for the owner, so the list is replaced by
      // its length, and `nextDue` is lifted out of `extra`.
      return { ...company, waiting: waitingOwner.length, nextDue: extra?.nextDue };
    }),
  });
  const meta = 'payroll days, renewals, the VAT, invoices due, owner decisions';
  return timeline('The next 30 days, every company', meta, events, at, {
    title: 'Nothing on the fleet’s calendar yet',
    sub: 'Each company’s payroll day, certificate renewals, VAT returns and invoices due land here by themselves once their papers are in.',
    actions: [
      ['Add certificates', () => openFirst(fleet, 'company')],
      ['Set the payroll days', () => openFirst(fleet, 'payroll')],
      ['Confirm the VAT profiles', () => openFirst(fleet, 'tax')],
    ],
  });
}
