/** The card "Processed once", with the one way to pay for AI work a second time. */

import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { companyPicker, type RoomCompany, type RoomContext } from '../window/blocks';
import { onceStatusWords, recheckCap, recheckObstacle, recheckOutcome, recheckQuestion } from './words';

const RULE =
  'Every document, merchant and company is processed by Tolvik’s AI once. The result is kept and shared, so your other devices use it and nothing is paid for twice. A newer reader never re-reads by itself — older readings are marked, and you decide when to read them again.';

export interface RecheckListener {
  onPick(mcId: number): void;
  /** Busy from the press on "Re-check everything…" until the run has ended or was declined. */
  onBusy(busy: boolean): void;
}

export function processedOnceCard(
  ctx: RoomContext,
  companies: readonly RoomCompany[],
  first: number,
  room: RecheckListener,
): HTMLElement {
  // Follows the picker, while `running` changes only when a run starts. The status line and the
  // progress count go by `target`.
  let target = first;
  /** The company being re-checked. "Stop" must reach it even when the picker has moved on. */
  let running = first;
  const status = el('p');
  const progress = muted();
  const warning = el('p', { class: 'k-toned tca-slot', 'data-tone': 'warn', role: 'status' });
  const stop = button('Stop', { onClick: () => bridge.aiRecheckStop(running), attributes: { hidden: '' } });

  async function paintStatus(): Promise<void> {
    // The picker can move during the wait, so the company asked about is kept and compared
    // afterwards. If the user picks 1 and then 2, a late answer for 1 is dropped instead of
    // overwriting the line for 2.
    const asked = target;
    const once = await orNull(bridge.aiOnceStatus(asked));
    // A failed read gives null here, and null as `textContent` empties the line.
    if (asked === target) status.textContent = once && onceStatusWords(once);
  }

  /** Answers what to warn of, if anything. */
  async function recheck(mcId: number): Promise<string | null> {
    const estimate = await bridge.aiRecheckEstimate(mcId);
    const obstacle = recheckObstacle(estimate);
    // An obstacle is returned as the warning without any question being asked. If the person
    // declines, `obstacle` is null at this point, so nothing is warned of.
    if (obstacle || !(await confirmSheet(recheckQuestion(estimate)))) return obstacle;
    running = mcId;
    stop.hidden = false;
    const tasks = estimate.lines.map(({ task }) => task);
    // The run gets the tasks and the cap from the estimate that was just agreed to, so it is not
    // estimated again. An estimate of 10 dollars passes a cap of 14.
    const outcome = recheckOutcome(await bridge.aiRecheckRun(mcId, tasks, recheckCap(estimate.usd)));
    toast(outcome.message);
    return outcome.warning ?? null;
  }

  async function onRecheck(): Promise<void> {
    warning.textContent = '';
    room.onBusy(true);
    // `target` is read once, at the press, so a later pick does not change which company this run
    // is for. The catch turns a rejected call into the warning text, which lets the lines below
    // end the busy state after a failure too.
    warning.textContent = await recheck(target).catch(ipcErrorText);
    room.onBusy(false);
    stop.hidden = true;
    progress.textContent = '';
    await paintStatus();
  }

  function onPick(mcId: number): void {
    target = mcId;
    room.onPick(mcId);
    void paintStatus();
  }

  until(
    ctx.signal,
    bridge.onAiRecheckProgress(({ mcId, done, of }) => {
      // Progress of another company's run is ignored, because the count stands beside the status
      // of the picked company.
      if (mcId === target) progress.textContent = `${done} of ${of} done…`;
    }),
  );
  void paintStatus();
  return card(
    { title: 'Processed once', actions: companies.length > 1 && companyPicker(companies, first, onPick) },
    muted(RULE),
    status,
    row({}, button('Re-check everything…', { onClick: onRecheck }), stop, progress),
    warning,
  );
}
