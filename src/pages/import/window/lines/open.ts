/** Brings a line on screen, and the decisions that lead from one to the next. */
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import type { ImportAction, LineView } from '#shared/import/sessions';
import { clamp } from '#shared/values';
import type { ImportPage } from '../context';
import { acceptedWords, decisionFor, firstChoice, lacksLinked, lineAfter, type Named, shownPayments } from './model';

/** Fetches in the background what the export links to. Its answer counts only while the line is still shown. */
async function fetchLinked({ state, paint }: ImportPage, { sessionId, index }: LineView): Promise<void> {
  // Compares the session and the index, not the view object, so a newer copy of the same line
  // still counts as shown. It is asked again after each wait, because the person can move on
  // during either.
  const isShown = () => state.session?.id === sessionId && state.view?.index === index;
  // Nobody awaits this work, so a rejection is turned into false and the line simply stays as it
  // was.
  const isDone = await bridge.importFetch(sessionId, index).then(
    () => true,
    () => false,
  );
  if (!isDone || !isShown()) return;
  const view = await bridge.importLine(sessionId, index).catch(() => null);
  if (!view || !isShown()) return;
  // Read before `state.view` is replaced, since the same payment can stand elsewhere in the new
  // list. A payment chosen at place 2 that comes back at place 4 gives 4; one that is gone gives
  // -1, which is raised to 0.
  const key = shownPayments(state)[state.chosen]?.key;
  state.view = view;
  state.chosen = Math.max(
    0,
    shownPayments(state).findIndex((payment) => payment.key === key),
  );
  if (state.step === 'lines') paint();
}

/** Shows the line, unless it cannot be read. The caller paints. */
export async function openLine(page: ImportPage, index: number): Promise<boolean> {
  const { state } = page;
  const { session } = state;
  if (!session) return false;
  const view = await page.run(() => bridge.importLine(session.id, index));
  if (!view) return false;
  // `chosen` is a place in this view's list, so it has to change together with the view; a
  // leftover place or search from the line before would point at another payment.
  Object.assign(state, { view, chosen: firstChoice(view), chosenByHand: false, filePlace: 0, found: null, query: '' });
  // Not awaited, so the line appears at once and is painted again if its files arrive.
  if (lacksLinked(view, session)) void fetchLinked(page, view);
  return true;
}

export async function showLine(page: ImportPage, index: number): Promise<void> {
  if (await openLine(page, index)) page.paint();
}

/** Until the company's first bank is read no line finds its payment. It may be connected while the import is open. */
export async function followFirstBank(page: ImportPage): Promise<void> {
  const { state } = page;
  const { session, view } = state;
  if (!session || session.isBankRead) return;
  const summary = await bridge.importSummary(session.id).catch(() => null);
  if (!summary?.isBankRead || state.session !== session) return;
  state.session = summary;
  if (view && state.step === 'lines') await openLine(page, view.index);
  page.paint();
}

export async function moveBy(page: ImportPage, step: 1 | -1): Promise<void> {
  const { view } = page.state;
  if (!view) return;
  const index = clamp(view.index + step, 0, view.total - 1);
  if (index !== view.index) await showLine(page, index);
}

export async function decideLine(page: ImportPage, action: ImportAction, named?: Named): Promise<void> {
  const { state } = page;
  const { view } = state;
  if (!view) return;
  const decision = decisionFor(state, action, named);
  if (!decision) {
    if (action === 'match') toast('Choose a payment that is free', { tone: 'error' });
    return;
  }
  const answer = await page.run(() => bridge.importDecide(view.sessionId, view.index, decision));
  if (!answer) return;
  state.session = answer.summary;
  if (answer.next === null) {
    toast('Every line is decided');
    page.go('sync');
    return;
  }
  await showLine(page, lineAfter(answer.next, view.index, view.total));
}

export async function acceptClearMatches(page: ImportPage, on: boolean): Promise<void> {
  const { state } = page;
  const { session, view } = state;
  if (!session) return;
  const label = on ? 'Accepting the clear matches…' : undefined;
  const answer = await page.run(() => bridge.importAuto(session.id, on), label);
  if (answer) {
    state.session = answer.summary;
    if (on) toast(acceptedWords(answer.accepted));
    // Read again because the line on screen may itself have been decided, or released, by this
    // call.
    await openLine(page, view?.index ?? 0);
  }
  page.paint();
}
