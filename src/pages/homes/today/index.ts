/** The home of operators and captains: the day's work across every company they look after. */
import './today.css';
import type { TodayCompanyFacts } from '#core/homes/records';
import { getStatus } from '#pages/account/identity';
import { allAccess, can } from '#pages/companies/access';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { coalesced } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import { afterSheets } from '#pages/kit/sheets/after';
import type { Surface } from '#pages/kit/surfaces';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { getSelectedManagedClient } from '#pages/navigation/selection';
import type { PaymentSheetOptions } from '#pages/payments/sheet/form/opening';
import { sumBy } from '#shared/collections';
import { localDay } from '#shared/days';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { longWeekdayText } from '#shared/written-days';
import { docsCard } from '../blocks/cards';
import { cashCard } from '../blocks/cash-card';
import { timeline } from '../blocks/timeline';
import { ownRoleWord } from '../choice';
import { canSetUp } from '../company-cards/set-up';
import { arrivalsNotice, arrived, followArrivals, isArriving } from '../frame/arrivals';
import { openReceiptsToMatch, openToCheck } from '../frame/documents';
import { homeButton, homeHeader, overviewLink, unreadable } from '../frame/header';
import { openOwnersPayments } from '../frame/payments';
import { type HomeReading, readHome } from '../frame/reading';
import { refreshEverything } from '../frame/refresh';
import { sinceSlot } from '../frame/since';
import { stepUpSlot } from '../frame/step-up';
import { billsToPay } from '../frame/to-pay';
import { withoutCompany } from '../frame/without-company';
import { timelineEvents } from '../models/calendar';
import { type DayItem, dayItems, hasBank, nextToPayCrew, nextVat } from '../models/day';
import type { HomeContext } from '../registry';
import { answeredWords } from '../rules/money';
import { isToday, saidWords, sumByCurrency } from '../rules/words';
import { companiesSection } from './companies';
import { crewCard } from './crew';
import { dayCard, setupCard } from './day';
import { lead } from './lead';
import { buttonOf, openToPay, payCard } from './pay';
import {
  type ApprovedPayment,
  firstDue,
  type PayRow,
  payRows,
  pressingRow,
  SUPPLIER_NOT_READ,
  type TodayCompany,
} from './rows';

/** What one drawing of the home knows. */
interface Today extends HomeReading<TodayCompanyFacts>, Awaited<ReturnType<typeof billsToPay>> {
  context: HomeContext;
  /**
   * Built once per drawing by payRows and shared by the money to pay, the day's list, the
   * companies section, the calendar and the lead, so their counts and sums rest on the same rows.
   */
  rows: PayRow[];
  /** The company selected in the sidebar, else the first. */
  chosen: TodayCompany | undefined;
  /**
   * The coalesced function that drew this page. Refresh and openPayment call it to read the facts
   * anew instead of patching the page in place.
   */
  redraw: () => Promise<void>;
}

/** A company without a bank has this to tell all the same. */
const hasWork = ({ toPay, crew, payroll }: TodayCompanyFacts) => toPay.length + crew.length > 0 || payroll !== null;

/**
 * Each drawing reads the home's facts, then the bills and approved payments, and puts the result
 * into root with one repaint. The signal is checked after each of the two waits, because the
 * person may have left the home by then and root must not be painted any more.
 */
