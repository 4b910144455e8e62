/*
 * Shows how a screen reports its state: banners, progress bars, steps, and the empty, loading and
 * failed views. Nearly everything is drawn once from fixed words. The exception is the card made
 * by failsOnce, which starts a real load whose first read fails and whose next read succeeds,
 * under the abort signal of the surface the section is given.
 */
import { ReceiptText } from 'lucide';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { grid, row, stack } from '#pages/kit/layout';
import { progressBar, skeletonRows } from '#pages/kit/progress';
import { emptyState, loadInto, loadingState } from '#pages/kit/states';
import { stepper, timeline } from '#pages/kit/steps';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';

/**
 * Only the signal is taken from the surface, and it is passed on to the one card that loads
 * something.
 */
export function feedbackSection({ signal }: Surface): Content {
  const empty = emptyState({
    icon: ReceiptText,
    title: 'No bills to pay',
    text: 'Bills that are mailed in or dropped on the window show here.',
    actions: button('Add a bill…'),
  });
  return stack(
    { gap: 4 },
    grid({ columns: 2 }, banners(), progress()),
    grid({ columns: 3 }, card({}, empty), card({}, loadingState('Reading the bank…')), card({}, failsOnce(signal))),
    grid({ columns: 2 }, steps(), card({ title: 'Skeleton' }, skeletonRows(4))),
  );
}

function banners(): HTMLElement {
  return stack(
    {},
    banner({ text: 'This is the copy that was last read from the bank.', onDismiss: () => toast('Dismissed') }),
    banner({ tone: 'ok', title: 'Every payment of September is documented.' }),
    banner({
      tone: 'warn',
      title: 'Wise needs you to sign in again',
      text: 'New payments arrive once you have.',
      actions: button('Sign in'),
    }),
    banner({ tone: 'bad', title: 'The bank refused the payment', text: 'Nothing has left the account.' }),
  );
}

function progress(): HTMLElement {
  // The value is a share from 0 to 1, so 18 of 42 is about 0.43 and 1 is complete. null stands for
  // work of unknown length. The words beside the label are typed by hand and not worked out from
  // the value.
  const bar = (label: string, words: string, value: number | null, tone?: Tone) =>
    stack({ gap: 1 }, row({ justify: 'space-between' }, label, muted(words)), progressBar({ label, value, tone }));
  return card(
    { title: 'Progress' },
    bar('Reading documents', '18 of 42', 18 / 42),
    bar('Fuel budget', '93% used', 0.93, 'warn'),
    bar('Documented', 'All', 1, 'ok'),
    bar('Asking the bank', 'A moment', null, 'busy'),
  );
}

function steps(): HTMLElement {
  return card(
    { title: 'Steps' },
    stepper('Import', ['Source', 'Lines', 'Files', 'Sync'], 1),
    timeline('Payment', [
      { label: 'Prepared by Marta Keane', state: 'done', end: '09:12' },
      { label: 'First attempt', state: 'failed', detail: 'The bank did not answer.', end: '09:40' },
      { label: 'Sending to the bank', state: 'running' },
      { label: 'Booked', state: 'todo' },
    ]),
  );
}

/**
 * Returns the host at once, while the load is still under way; loadInto fills it later.
 */
function failsOnce(signal: AbortSignal): HTMLElement {
  const host = el('div');
  // Lives in the closure, so each call of failsOnce counts afresh and drawing the section again
  // brings the failure back.
  let reads = 0;
  const read = async () => {
    reads += 1;
    // Inside an async function this becomes a rejected promise, not an error thrown at the caller.
    // The count is raised before it, so the second read gets past this line.
    if (reads === 1) throw new Error('The network service cannot be reached — try again in a moment.');
    return 'Read on the second try.';
  };
  loadInto(host, { signal, read, draw: (text) => emptyState({ compact: true, text }) });
  return host;
}
