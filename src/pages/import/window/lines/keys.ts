/** The keys that go through the lines without the mouse. */
import { isModalOpen } from '#pages/kit/sheets';
import { clamp, isKeyOf } from '#shared/values';
import type { ImportPage } from '../context';
import { choosePayment } from './matches';
import { entered, shownPayments } from './model';
import { decideLine, moveBy } from './open';

const TYPED_INTO = 'input:not([type="checkbox"]), select, textarea';
/** Reached by Tab, they keep Enter for themselves. */
const PRESSED = 'button, summary, input[type="checkbox"]';

function moveChoice(page: ImportPage, step: 1 | -1): void {
  const payments = shownPayments(page.state);
  if (payments.length > 0) choosePayment(page, clamp(page.state.chosen + step, 0, payments.length - 1));
}

const ACTIONS = {
  arrowdown: (page: ImportPage) => moveChoice(page, 1),
  arrowup: (page: ImportPage) => moveChoice(page, -1),
  arrowright: (page: ImportPage) => moveBy(page, 1),
  arrowleft: (page: ImportPage) => moveBy(page, -1),
  enter(page: ImportPage) {
    const action = entered(page.state);
    if (action) void decideLine(page, action);
  },
  s: (page: ImportPage) => decideLine(page, 'skip'),
  n: (page: ImportPage) => decideLine(page, 'no-payment'),
  c: (page: ImportPage) => decideLine(page, 'cash'),
  x: (page: ImportPage) => decideLine(page, 'not-ours'),
  e(page: ImportPage) {
    if (page.state.view?.duplicates.some(({ adds }) => adds.length > 0)) void decideLine(page, 'enrich');
  },
  d(page: ImportPage) {
    if (page.state.view?.duplicates.length) void decideLine(page, 'duplicate');
  },
  b(page: ImportPage) {
    if (page.state.view?.bills.length) void decideLine(page, 'bill');
  },
};

export function installLineKeys(page: ImportPage): void {
  document.addEventListener('keydown', (event) => {
    const { step, view, busy } = page.state;
    const { target, key } = event;
    if (event.defaultPrevented || step !== 'lines' || !view || busy || isModalOpen()) return;
    if (event.metaKey || event.ctrlKey || event.altKey) return;
    if (target instanceof Element && target.closest(key === 'Enter' ? `${TYPED_INTO}, ${PRESSED}` : TYPED_INTO)) return;
    const name = key.toLowerCase();
    if (!isKeyOf(name, ACTIONS)) return;
    event.preventDefault();
    // A key held a moment too long must not decide the lines that follow, which nobody has seen.
    if (event.repeat && !name.startsWith('arrow')) return;
    void ACTIONS[name](page);
  });
  // A button that was clicked must not keep the focus, or Enter would press it again on the next line.
  document.addEventListener('mousedown', (event) => {
    const { target } = event;
    if (page.state.step !== 'lines' || !(target instanceof Element)) return;
    if (!target.closest('.iw-app :is(button, [role="option"])')) return;
    event.preventDefault();
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  });
}