export async function drawTodayHome({ root }: Surface, context: HomeContext): Promise<void> {
  const { signal } = context;
  const redraw: () => Promise<void> = coalesced(async () => {
    const home = await readHome(context, (options) => bridge.roleHomeFacts('today', options), hasWork);
    if (signal.aborted) return;
    if (!home) {
      repaint(root, unreadable());
      return;
    }
    // From here the facts are known, so an empty list means that the person has no company, not
    // that the reading failed. The page for that case offers to add one in one of the two apps and
    // leaves onAdd undefined in the other.
    const { at, companies, person } = home;
    if (companies.length === 0) {
      const isDesk = context.app === 'quendrill';
      const app = isDesk ? 'Quendrill' : 'Thistlecomb';
      repaint(root, withoutCompany({ app, person, at, onAdd: isDesk ? addCompany : undefined }));
      return;
    }
    // Neither read needs the other, so they run together. Since approvedToSend turns a failed
    // bridge call into an empty list, one company whose approvals cannot be read does not stop the
    // others from showing theirs.
    const [toPay, lists] = await Promise.all([
      billsToPay(companies.map(({ mcId }) => mcId)),
      Promise.all(companies.map(approvedToSend)),
    ]);
    const approved = lists.flat();
    if (signal.aborted) return;
    // Asked as late as possible, after the reads and just before painting. A true answer leaves
    // the page as it stands until redraw runs again.
    if (mustWait()) return;
    const selected = getSelectedManagedClient();
    // The sidebar may have nothing selected, or a company outside this home. The fallback finds a
    // company because the empty list has returned above.
    const chosen = companies.find(({ mcId }) => mcId === selected) ?? companies[0];
    // Invoices come from the companies that have arrived, approved payments from the whole list.
    // Where the person lacks payments.execute, payRows gives first-time invoices the action 'pay'
    // as well, so they are not set apart, and buttonOf words their button.
    const rows = payRows(arrived(companies), approved, at, (mcId) => can(mcId, 'payments.execute'));
    repaint(root, todayPage({ ...home, context, rows, chosen, redraw, ...toPay }));
  });
  // followArrivals needs redraw, and redraw calls mustWait, so this constant has to be set before
  // the first drawing is awaited. Moving the await above this line would reach mustWait before it
  // has a value.
  const mustWait = followArrivals(root, signal, redraw);
  await redraw();
}

/** Payments that the owner approved and nobody has sent yet. */
async function approvedToSend(company: TodayCompany): Promise<ApprovedPayment[]> {
  // A failed read counts as no approvals. The payments are asked for after this, and not at all
  // when nothing is approved, which spares most of the work for a company without any.
  const items = await bridge.approvalsList(company.mcId).catch(() => []);
  const approved = items.filter(({ state }) => state === 'approved');
  if (approved.length === 0) return [];
  const payments = await bridge.paymentList(company.mcId).catch(() => []);
  return approved.flatMap((item) => {
    // An approval carries no amount or payee for the row, so its payment is looked up by id. One
    // whose payment is not in the list is dropped: three approved with two found give two rows.
    const pay = payments.find(({ id }) => id === item.paymentId);
    return pay ? { item, pay, company } : [];
  });
}

function todayPage(all: Today): HTMLElement {
  // The cards work on the companies that have arrived, while header gets the full list, counts the
  // arriving ones too and holds back the lead until they are in. The chosen company was also
  // picked from the full list, so the heading's buttons work meanwhile.
  const today = { ...all, companies: arrived(all.companies) };
  const { at, context, companies, rows, money, setup, since, chosen } = today;
  const notice = arrivalsNotice(all.companies);
  // With nobody arrived yet, the cards would tell of an empty list, so the page stops at the
  // heading, the notice and the link.
  if (notice && companies.length === 0) {
    return el('div', { class: 'rh-page' }, header(all), notice, overviewLink(context.showOverview));
  }
  // Takes undefined so that callers can hand over a lookup that found nothing. It opens the sheet
  // under sheetMc, not mcId, because an approved payment may sit under another managed client than
  // the company's primary one.
  const runRow = (row: PayRow | undefined) => row && openPayment(today, row.sheetMc, row.sheet);
  const onAdd = () => openDocuments(chosen);
  // A function, because the steps have two possible places: instead of the day's list while
  // setup.isOn, or below the top cards when setup.isBeside.
  const steps = () => setupCard(setup.rows, companies.length);
  return el(
    'div',
    { class: 'rh-page' },
    stepUpSlot(context.signal),
    header(all),
    notice,
    companies.flatMap(saidBanners),
    sinceSlot(since, companies, money.main, at),
    el(
      'div',
      { class: 'th-top' },
      moneyCard(today),
      setup.isOn ? steps() : yourDay(today, runRow),
      payCard(rows, { companies, money, runRow, onAdd, bills: today.bills, isUnread: today.isUnread }),
    ),
    setup.isBeside && steps(),
    companiesSection({
      companies,
      rows,
      now: at,
      runRow,
      onAdd: context.app === 'quendrill' ? addCompany : undefined,
    }),
    el(
      'div',
      { class: 'th-top' },
      calendar(today),
      crewCard(companies, {
        signal: context.signal,
        onInvite: chosen && canSetUp('crew', chosen.mcId) ? () => open(chosen, 'payroll') : undefined,
      }),
      documents(today, onAdd),
    ),
    overviewLink(context.showOverview),
  );
}

