/** The payroll panel: contracts, pay runs, people, payroll companies and rule packs. It keeps only what it last read. */
import type { ListedPayment } from '#core/payments/records';
import { followMoney } from '#pages/companies/money-news';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { statusDot } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { coalesced, until } from '#pages/kit/lifetime';
import { skeletonRows } from '#pages/kit/progress';
import { redraw } from '#pages/kit/redraw/redraw';
import { sparingTypedText } from '#pages/kit/redraw/unasked';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { tabs } from '#pages/kit/tabs';
import { toastError } from '#pages/kit/toast';
import type { MountContext } from '#pages/navigation/modules';
import { bankOnScreen } from '#pages/navigation/route-params';
import { guard } from '#pages/navigation/surfaces';
import { pickPayBank } from '#pages/payments/sheet/form/model';
import { localDay, monthOf } from '#shared/days';
import { trimmedOrNull } from '#shared/values';
import { paintContracts } from '../contracts';
import { paintEmployees } from '../people';
import { paintProviders } from '../providers';
import { paintPacks } from '../rule-packs';
import { paintRuns } from '../runs';
import { astrayText, NO_PAYROLL, type Payroll, packsWarning, statusLine, type TabId, tabsOf, toBePaid } from './model';
import type { Panel, PanelState } from './parts';

/**
 * On every draw, show calls the painter of the current tab and makes what it returns the tab's
 * body. The record is keyed by TabId, so a new tab does not compile until it has a painter here.
 */
const PAINTERS: Record<TabId, (panel: Panel) => Content> = {
  contracts: paintContracts,
  runs: paintRuns,
  employees: paintEmployees,
  providers: paintProviders,
  packs: paintPacks,
};

type Place = Pick<PanelState, 'tab' | 'person'>;

/** Drawing the module anew, as the head's Refresh does, must not lose the person's place. */
let last: { mcId: number; place: Place } | null = null;

interface PanelOptions {
  /** The key of the crew profile to open. */
  person?: string | null;
  /** Opens on the people rather than the contracts. */
  isPeople?: boolean;
  /** Opens where the person was. */
  place?: Place | null;
  /**
   * Handed to the tabs as it is. When it is missing, findRoom picks the bank for mcId instead.
   */
  from?: number;
}

/** Null for a person who may not see pay. */
async function readPayroll(mcId: number): Promise<Payroll | null> {
  // A failed overview gives null and is not taken for a refusal: the lists are still asked for,
  // and their own failure is what the caller sees. Only an overview that was read and denies pay
  // ends the read here.
  const overview = await bridge.crewOverview(mcId).catch(() => null);
  if (overview && !overview.access.pay) return null;
  // One failed list rejects the whole read, so half a payroll is never drawn over what is on
  // screen.
  const [contracts, runs, packs, employees, providers] = await Promise.all([
    bridge.payrollContractsList(mcId),
    bridge.payrollRunsList(mcId),
    bridge.payrollRulePacks(mcId),
    bridge.payrollEmployeesList(mcId),
    bridge.payrollProvidersList(mcId),
  ]);
  return { contracts, runs, packs, employees, providers };
}

function tabRow({ state, show, surface }: Panel, seesPay: boolean): HTMLElement {
  const element = tabs(tabsOf(state, seesPay), {
    label: 'Payroll',
    value: state.tab,
    onChange: (tab) => show({ tab, packsOfRun: null }),
    replaces: surface.root,
  });
  // The dot goes on the last element of the row, which relies on tabsOf listing the rule packs
  // last. Without pay access the packs are empty and give no warning, so People gets no dot when
  // it stands alone.
  const warning = packsWarning(state);
  if (warning) element.lastElementChild?.append(statusDot('warn', warning));
  // Pressing the tab that is already selected paints it again; on People it also closes the open
  // profile.
  const again = state.tab === 'employees' ? { person: null } : {};
  element.querySelector('[aria-selected="true"]')?.addEventListener('click', () => show(again));
  return element;
}

function astrayBanner(mcId: number, payment: ListedPayment): HTMLElement {
  const open = async () => (await import('#pages/payments/panel')).openPaymentsPanel(mcId);
  const actions = button('Open payments', { onClick: open });
  return banner({ tone: 'warn', text: astrayText(payment), actions });
}

