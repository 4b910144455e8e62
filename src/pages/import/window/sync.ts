/** The last step: what will be written, the writing, what came of it, and taking it back. */
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { row, spacer } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { failedState } from '#pages/kit/states';
import { bullets } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { ImportSummary } from '#shared/import/sessions';
import { plural } from '#shared/text';
import { formatCount } from '#shared/written-money';
import type { ImportPage } from './context';
import { discardImport } from './discard';
import { intro } from './intro';
import { openLine } from './lines/open';
import {
  dropQuestion,
  HIDDEN_PAYMENTS,
  NO_BANK_YET,
  outcomeWords,
  paymentsSinceWords,
  plannedTally,
  readyWords,
  resultTally,
  SYNC_POINTS,
  type Tally,
  takenBackWords,
  unpaidWords,
  unsentWords,
  withoutFileWords,
} from './sync-words';

function tally(counts: Tally): HTMLElement {
  // A zero count gets an empty data-none attribute, which lets the styles tell it apart; for other
  // counts the value is undefined.
  const tiles = counts.map(([count, words]) =>
    el(
      'div',
      { class: 'iw-tile', 'data-none': count === 0 ? '' : undefined },
      el('strong', {}, formatCount(count)),
      words,
    ),
  );
  return el('div', { class: 'iw-tally' }, tiles);
}

function toPayQuestion(page: ImportPage, { id, counts, unpaidToPay }: ImportSummary): HTMLElement {
  // The answer is kept by the core, not in the page: the summary that comes back replaces the
  // session, and the repaint marks the chosen button from it. Without a summary the old session
  // stays and is painted again.
  async function answer(yes: boolean): Promise<void> {
    const summary = await page.run(() => bridge.importUnpaidToPay(id, yes));
    if (summary) page.state.session = summary;
    page.paint();
  }
  // Before any answer unpaidToPay is null, which equals neither true nor false, so neither button
  // is primary or pressed.
  const choice = (label: string, yes: boolean) =>
    button(label, {
      kind: unpaidToPay === yes ? 'primary' : undefined,
      onClick: () => answer(yes),
      attributes: { 'aria-pressed': String(unpaidToPay === yes) },
    });
  return card(
    { title: 'Unpaid invoices: put them in To Pay?' },
    el('p', {}, unpaidWords(counts.unpaid)),
    row({ wrap: true }, choice('Yes, put them in To Pay', true), choice('No, keep them in Records', false)),
  );
}

/**
 * Used for the first Sync and for the rest after an interrupted one. The returned summary decides
 * which page the repaint shows: still open gives the ready page again, otherwise the outcome.
 */
async function commit(page: ImportPage, { id }: ImportSummary): Promise<void> {
  const summary = await page.run(() => bridge.importCommit(id), 'Syncing…');
  if (summary) page.state.session = summary;
  page.paint();
}

async function sendReceipts(page: ImportPage, { id }: ImportSummary): Promise<void> {
  const summary = await page.run(() => bridge.importSendReceipts(id), 'Sending the receipts…');
  if (summary) page.state.session = summary;
  page.paint();
}

/**
 * Asks first, because the cash book gets nothing from receipts that are dropped. Refusing leaves
 * both the session and the screen untouched.
 */
async function dropReceipts(page: ImportPage, { id, result }: ImportSummary): Promise<void> {
  const question = dropQuestion(result?.unsent?.length ?? 0);
  if (!(await confirmSheet({ ...question, confirmLabel: 'Don’t send', danger: true }))) return;
  const summary = await page.run(() => bridge.importDropReceipts(id));
  if (summary) page.state.session = summary;
  page.paint();
}

/**
 * Serves two buttons with one call to the core. On an open import it clears the decisions of lines
 * not yet written; on a written one it removes the documents that have not left this Mac.
 */
async function undo(page: ImportPage, { id, status, written }: ImportSummary): Promise<void> {
  // Taken from the summary the button was drawn with, before the call, since the answer brings a
  // new summary whose status may differ.
  const isOpen = status === 'open';
  const question = isOpen
    ? {
        title: 'Undo every decision?',
        message: `Every line${written > 0 ? ' that is not written yet' : ''} is undecided again; the files stay attached.`,
        confirmLabel: 'Undo',
      }
    : {
        title: 'Take back this import?',
        message: `The documents of this import that have not left this Mac are removed again. What is on ${SERVICE_NAME} already stays.`,
        confirmLabel: 'Take back',
      };
  if (!(await confirmSheet({ ...question, danger: true }))) return;
  const answer = await page.run(() => bridge.importUndo(id));
  if (answer) {
    // The new summary is stored before openLine runs, so the first line is opened with the cleared
    // decisions already in the state.
    page.state.session = answer.summary;
    if (isOpen) await openLine(page, 0);
    else toast(takenBackWords(answer));
  }
  page.paint();
}

/** Why invoices that are paid may count as unpaid. */
function lackWords({ seesPayments, isBankRead, paymentsSince }: ImportSummary): string | null {
  // The order counts: a role that can't see payments is told so first, whatever is known of the
  // bank, and the bank's absence comes before the question of how far back payments reach. With no
  // such day either, there is no warning.
  if (!seesPayments) return HIDDEN_PAYMENTS;
  if (!isBankRead) return NO_BANK_YET;
  return paymentsSince && paymentsSinceWords(paymentsSince);
}