/** What the owner said, which waits for whoever asked them. */
function saidBanners({ mcId, label, ownerSaid }: TodayCompany): HTMLElement[] {
  return ownerSaid.map((said) => {
    const { title, sub } = saidWords(said);
    const actions = button('Open', { size: 'small', onClick: () => openOwnersPayments(mcId) });
    return banner({ tone: 'warn', title, text: joinPresent([label, sub]), actions });
  });
}

async function addCompany(): Promise<void> {
  const { openAddManagedClient } = await import('#pages/bank/connections');
  await openAddManagedClient();
}

/**
 * Without a company this does nothing, so callers may pass the result of a search straight in.
 */
function open(company: TodayCompany | undefined, module: string): void {
  if (company) navigate({ mcId: company.mcId, module });
}

function openDocuments(company: TodayCompany | undefined): void {
  if (company) navigate({ mcId: company.mcId, module: 'documents', params: { tab: 'library' } });
}

/** The home is drawn again once the person comes back from the sheet. */
async function openPayment({ context, redraw }: Today, mcId: number, options: PaymentSheetOptions): Promise<void> {
  const { openPaymentModal } = await import('#pages/payments/sheet/form');
  // The sheet's code may load after the person has moved on, and the sheet must not open over
  // another page.
  if (context.signal.aborted) return;
  // Set up before the sheet opens, so that the redraw is already in place when it closes.
  afterSheets(context.signal, redraw);
  openPaymentModal(mcId, options);
}

function header(today: Today): HTMLElement {
  const { at, context, person, companies, chosen, redraw } = today;
  const scope = companies.length > 1 ? `${companies.length} companies` : companies[0]?.label;
  const role = ownRoleWord('today', allAccess(), getStatus()?.godmode === true);
  return homeHeader({
    eyebrow: joinPresent([context.app === 'quendrill' ? 'Quendrill' : 'Thistlecomb', person, role, scope]),
    title: ['Today', el('small', {}, longWeekdayText(localDay(at)))],
    lead: companies.some(isArriving) ? null : lead(today),
    side: [
      ...refreshEverything(context.signal, redraw),
      homeButton('Ask Tolvik', { onClick: () => open(chosen, 'ask') }),
      homeButton('Add documents', { onClick: () => openDocuments(chosen) }),
      homeButton('Pay someone', { kind: 'pri', onClick: () => chosen && openPayment(today, chosen.mcId, {}) }),
    ],
  });
}

function moneyCard({ at, companies, money, chosen }: Today): HTMLElement {
  // Companies without a bank stay out of the words on when the banks answered. With two of three
  // connected the scope reads "2 of 3 companies"; with both of two connected, "2 companies".
  const banked = companies.filter(hasBank);
  const isOne = companies.length === 1;
  const count = plural(banked.length, 'company', 'companies');
  const answered = answeredWords(
    banked.map(({ bankAt }) => bankAt),
    pluralWord(banked.length, 'the bank', 'the banks'),
    at,
  );
  const scope = banked.length < companies.length ? `${banked.length} of ${companies.length} companies` : count;
  // Picking a span of days opens one company's ledger, so it is offered when a single company is
  // shown; a sum over several has no one ledger behind it. Connecting is offered where the person
  // may set up the bank.
  return cashCard({
    ...money,
    title: companies.length > 1 ? 'Money in banks across the fleet' : 'Money in banks',
    when: banked.length > 0 ? joinPresent([scope, answered]) : 'no bank connected yet',
    firstWords: 'The line draws itself from tomorrow',
    onConnect: chosen && canSetUp('bank', chosen.mcId) ? () => openBanking(chosen.mcId) : undefined,
    onPick:
      isOne && chosen
        ? (dateFrom, dateTo, direction) => openBanking(chosen.mcId, { filter: { dateFrom, dateTo, direction } })
        : undefined,
  });
}

