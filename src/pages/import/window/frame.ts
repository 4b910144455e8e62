/** The frame of the import's window: its head with the steps, the line that tells of work under way, body and foot. */
import { bridge } from '#pages/kit/bridge';
import { el, fill, flag } from '#pages/kit/el';
import { spinner } from '#pages/kit/progress';
import { focusPlace } from '#pages/kit/redraw/places';
import { strong } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { type ImportPage, type PageState, STEPS, type Step } from './context';
import { endSearch } from './lines/model';
import { progressWords } from './words';

/**
 * Builds the window's elements once and keeps the one mutable state object that the painters read
 * and change. To change step, go() sets it and calls paint(), which redraws the head, empties the
 * foot and hands the page to the step's painter. Work goes through run(), which lets one call in
 * at a time and does not paint, so its callers paint once they have the result. The status line is
 * written both by run() and by progress events from the bridge.
 */
const STEP_NAMES: Record<Step, string> = { source: 'Source', lines: 'Lines', files: 'Files', sync: 'Sync' };

/**
 * An open session fixes the company, whatever mcId says. If the list no longer holds that company,
 * the label kept in the session stands in.
 */
function companyLabel({ companies, mcId, session }: PageState): string | undefined {
  const id = session ? session.mcId : mcId;
  return companies.find((company) => company.id === id)?.label ?? session?.companyLabel;
}

/** Draws the frame into the window and answers the page, which paints a step by its painter. */
export function createPage(painters: Record<Step, (page: ImportPage) => void>): ImportPage {
  const steps = el('nav', { class: 'iw-steps', 'aria-label': 'Steps' });
  const company = el('div', { class: 'iw-company k-truncate' });
  const title = el('h1', {}, 'Import invoices & receipts');
  const head = el('header', { class: 'iw-head' }, title, steps, company, document.createElement('app-menu'));
  const work = el('div', { class: 'iw-work', role: 'status', 'aria-live': 'polite' });
  const body = el('main', { class: 'iw-body' });
  const foot = el('footer', { class: 'iw-foot' });
  const root = el('div', { class: 'iw-app' }, head, work, body, foot);
  let progress = '';

  const state: PageState = {
    step: 'source',
    companies: [],
    mcId: null,
    read: null,
    answers: {},
    session: null,
    view: null,
    chosen: 0,
    chosenByHand: false,
    filePlace: 0,
    found: null,
    query: '',
    busy: false,
  };

  function tell(words: string): void {
    fill(work, words && [spinner(), words]);
  }

  function stepButton(step: Step, index: number): HTMLElement {
    const isCurrent = step === state.step;
    const element = el(
      'button',
      {
        type: 'button',
        'aria-current': isCurrent ? 'step' : undefined,
        disabled: flag(step !== 'source' && !state.session),
      },
      el('b', {}, String(index + 1)),
      ' ',
      STEP_NAMES[step],
    );
    element.addEventListener('click', () => page.go(step));
    return element;
  }

  function paintHead(): void {
    const label = companyLabel(state);
    fill(steps, STEPS.map(stepButton));
    fill(company, label && ['For ', strong(label)]);
    company.title = label ?? '';
  }

  const page: ImportPage = {
    state,
    body,
    foot,
    paint() {
      // Without a session there is nothing to show beyond the source, so go('lines') would land
      // there too.
      if (!state.session) state.step = 'source';
      // Taken before the redraw, because the painters replace elements and the focus would be lost
      // with them.
      const returnFocus = focusPlace(root);
      paintHead();
      // A painter may return without filling the foot, as paintLines does without a view; the last
      // step's buttons would then stay.
      fill(foot);
      body.dataset.step = state.step;
      painters[state.step](page);
      returnFocus();
    },
    go(step) {
      state.step = step;
      endSearch(state);
      page.paint();
      body.scrollTop = 0;
    },
    async run(call, label) {
      // A second call is dropped, not queued. It gets null just as failed work does, so callers
      // whose work answers nothing map success to true.
      if (state.busy) return null;
      state.busy = true;
      if (label) tell(label);
      try {
        // The await keeps a rejection inside this try, and busy set until the work has ended.
        return await call();
      } catch (error) {
        // Work that has failed does not tell of its end.
        progress = '';
        toastError(error);
        return null;
      } finally {
        state.busy = false;
        if (label) tell(progress);
      }
    },
  };

  bridge.onImportProgress((event) => {
    // With no session yet, progress of any session is shown.
    if (state.session && event.sessionId !== state.session.id) return;
    progress = progressWords(event);
    tell(progress);
  });
  document.body.append(root);
  return page;
}
