/** The Pay runs tab. */
import { CalendarCheck, Clock } from 'lucide';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { addMonths, localDay, monthOf, startOfMonth } from '#shared/days';
import { isPeriod, periodLabel } from '#shared/payroll/periods';
import { plural } from '#shared/text';
import { nearTime } from '#shared/written-days';
import { activeContracts, toBePaid, withRun } from '../panel/model';
import { type Panel, type PanelState, tabHead } from '../panel/parts';
import { runCard } from './card';

/** In January, the wrong year is easily asked for, and a run can't be removed. Past months are filled in one after the other. */
async function isMeant({ period, runs }: PanelState): Promise<boolean> {
  // Today and each existing run are anchors, and a period within one month of any of them needs no
  // question. On 15 January 2026, December 2025 passes but December 2026 is asked about. A run for
  // June 2025 lets May and July 2025 pass too, and computing July then opens August.
  const known = [localDay(), ...runs.map((run) => run.period)].map(startOfMonth);
  const isNear = known.some((day) => [-1, 0, 1].some((months) => monthOf(addMonths(day, months)) === period));
  // A period that isn't a valid month is not asked about, since it has no month name to put in the
  // question. It goes on to the bridge as it is.
  if (isNear || !isPeriod(period)) return true;
  const month = periodLabel(period);
  // The message compares text: "2026-12" sorts after "2026-01-15", so it is still to come. The
  // current month, which would sort before today, has already passed as near.
  return confirmSheet({
    title: `Compute ${month}?`,
    message: `${month} is ${period > localDay() ? 'still to come' : 'long past'}, and a run can’t be removed.`,
    confirmLabel: `Compute ${month}`,
  });
}

async function compute({ mcId, state, show }: Panel): Promise<void> {
  if (!(await isMeant(state))) return;
  const run = await bridge.payrollRunCompute(mcId, state.period);
  // The run is shown even when some contracts were blocked, as the toast refers the reader to it.
  show({ runs: withRun(state.runs, run) });
  if (run.blocked.length > 0) toast(`${plural(run.blocked.length, 'contract')} could not be computed — see the run`);
}

function noRuns({ state, show }: Panel): HTMLElement {
  const active = activeContracts(state);
  const text =
    active > 0
      ? `Pick a month and Compute run — ${plural(active, 'active contract')} will get a payslip.`
      : 'There is no active contract to pay. Confirm a contract first — it joins the next run automatically.';
  // Without an active contract there would be nobody to compute, so the way to the contracts is
  // offered instead.
  const actions = active === 0 && button('Go to Contracts', { onClick: () => show({ tab: 'contracts' }) });
  return emptyState({ icon: CalendarCheck, title: 'No pay runs yet', text, actions });
}

/** Known before the first code is typed. */
function roomNote(state: PanelState): HTMLElement | null {
  const { room } = state;
  if (!room) return null;
  const count = toBePaid(state).length;
  const [time, why] = [nearTime(room.nextAt), 'the bank may be asked only so often in an hour.'];
  // With 3 at once out of 10 to be paid, the note says that 3 of these 10 can be paid now. At 0 it
  // gives only the time of the next one.
  const text =
    room.atOnce > 0
      ? `${room.atOnce} of these ${count} salaries can be paid now, the next from ${time}: ${why}`
      : `The next salary can be paid from ${time}: ${why}`;
  return banner({ icon: Clock, text });
}

export function paintRuns(panel: Panel): Content {
  const { state } = panel;
  // Written straight into the state without calling show. Compute run reads it from there on the
  // click, and the next paint fills the field from it.
  const onInput = (period: string) => {
    state.period = period;
  };
  const head = tabHead(
    'A run computes a payslip for every contract active in the month. Issue a payslip to get the signed PDF (hosted with a QR, registered as the salary’s document); Pay opens a pre-filled SEPA transfer with it attached.',
    muted('Period'),
    textInput({ type: 'month', label: 'Period', value: state.period, onInput }),
    button('Compute run', { kind: 'primary', onClick: () => compute(panel) }),
  );
  // The note on payment room belongs to existing runs, so an empty tab gets only the head and the
  // empty state.
  return state.runs.length > 0
    ? [head, roomNote(state), ...state.runs.map((run) => runCard(panel, run))]
    : [head, noRuns(panel)];
}