function yourDay(today: Today, runRow: (row: PayRow | undefined) => unknown): HTMLElement {
  const { at, companies, rows, chosen } = today;
  // The count takes in rows of every action, and approved is a part of it: two to pay, one to send
  // and one to ask make a count of 4 with 1 approved.
  const toPay = {
    count: rows.length,
    byCurrency: sumByCurrency(rows, ({ amount }) => amount),
    approved: rows.filter(({ action }) => action === 'send').length,
    firstDue: firstDue(rows),
    bills: today.bills?.open,
    isUnread: today.isUnread,
  };
  // One pressing row gives both the item's button label and what the click opens, so the two
  // cannot disagree.
  const pressing = pressingRow(rows, at);
  // Typed by the item keys, so a new key in DayItem does not compile until it has a place to go.
  const goTo: Record<DayItem['key'], () => unknown> = {
    // There is a pressing row whenever there are rows. Without rows the link leads to To Pay if
    // the bills were read, and otherwise runRow gets undefined and does nothing.
    pay: () => (pressing || !today.bills ? runRow(pressing) : openToPay(today.bills)),
    crew: () => openReceiptsToMatch(companies),
    bank: () => {
      // Goes to the first company whose bank has not answered today, and to the chosen one when
      // they all have.
      const stale = companies.find((company) => hasBank(company) && !isToday(company.bankAt, at)) ?? chosen;
      if (stale) openBanking(stale.mcId);
    },
    // Has no fallback to the chosen company, unlike the VAT below: with no crew to pay, nothing
    // opens.
    payroll: () => open(nextToPayCrew(companies, at) ?? undefined, 'payroll'),
    vat: () => open(nextVat(companies, at) ?? chosen, 'tax'),
  };
  // To somebody who may not see the payroll, there would seem to be none.
  const seesPay = companies.some(({ mcId }) => can(mcId, 'payroll.read'));
  const items = dayItems(companies, toPay, at)
    .filter(({ key }) => seesPay || key !== 'payroll')
    .map((item) => (pressing && item.key === 'pay' ? { ...item, action: buttonOf(pressing).label } : item));
  return dayCard(items, (key) => goTo[key]());
}

function calendar({ at, companies, rows, chosen }: Today): HTMLElement {
  const several = companies.length > 1;
  // Rows to send are left out because sendRow gives them no due date, so they have no day to stand
  // on. The others pass their name as the supplier.
  const events = timelineEvents({
    now: at,
    several,
    companies: companies.map(({ extra, ...company }) => {
      const next = extra?.nextDue;
      // By the name that its row has, so that it is told once.
      return { ...company, nextDue: next && { ...next, supplier: next.supplier || SUPPLIER_NOT_READ } };
    }),
    invoices: rows.filter(({ action }) => action !== 'send').map((row) => ({ ...row, supplier: row.name })),
  });
  const meta = `payroll, renewals, the VAT and invoices due${several ? ' — all companies' : ''}`;
  return timeline('The next 30 days', meta, events, at, {
    title: 'Nothing on the calendar yet',
    sub: 'Payroll days, certificate renewals, the VAT and invoices due land here by themselves once their papers are in.',
    actions: [
      ['Add a certificate', () => open(chosen, 'company')],
      ['Set the payroll day', () => open(chosen, 'payroll')],
      ['Confirm the VAT profile', () => open(chosen, 'tax')],
    ],
  });
}

function documents({ at, companies, chosen }: Today, onAdd: () => void): HTMLElement {
  // A company whose extra facts are absent adds nothing here; if none has them, counts stays
  // undefined and the card gets null.
  const told = companies.flatMap(({ mcId, label, extra }) => (extra ? { mcId, label, ...extra.docs } : []));
  const [company] = told;
  // With 0, 2 and 3 papers to check in three companies, next is the second and others holds the
  // third. The card is then told which company comes first, and the sum to check is 5. With one
  // such company, first is left out.
  const [next, ...others] = told.filter(({ toCheck }) => toCheck > 0);
  const counts = company && {
    quarter: company.quarter,
    filed: sumBy(told, ({ filed }) => filed),
    toCheck: sumBy(told, ({ toCheck }) => toCheck),
    total: sumBy(told, ({ total }) => total),
    readThisWeek: sumBy(told, ({ readThisWeek }) => readThisWeek),
    ...(others.length > 0 && { first: next }),
  };
  // The click opens the papers to check of the first company that has some, else the chosen
  // company's library.
  return docsCard(counts ?? null, () => (next ? openToCheck(next.mcId, at) : openDocuments(chosen)), onAdd);
}