function readyPage(page: ImportPage, session: ImportSummary): { body: Content; foot: Content } {
  const { counts, unpaidToPay, hasToPay, written } = session;
  const isAsked = hasToPay && counts.unpaid > 0;
  // Only null blocks Sync; false is an answer too. With 4 unpaid invoices and no answer the button
  // is disabled, and "No" enables it. With no unpaid invoices, or without To Pay, null blocks
  // nothing.
  const mustAnswer = isAsked && unpaidToPay === null;
  const lacksPayments = lackWords(session);
  // Discarding is offered only while no line is written. After an interrupted Sync the foot has
  // just undo, the way back to the lines, and Sync for the rest.
  return {
    body: [
      intro('Ready to Sync', readyWords(session)),
      tally(plannedTally(counts)),
      isAsked && lacksPayments && banner({ tone: 'warn', text: lacksPayments }),
      isAsked && toPayQuestion(page, session),
      hasToPay &&
        counts.unpaidWithoutFile > 0 &&
        banner({ tone: 'warn', text: withoutFileWords(counts.unpaidWithoutFile) }),
      card({ title: 'What Sync does with each line' }, bullets(SYNC_POINTS)),
    ],
    foot: [
      button('Undo every decision', {
        kind: 'caution',
        title: 'Every line undecided again (files stay attached)',
        onClick: () => undo(page, session),
      }),
      written === 0 && button('Discard this import', { kind: 'caution', onClick: () => discardImport(page, session) }),
      spacer(),
      button('Back to the lines', { onClick: () => page.go('lines') }),
      button('Sync', {
        kind: 'primary',
        disabled: mustAnswer,
        title: mustAnswer ? 'Answer the To Pay question first' : 'Write and send',
        busyLabel: 'Syncing…',
        onClick: () => commit(page, session),
      }),
    ],
  };
}

/** Begun in a window that was closed since. */
function writingPage(session: ImportSummary): { body: Content; foot: Content } {
  const lead = 'This import is being written. What came of it stands here when that is done.';
  // Shows the planned counts, as there is no result to count yet. The empty foot offers no second
  // Sync or undo while the writing goes on.
  return { body: [intro('Syncing', lead), tally(plannedTally(session.counts))], foot: null };
}

function newImport(page: ImportPage): void {
  // The old session and view are cleared before the step changes, so the source step doesn't start
  // with the finished import still in the state.
  Object.assign(page.state, { session: null, view: null });
  page.go('source');
}

function outcomePage(page: ImportPage, session: ImportSummary): { body: Content; foot: Content } {
  const { status, result, notSentYet, mcId } = session;
  // The result can be missing, and so can each of its lists; empty lists then hide their cards,
  // banners and buttons.
  const { warnings = [], problems = [], unsent = [] } = result ?? {};
  // Unsent receipts and problems share one card, receipts first. With 2 unsent and 1 problem it
  // has three points, while the banner and the "Send" button count only the 2.
  const left = [...unsent.map(({ words }) => words), ...problems];
  return {
    body: [
      intro(status === 'undone' ? 'Taken back' : 'Synced', outcomeWords(session)),
      unsent.length > 0 && banner({ tone: 'warn', text: unsentWords(unsent.length) }),
      result && tally(resultTally(result)),
      warnings.length > 0 &&
        card(
          { title: 'Possible duplicates' },
          el(
            'p',
            {},
            `${SERVICE_NAME} kept these as their own receipts and flagged them — it never merges on a resemblance.`,
          ),
          bullets(warnings),
        ),
      left.length > 0 && card({ title: 'To look at' }, bullets(left)),
    ],
    foot: [
      status === 'committed' &&
        Boolean(notSentYet) &&
        button(`Take back what has not left this Mac (${notSentYet})`, {
          kind: 'caution',
          onClick: () => undo(page, session),
        }),
      unsent.length > 0 && button('Don’t send', { kind: 'caution', onClick: () => dropReceipts(page, session) }),
      spacer(),
      button('New import', { onClick: () => newImport(page) }),
      button('Show Records', {
        kind: unsent.length > 0 ? undefined : 'primary',
        onClick: () => bridge.importShowRecords(mcId),
      }),
      unsent.length > 0 &&
        button(`Send ${plural(unsent.length, 'receipt')}`, {
          kind: 'primary',
          onClick: () => sendReceipts(page, session),
        }),
    ],
  };
}

function draw(page: ImportPage, session: ImportSummary): void {
  const pageOf = session.status === 'open' ? readyPage : outcomePage;
  // Writing is checked before the status, so an import being written never shows buttons that
  // would change it, whatever its status says.
  const { body, foot } = session.isWriting ? writingPage(session) : pageOf(page, session);
  fill(page.body, el('div', { class: 'iw-narrow' }, body));
  fill(page.foot, foot);
}

/** What is known is drawn at once, and again when the core has counted the lines anew. */
export async function paintSync(page: ImportPage): Promise<void> {
  const { state } = page;
  const { session } = state;
  if (!session) return;
  draw(page, session);
  // True only while this step is shown with the very session object the request began with. An
  // action that replaced the session meanwhile makes the late answer stale, and it must not
  // overwrite the newer one.
  const isShown = () => state.step === 'sync' && state.session === session;
  try {
    const summary = await bridge.importSummary(session.id);
    // An equal summary is dropped, so the page isn't rebuilt under the person's hands for nothing.
    // The comparison is by text: a mere change in the order of keys costs one redraw.
    if (!isShown() || JSON.stringify(summary) === JSON.stringify(session)) return;
    state.session = summary;
    draw(page, summary);
  } catch (error) {
    if (!isShown()) return;
    // The foot is emptied along with the body, so no button remains that acts on a session the
    // core could not confirm.
    fill(page.foot);
    fill(page.body, failedState(error, { onRetry: page.paint }));
  }
}
