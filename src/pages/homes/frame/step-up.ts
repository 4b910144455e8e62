/** Asks a Tolvik administrator to renew their access before, or when, syncing pauses. */
import { Lock } from 'lucide';
import { canRenewByPasskey, getStepUp, onIdentity } from '#pages/account/identity';
import { openStepUpSheet } from '#pages/account/step-up';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { until } from '#pages/kit/lifetime';
import { type StepUpNotice, stepUpNotice } from '../rules/step-up';

function stepUpCard({ kind, title, sub, action }: StepUpNotice, onAction: () => unknown): HTMLElement {
  const isPaused = kind === 'paused';
  return el(
    'div',
    {
      class: 'k-card rh-notice',
      role: 'status',
      'aria-label': isPaused ? 'Sync paused' : 'Tolvik admin access',
      'data-tone': isPaused ? 'warn' : 'neutral',
    },
    icon(Lock),
    el('div', { class: 'rh-notice-words' }, el('strong', {}, title), el('span', { class: 'k-muted' }, sub)),
    button(action, { kind: isPaused ? 'primary' : undefined, size: isPaused ? undefined : 'small', onClick: onAction }),
  );
}

/** The notice of the moment, hidden while there is none. */
export function stepUpSlot(signal: AbortSignal): HTMLElement {
  const slot = el('div', { hidden: '' });
  let shown = '';
  const paint = () => {
    const notice = stepUpNotice(getStepUp(), { passkey: canRenewByPasskey() });
    // The identity is told often. A notice that stays keeps its button, and is not spoken again.
    if (JSON.stringify(notice) === shown) return;
    shown = JSON.stringify(notice);
    slot.hidden = notice === null;
    fill(slot, notice && stepUpCard(notice, openStepUpSheet));
  };
  paint();
  until(signal, onIdentity(paint));
  return slot;
}
