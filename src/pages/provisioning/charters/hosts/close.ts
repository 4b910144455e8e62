/** The close of one charter's advance, and the steps that are taken there. */
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import type { Handlers, Screen } from '#pages/kit/screens/nodes';
import { emptyState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import { NETWORK_URL } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import type { CharterDetail } from '#shared/provisioning/charter';
import { withoutCancelled } from '#shared/provisioning/close-out';
import { bareBill } from '#shared/provisioning/ids';
import type { JsonRecord } from '#shared/values';
import { closeScreen } from '../close-out/page';
import { type CloseSheet, openedSheet, statementToSend } from '../close-out/sheets';
import { topupPage } from '../top-up';
import { type ApaAct, type ApaFacts, statementOf } from '../words';
import { type ApaContext, errorBox, factsOf, openCosts, openModule, openTrips } from './context';
import { drawAdvance } from './draw';

/**
 * Runs the close of one charter's advance: reads the charter, paints the close or the top-up page,
 * and sends the steps pressed there. apaClose keeps one view for a context, lets it read, and
 * returns its element or an error box. Inside the view, a read or a change of sheet ends in a
 * repaint, while steps pass through one gate that lets a single one run and then reads the charter
 * again. The detail, the open sheet, the busy mark and the read counter live in the view's
 * closure.
 */
const ACK_LINKS = `${NETWORK_URL}/apa/ack/`;

/** A charter that spent more than it had is closed by a top-up; any other by a refund. */
export function apaPage(facts: ApaFacts, detail: CharterDetail, sheet: CloseSheet | null): Screen<ApaAct> {
  const { statement, frozen } = statementOf(detail);
  // The last day still belongs to the charter: one that ends on the 9th is over from the 10th. A
  // frozen statement skips the test of dates. Until then the close page shows, even with a top-up
  // due.
  const isOver = frozen || detail.period.ends_on < facts.today;
  return statement.top_up_due_minor > 0 && isOver ? topupPage(facts, detail) : closeScreen(facts, detail, sheet);
}

/**
 * The answer is untyped JSON, so the link is checked before it is shown or copied. After the
 * prefix must come one or more letters, digits, underscores or hyphens: "ab-12" passes, while an
 * empty ending, "ab/12" or "ab?x" does not.
 */
function isAckLink(link: unknown): link is string {
  return typeof link === 'string' && link.startsWith(ACK_LINKS) && /^[\w-]+$/.test(link.slice(ACK_LINKS.length));
}

/** Says what was done, and puts the broker's link on the clipboard. */
async function tellDone(words: string, link: unknown): Promise<void> {
  if (!isAckLink(link)) {
    toast(words);
    return;
  }
  // A refused clipboard write becomes an empty string instead of an error; the toast still spells
  // out the link, so it can be copied by hand.
  const copied = await navigator.clipboard.writeText(link).then(
    () => ' is copied',
    () => '',
  );
  toast(`${words} · the acknowledgement link${copied}: ${link}`);
}

type Answer = Awaited<ReturnType<typeof bridge.provCharter>>;
type Read = Extract<Answer, { ok: true }>;

/** It outlives the frame's repaints, so that an open sheet keeps what was typed. */
function closeView(context: ApaContext, period: string) {
  const { mcId } = context;
  const host = el('div');
  // Null until a first read succeeds; paint does nothing before that, and apaClose tells from it
  // whether to show the error box.
  let shown: (Pick<Read, 'detail'> & { readAt: string; offline: boolean }) | null = null;
  let sheet: CloseSheet | null = null;
  let isBusy = false;
  let newest = 0;

  // Uses `handlers`, which is declared further down. That works because the first paint comes
  // after closeView has returned.
  function paint(): void {
    if (!shown) return;
    const { detail, readAt, offline } = shown;
    drawAdvance(context, 'charter', host, apaPage(factsOf(context, readAt, offline), detail, sheet), handlers);
  }

  /** What is shown stays when it cannot be read again. */
  async function read(): Promise<Answer | null> {
    newest += 1;
    // Reads can overlap. If read 1 answers after read 2 has begun, its turn 1 no longer equals
    // newest 2 and its detail is dropped, so an older answer can't replace a newer one.
    const turn = newest;
    const answer = await bridge.provCharter(mcId, period).catch(() => null);
    const show = (invoice: number) => bridge.invShow(mcId, invoice).catch(() => null);
    const detail = answer?.ok ? await withoutCancelled(answer.detail, show) : null;
    if (answer?.ok && detail && turn === newest) {
      // A time in kept_at marks a stored copy, shown with that time and as offline; null marks a
      // fresh answer, which takes the present time.
      const { kept_at } = answer;
      shown = { detail, readAt: kept_at ?? nowIso(), offline: kept_at !== null };
    }
    paint();
    return answer;
  }

  function open(next: CloseSheet | null): void {
    sheet = next;
    paint();
  }

  // With a sheet open the error is written into it and the typed fields stay; otherwise it is a
  // toast.
  function refuse(error: string): void {
    if (sheet) open({ ...sheet, error });
    else toast(error, { tone: 'error' });
  }

  async function take(
    work: () => Promise<{ ok: true; data?: JsonRecord } | { ok: false; error: string }>,
    words: string,
  ): Promise<void> {
    // The test and the mark both come before the first await, so a double press can't send a step
    // twice.
    if (isBusy) return;
    isBusy = true;
    const answer = await orRefusal(work());
    if (answer.ok) {
      await tellDone(words, answer.data?.ack_link);
      // Not painted here: the read below does that, so the sheet goes as the new state arrives.
      sheet = null;
    } else {
      // It can be pressed again at once. What was done can't, until the page shows it.
      isBusy = false;
      refuse(answer.error);
    }
    // Also after a refusal: the step may have been taken already, here with its answer lost, or elsewhere.
    await read();
    if (answer.ok) isBusy = false;
  }

  function step(path: string, body: JsonRecord, words: string): Promise<void> {
    return take(() => bridge.provApaStep(mcId, period, path, body), words);
  }

  async function putBack(bill: string) {
    const answer = await bridge.billAct(mcId, bill, 'reopen');
    // The log tells that the bill is back.
    if (answer.ok) await bridge.syncLogNow(mcId).catch(() => null);
    return answer.ok ? ({ ok: true } as const) : answer;
  }

  function refund(): Promise<void> | null {
    if (!shown) return null;
    // The step is sent even when the refund is zero, since the close has to go on; the amount
    // changes nothing but the words.
    const { refund_now_minor: minor } = statementOf(shown.detail).statement;
    return step('refund', {}, minor > 0 ? 'The refund is in To Pay' : 'The close goes on without a refund');
  }

  function send(): Promise<void> | null {
    // With nothing shown, no sheet open or no statement to send, `body` is undefined and no step
    // is taken.
    const { body } = (shown && sheet && statementToSend(shown.detail, sheet)) ?? {};
    return body ? step('send', body, 'The statement is sent · it waits for the acknowledgement') : null;
  }

  const handlers: Handlers<ApaAct> = {
    input(name, value) {
      // The field's name is used as the sheet's key, so inputs must be named after the properties
      // of CloseSheet. Typing clears the last error.
      if (sheet) open({ ...sheet, [name]: String(value), error: null });
    },
    act(act) {
      switch (act.a) {
        case 'trips':
          return openTrips(context);
        case 'costs':
          return openCosts(context, act.period, act.fy);
        case 'sheet':
          return open(openedSheet(act.kind));
        case 'close-sheet':
          return open(null);
        case 'send':
          return send();
        case 'ack':
          return step('acknowledged', { how: 'manual', note: sheet?.note.trim() }, 'Marked acknowledged');
        case 'refund':
          return refund();
        case 'trueup':
          return step('true-up', {}, 'Statement 2 is sent with its own acknowledgement link');
        case 'topay':
          return openModule(context, 'topay', { bill: bareBill(act.bill) });
        case 'put-back':
          return take(() => putBack(act.bill), 'The refund is back in To Pay');
        case 'topup-invoice':
          return openModule(context, 'invoices', { topup: period });
        case 'invoice':
          return openModule(context, 'invoices', { invoice: String(act.id) });
      }
    },
  };
  return { period, host, read, isShown: () => shown !== null };
}

/**
 * Keyed by the context object itself: a caller that wants an open sheet to survive must pass the
 * same object again. Weak keys let a view go with its context.
 */
const views = new WeakMap<ApaContext, ReturnType<typeof closeView>>();

export async function apaClose(context: ApaContext, period: string | null): Promise<HTMLElement> {
  if (!period) return emptyState({ text: 'No charter chosen.' });
  const kept = views.get(context);
  // Another period gets a new view, which drops the old one along with its sheet.
  const view = kept?.period === period ? kept : closeView(context, period);
  views.set(context, view);
  const answer = await view.read();
  // After one good read a later failure still returns the host, with what it showed before.
  return view.isShown() ? view.host : errorBox(context, answer?.ok ? null : answer);
}
