/** Says why a bank was refused: its holder is not the company's, or that could not be checked. */
import { button } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { strong } from '#pages/kit/text';
import {
  type BankRefusal,
  couldNotCheck,
  refusalBody,
  refusalDetails,
  refusalSteps,
  refusalTitle,
} from '#shared/bank-refusal-words';
import { supportLine } from './parts';

type Outcome = 'retry' | 'closed';

/**
 * Resolves with the way the person leaves: 'retry' from the primary button, 'closed' from Close or
 * a dismissal. Nothing is tried again here; acting on 'retry' is up to the caller.
 */
export function openBankMismatchSheet(refusal: BankRefusal): Promise<Outcome> {
  const { promise, resolve } = Promise.withResolvers<Outcome>();
  // Uses sheet before its declaration further down, which works because it runs only from clicks
  // and dismissals, once openSheet has returned.
  const finish = (outcome: Outcome) => {
    sheet.close();
    resolve(outcome);
  };
  const { kind, supportEmail, bankName, company } = refusal;
  // False when the holder could not be checked. The sheet then offers 'Try again' and leaves out
  // the details block and its copy button.
  const isAnswered = !couldNotCheck(kind);
  const details = refusalDetails(refusal);
  const close = button('Close', { onClick: () => finish('closed') });
  // Another login would not change a holder that waits for the maker's confirmation.
  const retry =
    kind !== 'review' &&
    button(isAnswered ? 'Try another login' : 'Try again', {
      kind: 'primary',
      onClick: () => finish('retry'),
    });
  // The draft carries the details in its body even when the sheet does not show them.
  const mail = { to: supportEmail, subject: `${bankName} — ${company.name}`, body: details };
  const card = sheetCard({
    title: refusalTitle(refusal),
    note: refusalBody(refusal),
    body: [
      whatToDo(refusalSteps(refusal)),
      supportLine(isAnswered ? 'Write to ' : 'Questions? Write to ', mail),
      isAnswered && stack({ gap: 2 }, strong('Details for support'), el('pre', { class: 'bank-details' }, details)),
    ],
    footer: [close, isAnswered && button('Copy details for support', { onClick: () => copyDetails(details) }), retry],
    width: 540,
  });
  // For the kind 'review' retry is false, so the focus falls to Close.
  const sheet = openSheet({ card, focus: retry || close, onDismiss: () => finish('closed') });
  card.setAttribute('role', 'alertdialog');
  return promise;
}

function whatToDo(steps: string[]): HTMLElement | null {
  // Without steps the heading goes too, rather than standing above an empty list.
  if (steps.length === 0) return null;
  const items = steps.map((step) => el('li', {}, step));
  return stack({ gap: 2 }, strong('What to do'), el('ol', { class: 'bank-steps' }, items));
}

/**
 * The failure text can point at the details because the block and this button appear under the
 * same condition.
 */
function copyDetails(details: string): Promise<void> {
  const refused = 'Could not copy — select the details and copy by hand';
  return copyAndSay(details, 'Details copied — no password or token is in them', refused);
}