async function renderPayrollPanel(
  surface: Surface,
  mcId: number,
  { person = null, isPeople, from, place }: PanelOptions = {},
) {
  const { root, footer, signal } = surface;
  // Later entries win: a remembered place overrides the tab and person from the options, and a
  // null place changes nothing. With isPeople and a place of { tab: 'runs', person: null }, the
  // panel opens on the runs.
  const state: PanelState = {
    ...NO_PAYROLL,
    tab: person || isPeople ? 'employees' : 'contracts',
    person,
    ...place,
    packsOfRun: null,
    period: monthOf(localDay()),
    astray: [],
    room: null,
  };
  // reread turns a failure into a toast, so a tab that awaits it does not see it reject. The first
  // load, at the end of this function, is left to throw.
  const panel: Panel = { mcId, from, surface, state, show, reread: () => load().catch((error) => toastError(error)) };
  const status = el('span', { class: 'k-muted', role: 'status' });
  let seesPay = true;
  // Numbers the reads so that a slow one cannot overwrite a newer one. If read 1 answers after
  // read 2 has begun, its turn of 1 no longer equals 2 and its result is dropped. findAstray and
  // findRoom make the same check.
  let newestRead = 0;

  function show(changes: Partial<PanelState>): void {
    if (signal.aborted) return;
    // Changed in place, because panel.state and the closures here hold this same object.
    Object.assign(state, changes);
    if (surface.kind === 'window') last = { mcId, place: { tab: state.tab, person: state.person } };
    status.textContent = seesPay ? statusLine(state) : '';
    const body = el('div', { class: 'k-stack pr-body', role: 'tabpanel' }, PAINTERS[state.tab](panel));
    const warnings = state.astray.map((payment) => astrayBanner(mcId, payment));
    redraw(root, () => stack({ gap: 4, class: 'k-view' }, tabRow(panel, seesPay), warnings, body));
    // The presence of the key counts, not its value: show({ person: null }) scrolls to the top,
    // while show({}) leaves the scroll where it was.
    if ('tab' in changes || 'person' in changes) root.scrollTop = 0;
  }

  async function load(draw = show): Promise<void> {
    const turn = ++newestRead;
    const payroll = await readPayroll(mcId);
    if (turn !== newestRead) return;
    // Must be set before drawing, since show reads it for the tabs and for the status line.
    seesPay = payroll !== null;
    draw(payroll ?? { ...NO_PAYROLL, tab: 'employees' });
    // Neither search is awaited, so the lists appear first. Both start after draw, because
    // findRoom takes the salaries from the state that draw has just filled.
    if (payroll) void findAstray(turn);
    if (payroll) void findRoom(turn);
  }

  /** Each payment is held against all others, which may take longer than the rest. */
  async function findAstray(turn: number): Promise<void> {
    const payments = await bridge.paymentList(mcId).catch(() => null);
    const astray = payments?.filter(({ otherAccount }) => otherAccount);
    // None before and none now needs no drawing, but 2 before and 0 now does, to take the banners
    // away. If the payments could not be read, the earlier banners stay.
    if (!astray || turn !== newestRead || astray.length + state.astray.length === 0) return;
    state.astray = astray;
    drawUnasked();
  }

  /** A bank takes only so many requests an hour, which are used up by some fifteen salaries. */
  async function findRoom(turn: number): Promise<void> {
    const salaries = toBePaid(state);
    const sources = await bridge.paymentSources(mcId).catch(() => []);
    const bank = pickPayBank(sources, from ?? mcId, null, salaries[0]?.currency);
    const room = await bridge.paymentRoom(bank, salaries.length).catch(() => null);
    // A failed request counts as null too and so lifts an earlier limit. Null after null changes
    // nothing on screen and is not drawn.
    if (turn !== newestRead || (!room && !state.room)) return;
    state.room = room;
    drawUnasked();
  }

  const drawUnasked = sparingTypedText(root, () => show({}));
  /** What colleagues changed comes with the company's other tables. Until it can be read, what is shown stays. */
  const follow = coalesced(() =>
    load((read) => {
      // Written straight into the state, not left to the drawing, because load starts findRoom
      // right after this and it reads state.runs.
      Object.assign(state, read);
      drawUnasked();
    }).catch(() => {}),
  );
  until(
    signal,
    bridge.onRecordsChanged((changed, kind) => changed === mcId && kind === '*' && void follow()),
  );
  // What the bank brings may have paid somebody.
  followMoney(mcId, signal, follow);

  footer.classList.add('pr-foot');
  fill(footer, status, surface.kind === 'sheet' && button('Close', { onClick: surface.close }));
  fill(root, skeletonRows());
  try {
    await load();
  } catch (error) {
    // Clears the skeleton rows, which would otherwise look like a read still under way, and leaves
    // the error to the caller.
    fill(root);
    throw error;
  }
}

export function mountPayroll(surface: Surface, context: MountContext): Promise<void> {
  const { person, tab } = context.params;
  // The remembered place is used only when an event caused the mount and the company is the same:
  // a place kept for company 7 is ignored when company 8 is mounted.
  const place = context.origin === 'event' && last?.mcId === context.mcId ? last.place : null;
  const options = { person: trimmedOrNull(person), isPeople: tab === 'people', from: bankOnScreen(context), place };
  return renderPayrollPanel(guard(surface, context.signal), context.mcId, options);
}

export function openPayrollPanel(mcId: number): Promise<void> {
  const subtitle =
    'Contracts in, payslips out — computed from versioned rule packs, signed, hosted, and paid from here.';
  return renderPayrollPanel(sheetSurface({ title: 'Payroll', chip: 'Beta', subtitle, width: 1180, height: 860 }), mcId);
}
