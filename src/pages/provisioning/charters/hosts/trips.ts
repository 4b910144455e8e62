/** The view of the year's charters and their advances. */
import type { CharterCard, CharterYear } from '#core/budget/service/charters';
import { invTopup } from '#pages/invoicing/new/top-up';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import type { Handlers } from '#pages/kit/screens/nodes';
import { emptyState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import { nowIso } from '#shared/clock';
import type { CharterDetail } from '#shared/provisioning/charter';
import { isOneOf } from '#shared/values';
import { runningYear } from '../../frame/context';
import type { TopupSheet } from '../top-up';
import { tripsScreen } from '../trips';
import { type ApaAct, apaState, inOrder } from '../words';
import { type ApaContext, factsOf, openCosts, openModule } from './context';
import { drawAdvance } from './draw';

const NO_CHARTER = 'No charter running · the APA starts when the funds arrive in the APA account or the APA cash box.';
const UNDER_WAY = ['open', 'planned', 'statement_sent', 'acknowledged', 'settling'];

/** The charter under way, else the next, else the last. */
export function chosenCharter({ charters }: Pick<CharterYear, 'charters'>, today: string) {
  const listed = inOrder(charters);
  return (
    listed.find(({ apa, period }) => isOneOf(apaState(apa), UNDER_WAY) && period.ends_on >= today) ??
    listed.find(({ period }) => period.starts_on >= today) ??
    listed.at(-1) ??
    null
  );
}

/** Those whose advance has begun and is still to close. Without this list, one that ended in December would be found nowhere. */
export function stillToClose({ charters }: Pick<CharterYear, 'charters'>): CharterCard[] {
  return inOrder(charters.filter(({ apa }) => !isOneOf(apaState(apa), ['planned', 'closed'])));
}

interface Shown {
  year: CharterYear;
  /** Last year's, where `year` is this one. */
  earlier: CharterCard[];
  /** Those of the year after `year`. */
  later: CharterCard[];
  /** Those that were cancelled after the charterer had paid. */
  cancelled: CharterCard[];
  chosen: CharterDetail | null;
  keptAt: string | null;
}

/** This year's charters; last year's while one of them is still under way or to come. With those of the year after. */
export function shownYears(
  current: CharterYear,
  { before, next }: Record<'before' | 'next', CharterYear | null>,
  today: string,
): Pick<Shown, 'year' | 'earlier' | 'later' | 'cancelled'> {
  const hasBegun = current.charters.some(({ period }) => period.starts_on <= today);
  const isLastYears = !hasBegun && before?.charters.some(({ period }) => period.ends_on >= today);
  const cancelled = [before, current, next].flatMap((year) => year?.cancelled ?? []);
  return before && isLastYears
    ? { year: before, earlier: [], later: current.charters, cancelled }
    : { year: current, earlier: before ? stillToClose(before) : [], later: next?.charters ?? [], cancelled };
}

async function readYears({ mcId, st, home = null }: ApaContext): Promise<ReturnType<typeof shownYears>> {
  const read = (year: number) => bridge.provTrips(mcId, year).catch(() => bridge.budget2Charters(mcId, year));
  const year = runningYear({ home, st });
  const [current, before, next] = await Promise.all([
    read(year),
    read(year - 1).catch(() => null),
    read(year + 1).catch(() => null),
  ]);
  return shownYears(current, { before, next }, st.today);
}

async function readTrips(context: ApaContext): Promise<Shown> {
  const { mcId, st } = context;
  const { year, earlier, later, cancelled } = await readYears(context);
  // One of next year's whose advance has not begun would hide the one that is still to close.
  const charters = [...year.charters, ...stillToClose({ charters: later })];
  const charter = chosenCharter({ charters }, st.today);
  const answer = charter && (await bridge.provCharter(mcId, charter.period.qzid).catch(() => null));
  const chosen = answer?.ok ? answer : null;
  const keptAt = year.from.kept_at ?? chosen?.kept_at ?? null;
  return { year, earlier, later, cancelled, chosen: chosen?.detail ?? null, keptAt };
}

/** It outlives the frame's repaints, so that an open sheet keeps what was typed. */
function tripsView(context: ApaContext) {
  const host = el('div');
  let shown: Shown | null = null;
  let sheet: TopupSheet | null = null;
  let isAsking = false;

  function paint(): void {
    if (!shown) return;
    const { year, chosen, keptAt } = shown;
    const facts = factsOf(context, keptAt ?? nowIso(), keptAt !== null);
    drawAdvance(context, 'trips', host, tripsScreen(facts, year, chosen, sheet, shown), handlers);
  }

  function open(next: TopupSheet | null): void {
    sheet = next;
    paint();
  }

  async function ask(period: string, amountMinor: number): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    const answer = await invTopup(context.mcId, period, amountMinor);
    isAsking = false;
    if (!answer.ok) return sheet ? open({ ...sheet, error: answer.error }) : toast(answer.error, { tone: 'error' });
    open(null);
    if (answer.invoice) openModule(context, 'invoices', { invoice: String(answer.invoice.id) });
  }

  const handlers: Handlers<ApaAct> = {
    input(name, value) {
      if (name === 'amount') open({ kind: 'topup', amount: String(value), error: null });
    },
    act(act) {
      switch (act.a) {
        case 'charter':
          return context.go?.('charter', { period: act.period });
        case 'order':
          return context.go?.('order', { order: act.order });
        case 'costs':
          return openCosts(context, act.period, act.fy);
        case 'topup-sheet':
          return open({ kind: 'topup', amount: '', error: null });
        case 'close-sheet':
          return open(null);
        case 'topup':
          return shown?.chosen && ask(shown.chosen.period.qzid, act.amountMinor);
      }
    },
  };

  return {
    host,
    show(next: Shown) {
      shown = next;
      paint();
    },
  };
}

const views = new WeakMap<ApaContext, ReturnType<typeof tripsView>>();

export async function apaTrips(context: ApaContext): Promise<HTMLElement> {
  const trips = await readTrips(context);
  if ([trips.year.charters, trips.earlier, trips.later, trips.cancelled].every(({ length }) => length === 0))
    return emptyState({ text: trips.year.error ?? NO_CHARTER });
  const view = views.get(context) ?? tripsView(context);
  views.set(context, view);
  view.show(trips);
  return view.host;
}
